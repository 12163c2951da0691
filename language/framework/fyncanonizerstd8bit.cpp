/*
 * Replaces each byte of a text by the one that a map of 256 entries gives for it, so the length
 * stays the same. The map is read from a rule file by a loader, or restored byte for byte from a
 * packed buffer. Canonizing is then one lookup for each byte from the text's position to its end.
 */
#include "language/framework/fyncanonizerstd8bit.h"

#include <numeric>

#include "language/framework/fynrulefile.h"
#include "resources/lss.h"

FynCharMapLoader::FynCharMapLoader() {
  std::iota(map_.begin(), map_.end(), static_cast<unsigned char>(0));
}

VykMsg* FynCharMapLoader::load(const VykString& fileName) {
  // The limits of two and two make a line such as "a A B" an error.
  return FynReadRules(fileName, 2, 2, [this](auto values) { map_[values[0]] = values[1]; });
}

FynCanonizer_Std8Bit::FynCanonizer_Std8Bit(const FynCharMapLoader::Map& map)
    : FynCanonizer(OLI_SUBPROTO_LSS_Standard8Bit, LSS_Std8Bit_Canonizer_NAME, LSS_Std8Bit_Canonizer_INFO),
      map_(map) {}

FynLocale FynCanonizer_Std8Bit::locale() const {
  return {{}, {}, VykResultString(LSS_ISO_8859_1, true)};
}

VykMsg* FynCanonizer_Std8Bit::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  VykString fileName;
  if (VykMsg* message = findDataFile(path, parameter(definition).string(), fileName)) return message;
  // A fresh loader starts from the identity, so earlier rules do not linger, and map_ is replaced
  // only once the whole file has been read without an error.
  FynCharMapLoader loader;
  if (VykMsg* message = loader.load(fileName)) return message;
  map_ = loader.map();
  return nullptr;
}

// The cast to unsigned char matters where char is signed: 0xE1 would otherwise index the map with
// -31 in place of 225.
VykMsg* FynCanonizer_Std8Bit::canonize(FynTextBuffer& text) {
  char* const end = text.data() + text.length();
#pragma GCC unroll 8
  for (char* byte = text.data() + text.position(); byte != end; ++byte) {
    *byte = static_cast<char>(map_[static_cast<unsigned char>(*byte)]);
  }
  return nullptr;
}

VykMsg* FynCanonizer_Std8Bit::storeData(FynPackedBuffer& out) const {
  qoPackPutBytes(out, map_.data(), map_.size());
  return nullptr;
}

VykMsg* FynCanonizer_Std8Bit::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  qoPackGetBytes(in, map_.data(), map_.size());
  return nullptr;
}
