#include "query/language/fynqueryparser.h"

#include <algorithm>
#include <new>
#include <utility>

#include "platform/fynhost.h"
#include "schema/fyncharmap.h"

namespace {

constexpr std::size_t mostJoiners = 43;

// The first that fits wins.
constexpr struct {
  FynSystemLine line;
  std::int32_t code;
} operatorTable[] = {
    {orLine, fynOr},
    {andLine, fynAnd},
    {notLine, fynNot},
    {notSameLine, fynNotSame},
    {adjacentLine, fynAdjacent},
    {beginLine, fynBegin},
    {endLine, fynEnd},
    {withinLine, fynWithin},
    {nearByLine, fynNearBy},
    {nearLine, fynNear},
    {sameByLine, fynSameBy},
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
    {likeDocumentLine, fynLikeDocument},
    {earlierSearchLine, fynEarlierSearch},
    {fuzzyLine, fynFuzzy},
    {phraseLine, fynGroup + fynGroupAdjacent + fynGroupUnstemmed + fynGroupToggles},
    {beginAnyLine, fynGroup + fynGroupOr},
    {endAnyLine, fynEnd},
    {allInFieldsLine, fynAllInFields},
};

bool toggles(std::int32_t code) {
  return code >= fynGroup && (code & fynGroupToggles);
}

bool isNameCharacter(char c) {
  const auto byte = static_cast<unsigned char>(c);
  return c == '/' || c == '_' || (byte >= '0' && byte <= '9') || (byte >= 'A' && byte <= 'Z') ||
         (byte >= 'a' && byte <= 'z') || FynCharMap::isLetter(byte);
}

bool isBlank(const FynQueryToken& token) {
  return std::ranges::all_of(token.text, [](char c) { return c == ' '; });
}

// Whether what follows is the name of a tag, as in "<p>" and "</p>", or its text, and no field. Who compares
// leaves a blank there, or has a number in front: "1990<date". In "m>author" no tag has begun.
bool endsInTag(const FynQueryParser::Tokens& tokens) {
  if (tokens.empty()) return false;
  const std::int32_t code = tokens.back().code;
  if (code != fynLess && code != fynGreater) return tokens.back().text.ends_with("</");
  const auto last = std::find_if_not(tokens.rbegin() + 1, tokens.rend(), isBlank);
  if (code == fynGreater && last != tokens.rend() && last->kind == fynWord) {
    const auto begin = std::find_if(last, tokens.rend(), [](const FynQueryToken& token) {
      return token.code == fynLess || token.code == fynGreater || token.text.ends_with("</");
    });
    return begin != tokens.rend() && begin->code != fynGreater && begin[-1].kind == fynWord;
  }
  return last == tokens.rend() || last->kind != fynNumber;
}

}  // namespace

FynQueryParser::FynQueryParser(FynLanguageSystem& languageSystem, const FynSchema_Db& schema)
    : languageSystem_(languageSystem), schema_(schema) {
  for (const auto& [line, code] : operatorTable) addOperator(FynSystemString(line), code);
  joiners_ = FynSystemString(joinersLine).view().substr(0, mostJoiners);
  loadFieldNames();
}

void FynQueryParser::addOperator(const VykString& word, std::int32_t code) {
  Tokens tokens;
  VykMsg* cause = scan(word, highlightingAllWords, tokens);
  // Without one of its operators a database would misread queries until it is closed.
  if (VykResultCode(cause) == VYK_MEMORY) throw std::bad_alloc();
  VykReportTrouble(cause);
  if (tokens.empty()) return;
  Operator& added = operators_.emplace_back(Operator{{}, code});
  for (FynQueryToken& token : tokens) {
    if (token.kind == fynSeparator && std::ranges::find(marks_, token.text) == marks_.end()) {
      marks_.push_back(token.text);
    }
    added.tokens.push_back(std::move(token.text));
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
    fields[static_cast<std::size_t>(number)] = allowed(number);
    all |= fields;
    fieldNames_.push_back({std::string(languageSystem_.canonicalName(field.string())), fields, true});
  }
  const VykString everyField = languageSystem_.canonicalName(FynSystemString(allFieldsLine));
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
    longestFieldName_ = std::max(longestFieldName_, known.name.size());
  }
  fieldChanges_ = schema_.fieldChanges();
}

VykMsg* FynQueryParser::scan(std::string_view text, Mode mode, Tokens& tokens) const {
  FynTextBuffer source(text);
  if (static_cast<std::size_t>(source.length()) < text.size()) return VykError(VYK_MEMORY);
  FynTokenList found(100);
  while (source.position() < source.length()) {
    std::int32_t firstTruncated = -1;
    if (VykMsg* message = languageSystem_.scanTokens(
            source, found, firstTruncated,
            FynLanguageSystem::keepDelimiters | FynLanguageSystem::keepStopWords)) {
      return message;
    }
    for (std::size_t i = 0; i < found.count(); ++i) {
      FynQueryToken& token = tokens.emplace_back();
      token.text = found[i].view();
      if (found[i].is(FynToken::delimiters)) {
        token.code = token.kind = fynSeparator;
      } else if (found[i].is(FynToken::number)) {
        token.code = token.kind = fynNumber;
        token.modifier = fynStemOff;
        std::uint32_t value = 0;
        languageSystem_.stringOps().parseUnsigned(token.text, value);
        token.number = static_cast<std::int32_t>(value);
      } else if (found[i].is(FynToken::stopWord) && mode != highlightingAllWords) {
        token.code = fynStopWord;
      }
    }
  }
  return nullptr;
}

VykMsg* FynQueryParser::scanWords(std::string_view text, Mode mode, Tokens& tokens) const {
  VykMsg* message = scan(text, mode, tokens);
  std::erase_if(tokens, [](const FynQueryToken& token) { return token.kind == fynSeparator; });
  return message;
}

bool FynQueryParser::isJoiner(const FynQueryToken& token) const {
  return token.kind == fynSeparator && token.text.size() == 1 &&
         joiners_.find(token.text[0]) != std::string::npos;
}

void FynQueryParser::split(FynQueryToken run, Tokens& tokens) const {
  const std::string text = std::exchange(run.text, {});
  const auto add = [&](std::string_view part) { tokens.emplace_back(run).text = part; };
  if (std::ranges::find(marks_, text) != marks_.end()) return add(text);
  std::size_t begin = 0;
  for (std::size_t i = 0; i < text.size();) {
    const std::string_view rest = std::string_view(text).substr(i);
    if (rest.starts_with("->") || rest.starts_with("</")) {  // they compare nothing
      i += 2;
      continue;
    }
    const auto mark =
        std::ranges::find_if(marks_, [rest](std::string_view known) { return rest.starts_with(known); });
    if (mark == marks_.end()) {
      ++i;
      continue;
    }
    if (i > begin) add(std::string_view(text).substr(begin, i - begin));
    add(*mark);
    begin = i += mark->size();
  }
  if (begin < text.size()) add(std::string_view(text).substr(begin));
}

VykMsg* FynQueryParser::parse(std::string_view text, Mode mode, bool& quoted, Tokens& tokens) {
  if (fieldChanges_ != schema_.fieldChanges()) loadFieldNames();
  Tokens scanned, parts;
  if (VykMsg* message = scan(text, mode, scanned)) return message;
  parts.reserve(scanned.size());
  for (std::size_t i = 0; i < scanned.size(); ++i) {
    if (scanned[i].kind != fynSeparator) {
      parts.push_back(std::move(scanned[i]));
    } else if (i > 0 && i + 1 < scanned.size() && isJoiner(scanned[i])) {
      parts.emplace_back(std::move(scanned[i])).code = fynAdjacent;
    } else {
      split(std::move(scanned[i]), parts);
    }
  }

  // The last that is no plain delimiter: after some operators the name of a field is expected.
  std::int32_t before = 0;
  std::size_t noComparison = 0;  // the names up to there stand before none
  for (std::size_t i = 0; i < parts.size();) {
    FynQueryToken& part = parts[i];
    const bool isStopWord = part.code == fynStopWord;
    const Operator* found = operatorAt(parts, i);
    if (found && part.kind != fynSeparator) {
      // In SECTION_NOT_FOUND there is none.
      const auto isUnderline = [](const FynQueryToken& token) { return token.text == "_"; };
      const std::size_t next = i + found->tokens.size();
      const bool isBehind = !tokens.empty() && isUnderline(tokens.back());
      if (isBehind || (next < parts.size() && isUnderline(parts[next]))) found = nullptr;
    }
    if (quoted) {
      if (!found || !toggles(found->code)) {
        part.makePlain(isStopWord);
        tokens.push_back(std::move(part));
        ++i;
        continue;
      }
    } else {
      FynFieldSet fields;
      const bool isCompared =
          fynIsComparison(before) && (tokens.back().code == before || isBlank(tokens.back()));
      const bool isExpected = fynLimitsFields(before) || isCompared;
      const bool mayBeName = (isExpected || i >= noComparison) && !endsInTag(tokens);
      std::size_t names = mayBeName ? fieldNamesAt(parts, i, fields) : 0;
      // In "captain@title.com" there is none, nor in "author = d'Alembert".
      const FynQueryToken* behind = i + names < parts.size() ? &parts[i + names] : nullptr;
      if (isExpected && behind && behind->code == fynAdjacent) names = 0;
      if (names > 0 && !isExpected && !standsBeforeComparison(parts, i + names)) {
        noComparison = i + names;
      } else if (names > 0) {
        part.code = before = fynFieldName;
        part.fields = fields;
        tokens.push_back(std::move(part));
        i += names;
        continue;
      }
    }
    if (!found) {
      if (part.code != fynSeparator) before = part.code;
      tokens.push_back(std::move(part));
      ++i;
      continue;
    }
    for (std::size_t j = 1; j < found->tokens.size(); ++j) part.text += found->tokens[j];
    part.code = before = found->code;
    if (toggles(part.code)) {
      if (quoted) part.code = fynEnd;
      quoted = !quoted;
    }
    tokens.push_back(std::move(part));
    i += found->tokens.size();
  }
  return nullptr;
}

const FynQueryParser::Operator* FynQueryParser::operatorAt(const Tokens& tokens, std::size_t at) const {
  const auto found = std::ranges::find_if(operators_, [&](const Operator& candidate) {
    return candidate.tokens.size() <= tokens.size() - at &&
           std::equal(candidate.tokens.begin(), candidate.tokens.end(),
                      tokens.begin() + static_cast<std::ptrdiff_t>(at),
                      [](const std::string& word, const FynQueryToken& token) { return word == token.text; });
  });
  return found == operators_.end() ? nullptr : &*found;
}

bool FynQueryParser::findField(std::string_view name, FynFieldSet& fields) const {
  const auto whole = std::ranges::find(fieldNames_, name, &FieldName::name);
  if (whole != fieldNames_.end()) {
    fields |= whole->fields;
    return true;
  }
  bool isFound = false;
  for (const FieldName& known : fieldNames_) {
    if (!known.mayBeShort || !known.name.starts_with(name)) continue;
    fields |= known.fields;
    isFound = true;
  }
  return isFound;
}

std::size_t FynQueryParser::fieldNamesAt(const Tokens& tokens, std::size_t at, FynFieldSet& fields) const {
  std::size_t taken = 0;
  for (std::size_t i = at;;) {
    std::string name;
    for (; i < tokens.size() && name.size() <= longestFieldName_ &&
           std::ranges::all_of(tokens[i].text, isNameCharacter);
         ++i) {
      name += tokens[i].text;
    }
    if (name.empty() || !findField(name, fields)) return taken;
    taken = i - at;
    while (i < tokens.size() && std::ranges::all_of(tokens[i].text, [](char c) { return c == ','; })) ++i;
  }
}

bool FynQueryParser::standsBeforeComparison(const Tokens& tokens, std::size_t at) const {
  for (std::size_t i = at; i < tokens.size(); ++i) {
    if (const Operator* found = operatorAt(tokens, i)) {
      // In "a <b>rainy</b> day" it doesn't.
      const bool isTag = found->code == fynLess && i + 2 < tokens.size() && tokens[i + 1].kind == fynWord &&
                         tokens[i + 2].text.starts_with('>');
      return fynIsComparison(found->code) && !isTag;
    }
    if (!isBlank(tokens[i])) return false;
  }
  return false;
}

std::int32_t FynQueryParser::groupCode() const {
  const std::int32_t standard = schema_.defSearchOp();
  const std::int32_t code = standard == 0 ? fynGroupAnd : standard == 2 ? fynGroupAdjacent : fynGroupOr;
  return fynGroup + code + (schema_.isQueryStemming() ? fynGroupStemmed : fynGroupUnstemmed);
}
