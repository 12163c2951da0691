// FynCanonizer_Std8Bit: the canonizer that replaces each byte by another one.
//
// A rule file gives the replacements: the byte, and what it becomes. Stored: the 256 bytes of the map.
#pragma once

#include <array>

#include "language/framework/fynprotocols.h"

// What each byte becomes; each stays what it is until a rule says otherwise.
class FynCharMapLoader {
 public:
  using Map = std::array<unsigned char, 256>;

  FynCharMapLoader();
  // Where it fails, the rules before the bad one hold.
  VykMsg* load(const VykString& fileName);
  const Map& map() const { return map_; }

 private:
  Map map_;
};

class FynCanonizer_Std8Bit final : public FynCanonizer {
 public:
  explicit FynCanonizer_Std8Bit(const FynCharMapLoader::Map& map = FynCharMapLoader().map());
  FynLocale locale() const override;
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  bool changesSize() const override { return false; }
  VykMsg* canonize(FynTextBuffer& text) override;

 protected:
  std::size_t dataSize() const override { return map_.size(); }
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  FynCharMapLoader::Map map_;
};
