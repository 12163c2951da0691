// The fields of a database, and the options that an application changes.
#include <cctype>
#include <string>

#include "engine/api/boundary.h"
#include "platform/fynhost.h"
#include "platform/qostring.h"
#include "schema/fyncharmap.h"
#include "schema/fynfieldnames.h"

namespace {

std::int32_t countOf(FynClientDatabase& database) {
  return static_cast<std::int32_t>(database.fields().size());
}

// The database itself, or that one of several which has the most fields; null when none is open.
FynClientDatabase* withMostFields(const FynMembers& members) {
  FynClientDatabase* best = nullptr;
  for (FynClientDatabase* member : members) {
    // Of several with equally many fields the first one stays. Calls on the same members thus
    // agree on one database, whose numbers and cursor they use.
    if (!best || countOf(*member) > countOf(*best)) best = member;
  }
  return best;
}

template <typename Function>
int withFields(sDatabase* handle, std::int32_t message, Function&& function) noexcept {
  return FynCall(0, [&] {
    if (!handle) {
      sMessage(fynInternal, message);
      return 0;
    }
    // With several databases the function sees just this one. Field numbers that an application
    // gets, and its place in the list, belong to it.
    FynClientDatabase* best = withMostFields(FynMembers(handle, FynNeeds::settings));
    return best ? function(*best) : 0;
  });
}

void fill(FynClientDatabase& database, std::int32_t number, sFLDtag& field) {
  // Numbers begin at 1 and places at 0. The number isn't checked here; callers pass one from 1 to
  // countOf().
  const FynField& stored = database.fields()[static_cast<std::size_t>(number) - 1];
  field = {};
  field.number = number;
  FynPut(field.name, stored.name);
  field.display = stored.display;
  field.search = stored.search;
  field.title = stored.title;
  field.indexed = stored.indexed;
  field.hypertext = stored.hypertext;
  field.key = stored.key;
}

VykMsg* mark(FynClientDatabase& database, std::int32_t number, std::int32_t attribute, bool on) {
  // The number may come straight from the application, as in sModFldDB, so it is checked before it
  // is used.
  if (number < 1 || number > countOf(database)) return VykError(FYN_INVALID_FIELDID, number);
  return database.markField(static_cast<std::size_t>(number), attribute, on);
}

// The number of a field in another database, which may have others; 0 when it has none of that name.
std::int32_t sameField(FynClientDatabase& database, std::int32_t number, FynClientDatabase& other) {
  if (number < 1 || number > countOf(database)) return 0;
  const VykString& name = database.fields()[static_cast<std::size_t>(number) - 1].name;
  const auto found = std::ranges::find(other.fields(), name, &FynField::name);
  // The place counts from 0, hence the 1 added; this leaves 0 free for a name that isn't there.
  return found == other.fields().end() ? 0 : static_cast<std::int32_t>(found - other.fields().begin()) + 1;
}

// A word of an option may be cut short, and stands in any case; nothing follows it but a blank.
bool isKeyword(std::string_view word, std::string_view keyword) {
  word = word.substr(0, word.find_first_of(" \t"));
  // An empty word would be the beginning of any keyword, so it is refused. `auto` fits AUTOSTEM;
  // `autostems` is longer than it and doesn't.
  if (word.empty() || word.size() > keyword.size() || std::isdigit(static_cast<unsigned char>(word[0])))
    return false;
  return std::ranges::equal(
      word, keyword.substr(0, word.size()), {},
      [](char c) { return FynCharMap::fold(static_cast<unsigned char>(c)); },
      [](char c) { return FynCharMap::fold(static_cast<unsigned char>(c)); });
}

// What the keyword of an option is about; 0 for none.
std::int32_t attributeOf(std::string_view word) {
  // Tried in this order, so a word cut so short that it fits several keywords means the first of
  // them.
  if (isKeyword(word, FynSystemString(displayOptionLine))) return SCHEMA_KEY_Display;
  if (isKeyword(word, FynSystemString(searchOptionLine))) return SCHEMA_KEY_Search;
  return isKeyword(word, FynSystemString(titleOptionLine)) ? SCHEMA_KEY_Title : 0;
}

bool setFields(FynClientDatabase& database, std::int32_t attribute, bool on, std::string_view names) {
  constexpr std::int32_t most = 20;
  std::vector<std::int32_t> numbers(FynSchema_Db::mostFields);
  std::int32_t count = countOf(database);
  if (isKeyword(names, "ALL")) {
    for (std::int32_t i = 0; i < count; ++i) numbers[static_cast<std::size_t>(i)] = i + 1;
  } else {
    count = FynParseFieldList(database.settings(), database.languageSystem(), names, numbers);
    // The limit holds for lists of names, not for ALL. Of 25 names the first 20 are set, after a
    // warning.
    if (count > most) {
      database.handler().warning(FynSystemString(tooManyFieldsLine).view(), most);
      count = most;
    }
  }
  for (std::int32_t i = 0; i < count; ++i) {
    const std::int32_t number = numbers[static_cast<std::size_t>(i)];
    // Stops at the first field that can't be set. Those before it have already been changed and
    // stay so.
    if (FynSucceeds([&] { return mark(database, number, attribute, on); })) continue;
    database.handler().internal(1726, number);
    return false;
  }
  return true;
}

bool setOption(FynClientDatabase& database, std::string_view option) {
  // find_first_not_of gives npos for an option of nothing but blanks; min() then removes all of
  // it, and the missing colon is reported below.
  option.remove_prefix(std::min(option.find_first_not_of(" \t\r\n"), option.size()));
  const std::size_t colon = option.find(':');
  if (colon == option.npos) {
    database.handler().warning(FynSystemString(needsColonLine).view(), option);
    return false;
  }
  std::string_view word = option.substr(0, colon);
  const std::string value(option.substr(colon + 1));
  if (isKeyword(word, "AUTOSTEM")) {
    // atoi gives 0 for a value that doesn't begin with a number.
    return FynSucceeds(
        [&] { return database.settings().change(SCHEMA_KEY_QueryStemming, std::atoi(value.c_str())); });
  }
  std::int32_t attribute = attributeOf(word);
  bool on = true;
  const VykString negation = FynSystemString(negationLine);
  // The whole word is tried first, so that a keyword which itself begins like the negation isn't
  // cut. Only then is the negation taken off: if it has two letters, the keyword begins at the
  // third.
  if (attribute == 0 && VykString(word.substr(0, negation.length())).compareTo(negation, true) == 0) {
    attribute = attributeOf(word.substr(std::min<std::size_t>(negation.length(), word.size())));
    on = false;
  }
  if (attribute != 0) return setFields(database, attribute, on, value);
  database.handler().internal(1724);
  return false;
}

}  // namespace

int sNumFldDB(sDatabase* handle) {
  return withFields(handle, 2690, countOf);
}

int sSeekFldDB(sDatabase* handle, int whence, int offset) {
  return withFields(handle, 2691, [&](FynClientDatabase& database) {
    if (whence >= QOSEEK_SET && whence <= QOSEEK_END) {
      // A negative result of qoListSeek becomes 0, since the application is to see no other sign
      // of failure.
      return std::max(qoListSeek(countOf(database), database.session.field, whence, offset), 0);
    }
    VykReportWarning(VykError(FYN_INVALID_SEEK_POS));
    return 0;
  });
}

int sGetFldDB(sDatabase* handle, sFLDtag* field) {
  return withFields(handle, 2692, [field](FynClientDatabase& database) {
    // The cursor is the number of the field given last, 0 at the start. With three fields the
    // calls give 1, 2 and 3, and the fourth gives 0 and leaves the cursor at 3.
    if (!field || database.session.field >= countOf(database)) return 0;
    fill(database, ++database.session.field, *field);
    return 1;
  });
}

int sFindFldDB(sDatabase* handle, const char* name, sFLDtag* field) {
  return withFields(handle, 2693, [&](FynClientDatabase& database) {
    // The name is brought into canonical form before it is compared with the stored names; a null
    // name is looked up as an empty one.
    const VykString wanted = database.languageSystem().canonicalName(name ? name : "");
    for (std::int32_t number = 1; number <= countOf(database); ++number) {
      if (database.fields()[static_cast<std::size_t>(number) - 1].name != wanted) continue;
      // One before the field that was found, so that the next sGetFldDB gives this same field.
      database.session.field = number - 1;
      if (field) fill(database, number, *field);
      return 1;
    }
    return 0;
  });
}

int sModFldDB(sDatabase* handle, const sFLDtag* field) {
  return FynCall(0, [&] {
    if (!handle) sMessage(fynInternal, 2694);
    if (!handle || !field) return 0;
    const FynMembers members(handle, FynNeeds::settings);
    FynClientDatabase* asked = withMostFields(members);
    return members.sum([&](FynClientDatabase& member) {
      // The number counts in the database with the most fields, from which sGetFldDB took it. In
      // another one the same field may be the fifth instead of the second, so it is looked up
      // there by name.
      const std::int32_t number = &member == asked ? field->number : sameField(*asked, field->number, member);
      // A member without such a field is passed over in silence. The database that was asked goes
      // on even with 0, so that mark() reports the wrong number.
      return int{(number != 0 || &member == asked) && FynSucceeds([&]() -> VykMsg* {
                   // The three attributes are set one after the other up to the first failure;
                   // those set before it stay changed.
                   VykMsg* cause = mark(member, number, SCHEMA_KEY_Display, field->display != 0);
                   if (!cause) cause = mark(member, number, SCHEMA_KEY_Search, field->search != 0);
                   if (!cause) cause = mark(member, number, SCHEMA_KEY_Title, field->title != 0);
                   return cause;
                 })};
    }) > 0
               ? 1
               : 0;
  });
}

int sSetOptDB(sDatabase* handle, const char* option) {
  return FynCall(0, [&] {
    if (!option) return 0;
    const auto set = [option](FynClientDatabase& member) { return int{setOption(member, option)}; };
    // Each member reads the option on its own, as names stand for different numbers in each. One
    // that takes it is enough for a 1, even if others have refused it.
    return FynMembers(handle, FynNeeds::settings).sum(set) > 0 ? 1 : 0;
  });
}
