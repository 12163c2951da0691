/*
 * Counts the pairs of line feeds in a range of 8-bit text and tells whether the range ends in half
 * of one.
 */
#include "language/framework/fynparascanstd8bit.h"

#include "resources/lss.h"

FynParaScanStd8Bit::FynParaScanStd8Bit()
    : FynParagraphScanner(OLI_SUBPROTO_LSS_Standard8Bit, LSS_Std8Bit_ParaScanner_NAME,
                          LSS_Std8Bit_ParaScanner_INFO) {}

FynLocale FynParaScanStd8Bit::locale() const {
  return {{}, {}, VykResultString(LSS_ISO_8859_1, true)};
}

FynParagraphScanner::Markers FynParaScanStd8Bit::scanParagraphs(std::string_view text, std::size_t from,
                                                                std::size_t to) const {
  Markers markers{};
  const std::string_view range = text.substr(0, to);
  // In "a\n\nb" the line feed at 1 moves `at` to 2, which ends the marker; the search resumes at
  // 3, so no byte serves twice.
  for (std::size_t at = range.find('\n', from); at != range.npos; at = range.find('\n', at + 1)) {
    if (++at == range.size()) {
      markers.pending = true;
      break;
    }
    if (range[at] != '\n') continue;
    ++markers.count;
    markers.lastEnd = at;
  }
  return markers;
}
