#include "language/framework/fynwordscanstd8bit.h"

#include <bit>

#include "language/framework/fynrulefile.h"
#include "resources/lss.h"

FynWordScanStd8Bit::FynWordScanStd8Bit()
    : FynWordScannerProtocol(OLI_SUBPROTO_LSS_Standard8Bit, LSS_Std8Bit_WordScan_NAME,
                             LSS_Std8Bit_WordScan_INFO) {
  for (std::size_t c = 0; c < isWordCharacter_.size(); ++c) {
    isWordCharacter_[c] =
        (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == 160 || c >= 192;
  }
}

VykMsg* FynWordScanStd8Bit::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  if (definition.value().at(2).isEmpty()) return nullptr;
  VykString fileName;
  if (VykMsg* message = findDataFile(path, definition, fileName)) return message;
  isWordCharacter_.fill(0);
  return FynReadRules(fileName, 1, 1, [this](auto values) { isWordCharacter_[values[0]] = 1; });
}

// Takes eight bytes at once where it can: the processor cannot guess where a word ends, and a wrong guess
// costs more than eight look-ups.
std::size_t FynWordScanStd8Bit::endOfWord(std::string_view text, std::size_t end) const {
  for (; end + 8 <= text.size(); end += 8) {
    unsigned wordCharacters = 0;
    for (std::size_t i = 0; i < 8; ++i) {
      wordCharacters = 2 * wordCharacters + isWordCharacter_[static_cast<unsigned char>(text[end + i])];
    }
    if (wordCharacters != 0xFF) {
      return end + static_cast<std::size_t>(std::countl_one(static_cast<unsigned char>(wordCharacters)));
    }
  }
  while (end < text.size() && isWordCharacter(text[end])) ++end;
  return end;
}

VykMsg* FynWordScanStd8Bit::nextWord(std::string_view text, std::size_t& position, Word& word) {
  std::size_t start = position;
  while (start < text.size() && !isWordCharacter(text[start])) ++start;
  position = endOfWord(text, start);
  word = {start, position, start < position && position == text.size()};
  return nullptr;
}

VykMsg* FynWordScanStd8Bit::storeData(FynPackedBuffer& out) const {
  qoPackPutBytes(out, isWordCharacter_.data(), isWordCharacter_.size());
  return nullptr;
}

VykMsg* FynWordScanStd8Bit::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  qoPackGetBytes(in, isWordCharacter_.data(), isWordCharacter_.size());
  for (std::uint8_t& is : isWordCharacter_) is = is != 0;  // endOfWord adds them up
  return nullptr;
}
