/*
 * Turns the lines of a database definition into entries of result_. A line goes to
 * fieldDefinition, which adds a field or leaves the line to keywordLine; that one picks a handler
 * by the first word and gives it the text behind the "=" together with the line number for
 * messages. The handlers check the value before they file it, many of them after checkRedefinition
 * has made sure that the key is still free. A null return means success, and any message ends the
 * work on that line.
 */
#include "schema/fyndeffileparser.h"

#include <algorithm>
#include <string>
#include <vector>

#include "platform/fynhost.h"
#include "schema/fyndeffile.h"
#include "schema/fynschema.h"

namespace {

using Elt = FynSchemaElt;

constexpr std::string_view blanks = " \t\r\n";
constexpr std::string_view listSeparators = " \t\r\n,=:";

std::string_view strip(std::string_view text, std::string_view set = blanks) {
  text.remove_prefix(std::min(text.find_first_not_of(set), text.size()));
  return text.substr(0, text.find_last_not_of(set) + 1);
}

bool isLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool is(std::string_view text, std::int32_t keyword) {
  return FynSchemaKeyName(keyword).compareTo(text, true) == 0;
}

bool isFieldName(std::string_view name) {
  // In quotes any characters will do, but there must be at least one, hence the 3.
  if (name.size() >= 3 && name.front() == '"' && name.back() == '"') return true;
  const auto fits = [](char c) { return isLetter(c) || (c >= '0' && c <= '9') || c == '_' || c == '/'; };
  return !name.empty() && isLetter(name[0]) && std::all_of(name.begin(), name.end(), fits);
}

// name (LETTERS), all of it in single quotes or not.
bool isFieldDefinition(std::string_view text) {
  text = strip(text, " \t");
  if (text.starts_with('\'')) text.remove_prefix(1);
  if (text.ends_with('\'')) text.remove_suffix(1);
  // The last parenthesis opens the letters, so a quoted name can have others before it.
  const std::size_t open = text.rfind('(');
  if (open == text.npos || open == 0 || !text.ends_with(')')) return false;
  const std::string_view letters = text.substr(open + 1, text.size() - open - 2), name = text.substr(0, open);
  // Comparing the name with its stripped form asks for a blank before the parenthesis: "title
  // (ST)" fits, "title(ST)" does not. The letters can be missing, as in "title ()", which makes a
  // field without properties.
  return std::all_of(letters.begin(), letters.end(), isLetter) && strip(name, " \t") != name &&
         isFieldName(name.substr(0, name.find_last_not_of(" \t") + 1));
}

// Letters, underscores and blanks, then "=".
bool looksLikeKeywordLine(std::string_view text) {
  const std::size_t equals = text.find('=');
  return equals != text.npos && equals > 0 &&
         std::all_of(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(equals),
                     [](char c) { return isLetter(c) || c == '_' || c == ' ' || c == '\t'; });
}

// An old-style tokenizer class: Fyn...Tokenizer at the start.
bool namesTokenizerClass(std::string_view text) {
  if (!text.starts_with("Fyn")) return false;
  const auto end = std::find_if_not(text.begin(), text.end(), isLetter);
  // The search starts behind the prefix and stays within the leading letters: FynTokenizer counts,
  // Fyn2Tokenizer does not.
  return std::string_view(text.begin(), end).find("Tokenizer", 3) != text.npos;
}

}  // namespace

VykMsg* FynDefFileParser::fieldDefinition(std::string_view text, int line, bool& isField) {
  isField = isFieldDefinition(text);
  // A line that may be a keyword line is no error yet: null with isField false leaves it to be
  // tried as one. Anything else is reported here.
  if (!isField) return looksLikeKeywordLine(text) ? nullptr : VykError(SCHEMA_FLD_DEF_INVALID, line, text);

  const std::string_view definition = FynUnquote(strip(text), '\'');
  const std::size_t open = definition.rfind('(');
  const std::string_view name = FynUnquote(strip(definition.substr(0, open)), '"');
  const std::string_view attributes = definition.substr(open + 1, definition.size() - open - 2);

  static constexpr struct {
    char letter;
    std::int32_t property;
  } letters[] = {{'D', SCHEMA_KEY_Display}, {'H', SCHEMA_KEY_HyperText}, {'K', SCHEMA_KEY_Key},
                 {'N', SCHEMA_KEY_NoIndex}, {'S', SCHEMA_KEY_Search},    {'T', SCHEMA_KEY_Title}};
  Elt field{VykString(name)};
  for (const char c : attributes) {
    // Clearing the bit 0x20 makes the letter upper case, 's' (0x73) to 'S' (0x53). This holds for
    // letters only, and isFieldDefinition has let nothing else through.
    const auto letter = std::find_if(std::begin(letters), std::end(letters),
                                     [c](const auto& known) { return known.letter == (c & ~('a' - 'A')); });
    if (letter == std::end(letters)) {
      return VykError(SCHEMA_DB_FIELD_ATTRIB_UNKNOWN, std::string_view(&c, 1), name, line, text);
    }
    if (VykMsg* message = field.setProperty(FynSchemaKey(letter->property), 1)) return message;
  }
  // Asked once all letters are in, so that SN and NS are refused alike.
  if (!field.getProperty(FynSchemaKey(SCHEMA_KEY_Search)).isNil() &&
      !field.getProperty(FynSchemaKey(SCHEMA_KEY_NoIndex)).isNil()) {
    return VykError(SCHEMA_DB_FIELD_ATTRIB_SN_CONFLICT, name, line, text);
  }

  // No set follows the append at the end, neither for a vector that was found nor for a new one
  // that is already filed. So `fields` and result_ must share one vector; with a copy the field
  // would be lost.
  Elt fields = result_.lookup(FynSchemaKey(SCHEMA_KEY_DbFields));
  if (fields.isNil()) {
    fields = Elt::make(Elt::vectorKind);
    if (VykMsg* message = result_.set(FynSchemaKey(SCHEMA_KEY_DbFields), fields, Elt::persistent))
      return message;
  }
  return fields.append(field);
}

VykMsg* FynDefFileParser::keywordLine(std::string_view text, int line, bool& recognized, bool& warningOnly) {
  std::string_view rest = text;
  const std::string_view keyword = FynTakeWord(rest, listSeparators);
  const std::size_t equals = text.find('=');
  recognized = !keyword.empty() && equals != text.npos && equals > 0;
  warningOnly = false;
  if (!recognized) return nullptr;
  // The value starts behind the first "="; further ones are part of it.
  const Value value{strip(text.substr(equals + 1)), line};

  constexpr std::uint32_t preference = Elt::preference;
  // Set before the handlers run, since their results are returned directly: it tells the caller
  // how to take a message about one of these four keywords.
  warningOnly = is(keyword, SCHEMA_KEY_FieldList) || is(keyword, SCHEMA_KEY_Thesaurus) ||
                is(keyword, SCHEMA_KEY_HitList) || is(keyword, SCHEMA_KEY_Hide_Fields);
  if (is(keyword, SCHEMA_KEY_FieldList)) return fieldList(preference, value);
  if (is(keyword, SCHEMA_KEY_Partition)) return partition(value);
  if (is(keyword, SCHEMA_KEY_Thesaurus)) return thesaurus(preference, value);
  if (is(keyword, SCHEMA_KEY_HitList)) return hitList(value);
  if (is(keyword, SCHEMA_KEY_Stemming)) return yesNo(SCHEMA_KEY_IndexStemming, 0, value);
  if (is(keyword, SCHEMA_KEY_Hide_Fields)) return yesNo(SCHEMA_KEY_HideFieldLabels, preference, value);
  if (is(keyword, SCHEMA_KEY_Tokenizer)) return tokenizer(value);
  for (const std::int32_t key : {SCHEMA_KEY_Language, SCHEMA_KEY_Charset, SCHEMA_KEY_Territory}) {
    if (is(keyword, key)) return languageSystemEntry(key, value.text);
  }
  if (is(keyword, SCHEMA_KEY_Index_Size)) return indexSize(value);
  if (is(keyword, SCHEMA_KEY_Index_Block_Size)) return number(SCHEMA_KEY_IndexBlockSize, 0, value, 1);
  if (is(keyword, SCHEMA_KEY_Encrypted)) return yesNo(SCHEMA_KEY_Encrypted, 0, value);
  if (is(keyword, SCHEMA_KEY_PostMax)) return number(SCHEMA_KEY_PostMax, 0, value, 0);

  warningOnly = true;
  // The word behind the keyword becomes the key: with Foo before the "=" and bar behind it, Foo
  // gets the value bar. Unless FynSystemYes allows it, the keyword counts as unknown.
  if (is(keyword, SCHEMA_KEY_VYK_EXTENSION) && FynSystemYes(ownSettingsLine)) {
    return simpleValue(VykString(FynTakeWord(rest, listSeparators)), preference, value);
  }
  return VykError(SCHEMA_DB_KEYWORD_UNKNOWN, keyword, value.text, line);
}

VykMsg* FynDefFileParser::checkRedefinition(const Elt& group, const Elt& key, std::string_view keyText,
                                            int line) {
  // The first definition stays, and a later one is reported. addNamedEntry also asks this of a
  // group that is still nil, where the key has to count as free.
  return group.findEntry(key).isNil() ? nullptr : VykError(SCHEMA_DB_REDEF_SCHEMA, keyText, line);
}

VykMsg* FynDefFileParser::yesNo(std::int32_t key, std::uint32_t flags, Value value) {
  const VykString name = FynSchemaKeyName(key);
  // Comes before the look at the value, so a repeated keyword is reported as repeated even when
  // its value is bad too.
  if (VykMsg* message = checkRedefinition(result_, FynSchemaKey(key), name, value.line)) return message;
  if (value.text.empty()) return VykError(SCHEMA_DB_SIMPLEYESNO, name, value.line);
  // Only the single letters count; "Yes" written out is refused.
  const bool yes = value.text == "Y" || value.text == "y";
  if (!yes && value.text != "N" && value.text != "n") {
    return VykError(SCHEMA_DB_SIMPLEYESNOBADVAL, name, value.line, value.text);
  }
  return result_.set(FynSchemaKey(key), yes ? 1 : 0, flags);
}

VykMsg* FynDefFileParser::number(std::int32_t key, std::uint32_t flags, Value value, std::int32_t minimum) {
  const VykString name = FynSchemaKeyName(key);
  if (VykMsg* message = checkRedefinition(result_, FynSchemaKey(key), name, value.line)) return message;
  if (value.text.empty()) return VykError(SCHEMA_DB_ASSNUM, name, value.line, value.text);
  Elt number{VykString(value.text)};
  if (number.become(Elt::numberKind)) return VykError(SCHEMA_DB_ASSNUMNOTNUM, name, value.line, value.text);
  // The minimum itself is allowed: keywordLine passes 0 for PostMax, so 0 is accepted there, but 1
  // for the index block size, where 0 is refused.
  if (number.number() < minimum) {
    return VykError(SCHEMA_DB_ASSNUMUNDERFLOW, name, minimum, number.number(), value.line, value.text);
  }
  return result_.set(FynSchemaKey(key), number, flags);
}

VykMsg* FynDefFileParser::numberList(std::int32_t key, std::uint32_t flags, Value value) {
  const VykString name = FynSchemaKeyName(key);
  if (VykMsg* message = checkRedefinition(result_, FynSchemaKey(key), name, value.line)) return message;
  // The numbers gather in a local list, so a bad one leaves result_ as it was: "1, 2,,3" files
  // three numbers, "1, x" none.
  Elt numbers = Elt::make(Elt::listKind);
  std::string_view rest = value.text;
  for (std::string_view token = FynTakeWord(rest, " \t\r\n,"); !token.empty();
       token = FynTakeWord(rest, " \t\r\n,")) {
    Elt number{VykString(token)};
    if (VykMsg* cause = number.become(Elt::numberKind)) {
      return VykError(cause, SCHEMA_DB_NOTNUM, token, name, value.line, value.text);
    }
    if (VykMsg* message = numbers.append(number)) return message;
  }
  if (numbers.isEmpty()) return VykError(SCHEMA_DB_ASSOC, name, value.line, value.text);
  return result_.set(FynSchemaKey(key), numbers, flags);
}

// Takes the key as an element, not as a keyword number, because keywordLine makes it from a word
// of the file.
VykMsg* FynDefFileParser::simpleValue(const Elt& key, std::uint32_t flags, Value value) {
  if (VykMsg* message = checkRedefinition(result_, key, key.string(), value.line)) return message;
  if (value.text.empty()) return VykError(SCHEMA_DB_SIMPLEVALUEKEYWORD, value.line, value.text);
  return result_.set(key, VykString(value.text), flags);
}

VykMsg* FynDefFileParser::indexSize(Value value) {
  const std::int32_t words[] = {SCHEMA_KEY_Full, SCHEMA_KEY_Standard, SCHEMA_KEY_FieldOnly, SCHEMA_KEY_Tiny};
  // The position in the table is the value that is stored: Full is 0, Standard 1, FieldOnly 2 and
  // Tiny 3. Another order would change what the stored sizes mean.
  for (std::int32_t size = 0; size < 4; ++size) {
    if (is(value.text, words[size]))
      return result_.set(FynSchemaKey(SCHEMA_KEY_IndexSize), size, Elt::persistent);
  }
  return VykError(SCHEMA_DB_POSTTYPE, value.text, value.line);
}

VykMsg* FynDefFileParser::languageSystemEntry(std::int32_t key, std::string_view text) {
  Elt language = result_.lookup(FynSchemaKey(SCHEMA_KEY_LanguageSystem));
  const bool isNew = language.isNil();
  if (VykMsg* message = language.set(FynSchemaKey(key), VykString(text), Elt::persistent)) return message;
  // A new group is filed once its first entry is in. One that was there is changed through
  // `language` alone, which must share its content with result_ for that.
  return isNew ? result_.set(FynSchemaKey(SCHEMA_KEY_LanguageSystem), language, Elt::persistent) : nullptr;
}

// "tokenizer", "language charset" or "language territory charset"; behind a tokenizer class, only a charset.
VykMsg* FynDefFileParser::tokenizer(Value value) {
  std::vector<std::string_view> words;
  std::string_view rest = value.text;
  for (std::string_view word = FynTakeWord(rest, blanks); !word.empty(); word = FynTakeWord(rest, blanks)) {
    words.push_back(word);
  }
  const bool oldStyle = namesTokenizerClass(value.text);
  if (words.empty() || words.size() > (oldStyle ? 2 : 3)) {
    return VykError(SCHEMA_INVALID_LANGUAGE_DEF, value.line, value.text);
  }
  // Each word is filed under the key at its own position. One word is the tokenizer; two are
  // language and charset, or class and charset in the old style; with three, "a b c" puts b under
  // Territory. An old-style class that stands alone leaves its second key unused, because the loop
  // counts the words.
  std::vector<std::int32_t> keys{SCHEMA_KEY_Tokenizer};
  if (oldStyle) keys = {SCHEMA_KEY_Tokenizer, SCHEMA_KEY_Charset};
  if (!oldStyle && words.size() == 2) keys = {SCHEMA_KEY_Language, SCHEMA_KEY_Charset};
  if (words.size() == 3) keys = {SCHEMA_KEY_Language, SCHEMA_KEY_Territory, SCHEMA_KEY_Charset};
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (VykMsg* message = languageSystemEntry(keys[i], words[i])) return message;
  }
  return nullptr;
}

// Files an entry in the group of that key, which is made when there is none.
VykMsg* FynDefFileParser::addNamedEntry(std::int32_t key, std::uint32_t flags, const Elt& entry, int line) {
  Elt group = result_.lookup(FynSchemaKey(key));
  // Entries with other names can share the group: field lists a and b lie side by side, but a
  // second a is refused. The message then gives the keyword, not the name of the entry.
  if (VykMsg* message = checkRedefinition(group, entry.key(), FynSchemaKeyName(key), line)) return message;
  const bool isNew = group.isNil();
  if (VykMsg* message = group.insertEntry(entry)) return message;
  return isNew ? result_.set(FynSchemaKey(key), group, flags) : nullptr;
}

VykMsg* FynDefFileParser::fieldList(std::uint32_t flags, Value value) {
  const VykString keyword = FynSchemaKeyName(SCHEMA_KEY_FieldList);
  std::string_view rest = value.text;
  // The first word names the list and the others are its fields: "short: title, author" files
  // title and author under short. A name without fields is an error.
  const std::string_view name = FynTakeWord(rest, listSeparators);
  if (name.empty()) return VykError(SCHEMA_DB_ASSOCKEY, keyword, value.line, value.text);
  Elt names = Elt::make(Elt::listKind);
  for (std::string_view item = FynTakeWord(rest, listSeparators); !item.empty();
       item = FynTakeWord(rest, listSeparators)) {
    if (VykMsg* message = names.append(VykString(FynUnquote(item, '"')))) return message;
  }
  if (names.isEmpty()) return VykError(SCHEMA_DB_ASSOC, keyword, value.line, value.text);
  return addNamedEntry(SCHEMA_KEY_FieldList, flags, Elt(VykString(name), names), value.line);
}

VykMsg* FynDefFileParser::defaultFieldList(Value value) {
  // Differs from a FieldList line in two ways: the entry is persistent as well, and a message is
  // wrapped in one that shows the whole value.
  VykMsg* cause = fieldList(Elt::preference | Elt::persistent, value);
  return cause ? VykError(cause, SCHEMA_DB_FIELDLIST, value.line, value.text) : nullptr;
}

VykMsg* FynDefFileParser::thesaurus(std::uint32_t flags, Value value) {
  const VykString keyword = FynSchemaKeyName(SCHEMA_KEY_Thesaurus);
  if (value.text.empty()) return VykError(SCHEMA_DB_ASSOC, keyword, value.line, value.text);
  std::string_view rest = value.text;
  // Split at blanks only, so that a ":" or "," can be part of the file name; listSeparators would
  // cut it there.
  const std::string_view name = FynUnquote(FynTakeWord(rest, blanks), '"'),
                         file = FynUnquote(FynTakeWord(rest, blanks), '"');
  if (name.empty()) return VykError(SCHEMA_DB_ASSOCKEY, keyword, value.line, value.text);
  if (file.empty()) return VykError(SCHEMA_DB_ASSOCVALUE, keyword, value.line, value.text);
  if (!FynTakeWord(rest, blanks).empty())
    return VykError(SCHEMA_DB_ASSOCEXTRA, keyword, value.line, value.text);
  return addNamedEntry(SCHEMA_KEY_Thesaurus, flags, Elt(VykString(name), VykString(file)), value.line);
}

VykMsg* FynDefFileParser::hitList(Value value) {
  const Elt& key = FynSchemaKey(SCHEMA_KEY_HitList);
  if (VykMsg* message = checkRedefinition(result_, key, key.string(), value.line)) return message;
  std::string_view rest = value.text;
  const std::string_view kind = FynTakeWord(rest, listSeparators);
  if (kind.empty()) return VykError(SCHEMA_DB_HITLIST_KIND_MISSING, value.line, value.text);

  const std::int32_t kinds[] = {SCHEMA_KEY_Hierarchy, SCHEMA_KEY_Fields, SCHEMA_KEY_Container,
                                SCHEMA_KEY_File};
  // The position in the table is the code that is stored first. Only 0 (Hierarchy) and 3 (File)
  // take a file name behind it, so their list has two items and that of 1 or 2 just the code.
  std::int32_t code = 0;
  while (code < 4 && !is(kind, kinds[code])) ++code;
  if (code == 4) return VykError(SCHEMA_DB_HITLIST_KIND_UNKNOWN, kind, value.line, value.text);

  Elt list;
  if (VykMsg* message = list.append(code)) return message;
  if (code == 0 || code == 3) {
    const std::string_view file = FynUnquote(FynTakeWord(rest, blanks), '"');
    if (file.empty()) return VykError(SCHEMA_DB_HITLIST_FILENAME, kind, value.line, value.text);
    if (VykMsg* message = list.append(VykString(file))) return message;
  }
  // Separators that are left over do no harm, but a further word is an error.
  if (!FynTakeWord(rest, listSeparators).empty())
    return VykError(SCHEMA_DB_HITLIST_EXTRA, kind, value.line, value.text);
  return result_.set(key, list, Elt::preference | Elt::persistent);
}

VykMsg* FynDefFileParser::partition(Value value) {
  const VykString keyword = FynSchemaKeyName(SCHEMA_KEY_Partition);
  std::string_view rest = value.text;
  const std::string_view name = FynUnquote(FynTakeWord(rest, listSeparators), '"');
  if (name.empty()) return VykError(SCHEMA_DB_ASSOCKEY, keyword, value.line, value.text);
  Elt partition{VykString(name)};
  std::string_view part = FynTakeWord(rest, listSeparators);
  if (part.empty()) return VykError(SCHEMA_DB_ASSOC, keyword, value.line, value.text);
  for (; !part.empty(); part = FynTakeWord(rest, listSeparators)) {
    // The property number for the kind of part; a line can name both kinds and then sets both. 0
    // marks an unknown word, which ends the work before result_ is touched.
    const std::int32_t property = is(part, SCHEMA_KEY_DictionaryAbbrev) ? 1
                                  : is(part, SCHEMA_KEY_Storage_Keys)   ? 2
                                                                        : 0;
    if (property == 0) return VykError(SCHEMA_DB_PARTITIONTYPE, part, value.line);
    if (VykMsg* message = partition.setProperty(property, 1)) return message;
  }
  // Partitions add up, with no check for a repeated name. The first is appended to the nil
  // element, which is filed afterwards; later ones reach result_ through the element that lookup
  // returned.
  Elt partitions = result_.lookup(FynSchemaKey(SCHEMA_KEY_Partition));
  if (!partitions.isNil()) return partitions.append(partition);
  if (VykMsg* message = partitions.append(partition)) return message;
  return result_.set(FynSchemaKey(SCHEMA_KEY_Partition), partitions, Elt::preference | Elt::persistent);
}
