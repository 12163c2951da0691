/*
 * Finds words with a table that holds 1 for each word character and 0 for the others. The
 * constructor fills in the defaults, createFromDef may replace them from a rule file, and
 * storeData and restoreData carry the table over as plain bytes. The entries must be 0 or 1,
 * because nextWords puts them together as bits.
 */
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
  if (VykMsg* message = findDataFile(path, parameter(definition).string(), fileName)) return message;
  // The file's characters replace the defaults. Clearing comes after the search, so a file that is
  // not found leaves the table as it was.
  isWordCharacter_.fill(0);
  return FynReadRules(fileName, 1, 1, [this](auto values) { isWordCharacter_[values[0]] = 1; });
}

// Looks at 64 bytes at once and then only at the places where a word begins or ends.
std::size_t FynWordScanStd8Bit::nextWords(std::string_view text, std::size_t& position,
                                          std::span<Word> words) const {
  constexpr std::size_t blockSize = 64;
  std::size_t count = 0, start = 0;
  bool inWord = false;
  for (std::size_t block = position; block < text.size(); block += blockSize) {
    std::uint64_t characters = 0;  // a bit for each byte of a word, the first byte's lowest
    for (std::size_t i = std::min(blockSize, text.size() - block); i-- > 0;) {
      characters = 2 * characters + isWordCharacter_[static_cast<unsigned char>(text[block + i])];
    }
    // A bit is set where a byte differs from the one before it in being part of a word; inWord
    // stands in for the byte before the block. For "ab c", 1011 ^ 10110 gives 11101: edges at 0,
    // 2, 3 and 4, hence the words 0 to 2 and 3 to 4.
    for (std::uint64_t edges = characters ^ (2 * characters + inWord); edges != 0; edges &= edges - 1) {
      const std::size_t edge = block + static_cast<std::size_t>(std::countr_zero(edges));
      inWord = !inWord;
      if (inWord) {
        start = edge;
        continue;
      }
      words[count++] = {start, edge, edge == text.size()};
      if (count == words.size()) {
        // The byte at edge is no word character, or the text ends there, so the next call can
        // begin outside a word.
        position = edge;
        return count;
      }
    }
  }
  position = text.size();
  // A full span has returned above, so there is room for this one, provided that words was not
  // empty. Outside a word it is an empty entry at the end of the text.
  words[count++] = {inWord ? start : position, position, inWord};
  return count;
}

VykMsg* FynWordScanStd8Bit::storeData(FynPackedBuffer& out) const {
  qoPackPutBytes(out, isWordCharacter_.data(), isWordCharacter_.size());
  return nullptr;
}

VykMsg* FynWordScanStd8Bit::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  qoPackGetBytes(in, isWordCharacter_.data(), isWordCharacter_.size());
  for (std::uint8_t& is : isWordCharacter_) is = is != 0;  // nextWords makes bits of them
  return nullptr;
}
