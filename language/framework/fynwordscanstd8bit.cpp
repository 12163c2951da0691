#include "language/framework/fynwordscanstd8bit.h"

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

VykMsg* FynWordScanStd8Bit::nextWord(std::string_view text, std::size_t& position, Word& word) {
  const auto isWord = [&](std::size_t at) {
    return isWordCharacter_[static_cast<unsigned char>(text[at])] != 0;
  };
  std::size_t start = position;
  while (start < text.size() && !isWord(start)) ++start;
  std::size_t end = start;
  while (end < text.size() && isWord(end)) ++end;
  word = {start, end, start < end && end == text.size()};
  position = end;
  return nullptr;
}

VykMsg* FynWordScanStd8Bit::storeData(FynPackedBuffer& out) const {
  qoPackPutBytes(out, isWordCharacter_.data(), isWordCharacter_.size());
  return nullptr;
}

VykMsg* FynWordScanStd8Bit::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  qoPackGetBytes(in, isWordCharacter_.data(), isWordCharacter_.size());
  return nullptr;
}
