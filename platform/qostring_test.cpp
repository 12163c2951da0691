/*
 * Checks the text functions on small literals, mostly at their edges: a full buffer, bytes above
 * 0x7F, a null pointer, empty texts and lists, numbers just past the limit. Each test makes its
 * own data. Two also work through shared state: one installs a host and takes it off again, the
 * other collects the messages to the client.
 */
#include "platform/qostring.h"

#include <gtest/gtest.h>
#include <string>

#include "platform/fynhost.h"
#include "platform/testing/clientmessages.h"

namespace {

const unsigned char* bytes(const char* text) {
  return reinterpret_cast<const unsigned char*>(text);
}

TEST(Strings, CopyNoMoreThanThereIsRoomFor) {
  unsigned char target[9] = "abc\0----";
  // The limit counts the text already there: 3 + 4 bytes fill 7, so 'h' and the zero byte are left
  // out and the last '-' stays.
  qoCatStr(target, bytes("defgh"), 7);
  EXPECT_EQ(std::string(target, target + 8), "abcdefg-");
  qoCatStr(target, bytes("x"), 5);
  EXPECT_EQ(target[5], 'f');
  qoCopyStr(target, bytes("xy"), 9);
  EXPECT_EQ(std::string(target, target + 4), std::string("xy\0d", 4));
}

TEST(Strings, CompareBytesAsUnsigned) {
  EXPECT_GT(qoMemCmp("\x80", "\x7F", 1), 0);
  EXPECT_LT(qoMemCmp("ab", 2, "abc", 3), 0);
  EXPECT_GT(qoMemCmp("abd", 3, "abc", 3), 0);
  EXPECT_LT(qoMemCmp(nullptr, "a", 1), 0);
  EXPECT_EQ(qoMemCmp(nullptr, 0, "", 0), 0);
  EXPECT_EQ(qoStrICmp(bytes("abc"), bytes("ABC")), 0);
  // '_' is 0x5F, above 'B' (0x42) but below 'b' (0x62), so the result tells to which case the
  // letters are folded.
  EXPECT_GT(qoStrICmp(bytes("a_"), bytes("aB")), 0);
  EXPECT_EQ(qoStrNCmp(bytes("abc"), bytes("abd"), 2), 0);
}

TEST(Strings, RecogniseKeywordsAndNumbers) {
  for (const char* text : {"desc", "DESCENDING", "d and more"})
    EXPECT_TRUE(qoKeywordMatch(text, "DESCENDING")) << text;
  for (const char* text : {"", " desc", "descx", "DESCENDINGLY", "1desc"}) {
    EXPECT_FALSE(qoKeywordMatch(text, "DESCENDING")) << text;
  }
  struct Host : FynHost {
    // Changes one byte only; that 'f' and 'r' match as well shows that a to z do not need the
    // host.
    unsigned char upperCase(unsigned char byte) const override { return byte == 0xFC ? 0xDC : byte; }
  } const host;
  FynHost::install(&host);
  EXPECT_TRUE(qoKeywordMatch("f\xFCr", "F\xDCR"));
  // The host is a local object and must not stay installed after the test.
  FynHost::install(nullptr);
  EXPECT_TRUE(qoIsDecimal("2147483647") && qoIsDecimal(""));
  EXPECT_FALSE(qoIsDecimal("2147483648") || qoIsDecimal("12a") || qoIsDecimal("99999999999999999999"));
}

TEST(Strings, AreTakenApartAtDelimiters) {
  std::string_view rest = " a, ,b", token;
  for (const char* expected : {"", "a", "b"}) {
    ASSERT_TRUE(qoNextToken(rest, " ,", token));
    EXPECT_EQ(token, expected);
  }
  EXPECT_FALSE(qoNextToken(rest, " ,", token));
}

TEST(Strings, FindPatternsOfAnyLength) {
  EXPECT_EQ(qoBmhSearch("abc", "xxabcabc"), 2);
  EXPECT_EQ(qoBmhSearch("abd", "xxabcabc"), -1);
  EXPECT_EQ(qoBmhSearch("", "x"), -1);
  // A length of 256 no longer fits in one byte.
  const std::string text = std::string(300, 'a') + std::string(256, 'b');
  EXPECT_EQ(qoBmhSearch(std::string(256, 'b'), text), 300);
}

TEST(Strings, SeekInLists) {
  ClientMessages messages;
  const struct {
    std::int32_t from;
    int whence;
    std::int32_t offset;
    int result;
    std::int32_t position;
  } cases[] = {{0, 2, 0, 1, 9},          {0, 0, 15, 0, 10},  {4, 0, -3, 0, 0}, {4, 1, 5, 1, 9},
               {4, 1, INT32_MAX, 0, 10}, {11, 1, 0, -1, 11}, {4, 7, 0, -1, 4}};
  for (const auto& c : cases) {
    std::int32_t position = c.from;
    EXPECT_EQ(qoListSeek(10, position, c.whence, c.offset), c.result) << c.whence << " " << c.offset;
    EXPECT_EQ(position, c.position) << c.whence << " " << c.offset;
  }
  EXPECT_EQ(messages.take(), "[ERR 1720] \n[ERR 1721] \n");
  std::int32_t position = 3;
  // Position 3 is past the end here too, yet an empty list gives 0 and not -1.
  EXPECT_EQ(qoListSeek(0, position, 1, 1), 0);
  EXPECT_EQ(position, 0) << "an empty list has no other";
}

}  // namespace
