// FynWordScanStd8Bit: the word scanner for which words are runs of word characters. Digits, ASCII letters and
// the bytes 160 and 192 to 255 are such, unless a rule file names others, one in each rule.
//
// Stored: a byte for each character, 1 for a word character.
#pragma once

#include <array>

#include "language/framework/fynprotocols.h"

class FynWordScanStd8Bit final : public FynWordScannerProtocol {
 public:
  FynWordScanStd8Bit();
  // 1 for each word character.
  explicit FynWordScanStd8Bit(const std::array<std::uint8_t, 256>& isWordCharacter) : FynWordScanStd8Bit() {
    isWordCharacter_ = isWordCharacter;
  }
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  std::size_t nextWords(std::string_view text, std::size_t& position, std::span<Word> words) const override;

 protected:
  std::size_t dataSize() const override { return isWordCharacter_.size(); }
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  std::array<std::uint8_t, 256> isWordCharacter_{};
};
