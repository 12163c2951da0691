/*
 * Handles numbers, digits and character positions in text where one byte is one character. Nothing
 * has to be decoded: the character with index n begins at byte n.
 */
#include "language/framework/fynstringopsstd8bit.h"

#include <algorithm>
#include <numeric>

#include "resources/lss.h"

namespace {

bool isDigit(char c) {
  return c >= '0' && c <= '9';
}

}  // namespace

FynStringOpsStd8Bit::FynStringOpsStd8Bit()
    : FynStringOps(OLI_SUBPROTO_LSS_Standard8Bit, LSS_Std8Bit_StringOps_NAME, LSS_Std8Bit_StringOps_INFO) {}

FynLocale FynStringOpsStd8Bit::locale() const {
  return {{}, {}, VykResultString(LSS_ISO_8859_1, true)};
}

bool FynStringOpsStd8Bit::parseUnsigned(std::string_view text, std::uint32_t& value) const {
  constexpr std::uint64_t largest = 2147483647;
  std::uint64_t number = 0;
  for (const char c : text) {
    // Testing the limit before each multiplication keeps number at 21474836479 or less, so that it
    // cannot overflow however long the text is. A last digit that leads to 2147483648 gets through
    // here and is turned away behind the loop.
    if (!isDigit(c) || number > largest) return false;
    number = number * 10 + static_cast<std::uint64_t>(c - '0');
  }
  if (text.empty() || number > largest) return false;
  value = static_cast<std::uint32_t>(number);
  return true;
}

bool FynStringOpsStd8Bit::containsDigit(std::string_view text) const {
  return std::any_of(text.begin(), text.end(), isDigit);
}

void FynStringOpsStd8Bit::characterOffsets(std::string_view text, std::vector<std::size_t>& offsets) const {
  offsets.resize(text.size());
  std::iota(offsets.begin(), offsets.end(), std::size_t{0});
}
