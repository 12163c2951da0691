/*
 * Exercises the buffer through its public methods: sizes and growth, bounds, writing from its own
 * bytes, borrowed memory, then tokens, reading, searching and padding. Several tests take one
 * buffer through a chain of steps, so an expectation depends on the length and position that the
 * steps before it left; a step put in between shifts the numbers after it.
 */
#include "platform/fyntextbuffer.h"

#include <gtest/gtest.h>
#include <string>

#include "platform/fynallocator.h"

namespace {

TEST(FynTextBuffer, ReportsTheCapacityThatWasAskedFor) {
  FynTextBuffer buffer;
  const struct {
    std::int32_t asked, capacity;
  } cases[] = {{1, 16}, {16, 16}, {17, 32}, {1000, 1008}, {5, 16}};
  for (const auto& c : cases) {
    ASSERT_EQ(buffer.reserve(c.asked), nullptr);
    EXPECT_EQ(buffer.capacity(), c.capacity) << c.asked;
  }
  // Room is made for the text and what is written, also where that overwrites.
  ASSERT_EQ(buffer.put("0123456789"), nullptr);
  buffer.position(0);
  // The request is for 10 + 10 = 20 bytes, which rounds up to 32, although the length stays 10.
  ASSERT_EQ(buffer.put("0123456789"), nullptr);
  EXPECT_EQ(buffer.capacity(), 32);
  EXPECT_EQ(buffer.length(), 10);
  buffer.clear();
  ASSERT_EQ(buffer.put(std::string(100, 'x')), nullptr);
  ASSERT_EQ(buffer.reserve(0), nullptr);
  EXPECT_EQ(buffer.capacity(), 112) << "the text keeps its room";
  // 2147483647 rounds up to 2147483648, which is beyond the largest capacity.
  EXPECT_EQ(VykResultCode(buffer.reserve(FynTextBuffer::unlimited)), VYK_MEMORY);
  // Refused before a byte of it is read: 32 bits of this length would say 5.
  const std::string_view tooLong("12345", (std::size_t{1} << 32) + 5);
  EXPECT_EQ(VykResultCode(buffer.put(tooLong)), VYK_MEMORY);
  EXPECT_EQ(VykResultCode(buffer.assign(tooLong)), VYK_MEMORY);
  EXPECT_EQ(buffer.length(), 100);
}

// Written byte by byte, a text must not be copied at every step.
TEST(FynTextBuffer, GrowsByMoreThanItSays) {
  FynTextBuffer buffer;
  int moves = 0;
  const char* block = nullptr;
  for (int i = 0; i < 1000000; ++i) {
    buffer.putByte('x');
    // Growth by half takes 28 blocks here (16, 32, 48, 80, 128 and so on), where steps of 16 would
    // take 62500. A block that is extended in place keeps its address and is not counted.
    moves += buffer.data() != block;
    block = buffer.data();
  }
  EXPECT_LT(moves, 40);
  EXPECT_EQ(buffer.capacity(), 1000000);
}

TEST(FynTextBuffer, KeepsPositionWithinLengthWithinCapacity) {
  FynTextBuffer buffer(std::string_view("abcdef"));
  buffer.position(50);
  EXPECT_EQ(buffer.position(), 6);
  buffer.length(500);
  // The length stops at the capacity of 16; cutting it to 0 below pulls the position back as well.
  EXPECT_EQ(buffer.length(), buffer.capacity());
  buffer.length(-3);
  EXPECT_EQ(buffer.position(), 0);
  ASSERT_EQ(buffer.put("xyz"), nullptr);
  buffer.position(1);
  ASSERT_EQ(buffer.put("12345"), nullptr);
  EXPECT_EQ(buffer.view(), "x12345");
  EXPECT_EQ(buffer.erase(4, 100), nullptr);
  EXPECT_EQ(buffer.position(), 4);
  EXPECT_EQ(buffer.view(), "x123");
}

TEST(FynTextBuffer, TakesItsOwnText) {
  FynTextBuffer buffer(std::string_view("0123456789abcdef"));
  buffer.position(16);
  ASSERT_EQ(buffer.put(buffer.view()), nullptr) << "the block moves";
  EXPECT_EQ(buffer.view(), "0123456789abcdef0123456789abcdef");
  buffer.position(1);
  // Bytes 0 to 3 go to places 1 to 4. Copied one by one from the front, the first 0 would spread
  // and give "000005".
  ASSERT_EQ(buffer.put(buffer.view().substr(0, 4)), nullptr) << "the ranges overlap";
  EXPECT_EQ(buffer.view().substr(0, 6), "001235");
}

TEST(FynTextBuffer, LeavesBorrowedMemoryAlone) {
  char memory[] = "abc";
  FynTextBuffer buffer;
  buffer.borrow(memory, 3);
  const FynTextBuffer copy(buffer);
  buffer.position(3);
  // Six bytes exceed the borrowed capacity of 3, so the text moves to a new block before "def" is
  // written.
  ASSERT_EQ(buffer.put("def"), nullptr);
  EXPECT_EQ(buffer.view(), "abcdef");
  EXPECT_STREQ(memory, "abc");
  EXPECT_NE(copy.data(), memory);
  char* block = buffer.release();
  EXPECT_EQ(std::string_view(block, 6), "abcdef");
  qoFree(block);
  EXPECT_EQ(buffer.length(), 0);
}

TEST(FynTextBuffer, TakesTokensApart) {
  const struct {
    const char* text;
    std::vector<std::string> tokens;
  } cases[] = {{"  \"a b\" c", {"a b", "c"}},
               {"a\\ b c", {"a\\ b", "c"}},
               {"\"open", {}},
               {"\"\"", {}},
               {" \t\n", {}},
               {"x\\", {"x\\"}}};
  for (const auto& c : cases) {
    FynTextBuffer buffer{std::string_view(c.text)};
    std::vector<std::string> tokens;
    // The walk ends at the first result of 0, so an empty pair of quotes stops it just as an open
    // quote does.
    for (VykString token; buffer.nextToken(token, nullptr, '"', '\\') > 0;) tokens.emplace_back(token.view());
    EXPECT_EQ(tokens, c.tokens) << c.text;
  }
}

TEST(FynTextBuffer, ReadsOnFromThePosition) {
  // The literal is split because a and b are hex digits and would be read as part of \x12. The
  // length is given because the zero byte would otherwise end the text.
  FynTextBuffer buffer(
      std::string_view(" (\x34\x12"
                       "ab\0c",
                       8));
  EXPECT_FALSE(buffer.match(")"));
  EXPECT_EQ(buffer.position(), 1) << "blanks are passed in any case";
  EXPECT_TRUE(buffer.match("("));
  std::uint16_t word = 0;
  EXPECT_TRUE(buffer.getWord(word));
  EXPECT_EQ(word, 0x1234);
  EXPECT_EQ(buffer.getCString(), "ab");
  EXPECT_EQ(buffer.position(), 6) << "on the zero byte";
  char rest[10];
  EXPECT_EQ(buffer.read(rest, 10), 2);
  EXPECT_FALSE(buffer.getWord(word));
}

TEST(FynTextBuffer, FindsStripsAndPads) {
  FynTextBuffer buffer(std::string_view("x\\\"y\"xb"));
  // The quote at 2 stands behind the escape at 1, so the one at 4 is the first that counts.
  EXPECT_EQ(buffer.findUnescaped('"', '\\'), 4);
  EXPECT_EQ(buffer.findBytes("xb"), 5);
  EXPECT_EQ(buffer.findByte('?'), -1);
  EXPECT_EQ(buffer.position(), buffer.length());

  buffer = FynTextBuffer(std::string_view("  \tab \n"));
  EXPECT_EQ(buffer.strip(VykString::both), 5);
  EXPECT_EQ(buffer.view(), "ab");

  const struct {
    const char *text, *padded;
  } cases[] = {{"123", "0000000123"}, {"000000000000123", "0000000123"}, {"12345678901", "12345678901"}};
  for (const auto& c : cases) {
    buffer = FynTextBuffer(std::string_view(c.text));
    // The three cases are filled up, relieved of surplus zeros down to the width, and left alone
    // because the first byte is no pad.
    ASSERT_EQ(buffer.justify(10, '0', true), nullptr);
    EXPECT_EQ(buffer.view(), c.padded);
  }
}

}  // namespace
