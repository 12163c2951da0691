/*
 * Exercises configuration elements through their public interface: sharing, order, look-up by key,
 * flags, overlays, worded settings, and the text and stored forms. Four helpers carry elements
 * across: `read` and `write` through the text form, `store` and `restore` through the stored one.
 * Collections are equal only when they are the same one, so results are compared as written text,
 * and a fault in the text form can therefore show up in tests of other features. The tests share
 * no state and can run in any order.
 */
#include "schema/fynschemaelt.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "platform/fyntextbuffer.h"
#include "resources/schema.h"

namespace {

using Elt = FynSchemaElt;
using namespace std::string_literals;

// A failed read is reported with its text but does not stop the test, which goes on with whatever
// the element then holds.
Elt read(std::string_view text) {
  Elt element;
  FynTextBuffer buffer(text.data(), static_cast<std::int32_t>(text.size()), 0x7fffffff);
  EXPECT_EQ(element.readText(buffer), nullptr) << text;
  return element;
}

// Detail 2 is the default so that properties and flags count in a comparison; tests that care
// about values alone pass 0.
std::string write(const Elt& element, int detail = 2) {
  FynTextBuffer buffer(0, 0x7fffffff);
  EXPECT_EQ(element.writeText(buffer, detail), nullptr);
  return std::string(buffer.data(), static_cast<std::size_t>(buffer.length()));
}

// Room is made for `interopSize` bytes, then cut to the cursor, so the result holds just what was
// written.
std::string store(const Elt& element) {
  std::string bytes(element.interopSize(), '\0');
  FynPackedBuffer buffer(bytes.data(), bytes.size());
  EXPECT_EQ(element.interopStore(buffer), nullptr);
  bytes.resize(buffer.cursor());
  return bytes;
}

VykMsg* restore(const std::string& bytes, Elt& element) {
  FynPackedBuffer buffer(const_cast<char*>(bytes.data()), bytes.size());
  return element.interopRestore(buffer);
}

TEST(FynSchemaElt, HandlesShareAndDeepCopiesDoNot) {
  Elt list = read("( a b )");
  Elt shared = list, own = list.deepCopy(false);
  ASSERT_EQ(shared.append("c"), nullptr);
  EXPECT_EQ(list.count(), 3u);
  EXPECT_EQ(own.count(), 2u);
  // Merging a list into itself must add the items it had at the start, not chase its own growth: a
  // b c becomes a b c a b c, 6 items.
  ASSERT_EQ(list.merge(list), nullptr);
  EXPECT_EQ(list.count(), 6u);
}

TEST(FynSchemaElt, ReadsNumbersFromTextsThatHoldNothingElse) {
  const struct {
    const char* text;
    bool isNumber;
    std::int32_t number;
  } cases[] = {{"42", true, 42},  {"-7", true, -7}, {"-", true, 0},   {"", false, 0},
               {" 42", false, 0}, {"+1", false, 0}, {"4a", false, 0}, {"4294967297", false, 0}};
  for (const auto& c : cases) {
    // Starts at 99 to show that a refused text still sets the number to 0. 4294967297 is 2^32 + 1
    // and would pass for 1 if it were cut to 32 bits.
    std::int32_t number = 99;
    EXPECT_EQ(Elt(c.text).getNumber(number), c.isNumber) << c.text;
    EXPECT_EQ(number, c.number) << c.text;
  }
}

// The pairs pin down details that stored order depends on. Letters fold to lower case: '_' (0x5F)
// sorts before 'b' (0x62), though it would follow 'B' (0x42). In texts \xE9 sorts before 'a',
// while bytes compare unsigned, 0x80 after 0x7F. Comparing 2147483647 with -1 by subtraction would
// overflow.
TEST(FynSchemaElt, OrdersByKindThenByValue) {
  const Elt list = read("( a )");
  const struct {
    Elt a, b;
    int sign;
  } cases[] = {{{}, 0, -1},
               {5, "5", -1},
               {"abc", "ABC", 0},
               {"a", "B", -1},
               {"ab", "abc", -1},
               {"\xE9", "a", -1},
               {2147483647, -1, 1},
               {"a_", "aB", -1},
               {list, read("( a )"), 0 /* never equal */},
               {Elt::makeBytes("\x80"), Elt::makeBytes("\x7F"), 1}};
  for (const auto& c : cases) {
    const int result = c.a.compare(c.b);
    // For two separate lists only inequality is promised, not which comes first, so the sign in
    // the table is not used.
    if (c.a.isList()) {
      EXPECT_NE(result, 0);
    } else {
      EXPECT_EQ((result > 0) - (result < 0), c.sign) << write(c.a) << " " << write(c.b);
    }
  }
}

// Files, replaces and removes several hundred keys, so that the hash table grows and shrinks.
TEST(FynSchemaElt, FindsEveryEntryWhateverItsCase) {
  Elt list;
  for (int i = 0; i < 500; ++i) ASSERT_EQ(list.set(VykString("Key" + std::to_string(i)), i + 1), nullptr);
  // A nil value removes the key, here spelled in another case than the one it was filed under.
  for (int i = 0; i < 500; i += 2) ASSERT_EQ(list.set(VykString("KEY" + std::to_string(i)), {}), nullptr);
  for (int i = 1; i < 500; i += 4) ASSERT_EQ(list.set(VykString("key" + std::to_string(i)), -i), nullptr);
  EXPECT_EQ(list.count(), 250u);
  for (int i = 0; i < 500; ++i) {
    // Even keys are gone, and `number` gives 0 for nil. Of the 250 odd ones, every second was
    // replaced: key 5 holds -5, key 7 still holds 8.
    const std::int32_t expected = i % 2 == 0 ? 0 : i % 4 == 1 ? -i : i + 1;
    EXPECT_EQ(list.lookup(VykString("kEY" + std::to_string(i))).number(), expected) << i;
  }
  EXPECT_NE(list.set("", 1), nullptr) << "an empty key would never be found";
}

TEST(FynSchemaElt, ReadonlyEntriesRefuseChangesAndOthersDoNot) {
  Elt list;
  ASSERT_EQ(list.set("fixed", 1, Elt::readonly), nullptr);
  ASSERT_EQ(list.set("free", 1), nullptr);
  // The flag sits on the entry, so it blocks both replacing and removing that entry while its
  // neighbour stays open to change.
  EXPECT_EQ(VykResultCode(list.set("fixed", 2)), SCHEMA_READONLY);
  EXPECT_EQ(VykResultCode(list.set("fixed", {})), SCHEMA_READONLY);
  EXPECT_EQ(list.set("free", 2), nullptr);
  ASSERT_EQ(list.setFlag(Elt::readonly, true), nullptr);
  EXPECT_EQ(VykResultCode(list.set("free", 3)), SCHEMA_READONLY);
  // The copy is readonly too, so it has to receive its items before the flag takes effect.
  EXPECT_EQ(list.deepCopy(true).count(), 2u) << "a copy of a readonly list holds all of it";
  // Readonly guards only the items, so this flag can still be set; once it is, not even `setFlag`
  // can take it back.
  ASSERT_EQ(list.setFlag(Elt::immutable, true), nullptr);
  EXPECT_EQ(VykResultCode(list.setFlag(Elt::immutable, false)), SCHEMA_READONLY);
  EXPECT_EQ(VykResultCode(list.setProperty("p", 1)), SCHEMA_READONLY);
}

// An entry present on both sides keeps its own value unless the other one carries `preference`
// together with `user` or `database`; `preference` alone changes nothing. Nested association lists
// are overlaid key by key, so x stays 1 and y is added. A plain list gains the items it lacks at
// its end: ( 2 3 ) with ( 1 2 ) gives ( 2 3 1 ).
TEST(FynSchemaElt, OverlayReplacesOnlyWhatMayBeReplaced) {
  const struct {
    const char *mine, *other, *expected;
  } cases[] = {
      {"<< a = 1 >>", "<< a = 2 b = 3 >>", "<< a = 1 b = 3 >>"},
      {"<< a = 1 >>", "<< { a = 2 ; ; preference } >>", "<< a = 1 >>"},
      {"<< a = 1 >>", "<< { a = 2 ; ; preference user } >>", "<< a = 2 >>"},
      {"<< a = 1 >>", "<< { a = 2 ; ; preference database } >>", "<< a = 2 >>"},
      {"<< g = << x = 1 >> >>", "<< g = << x = 2 y = 3 >> >>", "<< g = << x = 1 y = 3 >> >>"},
      {"( 2 3 )", "( 1 2 )", "( 2 3 1 )"},
  };
  for (const auto& c : cases) {
    Elt mine = read(c.mine);
    ASSERT_EQ(mine.overlay(read(c.other)), nullptr) << c.other;
    EXPECT_EQ(write(mine, 0), write(read(c.expected), 0)) << c.other;
  }
}

// Reading stops behind the first element, so "12-5" gives 12 and leaves the rest. Bare digits keep
// their low 32 bits, 4294967297 becoming 1, whereas `getNumber` refuses such a text. Flags are
// bits, so a repeated `user` is written once. The last cases put flags on the entry, on its key,
// and on both.
TEST(FynSchemaElt, ReadsItsTextForm) {
  const struct {
    const char *text, *expected;  // as written with all detail, line ends and runs of blanks as one blank
  } cases[] = {
      {"", "@nil"},
      {") x", "@nil"},
      {"@nil", "@nil"},
      {"-12", "-12"},
      {"12ab", "12ab"},
      {"12-5", "12"},
      {"4294967297", "1"},
      {"d:\\dir\\file.txt", "d:\\dir\\file.txt"},
      {"\"a \\\"b\\\" \\\\c\"", "\"a \\\"b\\\" \\\\c\""},
      {"< 0A ff >", "<0AFF>"},
      {"a = b = c", "a = b = c"},
      {"[ 1 ( 2 ) ]", " [ 1 ( 2 ) ]"},
      {"{ abc ; ; user readonly user }", "{ abc ; ; readonly user }"},
      {"{ abc ; p = 1 }", "{ abc ; p = 1 }"},
      {"<< { k = 1 ; ; user } >>", " << { k = 1 ; ; user } >>"},
      {"<< { k ; ; user } = 1 >>", " << { k ; ; user } = 1 >>"},
      {"<< {{ k ; ; user } = 1 ; ; global } >>", " << { { k ; ; user } = 1 ; ; global } >>"},
      {"<< a = 1 gone = @nil >>", " << a = 1 >>"},
  };
  for (const auto& c : cases) {
    std::string text;
    for (const char byte : write(read(c.text))) {
      const char plain = byte == '\n' ? ' ' : byte;
      // A blank is dropped only after another blank, so a line break at the very start survives as
      // one; that is why some expected texts begin with a blank.
      if (plain != ' ' || !text.ends_with(' ')) text += plain;
    }
    EXPECT_EQ(text, c.expected) << c.text;
  }
}

TEST(FynSchemaElt, SaysWhatIsWrongWithAText) {
  const struct {
    std::string text;
    std::int32_t code;
  } cases[] = {
      {"@nix", SCHEMA_READ_BADNIL_ELT},
      {"( a @nil b )", SCHEMA_ELTREP_UNCLOSED_PARENS},
      {"( a", SCHEMA_ELTREP_UNCLOSED_PARENS},
      {"-12ab", SCHEMA_READ_BADSTRING},
      {"\"open", SCHEMA_READ_CLOSE_QUOTE},
      {"<0 A>", SCHEMA_READ_BADBYTES_ELT},
      {"<< a = 1 A = 2 >>", SCHEMA_ELTREP_DUP_KEY},
      {"<< a = 1 ; b = 2 >>", SCHEMA_ELTREP_UNCLOSED_DANGLEBRACKETS},
      {"<< a >>", SCHEMA_READ_BADASSOC},
      {"{ abc ; ; readonlyx }", SCHEMA_READ_MISS_CHAR},
      {std::string(100000, '('), SCHEMA_READ_BAD_ELT},
  };
  for (const auto& c : cases) {
    // Begins with a value so that a failed read can be seen to leave both the handle and the
    // buffer's position as they were.
    Elt element("kept");
    FynTextBuffer buffer(c.text.data(), static_cast<std::int32_t>(c.text.size()), 0x7fffffff);
    EXPECT_EQ(VykResultCode(element.readText(buffer)), c.code) << c.text.substr(0, 40);
    EXPECT_EQ(element.string(), "kept");
    EXPECT_EQ(buffer.position(), 0);
  }
}

// A reader that tries a key twice at every level would need 2^60 steps.
TEST(FynSchemaElt, ReadsDeeplyNestedKeysOnce) {
  std::string text = "1";
  // Each round makes the previous text the key of a new entry in braces. An opening brace may
  // begin a key or a whole entry, and the reader learns which only further on.
  for (int i = 0; i < 60; ++i) text = "<< { " + text + " = 1 } >>";
  EXPECT_EQ(read(text).count(), 1u);
}

TEST(FynSchemaElt, ReadsSettingsThatAreWrittenAsWords) {
  using Reader = Elt (Elt::*)(VykMsg*&) const;
  const struct {
    Reader reader;
    Elt element;
    const char* expected;
    std::int32_t code = 0;
  } cases[] = {{&Elt::asString, 12, "12"},
               {&Elt::asString, {}, "@nil", SCHEMA_EMPTY_ELT},
               {&Elt::asNumber, "12", "12"},
               {&Elt::asNumber, "1 2", "@nil", SCHEMA_FAIL_BECOME_NUM},
               {&Elt::asStringList, " a, \"b\" c", "( a b c )"},
               {&Elt::asStringList, "a \"\" b", "( a \"\" b )"},
               {&Elt::asStringList, ",", "@nil"},
               {&Elt::asNumberList, "3 -1", "( 3 -1 )"},
               {&Elt::asNumberList, "3 x", "@nil", SCHEMA_INVALID_NUM},
               {&Elt::asIncreasingNumberList, "1 2 5", "( 1 2 5 )"},
               {&Elt::asIncreasingNumberList, "0 1", "@nil", SCHEMA_INVALID_NUMLIST},
               {&Elt::asIncreasingNumberList, "3 3", "@nil", SCHEMA_INVALID_NUMLIST},
               {&Elt::asAssoc, "\"a\" b", "a = b"},
               {&Elt::asAssoc, "", "@nil", SCHEMA_EMPTY_ASSOCKEY},
               {&Elt::asAssoc, "a", "@nil", SCHEMA_EMPTY_ASSOCVALUE},
               {&Elt::asAssoc, "a b c", "@nil", SCHEMA_ASSOCEXTRA},
               {&Elt::asKeyedList, "a = b, c", "a = ( b c )"},
               {&Elt::asKeyedList, "a:b", "a = ( b )"},
               {&Elt::asKeyedList, "a =", "@nil", SCHEMA_EMPTY_ASSOCVALUE}};
  for (const auto& c : cases) {
    VykMsg* message = nullptr;
    const Elt result = (c.element.*c.reader)(message);
    // On failure the reader must give nil as well as a message, hence "@nil" beside each error
    // code.
    EXPECT_EQ(write(result, 0), write(read(c.expected), 0));
    EXPECT_EQ(VykResultCode(message), c.code) << c.expected;
  }
  Elt result;
  VykMsg* message = VykError(SCHEMA_EMPTY_ELT);
  FynSchemaValueOrDefault("PageSize", result, message, 64);
  EXPECT_EQ(result.number(), 64);
  EXPECT_EQ(message, nullptr);
}

TEST(FynSchemaElt, KeepsItsStoredForm) {
  Elt text("abc");
  ASSERT_EQ(text.setFlag(Elt::persistent, true), nullptr);
  // Kind 3, length 3, the characters, then nil (1) for the properties and 8 for `persistent`. Nil
  // itself is its kind alone, without properties or flags.
  EXPECT_EQ(store(text), "\0\0\0\3\0\0\0\3abc\0\0\0\1\0\0\0\x8"s);
  EXPECT_EQ(store({}), "\0\0\0\1"s);
  EXPECT_EQ(store(-2), "\0\0\0\2\xFF\xFF\xFF\xFE\0\0\0\1\0\0\0\0"s);
  // 4 bytes each for kind, count, properties and flags of the list make 16; each number takes
  // another 16.
  EXPECT_EQ(store(read("( 1 2 )")).size(), 48u);

  const Elt all =
      read("<< a = 1 \"B c\" = ( x <00FF> [ ] ) { n = << m = -5 >> ; p = 1 ; user preference } >>");
  Elt back;
  ASSERT_EQ(restore(store(all), back), nullptr);
  EXPECT_EQ(write(back), write(all));

  FynPackedBuffer nowhere;
  EXPECT_NE(Elt("key", {}).interopStore(nowhere), nullptr) << "no reader would take it back";
  // Writer and reader must agree on the depth they accept, or an element could be stored that
  // nobody can load. The text reader takes all three depths; the stored form takes only the first.
  for (const std::size_t depth : {150, 250, 350}) {
    const Elt nested = read(std::string(depth, '(') + std::string(depth, ')'));
    std::string bytes(nested.interopSize(), '\0');
    FynPackedBuffer buffer(bytes.data(), bytes.size());
    const bool stored = !nested.interopStore(buffer);
    EXPECT_EQ(stored, !restore(bytes, back)) << depth;
    EXPECT_EQ(stored, depth < 200);
  }
}

// Lengths and counts must be checked against the bytes that remain before they are used. A nil
// item in a list and properties of kind 7 are refused as well.
TEST(FynSchemaElt, RefusesDamagedStoredForms) {
  const struct {
    std::string bytes;
    std::int32_t code;
  } cases[] = {
      {"\0\0\0\x9"s, SCHEMA_RESTORE_VALIDATE},
      {"\0\0\0\3\x7F\xFF\xFF\xFF"s, SCHEMA_RESTORE_BADSTR_ELT},
      {"\0\0\0\4\0\0\0\5abcd"s, SCHEMA_RESTORE_BADBYTES_ELT},
      {"\0\0\0\5\xFF\xFF\xFF\xFF"s, SCHEMA_RESTORE_BADLIST_ELT},
      {"\0\0\0\5\0\0\0\1\0\0\0\1\0\0\0\1\0\0\0\0"s, SCHEMA_RESTORE_BADLIST_ELT},
      {"\0\0\0\2\0\0\0\1\0\0\0\7"s, SCHEMA_RESTORE_BADPROPS},
      {"\0\0\0\2\0\0\0\1\0\0\0\1"s, SCHEMA_RESTORE_UNEXPECTED_EOF},
  };
  for (const auto& c : cases) {
    Elt element;
    EXPECT_EQ(VykResultCode(restore(c.bytes, element)), c.code) << testing::PrintToString(c.bytes);
    EXPECT_TRUE(element.isNil());
  }
  std::string deep;
  // Each 8 bytes open a list of one item, so the reader must limit its depth rather than recurse
  // 100000 times.
  for (int i = 0; i < 100000; ++i) deep += "\0\0\0\5\0\0\0\1"s;
  Elt element;
  EXPECT_NE(restore(deep, element), nullptr);

  // Whatever byte is changed, reading ends with a message or an element, never outside the bytes.
  const std::string good = store(read("<< a = ( 1 \"x\" ) { b = <00> ; p = [ 2 ] ; user } >>"));
  for (std::size_t i = 0; i < good.size(); ++i) {
    for (const char value : {'\0', '\1', '\x8', '\xFF'}) {
      std::string bad = good;
      bad[i] = value;
      // The results are ignored because some changes still give a valid element, such as another
      // number.
      restore(bad, element);
      // The cut falls before the changed byte, so this tries every shorter length of the good
      // form.
      restore(bad.substr(0, i), element);
    }
  }
}

}  // namespace
