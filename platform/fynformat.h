// Formats a text that comes from a file, or from anywhere else, with typed arguments.
//
// Such a text has printf-style places ("%5ld", "%-20s"). What is printed depends on the argument that was
// given, not on the letter of its place: a text that asks for a string and gets a number prints the number. A
// place without an argument prints nothing. So no text, however wrong, can crash the process.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/export.h"
#include "platform/vykstring.h"

class FynFormatArgument {
 public:
  FynFormatArgument(const char* text) : text_(text ? text : ""), isText_(true) {}
  FynFormatArgument(std::string_view text) : text_(text), isText_(true) {}
  FynFormatArgument(const std::string& text) : text_(text), isText_(true) {}
  FynFormatArgument(const VykString& text) : text_(text), isText_(true) {}
  template <std::integral Number>
  FynFormatArgument(Number number)
      : negative_(number < 0),
        magnitude_(negative_ ? 0 - static_cast<std::uint64_t>(number) : static_cast<std::uint64_t>(number)),
        bits_(sizeof number > 4 ? static_cast<std::uint64_t>(number) : static_cast<std::uint32_t>(number)) {}

  bool isText() const { return isText_; }
  std::string_view text() const { return text_; }
  bool negative() const { return negative_; }
  std::uint64_t magnitude() const { return magnitude_; }
  // The number as hexadecimal and octal places show it: a negative one of up to 32 bits has 32.
  std::uint64_t bits() const { return bits_; }

 private:
  std::string_view text_;
  bool isText_ = false;
  bool negative_ = false;
  std::uint64_t magnitude_ = 0;
  std::uint64_t bits_ = 0;
};

FYN_EXPORT std::string FynFormat(std::string_view format, std::span<const FynFormatArgument> arguments);

template <typename... Arguments>
std::string FynFormat(std::string_view format, const Arguments&... arguments) {
  const FynFormatArgument list[] = {FynFormatArgument(0), FynFormatArgument(arguments)...};
  return FynFormat(format, std::span<const FynFormatArgument>(list).subspan(1));
}
