/*
 * Runs the two canonizers, the byte mapper and the character classes on small tables that the
 * tests write into a temporary directory. The fixture turns a string of rules into a loaded
 * canonizer, applies it to a text, and repeats that with a copy that was stored and restored. Each
 * test goes through the good input first and then through the faults, which are told apart by
 * their result codes. Objects are often used again after a failed load, so the order of the checks
 * within a test matters.
 */
#include <cstdio>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "language/framework/fynbuffermapper.h"
#include "language/framework/fyncanonizer1tomult8.h"
#include "language/framework/fyncharclasses.h"
#include "platform/fyntextbuffer.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/lss.h"

namespace {

using namespace std::string_literals;

class CanonizerTest : public testing::Test {
 protected:
  // The canonizer's parameter is a list of its name and its rule file. The same first name serves
  // both canonizers here.
  FynSchemaElt definition(const char* fileName = "rules") {
    FynSchemaElt value = FynSchemaElt::make(FynSchemaElt::listKind);
    value.append("Standard8Bit");
    value.append(fileName);
    return {"postCanonizer", value};
  }
  // Each call writes the same file anew, so the canonizer sees just the latest rules, while what
  // it learned from earlier ones is its own affair.
  VykMsg* load(FynCanonizer& canonizer, std::string_view rules) {
    directory_.write("rules", rules);
    return canonizer.createFromDef(VykSearchPath(VykString(directory_.path())), definition());
  }
  static std::string canonize(FynCanonizer& canonizer, std::string_view text, std::int32_t position = 0) {
    FynTextBuffer buffer(text);
    buffer.position(position);
    EXPECT_EQ(canonizer.canonize(buffer), nullptr);
    // A canonizer may change the length of the text, but must leave the position where it was.
    EXPECT_EQ(buffer.position(), position);
    return std::string(buffer.view());
  }
  // What a canonizer that was stored and read back makes of the text.
  template <typename Canonizer>
  static std::string afterStoring(const Canonizer& canonizer, std::string_view text) {
    std::vector<unsigned char> stored(canonizer.storedSize());
    // Both work on the same bytes, each with a position of its own, so `in` reads what `out` has
    // written.
    FynPackedBuffer out(stored), in(stored);
    EXPECT_EQ(canonizer.storeOn(out), nullptr);
    Canonizer restored;
    EXPECT_EQ(restored.restoreFrom({}, in), nullptr);
    // Nothing may be left over: the size announced by storedSize() has to be exactly what
    // restoring consumes.
    EXPECT_EQ(in.left(), 0u);
    // One byte short, which must be reported and not pass as a complete map.
    FynPackedBuffer cut(stored.data(), stored.size() - 1);
    EXPECT_EQ(VykResultCode(Canonizer().restoreFrom({}, cut)), LSS_INBUFF_EMPTY);
    return canonize(restored, text);
  }

  TemporaryDirectory directory_;
};

TEST_F(CanonizerTest, ReplacesBytesByBytes) {
  FynCanonizer_Std8Bit canonizer;
  ASSERT_EQ(load(canonizer, "225 65 # a with an accent\na A\n0XE9 0X45"), nullptr);
  // From position 1: the first 0xE1 has a rule but stays, while the bytes behind it change.
  EXPECT_EQ(canonize(canonizer,
                     "\xE1"
                     "ba\xE9",
                     1),
            "\xE1"
            "bAE");
  EXPECT_EQ(afterStoring(canonizer,
                         "\xE1"
                         "ba\xE9"),
            "AbAE");
  EXPECT_EQ(VykResultCode(load(canonizer, "b B\na A B\n")), LSS_DATA_ERROR);
  // The rule for b was read before the bad line, yet b stays b, and a keeps the A of the earlier
  // load.
  EXPECT_EQ(canonize(canonizer, "ab"), "Ab") << "a map with a fault changes nothing";
  const VykSearchPath path(VykString(directory_.path()));
  EXPECT_EQ(VykResultCode(canonizer.createFromDef(path, definition("RULES"))), LSS_DATA_ERROR)
      << "the same file, named on a system without small letters";
  EXPECT_EQ(VykResultCode(canonizer.createFromDef({}, definition(""))), LSS_MISSING_FILENAME);
  EXPECT_EQ(VykResultCode(canonizer.createFromDef({}, definition("none"))), LSS_FILENOTFOUND_ONPATH);
}

TEST_F(CanonizerTest, ReplacesBytesByOneToFour) {
  FynCanonizer1ToMult8 canonizer;
  // A zero byte in the middle must neither vanish nor end the text.
  EXPECT_EQ(canonize(canonizer, "any\0thing"s), "any\0thing"s);
  // The rule for 65 gives a zero as its second byte, so just the 1 counts. The second rule for z
  // replaces the first of its four bytes and leaves the rest, hence "Wxyz" below.
  ASSERT_EQ(load(canonizer, "223 s s\n0XC6 A E\n65 1 0 3\nz w x y z\nz W\n"), nullptr);
  EXPECT_EQ(canonize(canonizer,
                     "Stra\xDF"
                     "e"),
            "Strasse");
  // The first two bytes lie before the position and stay; of the others, 0xDF gives "ss" and 0xC6
  // gives "AE".
  EXPECT_EQ(canonize(canonizer, "\xDFr\xDF\xC6", 2), "\xDFrssAE");
  EXPECT_EQ(afterStoring(canonizer, "A zz\xDF"), "\1 WxyzWxyzss");
  // Doubles to 200,000 bytes, which takes the expansion through its backward copy over a long
  // text.
  const std::string longWord(100'000, '\xDF');
  EXPECT_EQ(canonize(canonizer, longWord), std::string(200'000, 's'));

  const struct {
    const char* rules;
    std::int32_t error;
  } faults[] = {
      {"300 1\n", LSS_RANGE_ERROR}, {"1 300\n", LSS_RANGE_ERROR}, {"1 2 3 4 5 6\n", LSS_UNEXPECTED_DATA}};
  for (const auto& c : faults) {
    VykMsg* const message = load(canonizer, c.rules);
    ASSERT_NE(message, nullptr) << c.rules;
    // The cause lies one message down, beneath the one that is returned.
    EXPECT_EQ(VykResultCode(message->previous()), c.error) << c.rules;
  }

  std::vector<unsigned char> stored(canonizer.storedSize());
  FynPackedBuffer out(stored), in(stored);
  ASSERT_EQ(canonizer.storeOn(out), nullptr);
  // The count is stored with its high byte first, so 256 is 0 0 1 0 and the third byte is the one
  // to clear.
  stored[canonizer.protocolInfo().storedSize() + 2] = 0;  // 0 entries in place of 256
  EXPECT_EQ(VykResultCode(FynCanonizer1ToMult8().restoreFrom({}, in)), LSS_STOREDTABLESIZE);
}

TEST_F(CanonizerTest, ReadsCodePairsAndWritesThemBack) {
  const auto load = [&](std::string_view table, FynBufferMapper& mapper) {
    FynDefFile file(VykString(directory_.write("table", table)));
    EXPECT_EQ(file.open(), nullptr);
    return VykResultCode(mapper.load(file));
  };
  FynBufferMapper mapper, copy;
  // The pair for 67 stands behind the end line and is not read, so C stays C.
  EXPECT_EQ(load("65 97\n66\t0X62\n-1 -1\n67 99\n", mapper), 0);
  EXPECT_EQ(std::string(mapper.map().begin() + 65, mapper.map().begin() + 68), "abC");
  std::FILE* const file = std::fopen(directory_.path("written").c_str(), "w");
  mapper.write(file);
  // Closed before it is read back, so that the whole table is in the file.
  std::fclose(file);
  EXPECT_EQ(load(directory_.read("written"), copy), 0);
  EXPECT_EQ(copy.map(), mapper.map());
  EXPECT_EQ(load("65\n", copy), LSS_VALUE_MISSING);
  EXPECT_EQ(load("256 65\n", copy), LSS_VALUE_OVERFLOW_MAX);
}

TEST_F(CanonizerTest, ReadsCharacterClasses) {
  const auto open = [&](std::string_view text) {
    FynDefFile file(VykString(directory_.write("classes", text)));
    EXPECT_EQ(file.open(), nullptr);
    return file;
  };
  FynCharClassNames names;
  FynDefFile list = open("Letter\nDigit\nEndRule\nExtra\n");
  ASSERT_EQ(names.loadNames(list), nullptr);
  // The four built-in names hold the codes 0 to 3, so Letter gets 4 and Digit 5. "Extra" follows
  // EndRule and is not read.
  EXPECT_EQ(names.indexOf("Digit"), 5);
  EXPECT_EQ(names.indexOf("Extra"), -1);
  // Code 7 would be free, but a known name is refused before the code is looked at.
  EXPECT_EQ(VykResultCode(names.insert(7, "Digit")), LSS_INSERT_NAME);
  EXPECT_EQ(VykResultCode(names.insert(5, "Other")), LSS_INSERT_CODE);
  EXPECT_EQ(VykResultCode(names.insert(256, "Other")), LSS_TBLDTOK_CLASSCODE_VALUE);
  FynDefFile again = open("Break\n");
  // Break is among the built-in names, so a list may not bring it again.
  EXPECT_EQ(VykResultCode(names.loadNames(again)), LSS_VALUE_ALREADY_EXISTS);

  const struct {
    const char* table;
    // In the first case -1 ends the table, so the line with x, which has no class, does no harm.
    std::int32_t result;
  } cases[] = {{"65 Letter\n0X61 Letter\n48 Digit\n-1\nx\n", 0},
               {"300 Letter\n", LSS_LARGE_CHARCODE},
               {"65\n", LSS_MISSING_CLASSNAME},
               {"65 Vowel\n", LSS_CHARCLASSNAME}};
  for (const auto& c : cases) {
    FynCharClassMapper mapper;
    FynDefFile file = open(c.table);
    EXPECT_EQ(VykResultCode(mapper.loadMap(file, names)), c.result) << c.table;
    if (c.result == 0) {
      EXPECT_EQ(mapper.map()[0], FynCharClassNames::endBuff);
      EXPECT_EQ(mapper.map()['a'], 4);
      EXPECT_EQ(mapper.map()['0'], 5);
      // No line names this byte, so it keeps the class it had from the start.
      EXPECT_EQ(mapper.map()['x'], FynCharClassNames::separator);
    }
  }
}

}  // namespace
