#include "query/language/fynquerytokenstream.h"

#include <algorithm>
#include <span>
#include <utility>

#include "platform/fynhost.h"

namespace {

// A thesaurus can lead from word to word for ever: no text grows beyond this, and after so many words the
// next ones are left out.
constexpr std::size_t longestRegion = 1000;
constexpr int mostReplacements = 200;
// So can earlier searches that name others twice: together they bring in no more than this.
constexpr std::size_t mostReferredText = 1 << 20;

// Also one that the defaults file spells as a word.
bool isMark(const FynQueryToken& token) {
  return token.code == fynOneCharacter || token.code == fynMaybeCharacter || token.code == fynPattern ||
         token.code == fynFuzzy;
}

// Neither a word of the index nor a number.
bool isOther(const FynQueryToken& token) {
  return token.code != fynWord && token.code != fynNumber;
}

FynQueryToken makeMark(std::int32_t code) {
  FynQueryToken mark;
  mark.code = code;
  mark.kind = fynSeparator;
  return mark;
}

// Whether a star closes what another one began in front of a word, as in "*must*" and "*the first time*".
// `at` is behind this word and its marks.
bool isClosed(const std::vector<FynQueryToken>& tokens, std::size_t at) {
  while (isMark(tokens[at - 1])) --at;
  while (at < tokens.size() && tokens[at].code <= fynSeparator) ++at;
  return at < tokens.size() && tokens[at].code == fynPattern && tokens[at - 1].kind != fynSeparator &&
         (at + 1 == tokens.size() || tokens[at + 1].kind == fynSeparator);
}

// Appends a word with the marks that touch it. It begins at `at`, which moves to the first token behind it.
// `inQuery` says how many words the whole query has.
//
// Who pastes "page?id=5" means what stands there. So a pattern also stands for its words side by side, unless
// the index lacks one of them: "hard?are" asks for no "hard".
void readPattern(std::vector<FynQueryToken>& tokens, std::size_t& at, std::ptrdiff_t inQuery,
                 std::vector<FynQueryToken>& result) {
  FynQueryToken pattern = makeMark(fynPattern);
  std::vector<FynQueryToken> words;
  std::int32_t prefix = 0, minimum = 0, maximum = 0;
  const auto addSegment = [&](const std::string& text) {
    pattern.segments.push_back({prefix, minimum, std::min(maximum, FynPatternSegment::unbounded), text});
    pattern.text += text;
    prefix = minimum = maximum = 0;
  };
  const bool isMarked = tokens[at].code == fynPattern;
  if (!isMark(tokens[at])) {
    pattern.text = tokens[at].text;
    prefix = static_cast<std::int32_t>(pattern.text.size());
    words.push_back(std::move(tokens[at++]));
  }
  for (; at < tokens.size(); ++at) {
    FynQueryToken& token = tokens[at];
    if (isMark(token)) {
      if (token.code == fynOneCharacter) ++minimum;
      if (token.code == fynOneCharacter || token.code == fynMaybeCharacter) ++maximum;
      if (token.code == fynPattern) maximum += FynPatternSegment::unbounded;
      maximum = std::min(maximum, FynPatternSegment::unbounded);
    } else if (token.kind == fynSeparator || maximum == 0) {
      break;
    } else {
      addSegment(token.text);
      words.push_back(std::move(token));
    }
  }
  if (prefix > 0 || maximum > 0) addSegment({});

  // Beside other words "*must*" is what stands out in a sentence, but "*on" asks for harpoons.
  if (isMarked && inQuery > 0 && words.size() == 1 && isOther(words[0]) && isClosed(tokens, at)) return;

  FynPatternSegment& first = pattern.segments[0];
  const bool areQuestions = std::ranges::all_of(pattern.segments, [](const FynPatternSegment& segment) {
    return segment.minimum == 0 && segment.maximum < FynPatternSegment::unbounded;
  });
  const bool isQuestion = areQuestions && words.size() == 1 && first.prefix > 0;
  const bool isAddress = areQuestions && at < tokens.size() && tokens[at].code == fynEqual;
  const bool areInIndex = std::ranges::none_of(words, isOther);
  if (!areInIndex && (isQuestion || isAddress)) {  // "What is it for?" and "page?t=5" ask for no letters
    for (FynQueryToken& word : words) {
      word.makePlain(isOther(word));
      result.push_back(std::move(word));
    }
    return;
  }
  if (!isQuestion && (words.size() < 2 || !areInIndex)) {
    result.push_back(std::move(pattern));
    return;
  }
  if (isQuestion) first.minimum = 1;
  result.push_back(makeMark(fynGroup + fynGroupOr));
  result.push_back(std::move(pattern));
  result.push_back(makeMark(fynGroup + fynGroupAdjacent));
  std::ranges::move(words, std::back_inserter(result));
  result.push_back(makeMark(fynEnd));
  result.push_back(makeMark(fynEnd));
}

// The same for a word with a fuzzy mark: the part before the mark must be there as it is. Numbers are spelled
// like no other, and "10~20" is two of them.
void readFuzzy(std::vector<FynQueryToken>& tokens, std::size_t& at, std::vector<FynQueryToken>& result) {
  FynQueryToken fuzzy = makeMark(fynFuzzy);
  std::vector<FynQueryToken> words;
  for (; at < tokens.size() && (isMark(tokens[at]) || tokens[at].kind != fynSeparator); ++at) {
    if (!isMark(tokens[at])) {
      fuzzy.text += tokens[at].text;
      words.push_back(std::move(tokens[at]));
    } else if (fuzzy.segments.empty()) {
      const auto prefix = static_cast<std::int32_t>(fuzzy.text.size());
      fuzzy.segments.push_back({prefix, 0, FynSystemNumber(fuzzyThresholdLine, 0), {}});
    }
  }
  if (std::ranges::find(words, fynNumber, &FynQueryToken::kind) == words.end()) {
    result.push_back(std::move(fuzzy));
  } else {
    std::erase_if(words, isOther);
    std::ranges::move(words, std::back_inserter(result));
  }
}

// Synonyms are a query of their own, so "author = captain#" is read as "(captain# @author)", and with != as
// "(not captain# @author)". Takes the comparison off the end of the tokens, begins that group, and returns
// its end.
std::vector<FynQueryToken> takeComparison(std::vector<FynQueryToken>& tokens) {
  const auto isBlank = [](const FynQueryToken& token) { return token.code == fynSeparator; };
  const auto last = std::find_if_not(tokens.rbegin(), tokens.rend(), isBlank);
  const std::int32_t code = last == tokens.rend() ? 0 : last->code;
  if (code != fynEqual && code != fynNotEqual) return {};
  const auto field = std::find_if_not(last + 1, tokens.rend(), isBlank);
  if (field == tokens.rend() || field->code != fynFieldName) return {};
  std::vector<FynQueryToken> end = {makeMark(fynInFields), std::move(*field), makeMark(fynEnd)};
  tokens.erase(field.base() - 1, tokens.end());
  tokens.push_back(makeMark(fynBegin));
  if (code == fynNotEqual) tokens.push_back(makeMark(fynNot));
  return end;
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
  bool quoted = false;
  if (VykMsg* message = parser_.parse(query, mode_, quoted, parsed)) return message;
  if (VykMsg* message = putSynonyms(parsed, false, nullptr, tokens)) return message;
  foldPatterns(tokens);
  return resolve(tokens, result);
}

VykMsg* FynQueryTokenStream::putSynonyms(Tokens& tokens, bool areSynonyms, std::size_t* region,
                                         Tokens& result) {
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    FynQueryToken& token = tokens[i];
    if (token.code == fynSynonyms) continue;  // asked for by no word

    const std::int32_t next = i + 1 < tokens.size() ? tokens[i + 1].code : 0;
    const bool isAsked = next == fynSynonyms;
    const bool isAutomatic = usesThesaurus_ && !areSynonyms && next != fynStemOff;
    std::string query;
    if (token.kind == fynSeparator || !(isAsked || isAutomatic) || !references_.synonyms(token.text, query)) {
      result.push_back(std::move(token));
      continue;
    }
    std::size_t length = query.size() + (region ? *region : 0);
    if (++replacements_ > mostReplacements || (region && length > longestRegion)) continue;
    Tokens synonyms;
    // In a phrase, too, it is a query in the place of one word.
    bool isQuoted = false;
    if (VykMsg* message = parser_.parse(query, mode_, isQuoted, synonyms)) return message;
    Tokens end = takeComparison(result);
    result.push_back(makeMark(fynBegin));
    if (VykMsg* message = putSynonyms(synonyms, isAutomatic, &length, result)) return message;
    result.push_back(makeMark(fynEnd));
    std::ranges::move(end, std::back_inserter(result));
    if (region) *region = length;
  }
  return nullptr;
}

void FynQueryTokenStream::foldPatterns(Tokens& tokens) const {
  const auto inQuery = std::ssize(tokens) - std::ranges::count_if(tokens, isOther);
  Tokens folded;
  folded.reserve(tokens.size());
  for (std::size_t i = 0; i < tokens.size();) {
    // The marks in front of a word, or else the one behind it.
    std::size_t word = i;
    while (word < tokens.size() && isMark(tokens[word])) ++word;
    const bool hasWord = word < tokens.size() && tokens[word].kind != fynSeparator;
    const std::size_t mark = word > i ? i : i + 1;
    if (hasWord && mark < tokens.size() && isMark(tokens[mark])) {
      if (tokens[mark].code == fynFuzzy) {
        readFuzzy(tokens, i, folded);
      } else {
        readPattern(tokens, i, inQuery, folded);
      }
    } else if (word == i) {
      folded.push_back(std::move(tokens[i++]));
    } else {
      // Marks without a word: "???" is what is left of one in other letters. A lone * stands for all
      // documents.
      const auto marks = std::span(tokens).subspan(i, word - i);
      const auto any = std::ranges::count(marks, fynPattern, &FynQueryToken::code);
      if (any == std::ssize(marks) && mode_ == FynQueryParser::searching) {
        folded.emplace_back().code = fynEveryDocument;
      } else if (any > 0) {
        readPattern(tokens, i, inQuery, folded);
      }
      i = word;
    }
  }
  tokens = std::move(folded);
}

VykMsg* FynQueryTokenStream::addWords(const FynQueryToken& token, std::int32_t modifier,
                                      Tokens& result) const {
  Tokens words;
  VykMsg* message = parser_.scanWords(token.text, mode_, words);
  for (FynQueryToken& word : words) {
    if (word.kind == fynWord) word.modifier = modifier;
    result.push_back(std::move(word));
  }
  return message;
}

VykMsg* FynQueryTokenStream::resolve(Tokens& tokens, Tokens& result) {
  std::erase_if(tokens, [](const FynQueryToken& token) { return token.code == fynSeparator; });
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    FynQueryToken& token = tokens[i];
    if (token.code == fynStem || token.code == fynStemOff) continue;  // asked for by no word
    FynQueryToken* next = i + 1 < tokens.size() ? &tokens[i + 1] : nullptr;
    if (next && (next->code == fynStem || next->code == fynStemOff) && token.kind != fynSeparator) {
      if (VykMsg* message = addWords(token, next->code, result)) return message;
      ++i;
      continue;
    }
    bool isComplete = true;
    switch (token.code) {
      case fynBegin:
        token.code = parser_.groupCode();
        break;
      case fynAdjacent:
      case fynNear:
        token.number = 1;
        break;
      case fynInFields:
      case fynAllInFields:
        isComplete = next && next->code == fynFieldName;
        if (isComplete) {
          token.fields = next->fields;
          ++i;
        }
        break;
      case fynEqual:
        // All parts of a joined word are compared: "1851-03-02 = date" is "1851-03-02 @date".
        if (next && next->code == fynFieldName && result.size() > 2 && result.end()[-2].isJoint()) {
          token.code = fynInFields;
          token.fields = next->fields;
          ++i;
        }
        break;
      case fynWithin:
      case fynNearBy:
      case fynSameBy:
      case fynLikeDocument:
      case fynEarlierSearch:
        isComplete = next && next->code == fynNumber;
        if (isComplete) {
          token.number = next->number;
          ++i;
        }
        break;
      default:
        break;
    }
    if (!isComplete) {  // then it is no operator
      if (VykMsg* message = addWords(token, 0, result)) return message;
      continue;
    }
    if (token.code == fynEarlierSearch) {
      if (VykMsg* message = addEarlierSearch(std::move(token), result)) return message;
      continue;
    }
    if (token.code == fynWithin) token.code = fynAdjacent;
    if (token.code == fynNearBy) token.code = fynNear;
    if (token.code == fynSameBy) token.code = fynSame;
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
