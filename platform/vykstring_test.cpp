/*
 * Pins down what callers may expect of VykString: substitution, shared characters, stripping,
 * comparison, numbers and line reading. The tests stand alone and share no state. Texts with a
 * zero byte inside are built as a string_view with an explicit length, since a plain literal would
 * end at the zero.
 */
#include "platform/vykstring.h"

#include <cstdio>
#include <gtest/gtest.h>
#include <string>
#include <type_traits>

#include "platform/testing/temporarydirectory.h"

namespace {

// Parameters go in one after another, each into the result of the one before: "%1-%3" becomes
// "%3-%3" with the first, and the third then replaces only the first "%3", giving "c-%3". A marker
// without a parameter of its number vanishes, as in "a%2b".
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

// A copy is one pointer to the same characters.
TEST(VykString, CopiesShareTheirCharactersUntilOneIsChanged) {
  static_assert(sizeof(VykString) == sizeof(void*) && std::is_nothrow_copy_constructible_v<VykString> &&
                std::is_nothrow_copy_assignable_v<VykString>);
  const VykString text("abc");
  VykString copy(text), assigned;
  assigned = copy;
  EXPECT_EQ(copy.data(), text.data());
  EXPECT_EQ(assigned.data(), text.data());

  // Asking for writable characters has to separate this string from the two others, or the change
  // would show in them too.
  assigned.writable()[0] = 'A';
  EXPECT_EQ(assigned, "Abc");
  EXPECT_EQ(text, "abc");
  EXPECT_EQ(copy.data(), text.data());
}

TEST(VykString, SurvivesBeingGivenItself) {
  VykString text(std::string_view("a\0b", 3));
  const VykString& same = text;
  text = same;
  EXPECT_EQ(text, std::string_view("a\0b", 3));
  text += text;
  EXPECT_EQ(text, std::string_view("a\0ba\0b", 6));
  // The new text lies inside the string being changed: "ba" from offset 2 replaces the first "a",
  // so six bytes become seven.
  text.replace(0, 1, text.view().substr(2, 2));
  EXPECT_EQ(text, std::string_view("ba\0ba\0b", 7));
}

TEST(VykString, StripsItsEnds) {
  const struct {
    const char* text;
    VykString::StripType type;
    const char* set;
    const char* expected;
  } cases[] = {{"abc \t\r\n", VykString::trailing, nullptr, "abc"},
               {" a b ", VykString::leading, nullptr, "a b "},
               {"xxx", VykString::both, "x", ""},
               {"", VykString::both, nullptr, ""}};
  for (const auto& c : cases) EXPECT_EQ(VykString(c.text).strip(c.type, c.set), c.expected) << c.text;
  EXPECT_EQ(VykString(std::string_view("\0-a", 3)).strip(VykString::leading, "-"), "a")
      << "zero is in every set";
  EXPECT_EQ(VykString("--a-").strip(VykString::both, '-'), "a");
}

TEST(VykString, ComparesAsUnsignedBytesAndFoldsToLowerCase) {
  // As a signed char 0xE4 would be negative and sort before "z".
  EXPECT_GT(VykString("\xE4").compareTo("z"), 0);
  EXPECT_LT(VykString("ab").compareTo("abc", true), 0);
  EXPECT_EQ(VykString("aBc").compareTo("AbC", true), 0);
  // "_" is 0x5F, between "A" (0x41) and "a" (0x61), so its order against "A" shows which way the
  // folding goes.
  EXPECT_LT(VykString("_").compareTo("A", true), 0);
  EXPECT_GT(VykString("_").compareTo("A"), 0);
}

TEST(VykString, EndsWhereTheWriterPutAZero) {
  VykString text("previous");
  std::snprintf(text.buffer(20), 20, "%d", 42);
  EXPECT_EQ(text, "42");
  text.buffer(4)[0] = 'x';
  EXPECT_EQ(text, "x2  ") << "without a zero all of it counts";
}

TEST(VykString, WritesNumbers) {
  EXPECT_EQ(VykString::hex(255, true), "0xFF");
  EXPECT_EQ(VykString::hex(-1, false), "FFFFFFFF");
  EXPECT_EQ(decimal(-5), "-5");
  EXPECT_EQ(decimal(UINT64_MAX), "18446744073709551615");
  EXPECT_EQ(decimal(INT64_MIN), "-9223372036854775808");
  EXPECT_EQ(VykString('-', 3), "---");
}

TEST(VykString, ReadsLinesAndStopsWhereReadingFails) {
  const TemporaryDirectory directory;
  VykString line;
  EXPECT_EQ(line.fileReadLine(nullptr), nullptr);
  std::FILE* file = std::fopen(directory.write("f", std::string(100, 'x') + "\r\nab").c_str(), "r");
  // The third round is at the end of the file: the line is empty, but the file is still returned,
  // so the result alone doesn't tell the end.
  for (const std::string& expected : {std::string(100, 'x') + "\r\n", std::string("ab"), std::string()}) {
    EXPECT_EQ(line.fileReadLine(file), file);
    EXPECT_EQ(line.view(), expected);
  }
  std::fclose(file);
  // A directory can be opened, but every read fails without reaching an end.
  file = std::fopen(directory.path().c_str(), "r");
  ASSERT_NE(file, nullptr);
  line.fileReadLine(file);
  EXPECT_EQ(line, "");
  std::fclose(file);
}

}  // namespace
