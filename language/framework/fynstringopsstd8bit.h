// FynStringOpsStd8Bit: the string operations of character sets in which every byte is a character.
#pragma once

#include "language/framework/fynprotocols.h"

class FynStringOpsStd8Bit final : public FynStringOps {
 public:
  FynStringOpsStd8Bit();
  FynLocale locale() const override;
  bool parseUnsigned(std::string_view text, std::uint32_t& value) const override;
  bool containsDigit(std::string_view text) const override;
  std::size_t countChars(std::string_view text) const override { return text.size(); }
  void characterOffsets(std::string_view text, std::vector<std::size_t>& offsets) const override;
};
