#include "platform/vykstring.h"

#include <gtest/gtest.h>

TEST(VykString, SubstitutesEachMarkerOnceInTheChangedText) {
  const struct {
    const char* text;
    std::initializer_list<std::string_view> parameters;
    const char* expected;
  } cases[] = {
      {"%1 and %1", {"x"}, "x and %1"},
      {"a%2b", {"unused"}, "ab"},
      {"", {"x"}, ""},
      {"%1-%3", {"%3", "", "c"}, "c-%3"},
  };
  for (const auto& c : cases) EXPECT_EQ(VykString(c.text, c.parameters), c.expected) << c.text;
}
