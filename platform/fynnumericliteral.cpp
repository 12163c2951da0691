/*
 * Reads a text as a 32-bit number by trying hexadecimal, octal and decimal in turn, and then the
 * byte of a single character. A form counts only when all its digits are used up.
 */
#include "platform/fynnumericliteral.h"

#include <charconv>

#include "platform/vykstring.h"

namespace {

// The whole of the text as a number, or 0.
template <typename Number>
bool parse(std::string_view digits, int base, Number& value) {
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
  return error == std::errc() && end == digits.data() + digits.size();
}

}  // namespace

std::int32_t FynNumericLiteral(std::string_view text) {
  const VykString literal(text);
  text = literal.strip(VykString::both);
  std::uint32_t bits = 0;
  std::int32_t value = 0;
  if (text.starts_with("0X") && parse(text.substr(2), 16, bits)) return static_cast<std::int32_t>(bits);
  if (text.starts_with('O') && parse(text.substr(1), 8, bits)) return static_cast<std::int32_t>(bits);
  // from_chars takes a minus but no plus, so a plus is skipped here; "+-4" keeps it and gives 0.
  const bool plus = text.starts_with('+') && !text.starts_with("+-");
  if (parse(text.substr(plus), 10, value) || text == "+" || text == "-") return value;
  return text.size() == 1 ? static_cast<unsigned char>(text[0]) : 0;
}
