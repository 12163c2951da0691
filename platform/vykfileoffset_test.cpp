/*
 * Checks arithmetic, order, stored form and text of file offsets, above all where they differ from
 * plain integers: magnitudes are cut to 47 bits, and zero exists with and without a sign. Equality
 * compares the sign too, so an expected 0 also proves that the result is not negative zero.
 */
#include "platform/vykfileoffset.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

constexpr std::int64_t word = std::int64_t{1} << 32;
constexpr std::int64_t largest = (std::int64_t{1} << 47) - 1;
// The shift moves only the magnitude, 5 >> 4 = 0, and leaves the sign bit set.
constexpr VykFileOffset negativeZero = VykFileOffset(-5) >> 4;

TEST(VykFileOffset, Calculates) {
  // `largest` + 1 is 2^47, which the mask cuts to 0. '&' and '|' combine magnitudes, 6 | 3 = 7,
  // and then read the low 32 bits as signed, so 2^31 + 1 becomes 1 - 2^31. The high part loses its
  // own sign: (5, -1) is 5 + 2^32.
  const struct {
    VykFileOffset result;
    std::int64_t expected;
  } cases[] = {{VykFileOffset(-5) + 0, -5},
               {VykFileOffset(3) + -5, -2},
               {VykFileOffset(word - 1) + 1, word},
               {VykFileOffset(-word) + 1, 1 - word},
               {VykFileOffset(largest) + 1, 0},
               {VykFileOffset(-5) - -7, 2},
               {VykFileOffset(word) - (word + 3), -3},
               {VykFileOffset(word - 1) * 10, (word - 1) * 10},
               {VykFileOffset(-2 * word) * -2, 4 * word},
               {VykFileOffset(1000000000000) / 3, 333333333333},
               {VykFileOffset(-5) / 10, 0},
               {VykFileOffset(word - 1) << 1, 2 * word - 2},
               {VykFileOffset((largest + 1) / 2) << 1, 0},
               {VykFileOffset(word) >> 1, word / 2},
               {VykFileOffset(6) & 3, 2},
               {VykFileOffset(6) | -3, 7},
               {VykFileOffset(word / 2 + 1) & (word / 2 + 1), 1 - word / 2},
               {VykFileOffset(-5, 1), -5 - word},
               {VykFileOffset(5, -1), 5 + word},
               {VykFileOffset(1, -32768), 1}};
  for (const auto& c : cases) EXPECT_EQ(c.result, VykFileOffset(c.expected)) << c.expected;
  EXPECT_EQ(VykFileOffset(-7) % 3, -1);
  EXPECT_EQ(VykFileOffset(7) % -3, 1);
  EXPECT_EQ(static_cast<std::int32_t>(VykFileOffset(-5 - word)), -5);
}

TEST(VykFileOffset, SortsNegativeZeroBelowZero) {
  const std::vector<VykFileOffset> ascending = {-2 * word, -word - 7, -5,   -3,     negativeZero,
                                                0,         1,         word, largest};
  for (std::size_t i = 0; i < ascending.size(); ++i) {
    for (std::size_t j = 0; j < ascending.size(); ++j) {
      // The list ascends, so two values must compare as their indices do.
      EXPECT_EQ(ascending[i] <=> ascending[j], i <=> j) << i << " " << j;
      EXPECT_EQ(ascending[i] == ascending[j], i == j) << i << " " << j;
    }
  }
  EXPECT_EQ(negativeZero.sign(), -1);
  EXPECT_EQ((negativeZero + 0).sign(), 0) << "sums never give it";
}

TEST(VykFileOffset, KeepsBothWordsWhenStored) {
  // The leading one bits of the first byte count the bytes that follow, six for 0xFC. The sign is
  // bit 47, so even -5 takes seven bytes.
  const struct {
    VykFileOffset offset;
    std::vector<unsigned char> bytes;
  } cases[] = {{0, {0x00}},
               {300, {0x81, 0x2C}},
               {word, {0xF1, 0, 0, 0, 0}},
               {-5, {0xFC, 0x80, 0, 0, 0, 0, 5}},
               {negativeZero, {0xFC, 0x80, 0, 0, 0, 0, 0}}};
  for (const auto& c : cases) {
    std::vector<unsigned char> bytes(qoVarintMaxSize);
    unsigned char* end = bytes.data();
    c.offset.get(end);
    bytes.resize(static_cast<std::size_t>(end - bytes.data()));
    EXPECT_EQ(bytes, c.bytes);

    VykFileOffset read = 1;
    const unsigned char* cursor = bytes.data();
    // A form without its last byte must change neither value nor cursor; the second `put` starts
    // from the same place.
    EXPECT_FALSE(read.put(cursor, end - 1));
    EXPECT_EQ(read, VykFileOffset(1));
    EXPECT_TRUE(read.put(cursor, end));
    EXPECT_EQ(cursor, end);
    EXPECT_EQ(read, c.offset);
  }
}

TEST(VykFileOffset, HasTextForms) {
  EXPECT_EQ(decimal(VykFileOffset(-(std::int64_t{1} << 40) - 5)), "-1099511627781");
  EXPECT_EQ(decimal(VykFileOffset()), "0");
  EXPECT_EQ(hex(VykFileOffset(word + 10)), "0x10000000a");
  EXPECT_EQ(hex(VykFileOffset(-255)), "0xff");
}

}  // namespace
