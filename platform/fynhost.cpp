/*
 * Holds the one installed host, with a default object in its place until there is one, and reads
 * lines of the defaults file as numbers or as yes.
 */
#include "platform/fynhost.h"

#include <charconv>

namespace {

const FynHost withoutEngine;
const FynHost* installed = &withoutEngine;

}  // namespace

const FynHost& FynHost::current() {
  return *installed;
}

void FynHost::install(const FynHost* host) {
  installed = host ? host : &withoutEngine;
}

std::int32_t FynSystemNumber(FynSystemLine line, std::int32_t missing) {
  const VykString text = FynSystemString(line);
  const char* const end = text.data() + text.length();
  std::int32_t number = 0;
  const auto [rest, error] = std::from_chars(text.data(), end, number);
  // The whole line must be the number: "12" gives 12, but "12 " or one too large for 32 bits gives
  // missing.
  return error == std::errc() && rest == end ? number : missing;
}

bool FynSystemYes(FynSystemLine line) {
  const VykString text = FynSystemString(line);
  return text[0] == 'Y' || text[0] == 'y';
}
