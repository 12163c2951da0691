#include "query/language/fynquerytokenstream.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "platform/fynhost.h"

namespace {

// A thesaurus can lead from word to word for ever: no text grows beyond this, and after so many words the
// next ones are left out.
constexpr std::size_t longestRegion = 1000;
constexpr int mostReplacements = 200;
// So can earlier searches that name others twice: together they bring in no more than this.
constexpr std::size_t mostReferredText = 1 << 20;

using Part = FynQueryParser::Part;

// Neither a word of the index nor a number.
bool isOther(const FynQueryToken& token) {
  return token.code != fynWord && token.code != fynNumber;
}

// Whether a star in front of a stop word only begins a text that another one ends, as in "*must*" and "*The
// Captain's Daughter*".
bool setsOff(Part tokens) {
  if (tokens.size() < 3 || tokens[0].code != fynPattern || tokens[1].code != fynStopWord) return false;
  const auto isMark = std::mem_fn(&FynQueryToken::isMark);
  const auto mark = std::find_if(tokens.begin() + 1, tokens.end(), isMark);
  if (mark == tokens.end() || mark->code != fynPattern || mark[-1].kind == fynSeparator) return false;
  return mark + 1 == tokens.end() || (mark[1].kind == fynSeparator && !mark[1].isMark());
}

// Appends a word with marks in and around it.
//
// "?ships" and "Z?rich" may have lost a sign that nobody could convert, so a pattern also stands for its
// words side by side, unless the index lacks one of them: "hard?are" asks for no "hard".
void addPattern(Part part, std::vector<FynQueryToken>& result) {
  FynQueryToken pattern = FynQueryToken::sign(fynPattern);
  FynPatternSegment gap{};
  bool areQuestions = true;
  const auto addSegment = [&](const std::string& text) {
    gap.text = text;
    pattern.text += text;
    pattern.segments.push_back(std::exchange(gap, {}));
  };
  for (const FynQueryToken& token : part) {
    if (token.isMark()) {
      areQuestions &= token.code == fynMaybeCharacter;
      gap.minimum += token.code == fynOneCharacter;
      gap.maximum += token.code == fynPattern ? FynPatternSegment::unbounded : token.code != fynFuzzy;
      gap.maximum = std::min(gap.maximum, FynPatternSegment::unbounded);
    } else if (&token == &part[0]) {
      pattern.text = token.text;
      gap.prefix = static_cast<std::int32_t>(token.text.size());
    } else {
      addSegment(token.text);
    }
  }
  if (part.back().isMark()) addSegment({});

  std::vector<FynQueryToken> words;
  std::ranges::copy_if(part, std::back_inserter(words), std::not_fn(&FynQueryToken::isMark));
  const bool isQuestion = areQuestions && words.size() == 1;
  const bool areInIndex = std::ranges::none_of(words, isOther);
  if (isQuestion && !areInIndex && !part[0].isMark()) {  // "what?" stands in every text
    words[0].code = fynStopWord;
    result.push_back(std::move(words[0]));
  } else if (!areInIndex || (words.size() < 2 && !isQuestion)) {
    result.push_back(std::move(pattern));
  } else {
    if (isQuestion && pattern.segments.size() == 1) pattern.segments[0].minimum = 1;
    result.push_back(FynQueryToken::sign(fynGroup + fynGroupOr));
    result.push_back(std::move(pattern));
    result.push_back(FynQueryToken::sign(fynGroup + fynGroupAdjacent));
    std::ranges::move(words, std::back_inserter(result));
    result.insert(result.end(), 2, FynQueryToken::sign(fynEnd));
  }
}

// The same for a word with a fuzzy mark: the part before the mark must be there as it is.
void addFuzzy(Part part, std::vector<FynQueryToken>& result) {
  FynQueryToken fuzzy = FynQueryToken::sign(fynFuzzy);
  for (const FynQueryToken& token : part) {
    if (!token.isMark()) {
      fuzzy.text += token.text;
    } else if (fuzzy.segments.empty()) {
      const auto prefix = static_cast<std::int32_t>(fuzzy.text.size());
      fuzzy.segments.push_back({prefix, 0, FynSystemNumber(fuzzyThresholdLine, 0), {}});
    }
  }
  result.push_back(std::move(fuzzy));
}

}  // namespace

FynQueryTokenStream::FynQueryTokenStream(FynQueryParser& parser, FynQueryReferences& references,
                                         FynQueryParser::Mode mode)
    : parser_(parser), references_(references), mode_(mode), usesThesaurus_(FynSystemYes(thesaurusLine)) {}

VykMsg* FynQueryTokenStream::read(std::string_view query) {
  tokens_.clear();
  replacements_ = 0;
  referredText_ = 0;
  return read(query, tokens_);
}

VykMsg* FynQueryTokenStream::read(std::string_view query, Tokens& result) {
  Tokens parsed, tokens;
  if (VykMsg* message = parser_.parse(query, mode_, parsed)) return message;
  foldPatterns(parsed);
  if (VykMsg* message = putSynonyms(parsed, false, nullptr, tokens)) return message;
  return resolve(tokens, result);
}

VykMsg* FynQueryTokenStream::putSynonyms(Tokens& tokens, bool areSynonyms, std::size_t* region,
                                         Tokens& result) {
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    FynQueryToken& token = tokens[i];
    if (token.code == fynSynonyms) continue;  // asked for by no word

    const std::int32_t next = i + 1 < tokens.size() ? tokens[i + 1].code : 0;
    const bool isAsked = next == fynSynonyms;
    const bool isAutomatic =
        usesThesaurus_ && !areSynonyms && token.code != fynStopWord && next != fynStemOff;
    std::string query;
    if (token.code > fynStopWord || !(isAsked || isAutomatic) || !references_.synonyms(token.text, query)) {
      result.push_back(std::move(token));
      continue;
    }
    std::size_t length = query.size() + (region ? *region : 0);
    if (++replacements_ > mostReplacements || (region && length > longestRegion)) continue;
    Tokens synonyms;
    if (VykMsg* message = parser_.parse(query, mode_, synonyms)) return message;
    foldPatterns(synonyms);
    result.push_back(FynQueryToken::sign(fynBegin));
    if (VykMsg* message = putSynonyms(synonyms, isAutomatic, &length, result)) return message;
    result.push_back(FynQueryToken::sign(fynEnd));
    if (region) *region = length;
  }
  return nullptr;
}

void FynQueryTokenStream::foldPatterns(Tokens& tokens) const {
  const bool hasWords = !std::ranges::all_of(tokens, isOther);
  Tokens folded;
  folded.reserve(tokens.size());
  for (std::size_t i = 0, end = 0; i < tokens.size(); i = end) {
    while (end < tokens.size() && (tokens[end].isMark() || tokens[end].kind != fynSeparator)) ++end;
    end = std::max(end, i + 1);
    const Part part(&tokens[i], end - i);
    const auto mark = std::ranges::find_if(part, &FynQueryToken::isMark);
    const auto any = std::ranges::count(part, fynPattern, &FynQueryToken::code);
    const bool isBare = std::ranges::all_of(part, &FynQueryToken::isMark);
    if (mark == part.end()) {
      std::ranges::move(part, std::back_inserter(folded));
    } else if (hasWords && setsOff(Part(tokens).subspan(i))) {
      folded.push_back(std::move(part[1]));
    } else if (any == std::ssize(part) && mode_ == FynQueryParser::searching) {  // a lone *
      folded.push_back(FynQueryToken::sign(fynEveryDocument));
    } else if (!isBare || any > 0) {  // "???" is what is left of a word in other letters
      (mark->code == fynFuzzy && !isBare ? addFuzzy : addPattern)(part, folded);
    }
  }
  tokens = std::move(folded);
}

VykMsg* FynQueryTokenStream::resolve(Tokens& tokens, Tokens& result) {
  std::erase_if(tokens, [](const FynQueryToken& token) { return token.code == fynSeparator; });
  // Alone an operator joins nothing: who types "near", or "en or" for French gold, looks for the word.
  const auto stopWords = std::ranges::count(tokens, fynStopWord, &FynQueryToken::code);
  if (stopWords + 1 == std::ssize(tokens) && tokens.back().isSpelled()) {
    tokens.back().code = tokens.back().kind;
  }
  bool isCompared = false;  // with a field: such a word is meant as it is spelled
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    FynQueryToken& token = tokens[i];
    if (token.code == fynStem || token.code == fynStemOff) continue;  // asked for by no word
    const FynQueryToken* next = i + 1 < tokens.size() ? &tokens[i + 1] : nullptr;
    if (token.code == fynEarlierSearch) {
      if (VykMsg* message = addEarlierSearch(std::move(token), result)) return message;
      continue;
    }
    if (token.code == fynBegin) token.code = parser_.groupCode();
    const FynQueryToken* last = result.empty() ? nullptr : &result.back();
    isCompared = last && (last->isEquality() || (isCompared && (token.isJoint() || last->isJoint())));
    if (isCompared) token.modifier = fynStemOff;
    if (token.code == fynWord && next && (next->code == fynStem || next->code == fynStemOff)) {
      token.modifier = next->code;
    }
    // "@author = ahab" needs no "@".
    if (token.limitsFields() && i + 3 < tokens.size() && tokens[i + 2].isComparison()) continue;
    if (token.isEquality() && last && last->code == fynFieldName) {
      token.fields = last->fields;
      result.pop_back();
    } else if (token.isEquality() || token.limitsFields()) {
      // "@author ahab" only lacks a word, but "@author" and "= author" are nothing but one.
      const bool isWord = token.isEquality() ? !last : tokens.size() == 2;
      if (isWord || !next || next->code != fynFieldName) {
        token.code = token.kind;
      } else {
        if (token.code == fynEqual) token.code = fynInFields;  // "1851 = year"
        if (token.code == fynNotEqual) token.code = fynNotInFields;
        token.fields = tokens[++i].fields;
      }
    }
    if (token.code == fynSeparator) continue;
    result.push_back(std::move(token));
  }
  return nullptr;
}

VykMsg* FynQueryTokenStream::addEarlierSearch(FynQueryToken token, Tokens& result) {
  const std::int32_t number = token.number;
  FynQueryReferences::Search search;
  // A search that names itself finds nothing more.
  if (std::ranges::find(open_, number) != open_.end()) return nullptr;
  if (!references_.earlierSearch(number, search)) return nullptr;
  if (search.hits && mode_ == FynQueryParser::searching) {
    token.code = fynSavedHits;
    token.hits = search.hits;
    result.push_back(std::move(token));
    return nullptr;
  }
  referredText_ += search.query.size();
  if (referredText_ > mostReferredText) return nullptr;
  token.code = parser_.groupCode();
  result.push_back(token);
  open_.push_back(number);
  VykMsg* message = read(search.query, result);
  open_.pop_back();
  token.code = fynEnd;
  result.push_back(std::move(token));
  return message;
}
