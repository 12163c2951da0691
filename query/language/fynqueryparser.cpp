/*
 * Breaks the text of a query into tokens and decides which are operators, names of fields or plain
 * words. scan cuts the text up with the language system, and findOperators marks the operators
 * from a table of system strings. parse then goes through runs, the stretches between blanks,
 * groups and quotation marks, and keeps the part of each that reads as an expression; addText
 * turns the rest back into words. nameFields needs the operators to be marked already, since a
 * name counts only beside a fitting sign. The operators are loaded once, the names of fields again
 * whenever the schema's count of changes differs.
 */
#include "query/language/fynqueryparser.h"

#include <algorithm>
#include <functional>
#include <new>
#include <utility>

#include "platform/fynhost.h"
#include "query/language/fynqueryshapes.h"
#include "schema/fyncharmap.h"

namespace {

constexpr std::size_t mostJoiners = 43;

// The first that fits wins.
constexpr struct {
  FynSystemLine line;
  std::int32_t code;
  // Such an entry fits only if a number follows. nearByLine and sameByLine therefore stand before
  // the plain nearLine and sameLine, or those would be tried first.
  bool takesNumber = false;
} operatorTable[] = {
    {orLine, fynOr},
    {andLine, fynAnd},
    {notLine, fynNot},
    {notSameLine, fynNotSame},
    {adjacentLine, fynAdjacent},
    {beginLine, fynBegin},
    {endLine, fynEnd},
    {withinLine, fynAdjacent, true},
    {nearByLine, fynNear, true},
    {nearLine, fynNear},
    {sameByLine, fynSame, true},
    {sameLine, fynSame},
    {lessEqualLine, fynLessEqual},
    {greaterEqualLine, fynGreaterEqual},
    {lessLine, fynLess},
    {greaterLine, fynGreater},
    {equalLine, fynEqual},
    {notEqualLine, fynNotEqual},
    {inFieldsLine, fynInFields},
    {oneCharacterLine, fynOneCharacter},
    {patternLine, fynPattern},
    {maybeCharacterLine, fynMaybeCharacter},
    {feedbackLine, fynFeedback},
    {stemLine, fynStem},
    {stemOffLine, fynStemOff},
    {synonymsLine, fynSynonyms},
    {likeDocumentLine, fynLikeDocument, true},
    {earlierSearchLine, fynEarlierSearch, true},
    {fuzzyLine, fynFuzzy},
    {phraseLine, fynGroup + fynGroupAdjacent + fynGroupUnstemmed + fynGroupToggles},
    {beginAnyLine, fynGroup + fynGroupOr},
    {endAnyLine, fynEnd},
    {allInFieldsLine, fynAllInFields},
};

// Tells whether the same sign both opens and closes a group, as quotation marks do. The flag has a
// meaning only in codes from fynGroup on, so that is checked first.
bool toggles(std::int32_t code) {
  return code >= fynGroup && (code & fynGroupToggles);
}

bool isNameCharacter(char c) {
  const auto byte = static_cast<unsigned char>(c);
  return c == '/' || c == '_' || (byte >= '0' && byte <= '9') || (byte >= 'A' && byte <= 'Z') ||
         (byte >= 'a' && byte <= 'z') || FynCharMap::isLetter(byte);
}

// Whether the name of a field can stand behind it: there is none in "cache_size = 5" and "$author = 'bob'".
bool isBeforeName(const FynQueryToken& token) {
  return token.isBlank() || token.text.ends_with(',') || (token.isOperator() && !token.isMark());
}

bool isBlank(char c) {
  // Where char is signed, letters above 0x7F would be negative and pass as blanks without the
  // cast. 0xA0 is the no-break space of Latin-1.
  return static_cast<unsigned char>(c) <= ' ' || c == '\xA0';
}

// Whether it stands between runs.
bool isCut(const FynQueryToken& token) {
  if (token.kind != fynSeparator) return toggles(token.code);
  return token.isBlank() || token.isGroup() || token.code == fynBegin || token.code == fynEnd;
}

// Whether a field should stand behind these tokens.
bool asksForField(std::span<const FynQueryToken> tokens) {
  const auto isBlank = std::mem_fn(&FynQueryToken::isBlank);
  const auto sign = std::find_if_not(tokens.rbegin(), tokens.rend(), isBlank);
  // Only blanks may lie between the sign and the name; if nothing else is there, no field is
  // expected.
  if (sign == tokens.rend() || !sign->expectsField()) return false;
  // sign == rbegin() means that the name touches the "<". With a blank between them it is a
  // comparison in any case.
  if (sign->code != fynLess || sign != tokens.rbegin()) return true;
  // "<a" begins a tag, but "1850 <date" compares.
  const auto left = std::find_if_not(sign + 1, tokens.rend(), isBlank);
  return left != tokens.rend() && left->kind == fynNumber;
}

}  // namespace

FynQueryParser::FynQueryParser(FynLanguageSystem& languageSystem, const FynSchema_Db& schema)
    : languageSystem_(languageSystem), schema_(schema) {
  const VykString equal = FynSystemString(equalLine);
  // It has to be added before the table, because operatorAt takes the first operator that fits,
  // and a single equal sign would fit the beginning of a double one.
  addOperator(equal + equal, fynEqual, false);  // as programmers write it
  for (const auto& [line, code, takesNumber] : operatorTable) {
    addOperator(FynSystemString(line), code, takesNumber);
  }
  joiners_ = FynSystemString(joinersLine).view().substr(0, mostJoiners);
  loadFieldNames();
}

void FynQueryParser::addOperator(const VykString& word, std::int32_t code, bool takesNumber) {
  Tokens tokens;
  VykMsg* cause = scan(word, highlightingAllWords, tokens);
  // Without one of its operators a database would misread queries until it is closed.
  if (VykResultCode(cause) == VYK_MEMORY) throw std::bad_alloc();
  VykReportTrouble(cause);
  // An operator without tokens would fit at each place in operatorAt, so it is left out.
  if (tokens.empty()) return;
  Operator& added = operators_.emplace_back(Operator{{}, code, takesNumber});
  for (const FynQueryToken& token : tokens) {
    if (token.kind != fynSeparator) {
      added.tokens.push_back(token.text);
      continue;
    }
    marks_ += token.text;
    // While the operators are being loaded, marks_ is still incomplete and scan may leave several
    // marks in one token. In queries split gives each mark a token of its own, so the operator
    // must be stored in the same way.
    for (const char mark : token.text) added.tokens.emplace_back(1, mark);
  }
}

void FynQueryParser::loadFieldNames() {
  fieldNames_.clear();
  const auto allowed = [this](std::int32_t field) {
    return field >= 1 && static_cast<std::size_t>(field) <= schema_.fields().count() &&
           schema_.isAllowed(static_cast<std::size_t>(field), FynSchema_Db::searchRight);
  };
  FynFieldSet all;
  std::int32_t number = 0;
  for (const FynSchemaElt& field : FynSchemaEltIterator(schema_.fields())) {
    FynFieldSet fields;
    ++number;
    // A field that may not be searched keeps its name but has an empty set. The name is still
    // recognised, and does not turn into a word to search for.
    fields[static_cast<std::size_t>(number)] = allowed(number);
    all |= fields;
    fieldNames_.push_back({std::string(languageSystem_.canonicalName(field.string())), fields, true});
  }
  const VykString everyField = languageSystem_.canonicalName(FynSystemString(allFieldsLine));
  // The name for all fields must be written in full; `false` keeps it out of the search for
  // shortened names.
  fieldNames_.push_back({std::string(everyField), all, false});
  for (const FynSchemaElt& list : FynSchemaEltIterator(schema_.value(SCHEMA_KEY_FieldList))) {
    FynFieldSet fields;
    for (const FynSchemaElt& field : FynSchemaEltIterator(list.value())) {
      if (allowed(field.number())) fields[static_cast<std::size_t>(field.number())] = true;
    }
    fieldNames_.push_back({std::string(languageSystem_.canonicalName(list.key().string())), fields, true});
  }
  longestFieldName_ = 0;
  for (const FieldName& known : fieldNames_) {
    // readFields stops collecting a name once it is longer than this.
    longestFieldName_ = std::max(longestFieldName_, known.name.size());
  }
  // parse compares this with the schema's count and loads the names again when they differ.
  fieldChanges_ = schema_.fieldChanges();
}

VykMsg* FynQueryParser::scan(std::string_view text, Mode mode, Tokens& tokens) const {
  FynTextBuffer source(text);
  // A buffer shorter than its text could not take it all, which is treated as a lack of memory.
  if (static_cast<std::size_t>(source.length()) < text.size()) return VykError(VYK_MEMORY);
  FynTokenList found(100);
  // One call need not reach the end of the text, so scanning goes on from where the buffer stands.
  while (source.position() < source.length()) {
    std::int32_t firstTruncated = -1;
    if (VykMsg* message = languageSystem_.scanTokens(
            source, found, firstTruncated,
            FynLanguageSystem::keepDelimiters | FynLanguageSystem::keepStopWords)) {
      return message;
    }
    for (std::size_t i = 0; i < found.count(); ++i) {
      if (found[i].is(FynToken::delimiters)) {
        split(found[i].view(), tokens);
        continue;
      }
      FynQueryToken& token = tokens.emplace_back();
      token.text = found[i].view();
      if (found[i].is(FynToken::number)) {
        token.code = token.kind = fynNumber;
        token.modifier = fynStemOff;
        std::uint32_t value = 0;
        languageSystem_.stringOps().parseUnsigned(token.text, value);
        token.number = static_cast<std::int32_t>(value);
      } else if (found[i].is(FynToken::stopWord) && mode != highlightingAllWords) {
        token.code = token.kind = fynStopWord;
      }
    }
  }
  return nullptr;
}

// Cuts delimiters so that each operator mark and each stretch of blanks is a token of its own,
// while other characters stay together. If ">" is a mark and "-" is not, "-->" gives "--" and ">".
void FynQueryParser::split(std::string_view text, Tokens& tokens) const {
  const auto standsAlone = [this](char c) { return isBlank(c) || marks_.find(c) != std::string::npos; };
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool isFirst = i == 0 || standsAlone(text[i]) || standsAlone(text[i - 1]);
    // Of several blanks only the first is kept, and it becomes a plain space below. Later steps
    // can therefore expect at most one blank token in a row within the same delimiters.
    if (i > 0 && isBlank(text[i]) && isBlank(text[i - 1])) continue;
    if (isFirst) tokens.push_back(FynQueryToken::sign(fynSeparator));
    tokens.back().text += isBlank(text[i]) ? ' ' : text[i];
  }
}

VykMsg* FynQueryParser::findOperators(std::string_view text, Mode mode, Tokens& tokens) const {
  Tokens parts;
  if (VykMsg* message = scan(text, mode, parts)) return message;
  tokens.reserve(parts.size());
  bool quoted = false;
  // For i = 0 the index i - 1 wraps around to the largest value and fails the check of the size,
  // so no word stands before the first token.
  const auto isWordAt = [&](std::size_t i) { return i < parts.size() && parts[i].kind != fynSeparator; };
  for (std::size_t i = 0; i < parts.size();) {
    const Operator* found = operatorAt(parts, i);
    // Between quotation marks the other operators are plain text; only the sign that ends the
    // phrase still counts.
    if (quoted && found && !toggles(found->code)) found = nullptr;
    FynQueryToken& token = tokens.emplace_back(std::move(parts[i]));
    if (!found) {
      const bool isJoiner = token.text.size() == 1 && joiners_.find(token.text) != std::string::npos;
      // A joiner works only directly between two words, as the hyphen in "moby-dick". With a blank
      // on either side it stays a separator.
      if (!quoted && isJoiner && isWordAt(i - 1) && isWordAt(i + 1)) token.code = fynAdjacent;
      ++i;
      continue;
    }
    std::size_t end = i + found->tokens.size();
    token.code = found->code;
    token.number = found->code == fynSame ? 0 : 1;  // the usual distance
    if (found->takesNumber) {
      // operatorAt has made sure that a number follows, with one blank before it at most, so both
      // reads stay inside parts.
      end += parts[end].isBlank();
      token.kind = fynNumber;
      token.number = parts[end++].number;
    }
    while (++i < end) token.text += parts[i].text;
    if (!toggles(token.code)) continue;
    // The second of two equal signs ends the group that the first has begun. If it is missing, the
    // group stays open until the end of the query.
    if (quoted) token.code = fynEnd;
    quoted = !quoted;
  }
  return nullptr;
}

VykMsg* FynQueryParser::parse(std::string_view text, Mode mode, Tokens& result) {
  if (fieldChanges_ != schema_.fieldChanges()) loadFieldNames();
  Tokens tokens;
  if (VykMsg* message = findOperators(text, mode, tokens)) return message;
  std::size_t last = 0;  // where the run before begins, or behind it if it is text
  for (auto begin = tokens.begin(); begin != tokens.end();) {
    const auto end = std::find_if(begin, tokens.end(), isCut);
    const Part run(begin, end);
    // Names must be marked before FynExpressionLength looks at the run.
    nameFields(run);
    const std::size_t length = FynExpressionLength(run);
    // `before` is where the previous run begins and `last` where this one does. If the previous
    // run ended as text, `before` lies behind that text, so none of it can become the name of a
    // field.
    const std::size_t before = std::exchange(last, result.size());
    for (FynQueryToken& token : run.first(length)) {
      // An operator written in letters counts only when it stands alone; inside a longer run it
      // becomes a word again.
      if (run.size() > 1 && token.isSpelled()) token.code = token.kind;  // not*ed
      result.push_back(std::move(token));
    }
    // Second pass, over the previous run and this one together: in "year > 1850" the name and its
    // sign lie in different runs, and the first pass could not see both.
    nameFields(Part(result).subspan(before));  // "year > 1850"
    if (length < run.size()) {
      if (VykMsg* message = addText(run.subspan(length), mode, result)) return message;
      last = result.size();
    }
    begin = end;
    // The token that ended the run goes into the result unchanged.
    if (begin != tokens.end()) result.push_back(std::move(*begin++));
  }
  // One token stands for all names in "title,author", and "**" says no more than "*".
  const auto areOne = [](const FynQueryToken& one, const FynQueryToken& other) {
    // Each token of a list of names already carries the fields of the whole list, so nothing is
    // lost when only the first stays.
    return one.code == other.code && (one.code == fynFieldName || one.code == fynPattern);
  };
  result.erase(std::unique(result.begin(), result.end(), areOne), result.end());
  return nullptr;
}

// Puts the run together again and scans it as text, which undoes the operators found in it. Its
// words are then joined as neighbours: three words become word, fynAdjacent, word, fynAdjacent,
// word.
VykMsg* FynQueryParser::addText(Part run, Mode mode, Tokens& result) const {
  std::string text;
  for (const FynQueryToken& token : run) text += token.text;
  Tokens words;
  if (VykMsg* message = scan(text, mode, words)) return message;
  std::erase_if(words, [](const FynQueryToken& token) { return token.kind == fynSeparator; });
  for (FynQueryToken& word : words) {
    if (&word != &words[0]) result.push_back(FynQueryToken::sign(fynAdjacent));
    result.push_back(std::move(word));
  }
  return nullptr;
}

const FynQueryParser::Operator* FynQueryParser::operatorAt(const Tokens& tokens, std::size_t at) const {
  for (const Operator& candidate : operators_) {
    std::size_t end = at;
    // `end` moves on only when a part fits. After one that doesn't, it can no longer reach the
    // full length, so the next line rejects the candidate without an early exit.
    for (const std::string& part : candidate.tokens) end += end < tokens.size() && tokens[end].text == part;
    if (end - at < candidate.tokens.size()) continue;
    // One blank may stand between an operator and its number.
    if (end < tokens.size() && tokens[end].isBlank()) ++end;
    const bool hasNumber = end < tokens.size() && tokens[end].kind == fynNumber;
    // An operator that lacks its number is passed over and the search goes on, so a plain form
    // further down can still fit.
    if (hasNumber || !candidate.takesNumber) return &candidate;
  }
  return nullptr;
}

bool FynQueryParser::findField(std::string_view name, FynFieldSet& fields) const {
  // A full name goes before shortened ones. If a field and a list share a name, the field wins,
  // because it was loaded first.
  const auto whole = std::ranges::find(fieldNames_, name, &FieldName::name);
  if (whole != fieldNames_.end()) {
    fields |= whole->fields;
    return true;
  }
  bool isFound = false;
  for (const FieldName& known : fieldNames_) {
    // A shortened name stands for everything that begins with it: if two fields fit, both are
    // added. An empty name would fit all of them, so readFields must not pass one.
    if (!known.mayBeShort || !known.name.starts_with(name)) continue;
    fields |= known.fields;
    isFound = true;
  }
  return isFound;
}

// Returns how many tokens at the beginning are names of fields with commas between them, and adds
// their fields; 0 means there is no name.
std::size_t FynQueryParser::readFields(std::span<const FynQueryToken> tokens, FynFieldSet& fields) const {
  const auto consistsOf = [&](std::size_t i, auto isAllowed) {
    return i < tokens.size() && std::ranges::all_of(tokens[i].text, isAllowed);
  };
  std::size_t end = 0;
  for (std::size_t i = 0;;) {
    std::string name;
    while (name.size() <= longestFieldName_ && consistsOf(i, isNameCharacter)) name += tokens[i++].text;
    // In "john@title.com" and "author = a*" there is none.
    const bool goesOn = i < tokens.size() && (tokens[i].isJoint() || tokens[i].isMark());
    // `end` still lies behind the last known name. In "title,xyz" with xyz unknown, only the first
    // token counts, and neither the comma nor the word behind it is taken.
    if (name.empty() || goesOn || !findField(name, fields)) return end;
    end = i;
    while (consistsOf(i, [](char c) { return c == ','; })) ++i;
  }
}

void FynQueryParser::nameFields(Part tokens) const {
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    // A name may begin only at the start, or behind a blank, a comma or an operator that is no
    // mark.
    if (i > 0 && !isBeforeName(tokens[i - 1])) continue;
    FynFieldSet fields;
    const Part names = tokens.subspan(i, readFields(tokens.subspan(i), fields));
    if (names.empty()) continue;
    const bool isAsked = asksForField(tokens.first(i));
    i += names.size();
    const auto next = std::ranges::find_if_not(tokens.subspan(i), &FynQueryToken::isBlank);
    // A known name remains an ordinary word unless a sign before it asks for a field or a
    // comparison follows. Thus "title whale" looks for both words, while "title = whale" limits
    // one.
    if (!isAsked && (next == tokens.end() || !next->isComparison())) continue;
    for (FynQueryToken& name : names) {
      name.code = fynFieldName;
      name.fields = fields;
    }
  }
}

// Makes the code of a group that joins its words as the database does. Only 0 (and) and 2
// (adjacent) have a kind of group; the other settings, near and same among them, give an or group.
std::int32_t FynQueryParser::groupCode() const {
  const std::int32_t standard = schema_.defSearchOp();
  const std::int32_t code = standard == 0 ? fynGroupAnd : standard == 2 ? fynGroupAdjacent : fynGroupOr;
  return fynGroup + code + (schema_.isQueryStemming() ? fynGroupStemmed : fynGroupUnstemmed);
}
