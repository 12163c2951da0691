/*
 * Makes dictionary terms of tokens: numbers lose their leading zeros and are padded to ten digits,
 * other words stay as they are.
 */
#include "index/fynterm.h"

#include <algorithm>

namespace {

constexpr std::size_t numberWidth = 10;

std::string_view withoutZeros(std::string_view digits) {
  // For "000" the search gives npos, which min turns into the length, so that an empty view is
  // left.
  return digits.substr(std::min(digits.find_first_not_of('0'), digits.size()));
}

}  // namespace

std::string FynTermOf(const FynToken& token) {
  return token.is(FynToken::number) ? FynNumberTerm(token.view()) : std::string(token.view());
}

std::string FynNumberTerm(std::string_view digits) {
  digits = withoutZeros(digits);
  return std::string(numberWidth - std::min(digits.size(), numberWidth), '0').append(digits);
}

bool FynIsNumber(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; }) &&
         withoutZeros(text).size() <= numberWidth;
}
