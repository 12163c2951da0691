/*
 * Takes names apart and completes them, then searches a temporary directory with wildcards and
 * compares the order and spelling of what is found. A last table checks how `FynNumericLiteral`
 * turns text into a number.
 */
#include "platform/vykfilename.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>

#include "platform/fynnumericliteral.h"
#include "platform/testing/temporarydirectory.h"

namespace {

TEST(VykFilename, IsTakenApartAndCompleted) {
  const struct {
    const char *text, *path, *name, *extension;
    bool relative;
  } cases[] = {{"/data/text.file.txt", "/data/", "text.file", ".txt", false},
               {"\\a\\b", "\\a\\", "b", "", false},
               {"a.d/b", "a.d/", "b", "", true},
               {".profile", "", "", ".profile", true}};
  for (const auto& c : cases) {
    const VykFilename name(c.text);
    EXPECT_EQ(name.path(), c.path) << c.text;
    EXPECT_EQ(name.name(), c.name) << c.text;
    EXPECT_EQ(name.extension(), c.extension) << c.text;
    EXPECT_EQ(name.fullname(), c.text);
    EXPECT_EQ(name.isPathRelative(), c.relative) << c.text;
  }
  VykFilename name("x");
  // Only the name is given, so path and extension come from the default and its "base" is ignored.
  name.applyDefault(VykFilename("/def/base.txt"));
  EXPECT_EQ(name.fullname(), "/def/x.txt");
  name.setPath("sub\\dir");
  name.prependPath("lib");
  EXPECT_EQ(name.fullname(), "lib/sub/dir/x.txt");
  name.setPath("");
  EXPECT_TRUE(name.isPathRelative());
  name.applyDefault();
  EXPECT_EQ(name.fullname(), std::string_view((std::filesystem::current_path() / "x.txt").string()));
}

TEST(VykFilename, FindsWhatItsWildcardsFit) {
  const TemporaryDirectory directory;
  for (const char* name : {"b.txt", "a.txt", "ab.txt", "a.dat"}) directory.write(name, "x");
  VykFilename files(directory.path("?.txt"));
  VykString found;
  // "ab.txt" does not fit, as '?' stands for one character. The second round shows that `reset`
  // brings the same list back after its end.
  for (int round = 0; round < 2; ++round, files.reset()) {
    ASSERT_TRUE(files.next(found));
    EXPECT_EQ(found, std::string_view(directory.path("a.txt")));
    ASSERT_TRUE(files.next(found));
    EXPECT_FALSE(files.next(found));
  }
  std::string backslashes = directory.path("a.d*");
  std::replace(backslashes.begin(), backslashes.end(), '/', '\\');
  // Where '\' is no separator, this path does not exist as written, so the search goes on with '/'
  // and its results carry that.
  ASSERT_TRUE(VykFilename(backslashes).next(found));
  EXPECT_EQ(found, std::string_view(directory.path("a.dat")));
  EXPECT_TRUE(VykFilename("*.*").matches("without a dot"));
  EXPECT_FALSE(VykFilename("*.txt").matches("a.dat"));
  EXPECT_EQ(VykFilename::fileSize(found), 1);
  EXPECT_EQ(VykFilename::fileSize("/nowhere/at/all"), 0);
}

TEST(FynNumericLiteral, KnowsCapitalMarksOnly) {
  // "0X" introduces hexadecimal digits and "O" octal ones, while "010" stays decimal. A lone "A"
  // or "O" gives its character code, and 0XFFFFFFFF fills all 32 bits, hence -1. Text of no known
  // form, or a number too large, gives 0.
  const struct {
    const char* text;
    std::int32_t value;
  } cases[] = {{"0X1F", 31},       {"O17", 15}, {"-42", -42}, {" 12\n", 12}, {"010", 10},
               {"+", 0},           {"A", 65},   {"AB", 0},    {"0x1F", 0},   {"", 0},
               {"0XFFFFFFFF", -1}, {"O", 79},   {"+-5", 0},   {"\xE9", 233}, {"99999999999", 0}};
  for (const auto& c : cases) EXPECT_EQ(FynNumericLiteral(c.text), c.value) << c.text;
}

}  // namespace
