#include "query/language/fynqueryshapes.h"

#include <algorithm>
#include <cstdint>

namespace {

// What can stand beside an operator.
enum Neighbour : unsigned {
  end = 1,  // of the run
  word = 2,
  number = 4,
  field = 8,
  sign = 16,   // another operator
  other = 32,  // any other character
  any = 63
};

constexpr std::uint64_t codes(std::initializer_list<int> list) {
  std::uint64_t set = 0;
  for (const int code : list) set |= std::uint64_t{1} << code;
  return set;
}
constexpr int spelled = 0;  // in the place of its code, for an operator that is a word
constexpr std::uint64_t connection =
    codes({fynAnd, fynOr, fynAdjacent, fynNear, fynSame, fynNot, fynNotSame});
constexpr std::uint64_t comparison =
    codes({fynLess, fynGreater, fynEqual, fynLessEqual, fynGreaterEqual, fynNotEqual});
constexpr std::uint64_t modifier = codes({fynFeedback, fynStem, fynStemOff, fynSynonyms});

// An operator has a meaning where one of its lines fits.
constexpr struct {
  std::uint64_t codes;
  unsigned before, behind;
} shapes[] = {
    // as in, and not in
    {codes({spelled}), end, end},                                           // not         NOT_FOUND
    {codes({spelled}), sign, any},                                          // *or
    {codes({spelled}), any, sign},                                          // not*ed
    {connection, any, any},                                                 // near/3, and a|b where | is "or"
    {codes({fynLikeDocument, fynEarlierSearch}), end, end | sign | other},  // Q_1         MAX_Q_1
    {codes({fynInFields, fynAllInFields}), any, field | end},               // @author     john@title.com
    {comparison, field, any & ~sign},                                       // year>1850   page?t=5
    {comparison, end | word | number, field},                               // 1850<year   book->title
    {comparison, end, end | word | number},                                 // >1850       </b>
    {comparison, word | number, end},                                       // 1850<
    {codes({fynPattern, fynOneCharacter, fynMaybeCharacter}), any, any},    // whal*
    {codes({fynFuzzy}), any & ~number, word},                               // ~whalle     ~50
    {codes({fynFuzzy}), word, any & ~number},                               // whalle~     10~20
    {modifier, any, end | sign | other},                                    // ship+       a+b
};

Neighbour neighbourOf(const FynQueryToken& token) {
  if (token.code == fynFieldName) return field;
  if (token.kind == fynSeparator) return token.isOperator() ? sign : other;
  return token.kind == fynNumber ? number : word;
}

}  // namespace

bool FynIsExpression(std::span<const FynQueryToken> run) {
  bool isTag = false;
  for (std::size_t i = 0; i < run.size(); ++i) {
    const FynQueryToken& token = run[i];
    if (!token.isOperator()) continue;
    if (token.code == fynGreater && isTag) return false;  // <b>
    isTag |= token.code == fynLess;
    const unsigned before = i > 0 ? neighbourOf(run[i - 1]) : end;
    const unsigned behind = i + 1 < run.size() ? neighbourOf(run[i + 1]) : end;
    const std::uint64_t code = codes({token.isSpelled() ? spelled : token.code});
    if (std::ranges::none_of(shapes, [&](const auto& shape) {
          return shape.codes & code && shape.before & before && shape.behind & behind;
        })) {
      return false;
    }
  }
  return true;
}
