// Formats a text that comes from a file, or from anywhere else, with typed arguments.
//
// Such a text has printf-style places ("%5ld", "%-20s"). What is printed depends on the argument that was given, not
// on the letter of its place: a text that asks for a string and gets a number prints the number. A place without an
// argument prints nothing. So no text, however wrong, can crash the process.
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
  FynFormatArgument(Number number) : number_(static_cast<std::int64_t>(number)) {}

  bool isText() const { return isText_; }
  std::string_view text() const { return text_; }
  std::int64_t number() const { return number_; }

 private:
  std::string_view text_;
  std::int64_t number_ = 0;
  bool isText_ = false;
};

FYN_EXPORT std::string FynFormat(std::string_view format, std::span<const FynFormatArgument> arguments);

template <typename... Arguments>
std::string FynFormat(std::string_view format, const Arguments&... arguments) {
  const FynFormatArgument list[] = {FynFormatArgument(0), FynFormatArgument(arguments)...};
  return FynFormat(format, std::span<const FynFormatArgument>(list).subspan(1));
}
