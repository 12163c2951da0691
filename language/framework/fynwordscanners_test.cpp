/*
 * Tests both word scanners, mostly by comparing strings. The helper words runs a scanner over a
 * text and writes what it found into one string, while read and continuations make definitions and
 * scanners from text. Faulty definitions are checked by going through the chain of messages that
 * createFromDef returns.
 */
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "language/framework/fynscanwordcont.h"
#include "language/framework/fynwordscanstd8bit.h"
#include "platform/fyntextbuffer.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/lss.h"

namespace {

using namespace std::string_literals;

// The words with '|' behind each, and '+' behind one that may go on; the same however many are asked for.
std::string words(const FynWordScannerProtocol& scanner, std::string_view text) {
  std::string expected;
  // A small number makes the scanner stop in the middle of the text and go on from position with
  // the next call, which must not lose, split or repeat a word.
  for (const std::size_t most : {100, 1, 2, 3}) {
    std::string all;
    std::vector<FynWordScannerProtocol::Word> found(most);
    for (std::size_t position = 0; position < text.size();) {
      const std::size_t before = position;
      const std::size_t count = scanner.nextWords(text, position, found);
      EXPECT_GT(position, before) << "a caller's loop must end";
      if (position <= before) break;
      for (std::size_t i = 0; i < count; ++i) {
        all += text.substr(found[i].start, found[i].end - found[i].start);
        // A scanner may give an empty word, as FynWordScanStd8Bit does at the end of a text that
        // ends outside a word; it is left out here.
        if (found[i].start < found[i].end) all += found[i].maybeTruncated ? '+' : '|';
      }
    }
    if (expected.empty()) expected = all;
    EXPECT_EQ(all, expected) << most;
  }
  return expected;
}

FynSchemaElt read(std::string_view definition) {
  FynTextBuffer text(definition);
  FynSchemaElt element;
  EXPECT_EQ(element.readText(text), nullptr) << definition;
  return element;
}

VykPointer<FynScanWordCont> continuations(const std::string& rules) {
  const VykPointer<FynScanWordCont> scanner(new FynScanWordCont);
  // A number in the map is the code of a character: 39 is the apostrophe, 49 and 50 are the digits
  // 1 and 2. EndBuff is not among the classes, and still the definition must be accepted.
  const std::string definition =
      "WordScanner = ( WordContinuations << classes = ( Letter Apostrophe Digit Dot ) rules = " + rules +
      " map = ( ( a Letter ) ( b Letter ) ( c Letter ) ( 39 Apostrophe ) ( 49 Digit ) ( 50 Digit ) ( . Dot ) "
      "( 0 EndBuff ) ) >> )";
  EXPECT_EQ(scanner->createFromDef({}, read(definition)), nullptr);
  return scanner;
}

TEST(FynWordScanStd8Bit, FindsRunsOfWordCharacters) {
  FynWordScanStd8Bit scanner;
  EXPECT_EQ(words(scanner, "na\xEFve caf\xE9-au-lait 42. "), "na\xEFve|caf\xE9|au|lait|42|");
  EXPECT_EQ(words(scanner,
                  "a\xA0"
                  "b c"),
            "a\xA0"
            "b|c+")
      << "a hard blank joins words";
  EXPECT_EQ(words(scanner, " .,"), "");
  // Wherever they lie in the blocks in which they are looked for.
  for (std::size_t length = 61; length < 67; ++length) {
    // Blocks have 64 bytes. With 63 blanks, b is the last byte of the first block and its end
    // shows only in the second; with 64 letters, the run ends just where the second block begins.
    const std::string run(length, 'a'), gap(length, ' ');
    EXPECT_EQ(words(scanner, run + " b " + run), run + "|b|" + run + "+");
    EXPECT_EQ(words(scanner, gap + "b" + gap + "c"), "b|c+");
  }
}

TEST(FynWordScanStd8Bit, TakesItsCharactersFromARuleFile) {
  const TemporaryDirectory directory;
  const VykSearchPath path(VykString(directory.path()));
  const struct {
    const char* file;
    const char* words;   // of "ABabc, "
    std::int32_t error;  // and the number of the rule and of its line
    const char *rule, *line;
  } cases[] = {{"65\n0X61\nO142\nc\n", "A|abc|", 0, "", ""},
               {"# letters\n\n  \"c\"  # the last\n44", "c,|", 0, "", ""},
               {"\n65\n\n66 \\\n 67\n", "", LSS_UNEXPECTED_DATA, "2", "5"},
               {"256", "", LSS_RANGE_ERROR, "1", "1"},
               {"-1\n", "", LSS_RANGE_ERROR, "1", "1"},
               {"65\n\"c\n", "", LSS_MISSING_DATA, "2", "2"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.file);
    directory.write("words.txt", c.file);
    FynWordScanStd8Bit scanner;
    VykMsg* const message = scanner.createFromDef(path, read("WordScanner = ( Standard8Bit words.txt )"));
    EXPECT_EQ(message != nullptr, c.error != 0);
    if (message) {
      // The outer message tells the place, by rule and line; the one before it tells what is wrong
      // there.
      EXPECT_EQ(message->errorCode(), LSS_DATA_ERROR);
      EXPECT_EQ(message->parameter(1), c.rule);
      EXPECT_EQ(message->parameter(2), c.line);
      ASSERT_NE(message->previous(), nullptr);
      EXPECT_EQ(message->previous()->errorCode(), c.error);
    } else {
      EXPECT_EQ(words(scanner, "ABabc, "), c.words);
    }
  }
  directory.write("words.txt", "");
  EXPECT_EQ(VykResultCode(
                FynWordScanStd8Bit().createFromDef(path, read("WordScanner = ( Standard8Bit words.txt )"))),
            LSS_FILENOTFOUND_ONPATH);
}

TEST(FynScanWordCont, FollowsItsRules) {
  const std::string names = "( ( Letter * ) ( Letter Apostrophe Letter * ) )";
  const std::string numbers = "( ( Digit * ) ( Digit * Dot Digit * ) ( Letter * ) )";
  // In "cab'" the text ends where a letter could still follow, so the apostrophe stays and the
  // word may go on. In "cab' a" a blank follows instead, and the word is cut back to cab. The zero
  // byte has the class EndBuff, so the a before it gets a plus although the text continues. Two
  // dots in a row fit no rule, which makes 1..2 two words.
  const struct {
    const std::string &rules, text, words;
  } cases[] = {
      {names, "ca'b!", "ca'b|"},
      {names, "cab' a", "cab|a+"},
      {names, "cab'", "cab'+"},
      {names, "c' ab b", "c|ab|b+"},
      {names, "'a''b", "a|b+"},
      {names, "a\0b "s, "a+b|"},
      {names, " \0 a "s, "a|"},
      {names, "!!", ""},
      {numbers, "12.21, 1..2 .2a.", "12.21|1|2|2|a|"},
      {numbers, "1.2.1 ", "1.2.1|"},  // a number that follows may go on as a rule of its own
  };
  for (const auto& c : cases) EXPECT_EQ(words(*continuations(c.rules), c.text), c.words) << c.rules << c.text;
}

TEST(FynScanWordCont, IsTheSameAfterItWasStored) {
  const auto scanner = continuations("( ( Letter * ) ( Letter Apostrophe Letter * ) )");
  std::vector<unsigned char> stored(scanner->storedSize());
  FynPackedBuffer out(stored);
  ASSERT_EQ(scanner->storeOn(out), nullptr);
  // The size that storedSize promised must be used up exactly, since callers make their buffer by
  // it.
  EXPECT_EQ(out.left(), 0u);

  FynScanWordCont restored;
  FynPackedBuffer in(stored);
  ASSERT_EQ(restored.restoreFrom({}, in), nullptr);
  EXPECT_EQ(words(restored, "ca'b 'ab' c "), "ca'b|ab|c|");
  std::vector<unsigned char> again(restored.storedSize());
  FynPackedBuffer outAgain(again);
  ASSERT_EQ(restored.storeOn(outAgain), nullptr);
  EXPECT_EQ(again, stored);

  // Data cut off at any point must give a message and not a scanner with part of its rules.
  for (std::size_t length = 0; length < stored.size(); ++length) {
    FynPackedBuffer cut(stored.data(), length);
    EXPECT_NE(FynScanWordCont().restoreFrom({}, cut), nullptr) << length;
  }
}

TEST(FynScanWordCont, TellsWhatItsDefinitionLacks) {
  const struct {
    const char* settings;
    // From the outermost message inwards, following previous(). The first case lacks all three
    // lists and must report each of them, not just one.
    std::vector<std::int32_t> errors;
  } cases[] = {
      {"<< other = 1 >>", {LSS_TBLDTOK_NOMAP, LSS_TBLDTOK_NORULES, LSS_TBLDTOK_NOCLASSES}},
      {"<< classes = ( L ) map = ( ( a L ) ) >>", {LSS_TBLDTOK_NORULES}},
      {"<< classes = ( L ) rules = ( ( L ) ) map = ( ( a M ) ) >>", {LSS_TBLDTOK_NOCLASSCODE}},
      {"<< classes = ( L ) rules = ( ( L ) ( M ) ) map = ( ( a L ) ) >>", {LSS_CHARCLASSNAME}},
      {"<< classes = ( L ) rules = ( ( * L ) ) map = ( ( a L ) ) >>", {LSS_WORDCONT_WILDCARD}},
  };
  for (const auto& c : cases) {
    FynScanWordCont scanner;
    VykMsg* message =
        scanner.createFromDef({}, read("WordScanner = ( WordContinuations "s + c.settings + " )"));
    for (const std::int32_t error : c.errors) {
      ASSERT_NE(message, nullptr) << c.settings;
      EXPECT_EQ(message->errorCode(), error) << c.settings;
      message = message->previous();
    }
    // No message may be left over beyond those expected.
    EXPECT_EQ(message, nullptr) << c.settings;
  }
}

// Following every path through such a graph would take longer than anyone can wait.
TEST(FynScanWordCont, IsReadyAtOnceWhenAllClassesMayFollowEachOther) {
  // The 20 classes A to T give 400 rules of two classes each, so that each class may follow each
  // other one and itself.
  std::string classes, rules, map;
  for (char a = 'A'; a <= 'T'; ++a) {
    classes += a + " "s;
    map += "( "s + a + " " + a + " ) ";
    for (char b = 'A'; b <= 'T'; ++b) rules += "( "s + a + " " + b + " ) ";
  }
  FynScanWordCont scanner;
  ASSERT_EQ(scanner.createFromDef({}, read("WordScanner = ( WordContinuations << classes = ( " + classes +
                                           ") rules = ( " + rules + ") map = ( " + map + ") >> )")),
            nullptr);
  // Z has no class and therefore separates. EBRAS has five letters, which pairs laid end to end
  // could not cover: the rules E B, B R, R A and A S join at the class they share.
  EXPECT_EQ(words(scanner, "TABLEFOR SOME ZEBRAS "), "TABLEFOR|SOME|EBRAS|");
}

}  // namespace
