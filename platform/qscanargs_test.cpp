/*
 * Runs the scanner on made-up command lines and compares three things: the result, the exact text
 * on stderr and what the targets hold afterwards. CommandLine supplies an argv that may be written
 * to and joins the result and the printed text into one string, "1" for a quiet success. Most
 * tests are tables of cases; the targets get known values before each call, so that an untouched
 * one can be told.
 */
#include <climits>
#include <cstdlib>
#include <gtest/gtest.h>
#include <initializer_list>
#include <string>
#include <vector>

// Declared by hand, and with C linkage the linker does not compare parameters: this must be kept
// equal to the definition.
extern "C" int qscanargs(int argc, char** argv, const char* format, ...);

namespace {

// Arguments that may be written to, as those of a program.
class CommandLine {
 public:
  CommandLine(std::initializer_list<const char*> arguments) : texts_{"/usr/bin/tool"} {
    texts_.insert(texts_.end(), arguments.begin(), arguments.end());
    // Pointers are taken only when all texts are in place, since a growing vector moves them. A
    // copy of the object keeps pointers to the texts of its original, which must therefore live as
    // long.
    for (std::string& text : texts_) arguments_.push_back(text.data());
  }

  // The result, and what was printed.
  template <typename... Targets>
  std::string scan(const char* format, Targets... targets) {
    testing::internal::CaptureStderr();
    const int result = qscanargs(static_cast<int>(arguments_.size()), arguments_.data(), format, targets...);
    return std::to_string(result) + testing::internal::GetCapturedStderr();
  }

 private:
  std::vector<std::string> texts_;
  std::vector<char*> arguments_;
};

TEST(ArgumentScanner, FindsWhatIsExpectedOrSaysWhatIsWrong) {
  // The targets are checked after failures too. With "-v" and "-q" the bit of v (2) is already set
  // when q is refused; "-vq" is refused before any bit is set; a missing file ends the scan before
  // the flag is reached.
  const struct {
    CommandLine arguments;
    const char* expected;
    std::string file;
    int number, flags;
  } cases[] = {
      {{"file", "12"}, "1", "file", 12, 0},
      {{"-7", "file"}, "1", "file", -7, 0},
      {{"-v", "--", "file"}, "1", "file", 0, 2},
      {{"file", "-q"}, "1", "file", 0, 1},
      {{"file", "12", "extra"}, "0 extra arguments not processed\n", "file", 12, 0},
      {{"file", "-x"}, "0 extra arguments not processed\n", "file", 0, 0},
      {{"file", "-v", "-q"}, "0 more than one exclusive flag chosen\n", "file", 0, 2},
      {{"file", "-vq"}, "0 extra flags ignored\n", "file", 0, 0},
      {{"-v"}, "0 missing string argument\n", "", 0, 0},
      {{"file", "2147483648"}, "0 Bad numeric argument\n", "file", 0, 0},
      {{"file", "1-2"}, "0 Bad numeric argument\n", "file", 0, 0},
  };
  // A copy, because scan() is not const. Its argv leads to the texts in `cases`.
  for (auto c : cases) {
    char nothing[] = "";
    char* file = nothing;
    int number = 0, flags = 0;
    std::string expected = c.expected;
    if (expected != "1") expected += "usage : tool in [n] [-{vq}]\n";
    // The tab and the newline separate words of the description just as a blank does.
    EXPECT_EQ(c.arguments.scan("% in!s\tn%d\nvq%-", &file, &number, &flags), expected);
    EXPECT_EQ(file, c.file) << c.expected;
    EXPECT_EQ(number, c.number) << c.expected;
    EXPECT_EQ(flags, c.flags) << c.expected;
  }
}

TEST(ArgumentScanner, ReadsNumbersInTheirBase) {
  // "12ab" and "1G" fail differently: a and b may stand in a number of kind n, so "12ab" is taken
  // and then found bad, while G keeps "1G" from being taken at all. 37777777777 in octal is 32 one
  // bits, hence -1.
  const struct {
    const char *format, *argument;
    int value;
    const char* error;
  } cases[] = {
      {"prog v!n", "0x1f", 31, ""},
      {"prog v!N", "-0X1F", -31, ""},
      {"prog v!n", "017", 15, ""},
      {"prog v!n", "0", 0, ""},
      {"prog v!n", "12ab", 0, "Bad numeric argument"},
      {"prog v!n", "08", 0, "Bad numeric argument"},
      {"prog v!n", "0x", 0, "Bad numeric argument"},
      {"prog v!n", "0xffffffff", -1, ""},
      {"prog v!n", "0x100000000", 0, "Bad numeric argument"},
      {"prog v!x", "fF", 255, ""},
      {"prog v!x", "80000000", INT_MIN, ""},
      {"prog v!x", "1G", 0, "missing hexadecimal argument"},
      {"prog v!o", "17", 15, ""},
      {"prog v!o", "37777777777", -1, ""},
      {"prog v!o", "18", 0, "missing octal argument"},
      {"prog v!d", "x", 0, "missing decimal argument"},
  };
  for (const auto& c : cases) {
    int value = 0;
    const std::string error = std::string("0 ") + c.error + "\nusage : prog v\n";
    EXPECT_EQ(CommandLine({c.argument}).scan(c.format, &value), *c.error ? error : "1") << c.argument;
    EXPECT_EQ(value, c.value) << c.argument;
  }
}

TEST(ArgumentScanner, GathersRepeatedAndListedValues) {
  int count = 0, texts = 0, *numbers = nullptr;
  char** names = nullptr;
  // The number word passes over "a, b" and goes on to "-2", which is no flag because a digit
  // follows the minus. The list word then cuts "a, b" in two.
  CommandLine arguments{"1", "a, b", "-2", "3"};
  EXPECT_EQ(arguments.scan("prog n%*d names%,s", &count, &numbers, &texts, &names), "1");
  ASSERT_EQ(count, 3);
  EXPECT_EQ(std::vector<int>(numbers, numbers + count), (std::vector<int>{1, -2, 3}));
  ASSERT_EQ(texts, 2);
  EXPECT_EQ(names[0] + std::string(names[1]), "ab");
  // Only the arrays come from malloc; the names themselves lie in `arguments`.
  std::free(numbers);
  std::free(names);

  // The command line is gone after this statement, but the numbers are copies in their own array.
  EXPECT_EQ(CommandLine({"1,2 3"}).scan("prog n%,d", &count, &numbers), "1");
  ASSERT_EQ(count, 3);
  EXPECT_EQ(numbers[2], 3);
  std::free(numbers);
}

// The values of a flag stand behind it; those of one that is not there keep their pointers to themselves.
TEST(ArgumentScanner, GivesFlagsValuesOfTheirOwn) {
  // Each flag and its values form one word without blanks; the targets follow in the same order, a
  // flag's own before those of its values.
  constexpr const char* format = "prog o%-out!swidth%d a%-after!s in!s rest%$";
  const struct {
    CommandLine arguments;
    const char* expected;
    std::string out, after, in;
    int width, rest;
  } cases[] = {
      {{"i", "-o", "f", "-8", "-a", "g", "x", "y"}, "1", "f", "g", "i", -8, 7},
      {{"i", "j"}, "1", "", "", "i", 0, 2},
      {{"i", "-o", "-a", "g"}, "0 missing string argument\n", "", "", "", 0, 0},
      {{"-z", "i", "j"}, "0 extra arguments not processed\n", "", "", "i", 0, 3},
  };
  for (auto c : cases) {
    char nothing[] = "";
    char *out = nothing, *after = nothing, *in = nothing;
    int width = 0, rest = 0, flagO = 0, flagA = 0;
    std::string expected = c.expected;
    if (expected != "1") expected += "usage : prog [-o out [width]] [-a after] in rest ...\n";
    EXPECT_EQ(c.arguments.scan(format, &flagO, &out, &width, &flagA, &after, &in, &rest), expected);
    EXPECT_EQ(std::vector<std::string>({out, after, in}), std::vector<std::string>({c.out, c.after, c.in}));
    EXPECT_EQ(width, c.width);
    EXPECT_EQ(rest, c.rest);
  }
}

TEST(ArgumentScanner, RefusesADescriptionThatItCannotRead) {
  int value = 0;
  // In turn: an unknown letter, no marker, nothing behind the marker, nothing behind the '*', a
  // letter too many, and a flag that is repeated.
  for (const char* format : {"prog v%f", "prog v", "prog v%", "prog v%*", "prog v%dx", "prog v%*-"}) {
    EXPECT_EQ(CommandLine({}).scan(format, &value, &value), "0error in call to scanargs\n") << format;
  }
  // This one can be read, so the refusal comes later and with a usage line. Both flags have a
  // target, hence two pointers.
  EXPECT_EQ(CommandLine({}).scan("prog a%-b%-", &value, &value),
            "0 Format error: flag conditional on flag not allowed\nusage : prog [-a [-b]]\n");
}

}  // namespace
