// Numbers as rule files write them: 0X1F hexadecimal, O17 octal (both with a capital letter), -42 or +42
// decimal, and a single other character for its byte. Anything else, and what does not fit 32 bits, is 0.
#pragma once

#include <cstdint>
#include <string_view>

std::int32_t FynNumericLiteral(std::string_view text);
