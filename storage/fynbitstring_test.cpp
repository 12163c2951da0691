/*
 * Checks the counting of single runs, and the virtual sets against std::set as the model. The
 * fixture turns a set of numbers into bits with of and reads them back with numbers, which also
 * compares the count. The union and intersection cases go through both the in-place and the
 * allocating operations.
 */
#include "storage/fynbitstring.h"

#include <gtest/gtest.h>
#include <initializer_list>
#include <set>

#include "platform/fynerrorhandler.h"

namespace {

class VirtualBitStrings : public testing::Test {
 protected:
  using Numbers = std::set<std::uint32_t>;

  // Chunks of 4 bytes cover 32 numbers, so 5, 40 and 70 fall into the chunks at 0, 32 and 64.
  FynVirtualBitStrings of(const Numbers& numbers) {
    FynVirtualBitStrings result(&handler, 4);
    for (std::uint32_t n : numbers) EXPECT_TRUE(result.set(n)) << n;
    return result;
  }
  static Numbers numbers(const FynVirtualBitStrings& bits) {
    Numbers result;
    // Numbers from 256 on are not read back, and the count check below would fail for a set that
    // has them.
    for (std::uint32_t n = 0; n < 256; ++n) {
      if (bits.test(n)) result.insert(n);
    }
    EXPECT_EQ(bits.count(), result.size());
    return result;
  }

  FynErrorHandler handler{nullptr, nullptr, nullptr};
};

TEST(BitString, CountsEachBitOnceFromItsFirstNumberToItsLast) {
  FynErrorHandler handler(nullptr, nullptr, nullptr);
  FynBitString bits(&handler, 2, 16);
  // The run covers 16 to 31, so these are its first and last bits; the repeated 16 must not count
  // again.
  for (std::uint32_t n : {16u, 31u, 16u}) bits.set(n);
  EXPECT_EQ(bits.count(), 2u);
  bits.clear(17);
  bits.clear(31);
  EXPECT_EQ(bits.count(), 1u);
  EXPECT_TRUE(bits.test(16));
  bits.setAll();
  EXPECT_EQ(bits.count(), 16u);
}

TEST_F(VirtualBitStrings, RefuseABitThatIsSetAndForgetEmptyChunks) {
  // The highest 32-bit number lies in the chunk at 4294967264, the last one there can be.
  FynVirtualBitStrings bits = of({5, 70, 0xFFFFFFFF});
  EXPECT_FALSE(bits.set(70));
  EXPECT_EQ(bits.count(), 3u);
  EXPECT_TRUE(bits.test(0xFFFFFFFF));
  EXPECT_TRUE(bits.unset(70));
  EXPECT_FALSE(bits.unset(70));  // its chunk is gone
  EXPECT_TRUE(bits.unset(6));    // clear, but in a chunk that is there
  EXPECT_EQ(numbers(of({5})), Numbers{5});
}

TEST_F(VirtualBitStrings, JoinAndIntersect) {
  const struct {
    Numbers left, right, both, either;
  } cases[] = {
      {{1, 40}, {2, 100}, {}, {1, 2, 40, 100}},
      {{1, 40, 200}, {1, 41, 200}, {1, 200}, {1, 40, 41, 200}},
      {{}, {3, 90}, {}, {3, 90}},
      {{3, 90}, {}, {}, {3, 90}},
  };
  for (const auto& [left, right, both, either] : cases) {
    const FynVirtualBitStrings a = of(left), b = of(right);
    // Copies keep a unchanged for orBits and andBits below.
    FynVirtualBitStrings joined = a, common = a;
    joined.orWith(b);
    common.andWith(b);
    EXPECT_EQ(numbers(joined), either);
    EXPECT_EQ(numbers(common), both);

    const auto newJoined = a.orBits(b), newCommon = a.andBits(b);
    const bool hasBoth = !left.empty() && !right.empty();
    // An empty operand gives null even where orWith yields numbers, as in the last two cases.
    ASSERT_EQ(newJoined != nullptr, hasBoth);
    ASSERT_EQ(newCommon != nullptr, hasBoth);
    if (hasBoth) {
      EXPECT_EQ(numbers(*newJoined), either);
      EXPECT_EQ(numbers(*newCommon), both);
    }
  }
}

}  // namespace
