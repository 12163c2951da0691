/*
 * Builds a text from a printf-like format and typed arguments. FynFormat copies the plain text,
 * lets parse read what follows a percent sign, and takes the next argument, whose own type decides
 * between text and digits. Arguments are used in order; those left over are ignored.
 */
#include "platform/fynformat.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <iterator>

namespace {

// One place of a format: %[-0 +#][width][.precision][size]letter
struct Place {
  bool left = false, zeros = false, sign = false;
  std::size_t width = 0, precision = std::string_view::npos;
  char letter = '\0';
};

constexpr std::size_t widest = 1000;

std::size_t number(std::string_view format, std::size_t& at) {
  std::size_t value = 0;
  for (; at < format.size() && std::isdigit(static_cast<unsigned char>(format[at])); ++at) {
    // Capping at each digit keeps a long row of digits from overflowing and limits the padding to
    // 1000 characters.
    value = std::min(value * 10 + static_cast<std::size_t>(format[at] - '0'), widest);
  }
  return value;
}

Place parse(std::string_view format, std::size_t& at) {
  Place place;
  for (; at < format.size() && std::string_view("-0 +#").find(format[at]) != std::string_view::npos; ++at) {
    place.left |= format[at] == '-';
    place.zeros |= format[at] == '0';
    place.sign |= format[at] == '+';
  }
  place.width = number(format, at);
  if (at < format.size() && format[at] == '.') place.precision = number(format, ++at);
  while (at < format.size() && std::string_view("hlLqjzt").find(format[at]) != std::string_view::npos) ++at;
  if (at < format.size()) place.letter = format[at++];
  return place;
}

std::string digits(const Place& place, const FynFormatArgument& number) {
  if (place.letter == 'c') return std::string(1, static_cast<char>(number.bits()));
  const int base = place.letter == 'x' || place.letter == 'X' ? 16 : place.letter == 'o' ? 8 : 10;
  // 64 bits take up to 22 octal digits, the longest case; no terminator is written.
  char buffer[22];
  const std::uint64_t value = base == 10 ? number.magnitude() : number.bits();
  std::string text(buffer, std::to_chars(buffer, std::end(buffer), value, base).ptr);
  if (place.letter == 'X') {
    for (char& digit : text) digit = static_cast<char>(std::toupper(static_cast<unsigned char>(digit)));
  }
  const std::string sign = base != 10 ? "" : number.negative() ? "-" : place.sign ? "+" : "";
  const std::size_t length = sign.size() + text.size();
  // Zeros go between sign and digits: -42 in "%05d" has length 3, so two zeros give "-0042". Left
  // alignment overrules them.
  if (place.zeros && !place.left && length < place.width) text.insert(0, place.width - length, '0');
  return sign + text;
}

}  // namespace

std::string FynFormat(std::string_view format, std::span<const FynFormatArgument> arguments) {
  std::string result;
  std::size_t next = 0;
  for (std::size_t at = 0; at < format.size();) {
    // Without a further percent sign this is the end of the format, and the check below ends the
    // loop; a lone one at the end prints nothing.
    const std::size_t percent = std::min(format.find('%', at), format.size());
    result.append(format, at, percent - at);
    at = percent + 1;
    if (at >= format.size()) break;
    if (format[at] == '%') {
      result += format[at++];
      continue;
    }
    const Place place = parse(format, at);
    if (next == arguments.size()) continue;
    const FynFormatArgument& argument = arguments[next++];
    // Precision shortens texts only; for numbers it has no effect.
    const std::string text =
        argument.isText() ? std::string(argument.text().substr(0, place.precision)) : digits(place, argument);
    const std::size_t padding = place.width > text.size() ? place.width - text.size() : 0;
    if (!place.left) result.append(padding, ' ');
    result += text;
    if (place.left) result.append(padding, ' ');
  }
  return result;
}
