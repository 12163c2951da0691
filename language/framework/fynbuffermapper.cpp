/*
 * Lays a table of code pairs over a map that begins as the identity, and writes back just the
 * pairs that differ from it, closed by an end line that the reader understands.
 */
#include "language/framework/fynbuffermapper.h"

#include <string>

#include "platform/fynnumericliteral.h"
#include "platform/fyntextbuffer.h"
#include "resources/lss.h"

VykMsg* FynBufferMapper::load(FynDefFile& file) {
  static constexpr const char* className = "FynBufferMapper";
  const auto size = static_cast<std::int32_t>(map_.size());
  int lines = 0;
  for (std::string line; file.readLogicalLine(line, lines);) {
    FynTextBuffer text{std::string_view(line)};
    VykString field;
    text.nextToken(field, nullptr, 0, 0);
    const std::int32_t from = FynNumericLiteral(field);
    if (text.nextToken(field, nullptr, 0, 0) == 0) {
      return VykError(LSS_VALUE_MISSING, className, "Decimal map-to value", line);
    }
    const std::int32_t to = FynNumericLiteral(field);
    // Stands before the range check, so that -1 ends the table and is no error. The second field
    // has been demanded by then, so an end line needs two numbers as well, as in "-1 -1".
    if (from < 0 || to < 0) break;
    if (from >= size || to >= size) {
      return VykError(LSS_VALUE_OVERFLOW_MAX, className, from >= size ? "character code" : "map-to code",
                      line, size);
    }
    map_[static_cast<std::size_t>(from)] = static_cast<unsigned char>(to);
  }
  return nullptr;
}

void FynBufferMapper::write(std::FILE* stream) const {
  if (!stream) return;
  for (std::size_t from = 0; from < map_.size(); ++from) {
    const int to = map_[from];
    // A new mapper already maps such a byte to itself, so nothing is lost when the table is read
    // into one.
    if (from == map_[from]) continue;
    std::fprintf(stream, "%zu\t%d\t# Mapped to char: '%c'\n", from, to, to >= 32 && to <= 126 ? to : '?');
  }
  std::fputs("-1\t-1\t# End of table.\n", stream);
  std::fflush(stream);
}
