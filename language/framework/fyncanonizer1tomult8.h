// FynCanonizer1ToMult8: the canonizer that replaces each byte by one to four, as ß by ss.
//
// A rule file gives them: the byte, and then what it becomes. A rule that gives fewer bytes than one before
// it leaves the others as they were. Stored: u32 256, u32 4, then four bytes for each byte, of which the
// first always counts and the others up to a zero byte.
#pragma once

#include <array>

#include "language/framework/fynprotocols.h"

class FynCanonizerOneByteToMany {
 public:
  static constexpr std::uint32_t most = 4;
  static constexpr std::size_t storedSize = 8 + 256 * most;

  FynCanonizerOneByteToMany();
  VykMsg* load(const VykString& fileName);
  void set(unsigned char byte, std::string_view becomes);
  // From the position, which stays. Without memory the text does too.
  VykMsg* expand(FynTextBuffer& text) const;
  void storeOn(FynPackedBuffer& out) const;
  VykMsg* restoreFrom(FynPackedBuffer& in);

 private:
  void countLengths();

  std::array<std::array<unsigned char, most>, 256> entries_{};
  std::array<std::uint8_t, 256> lengths_{};
};

class FynCanonizer1ToMult8 final : public FynCanonizer {
 public:
  explicit FynCanonizer1ToMult8(const FynCanonizerOneByteToMany& expander = {});
  FynLocale locale() const override;
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  bool changesSize() const override { return true; }
  VykMsg* canonize(FynTextBuffer& text) override { return expander_.expand(text); }

 protected:
  std::size_t dataSize() const override { return FynCanonizerOneByteToMany::storedSize; }
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  FynCanonizerOneByteToMany expander_;
};
