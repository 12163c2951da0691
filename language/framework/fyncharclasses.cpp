/*
 * Gives classes of characters their numbers and assigns a class to each byte. The names are kept
 * in a vector whose index is the code, so looking up a name is a search and looking up a code is
 * an access. The list of names has to be complete before a mapper reads its table, since each line
 * there names a class that must already be known. Both readers take one logical line at a time and
 * stop at the first fault.
 */
#include "language/framework/fyncharclasses.h"

#include <algorithm>
#include <string>

#include "platform/fynnumericliteral.h"
#include "platform/fyntextbuffer.h"
#include "resources/lss.h"

namespace {

constexpr const char* namesClass = "FynCharClassNames";
constexpr const char* mapperClass = "FynCharClassMapper";

}  // namespace

// The order has to match the enum Code, because the position of a name is its code.
FynCharClassNames::FynCharClassNames() {
  for (const std::int32_t name : {LSS_KEY_Invalid, LSS_KEY_EndRule, LSS_KEY_Break, LSS_KEY_EndBuff}) {
    names_.push_back(VykResultString(name, true));
  }
}

int FynCharClassNames::indexOf(std::string_view name) const {
  const auto found = std::find(names_.begin(), names_.end(), name);
  return found == names_.end() ? -1 : static_cast<int>(found - names_.begin());
}

// All checks come before a lasting change: the list grows only for a code beyond its end, and the
// slot made there is empty. With four names, code 7 makes the count 8 and leaves 4 to 6 without a
// name.
VykMsg* FynCharClassNames::insert(std::size_t code, const VykString& name) {
  if (const int old = indexOf(name); old >= 0) return VykError(LSS_INSERT_NAME, namesClass, name, code, old);
  if (code >= most) return VykError(LSS_TBLDTOK_CLASSCODE_VALUE, name, code);
  if (code >= count()) names_.resize(code + 1);
  if (!names_[code].empty()) return VykError(LSS_INSERT_CODE, namesClass, code, name, names_[code]);
  names_[code] = name;
  return nullptr;
}

FynSchemaElt FynCharClassNames::toAssocList() const {
  FynSchemaElt list = FynSchemaElt::make(FynSchemaElt::assocListKind);
  for (std::size_t code = 0; code < count(); ++code) {
    if (!names_[code].empty()) list.set(names_[code], static_cast<std::int32_t>(code));
  }
  return list;
}

VykMsg* FynCharClassNames::loadNames(FynDefFile& file) {
  int lines = 0;
  for (std::string name; file.readLogicalLine(name, lines);) {
    // Tested before the search for duplicates, which would find EndRule among the built-in names
    // and report it.
    if (name == names_[endRule].view()) break;
    if (indexOf(name) >= 0) return VykError(LSS_VALUE_ALREADY_EXISTS, namesClass, name);
    // The count is the next free code. With four built-in names, 252 more fit before insert()
    // refuses code 256.
    if (VykMsg* message = insert(count(), VykString(name))) return message;
  }
  return nullptr;
}

FynCharClassMapper::FynCharClassMapper() {
  map_.fill(FynCharClassNames::separator);
  map_[0] = FynCharClassNames::endBuff;
}

VykMsg* FynCharClassMapper::loadMap(FynDefFile& file, const FynCharClassNames& names) {
  int lines = 0;
  for (std::string line; file.readLogicalLine(line, lines);) {
    FynTextBuffer text{std::string_view(line)};
    VykString field;
    text.nextToken(field, nullptr, 0, 0);
    const std::int32_t character = FynNumericLiteral(field);
    // The end is recognized before a second field is asked for, so "-1" or "EndRule" may stand
    // alone in its line.
    if (character < 0 || field == names.at(FynCharClassNames::endRule)) break;
    if (text.nextToken(field, nullptr, 0, 0) == 0) {
      return VykError(LSS_MISSING_CLASSNAME, mapperClass, character, line);
    }
    // Negative numbers have left the loop above, so what passes here is an index from 0 to 255.
    if (character >= static_cast<std::int32_t>(map_.size())) {
      return VykError(LSS_LARGE_CHARCODE, mapperClass, character, line, map_.size(),
                      VykString::hex(static_cast<std::uint32_t>(map_.size()), false));
    }
    const int code = names.indexOf(field);
    if (code < 0) return VykError(LSS_CHARCLASSNAME, mapperClass, field, line);
    // The cast loses nothing, as the names stop at 256 codes. If a character comes twice, the
    // later line wins.
    map_[static_cast<std::size_t>(character)] = static_cast<std::uint8_t>(code);
  }
  return nullptr;
}
