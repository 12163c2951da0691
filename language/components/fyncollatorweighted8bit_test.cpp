/*
 * Checks the weighted collator from its rule file to its stored form: exact key bytes, sort order,
 * the way back to the word, cutting, damaged keys and wrong rules. Each test first fills the table
 * with load(), then mostly works through key() and word(), which expect by themselves that no
 * error comes back. Expected weights start at 0x0B for the first rule, and for the first character
 * within a rule.
 */
#include "language/components/fyncollatorweighted8bit.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "platform/fyntextbuffer.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/lss.h"

namespace {

using namespace std::string_literals;

class WeightedCollator : public testing::Test {
 protected:
  // Returns the collator's own message, so that tests can look at its causes. The rule file is
  // needed only during this call, as the table keeps what was read.
  VykMsg* load(const std::string& rules) {
    const TemporaryDirectory directory;
    directory.write("order.txt", rules);
    FynTextBuffer text("Collator = ( Weighted8Bit order.txt )");
    FynSchemaElt definition;
    EXPECT_EQ(definition.readText(text), nullptr);
    return collator_->createFromDef(VykSearchPath(VykString(directory.path())), definition);
  }
  std::string key(std::string_view word, std::size_t maximum = 0) {
    std::string bytes;
    EXPECT_EQ(collator_->sortableKey(word, bytes, maximum), nullptr) << word;
    return bytes;
  }
  // The text starts out filled, which shows that textFromKey() replaces what was there, also when
  // it finds no word.
  std::string word(std::string_view bytes) {
    FynTextBuffer text("before");
    EXPECT_EQ(collator_->textFromKey(bytes, text), nullptr);
    return std::string(text.view());
  }

  VykPointer<FynCollatorWeighted8Bit> collator_{new FynCollatorWeighted8Bit};
};

TEST_F(WeightedCollator, SortsByWeightsAndGivesEveryWordBack) {
  ASSERT_EQ(load("# comment\nAE = A E\n1 0X32\n a A\nb \"B\"\nc\nch\ne E\nh\nt 116\n"), nullptr);
  // The comment and the substitution take no weight, so "1 0X32" is rule one and a is the first
  // character of rule two: 0x0C and 0x0B. B is the second character of rule three: 0x0D and 0x0C.
  // The last three bytes say no word, two secondary and two primary weights.
  EXPECT_EQ(key("aB"), "\x0C\x0D\0\x0B\x0C\0\x02\x02"s);
  EXPECT_EQ(key("?"), "\0?\x01\0\0"s) << "no weight at all";
  EXPECT_EQ(key("a?"), "\x0C\0\x0B"s + "a?\x02\x01\x01"s);

  // A comes before ab because its primary weights end first; case counts only where those are
  // equal. The two letters ch have a rule of their own after c, so "cha" follows "ct".
  const std::vector<std::string> sorted = {"a", "A", "ab", "aB", "Ab", "AE", "at", "b", "ct", "cha", "t"};
  for (std::size_t i = 1; i < sorted.size(); ++i) EXPECT_LT(key(sorted[i - 1]), key(sorted[i])) << sorted[i];
  for (const std::string& text : sorted) EXPECT_EQ(word(key(text)), text);
  for (const std::string text : {"", "?", "12", "34", "cat", "AEAE", "a\xFF", "\x01\x02"}) {
    EXPECT_EQ(word(key(text)), text);
  }
}

// The dictionary cuts keys; a long word must not end the indexing.
TEST_F(WeightedCollator, CutsKeysToAMaximum) {
  ASSERT_EQ(load("a\nb\n"), nullptr);
  // Uncut, this takes 5 + 5 + 4 = 14 bytes. A maximum of 10 leaves room for 6, so 3 weights of
  // each kind stay.
  EXPECT_EQ(key("ababa", 10), "\x0B\x0C\x0B\0\x0B\x0B\x0B\0\x03\x03"s);
  EXPECT_EQ(key("a?", 7), "\x0B\0\x0B"s + "a\x01\x01\x01"s);
  // With 'a' at the end the weights suffice and a cut leaves (255 - 4) / 2 = 125 letters; with '?'
  // the word goes in too and (255 - 4) / 3 = 83 are left. Both are above the 80 asked for below.
  for (const std::size_t length : {120, 255, 256, 70000}) {
    for (const char last : {'a', '?'}) {
      const std::string text = std::string(length, 'a') + last;
      const std::string cut = key(text, 255);
      EXPECT_LE(cut.size(), 255U);
      EXPECT_EQ(word(cut), text.substr(0, word(cut).size()));
      EXPECT_GT(word(cut).size(), 80U);
      // Parts beyond 255 bytes are cut under a large maximum as well, and not refused.
      key(text, 100000);
      std::string bytes;
      // The text is one longer than `length`: with 255 it has 256 characters, and its longest part
      // no longer fits.
      EXPECT_EQ(VykResultCode(collator_->sortableKey(text, bytes, 0)),
                length < 255 ? 0 : LSS_SORTABLE_TOO_LONG);
    }
  }
}

TEST_F(WeightedCollator, ReadsNothingOutsideOfAKey) {
  ASSERT_EQ(load("a\nb\nab = a b b\n"), nullptr);
  const std::string good = key("abba?");
  // Puts each of the 256 values at each place, and also cuts the key before that place. What word
  // comes out does not matter, only that the call returns without an error.
  for (std::size_t i = 0; i < good.size(); ++i) {
    for (int byte = 0; byte < 256; ++byte) {
      std::string bad = good;
      bad[i] = static_cast<char>(byte);
      word(bad);
      word(bad.substr(0, i));
    }
  }
  // Three lengths of 255 and the 4 extra bytes make 769, but the key has 4.
  EXPECT_EQ(word("\xFF\xFF\xFF\xFF"), "");
  EXPECT_EQ(word("\x0B\x7F\x0C\0\0\0\x03"s), "") << "a weight that no secondary one goes with";
}

TEST_F(WeightedCollator, SaysWhatIsWrongWithRules) {
  std::string many, wide;
  for (int i = 0; i < 245; ++i) many += "a\n", wide += "a ";
  // Weights from 0x0B to 0xFF are 245. Dropping one "a" line leaves 244 rules, and the wide line
  // makes the last one, itself with 245 characters.
  EXPECT_EQ(load(many.substr(2) + wide), nullptr) << "245 of both";
  const struct {
    std::string rules;
    std::int32_t code;
  } cases[] = {{"# none\n", LSS_NOCOLLATIONRULES},       {"a = b\n", LSS_NOCOLLATIONRULES},
               {"a\nb = c\n", LSS_NOCHARWEIGHT},         {"a\n=b = a\n", LSS_CHARWEIGHT_SUBST_SYNTAX},
               {"a\n0X141 = a\n", LSS_CHARWEIGHT_SUBST}, {"a\nb 0X141\n", LSS_RULE_CHARWEIGHT},
               {"256\n", LSS_RULE_CHARWEIGHT},           {"O9\n", LSS_RULE_CHARWEIGHT},
               {many + "a\n", LSS_RULE_CHARWEIGHT},      {wide + "a\n", LSS_RULE_CHARWEIGHT}};
  for (const auto& c : cases) {
    // The outer message says that the table could not be made; the one before it names the reason.
    VykMsg* message = load(c.rules);
    ASSERT_EQ(VykResultCode(message), LSS_NOINIT_COLLATIONTABLE) << c.rules.substr(0, 20);
    EXPECT_EQ(VykResultCode(message->previous()), c.code) << c.rules.substr(0, 20);
  }
  EXPECT_EQ(load("0X141\n")->previous()->previous()->parameter(1), "0X141") << "as it was written";
  EXPECT_EQ(load("= a\n"), nullptr) << "a sign like others";
  // The letter O alone is a character, while O101 is octal 65, an A, and 0x42 is a B. That is why
  // "O9" above is refused: 9 is no octal digit.
  EXPECT_EQ(load("O O101 0x42\n"), nullptr);
  EXPECT_EQ(word(key("OAB")), "OAB");
}

TEST_F(WeightedCollator, ComesBackFromADatabase) {
  ASSERT_EQ(load("a A\nc\nch CH\nAE = a c\n"), nullptr);
  std::vector<unsigned char> bytes(collator_->storedSize());
  FynPackedBuffer out(bytes);
  ASSERT_EQ(collator_->storeOn(out), nullptr);
  EXPECT_EQ(out.left(), 0U);
  const std::string before = key("achACHAE?");
  // A fresh collator for each length keeps one attempt from helping the next. The last round has
  // all bytes, so the checks after the loop use the table that was read back.
  for (std::size_t length = 0; length <= bytes.size(); ++length) {
    collator_ = VykPointer<FynCollatorWeighted8Bit>(new FynCollatorWeighted8Bit);
    FynPackedBuffer in(bytes.data(), length);
    EXPECT_EQ(collator_->restoreFrom({}, in) == nullptr, length == bytes.size()) << length;
  }
  EXPECT_EQ(key("achACHAE?"), before);
  EXPECT_EQ(word(key("achACH")), "achACH");
}

}  // namespace
