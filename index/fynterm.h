// How the words of a text stand in the dictionary. Whoever adds a word, or looks for one, asks here.
//
//   a number up to 2147483647   with ten digits, so that numbers stand in their order
//   any other word              as the language system gives it, larger numbers among them
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "language/framework/fyntoken.h"

// The longest key that the language system makes of one.
constexpr std::size_t fynLongestKey = 255;

// Numbers up to here also stand in the lists of numbers.
constexpr std::int32_t fynMostListed = 999'999'999;

std::string FynTermOf(const FynToken& token);
std::string FynNumberTerm(std::string_view digits);
// Whether it is one of up to ten digits.
bool FynIsNumber(std::string_view text);
