/*
 * Turns the names an application gives into field numbers, and marks which fields can be searched.
 * FynParseFieldList cuts its text into names, has them made canonical and asks FynFieldIndex for
 * the numbers. That one goes through the fields in order and leaves the comparison to matches.
 * Nothing is kept between calls.
 */
#include "schema/fynfieldnames.h"

#include <algorithm>

#include "platform/vykerrorprocessor.h"
#include "resources/fyn.h"
#include "schema/fyncharmap.h"

namespace {

constexpr std::size_t longestGiven = 30;
constexpr std::string_view separators = " \t\n\v\f\r,";

bool isIgnored(char c) {
  return c == '_' || c == '/';
}
unsigned char fold(char c) {
  return FynCharMap::fold(static_cast<unsigned char>(c));
}

// Whether `given` is the name of the field or a beginning of it, which ends at `matched`.
bool matches(std::string_view fieldName, std::string_view given, std::size_t& matched) {
  std::size_t g = 0;
  matched = 0;
  // Ignored characters are stepped over on one side at a time. "tit" against "TI_TLE" passes the
  // '_' and stops with matched at 4, which leaves "LE".
  while (g < given.size() && matched < fieldName.size()) {
    if (isIgnored(given[g])) {
      ++g;
    } else if (isIgnored(fieldName[matched])) {
      ++matched;
    } else if (fold(given[g++]) != fold(fieldName[matched++])) {
      return false;
    }
  }
  return g == given.size();
}

}  // namespace

std::int32_t FynFieldIndex(const FynSchema_Db& schema, std::string_view name) {
  // Without this, a name with nothing to compare would pass as a beginning of the first field.
  if (std::all_of(name.begin(), name.end(), isIgnored)) return -2;
  std::int32_t number = 0, beginning = -2;
  for (const FynSchemaElt& field : FynSchemaEltIterator(schema.fields())) {
    ++number;
    const VykString fieldName = field.string();
    std::size_t matched = 0;
    if (!matches(fieldName, name, matched)) continue;
    const std::string_view rest = fieldName.view().substr(matched);
    if (std::all_of(rest.begin(), rest.end(), isIgnored)) return number;
    // The first beginning is kept while the search for a whole name goes on: with TITLEPAGE and
    // TITLE, "title" gives 2 and "tit" gives 1.
    if (beginning == -2) beginning = number;
  }
  return beginning;
}

std::int32_t FynParseFieldList(const FynSchema_Db& schema, FynNameCanonizer& canonizer, std::string_view text,
                               std::span<std::int32_t> numbers) {
  std::size_t found = 0;
  for (;;) {
    text.remove_prefix(std::min(text.find_first_not_of(separators), text.size()));
    if (text.empty()) return static_cast<std::int32_t>(found);
    const std::string_view name = text.substr(0, text.find_first_of(separators));
    text.remove_prefix(name.size());
    if (name.size() > longestGiven) VykReportWarning(VykError(FYN_FIELDNAME_TOO_LONG, name, longestGiven));
    const std::int32_t number = FynFieldIndex(schema, canonizer.canonicalName(name.substr(0, longestGiven)));
    if (number < 1) {
      VykReportWarning(VykError(FYN_NOT_FIELDNAME, name));
    } else if (found++ < numbers.size()) {
      // found has gone up even when there is no room: five known names and room for three write
      // three numbers and return 5.
      numbers[found - 1] = number;
    }
  }
}

bool FynFieldBitmap(const FynSchema_Db& schema, std::span<char> bits) {
  const FynSchemaElt& fields = schema.fields();
  if (fields.isNil() || bits.size() <= fields.count()) return false;
  bits[0] = '1';
  for (std::size_t i = 1; i <= fields.count(); ++i) {
    bits[i] = schema.isMarked(i, SCHEMA_KEY_Search) ? '1' : '0';
  }
  return true;
}
