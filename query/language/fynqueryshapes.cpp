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
  value = word | number,
  any = 63
};

constexpr std::uint64_t set(std::initializer_list<int> codes) {
  std::uint64_t bits = 0;
  for (const int code : codes) bits |= std::uint64_t{1} << code;
  return bits;
}

constexpr std::uint64_t spelled = set({0});  // operators that are words, whatever their code
constexpr std::uint64_t joins = set({fynAnd, fynOr, fynAdjacent, fynNear, fynSame, fynNot, fynNotSame});
constexpr std::uint64_t refers = set({fynLikeDocument, fynEarlierSearch});
constexpr std::uint64_t limits = set({fynInFields, fynAllInFields});
constexpr std::uint64_t compares =
    set({fynLess, fynGreater, fynEqual, fynLessEqual, fynGreaterEqual, fynNotEqual});
constexpr std::uint64_t stands = set({fynPattern, fynOneCharacter, fynMaybeCharacter});
constexpr std::uint64_t resembles = set({fynFuzzy});
constexpr std::uint64_t modifies = set({fynFeedback, fynStem, fynStemOff, fynSynonyms});

// An operator has a meaning where one of its lines fits.
constexpr struct {
  std::uint64_t codes;
  unsigned before, behind;
} shapes[] = {
    // for example, and what is text
    {spelled, end, end},                  // not        SECTION_NOT_FOUND
    {spelled, sign, any},                 // *or
    {spelled, any, sign},                 // not*ed
    {joins, any, any},                    // near/3, and oil|sea where | is "or"
    {refers, end, end | sign | other},    // Q_1        MAX_Q_1
    {limits, any, field | end},           // @author    john@title.com
    {compares, field, any},               // year>1850  page?t=5
    {compares, end | value, field},       // 1850<year  book->title
    {compares, end, any & ~sign},         // >1850      </b>
    {compares, value, end},               // 1850<
    {stands, any, any},                   // whal*
    {resembles, any & ~number, word},     // ~whalle    ~50
    {resembles, word, any & ~number},     // whal~es    10~20
    {modifies, any, end | sign | other},  // ship+      a+b
};

Neighbour neighbourOf(const FynQueryToken& token) {
  if (token.code == fynFieldName) return field;
  if (token.kind == fynSeparator) return token.isOperator() ? sign : other;
  return token.kind == fynNumber ? number : word;
}

}  // namespace

std::size_t FynExpressionLength(std::span<const FynQueryToken> run) {
  std::size_t length = 0;
  bool isTag = false;  // <b>
  for (std::size_t i = 0; i < run.size(); ++i) {
    const FynQueryToken& token = run[i];
    if (!token.isOperator()) continue;
    const unsigned before = i > 0 ? neighbourOf(run[i - 1]) : end;
    const unsigned behind = i + 1 < run.size() ? neighbourOf(run[i + 1]) : end;
    const std::uint64_t code = token.isSpelled() ? spelled : set({token.code});
    const bool hasShape = std::ranges::any_of(shapes, [&](const auto& shape) {
      return shape.codes & code && shape.before & before && shape.behind & behind;
    });
    if (!hasShape || (isTag && token.code == fynGreater)) return length;
    isTag |= token.code == fynLess && (before != field || behind == other);
    if (token.isEquality() && before & (end | field)) length = i + 1;
  }
  return run.size();
}
