#include "language/framework/fynwordscanstd8bit.h"

#include <algorithm>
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

// Most words end within sixteen bytes, which are looked at all at once: the processor cannot guess where a
// word ends, and a wrong guess costs more than these look-ups.
VykMsg* FynWordScanStd8Bit::nextWord(std::string_view text, std::size_t& position, Word& word) {
  std::size_t start = position, end = start;
  if (text.size() - position > 16) {
    std::uint32_t window = 0;  // a bit for each byte, the first one on top
    for (std::size_t i = 0; i < 16; ++i) {
      window = 2 * window + isWordCharacter_[static_cast<unsigned char>(text[position + i])];
    }
    window <<= 16;
    const int gap = std::min(std::countl_zero(window), 16);
    start += static_cast<std::size_t>(gap);
    end = start + static_cast<std::size_t>(std::countl_one(window << gap));
  }
  if (end == start || end == position + 16) {
    const auto isWord = [&](std::size_t at) {
      return isWordCharacter_[static_cast<unsigned char>(text[at])] != 0;
    };
    while (start < text.size() && !isWord(start)) ++start;
    end = std::max(start, end);
    while (end < text.size() && isWord(end)) ++end;
  }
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
  for (std::uint8_t& is : isWordCharacter_) is = is != 0;  // nextWord makes bits of them
  return nullptr;
}
