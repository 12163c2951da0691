/*
 * Turns the tokens between a query's operators into expression nodes and combines such nodes into
 * a tree. The caller hands over a span, and each call of take shortens it from the front by what
 * it used, so a span that comes back unchanged begins with an operator that the caller must
 * handle. Words pass through stop word, number, compound and stemming decisions in that order.
 * Comparisons are first collected as two bounds and become a range only if a field was named.
 * Failures come back as a message, where null means success.
 */
#include "query/language/fynqueryterms.h"

#include <optional>
#include <utility>

#include "index/fynterm.h"

namespace {

// Tests the code, not the kind, so a word that has become a pattern or a similarity search doesn't
// count, while the name of a field does: it may turn out to be a plain value.
bool isWord(const FynQueryToken& token) {
  return token.code == fynWord || token.code == fynNumber || token.code == fynStopWord ||
         token.code == fynFieldName;
}

// A comparison that asks for a range.
bool isRange(const FynQueryToken& token) {
  // "=" and "!=" are left out, so take leaves them on the span as operators.
  return token.isComparison() && !token.isEquality();
}

}  // namespace

// 1990 <= date < 1995: the fields of one side, and the values on the others.
struct FynQueryTerms::Range {
  std::int32_t code = 0;  // of the last operator
  std::optional<FynFieldSet> fields;
  std::vector<FynQueryToken> values;
  // A bound whose text stays empty is open on that side.
  FynKeyRangeMatcher::Bound low, high;

  explicit Range(Tokens& tokens) {
    const FynQueryToken* left = isRange(tokens.front()) ? nullptr : &tokens.front();
    if (left) tokens = tokens.subspan(1);
    while (!tokens.empty() && isRange(tokens.front())) {
      code = tokens.front().code;
      tokens = tokens.subspan(1);
      // The left side has to wait until the operator is read, because add derives the bound from
      // code. The exchange makes sure it is added only once, however many operators follow.
      if (left) add(*std::exchange(left, nullptr), true);
      if (tokens.empty() || !isWord(tokens.front())) continue;
      // In "d'Alembert" the name is compared.
      while (tokens.size() > 2 && tokens[0].code == fynStopWord && tokens[1].isJoint() && isWord(tokens[2])) {
        tokens = tokens.subspan(2);
      }
      add(tokens.front(), false);
      tokens = tokens.subspan(1);
    }
  }

  void add(const FynQueryToken& side, bool isLeft) {
    // Only the first name becomes the field; a second one is kept as a value.
    if (side.code == fynFieldName && !fields) {  // the other side may look like one: "country = de"
      fields = side.fields;
      return;
    }
    // In "1990 <= date < 1995", 1990 is left of a "below" operator and becomes the low bound,
    // included; 1995 is right of one and becomes the high bound, excluded. With ">" the sides
    // swap: in "date > 1850" the value is the low bound.
    const FynKeyRangeMatcher::Bound value = {side.text, code != fynLess && code != fynGreater};
    const bool isBelow = code == fynLess || code == fynLessEqual;
    (isLeft == isBelow ? low : high) = value;
    values.push_back(side);
  }
};

VykMsg* FynQueryTerms::take(Tokens& tokens, const Group& group, std::vector<FynQueryExpression>& terms) {
  // The reference points to the token itself, not into the span, so it stays valid when tokens is
  // shortened below.
  const FynQueryToken& token = tokens.front();
  if (isRange(token) || (isWord(token) && tokens.size() > 1 && isRange(tokens[1]))) {
    // The constructor takes the whole comparison off the span, including a second operator and its
    // value.
    const Range range(tokens);
    if (range.fields) {
      makeRange(range, terms.emplace_back());
      return nullptr;
    }
    // There is nothing to compare with, and the values are words like others: "2 < 3".
    for (const FynQueryToken& value : range.values) {
      if (VykMsg* message = makeWord(value, group, terms.emplace_back())) return message;
    }
    return nullptr;
  }
  if (isWord(token)) {
    tokens = tokens.subspan(1);
    return makeWord(token, group, terms.emplace_back());
  }
  switch (token.code) {
    case fynFuzzy:
      // The token must bring at least one segment, as the limits of the similarity search are read
      // from the first.
      terms.emplace_back(FynQueryExpression::words).matcher = std::make_shared<FynSimilarityMatcher>(
          languageSystem_, token.text, token.segments[0].maximum, token.segments[0].prefix);
      break;
    case fynPattern:
      terms.emplace_back(FynQueryExpression::words).matcher =
          std::make_shared<FynWildcardMatcher>(languageSystem_, token.text, token.segments);
      break;
    case fynEveryDocument:
      terms.emplace_back(FynQueryExpression::everything);
      break;
    case fynLikeDocument:
      terms.emplace_back(FynQueryExpression::likeDocument).low = token.number;
      break;
    case fynSavedHits:
      terms.emplace_back(FynQueryExpression::savedHits).hits = token.hits;
      break;
    default:
      return nullptr;
  }
  tokens = tokens.subspan(1);
  return nullptr;
}

void FynQueryTerms::join(std::int32_t code, std::int32_t distance, FynQueryExpression& left,
                         FynQueryExpression right) {
  FynQueryExpression::Kind kind = FynQueryExpression::chain;
  FynGap gap{FynGap::within, distance};
  switch (code) {
    case fynAnd:
      kind = FynQueryExpression::all;
      break;
    case fynOr:
      kind = FynQueryExpression::any;
      break;
    case fynNot:
      kind = FynQueryExpression::without;
      break;
    case fynNotSame:
      kind = FynQueryExpression::notSame;
      break;
    case fynNear:
      gap.kind = FynGap::near;
      break;
    case fynSame:
      gap.kind = FynGap::same;
      break;
    default:
      break;
  }
  // An operand of the same kind is extended in place: "a and b and c" gives one node with three
  // parts. One that is a single word, such as a split compound, is wrapped instead, or its parts
  // would mix with its neighbours'. All distance operators share the kind chain and differ only in
  // their gaps, so a chain has one gap fewer than parts.
  if (left.kind != kind || left.isOneWord) {
    FynQueryExpression joined(kind);
    joined.parts.push_back(std::move(left));
    left = std::move(joined);
  }
  left.parts.push_back(std::move(right));
  if (kind == FynQueryExpression::chain) left.gaps.push_back(gap);
}

// The first rule that applies decides: without a stemmer nothing is stemmed, then the query's own
// mark on the word counts, then whether the word can be stemmed at all, then the group, and last
// the setting of the database.
bool FynQueryTerms::isStemmed(const FynQueryToken& token, const Group& group) const {
  if (!languageSystem_.hasStemmer()) return false;
  if (token.modifier != 0) return token.modifier == fynStem;
  if (!languageSystem_.isStemmable(token.text)) return false;
  if (group.stemming == fynGroupStemmed) return true;
  return group.stemming != fynGroupUnstemmed && schema_.isQueryStemming();
}

VykMsg* FynQueryTerms::stem(std::string& word) {
  if (!languageSystem_.isStemmable(word)) return nullptr;  // so it stands in the index
  FynToken token;
  if (VykMsg* message = token.take(languageSystem_, FynToken::indexTerm, word, 0, word.size()))
    return message;
  if (VykMsg* message = languageSystem_.stemToken(token)) return message;
  word = token.view();
  return nullptr;
}

VykMsg* FynQueryTerms::makeWord(const FynQueryToken& token, const Group& group,
                                FynQueryExpression& expression) {
  // The kind is tested because the code may have changed: a word taken for the name of a field can
  // end up here as a value.
  if (token.kind == fynStopWord) {
    expression.kind = FynQueryExpression::ignored;
    return nullptr;
  }
  expression.text = token.kind == fynNumber ? FynNumberTerm(token.text) : token.text;
  expression.kind = FynQueryExpression::word;
  if (token.kind == fynNumber) return nullptr;

  // An index of stems knows nothing else. In any other one a stem stands for all words that have it.
  const bool isStemIndex = schema_.isIndexStemming() && languageSystem_.hasStemmer();
  const bool withStems = isStemmed(token, group) && !isStemIndex;
  if (languageSystem_.hasDecompounder()) {
    if (VykMsg* message = makeCompound(token.text, withStems, expression)) return message;
    // The kind has changed only if the word fell into several parts, and then the expression is
    // complete, with stemming already applied to each part.
    if (expression.kind != FynQueryExpression::word) return nullptr;
  }
  if (withStems) {
    expression.kind = FynQueryExpression::words;
    expression.isOneWord = true;
    expression.matcher = std::make_shared<FynStemMatcher>(languageSystem_, expression.text);
    return nullptr;
  }
  return isStemIndex ? stem(expression.text) : nullptr;
}

// The parts of a compound word stand in the index one after the other.
VykMsg* FynQueryTerms::makeCompound(const std::string& word, bool withStems, FynQueryExpression& expression) {
  FynTextBuffer text(word);
  FynTokenList parts(25);
  std::int32_t firstTruncated = -1;
  if (VykMsg* message =
          languageSystem_.scanTokens(text, parts, firstTruncated, FynLanguageSystem::decompoundWords)) {
    return message;
  }
  FynQueryExpression chain(FynQueryExpression::chain);
  chain.isOneWord = true;
  const bool isStemIndex = schema_.isIndexStemming() && languageSystem_.hasStemmer();
  for (std::size_t i = 0; i < parts.count(); ++i) {
    if (parts[i].is(FynToken::stopWord)) continue;
    FynQueryExpression part(withStems ? FynQueryExpression::words : FynQueryExpression::word);
    part.isOneWord = withStems;
    part.text = parts[i].view();
    if (withStems) part.matcher = std::make_shared<FynStemMatcher>(languageSystem_, part.text);
    // Never together with withStems, which makeWord leaves false for an index of stems.
    if (isStemIndex) {
      if (VykMsg* message = stem(part.text)) return message;
    }
    if (!chain.parts.empty()) chain.gaps.push_back({FynGap::within, 1});
    chain.parts.push_back(std::move(part));
  }
  // With fewer than two parts left after the stop words, expression stays untouched and makeWord
  // goes on with the whole word.
  if (chain.parts.size() < 2) return nullptr;
  // Gaps have a meaning only in a chain, so they go when the parts merely have to occur in the
  // same document.
  if (!knowsPlaces()) {
    chain.kind = FynQueryExpression::all;
    chain.gaps.clear();
  }
  expression = std::move(chain);
  return nullptr;
}

void FynQueryTerms::makeRange(const Range& range, FynQueryExpression& expression) {
  // A field and an operator without a value, as in "date >", restrict nothing.
  if (range.values.empty()) {
    expression.kind = FynQueryExpression::ignored;
    return;
  }
  expression.kind = FynQueryExpression::range;
  expression.fields = *range.fields;
  expression.matcher = std::make_shared<FynKeyRangeMatcher>(languageSystem_, range.low, range.high);
  const auto numberOf = [](const FynKeyRangeMatcher::Bound& bound, std::int64_t missing) {
    return bound.text.empty() ? missing : std::stoll(bound.text);
  };
  const auto isNumber = [](const FynKeyRangeMatcher::Bound& bound) {
    return bound.text.empty() || FynIsNumber(bound.text);
  };
  // Where a bound is no number, the range of numbers is empty.
  expression.high = -1;
  if (isNumber(range.low) && isNumber(range.high)) {
    // Excluded bounds are moved by one, so that both ends are included: "1990 <= date < 1995"
    // gives 1990 to 1994. The sums are made in 64 bits and cut to 32 only afterwards, so adding
    // one can't overflow.
    const std::int64_t low = numberOf(range.low, 0) + !range.low.isInside;
    const std::int64_t high = numberOf(range.high, INT32_MAX) - !range.high.isInside;
    expression.low = static_cast<std::int32_t>(std::min<std::int64_t>(low, INT32_MAX));
    expression.high = static_cast<std::int32_t>(std::min<std::int64_t>(high, INT32_MAX));
    // Numbers above fynMostListed are found by comparing keys instead. That matcher starts just
    // behind fynMostListed, or at the query's own low bound if this is higher, and keeps the
    // original high bound, so that an open end stays open.
    if (high > fynMostListed) {
      const FynKeyRangeMatcher::Bound listed = {std::to_string(fynMostListed), false};
      expression.unlisted = std::make_shared<FynKeyRangeMatcher>(
          languageSystem_, low > fynMostListed ? range.low : listed, range.high);
    }
  }
}
