/*
 * Checks the number forms in three ways: against bytes written out by hand, by writing and reading
 * back numbers around every power of two, and with a form longer than needed. The middle test also
 * holds the writers against each other and the order of the forms against that of the numbers.
 */
#include "platform/varint.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

std::string formOf(std::uint64_t value) {
  unsigned char bytes[qoVarintMaxSize];
  unsigned char* end = bytes;
  qoVarintPut(end, value);
  return {bytes, end};
}

// Takes int because values above 0x7F in braces would be a narrowing conversion to char; zero
// bytes are kept.
std::string text(std::initializer_list<int> bytes) {
  return {bytes.begin(), bytes.end()};
}

TEST(Varint, WritesTheShortestForm) {
  // Mostly the first number of a length, some with the last one before it: 16383 fills 14 bits in
  // 2 bytes, 16384 needs 3.
  const struct {
    std::uint64_t value;
    std::string bytes;
  } cases[] = {
      {0, text({0})},
      {127, text({0x7F})},
      {128, text({0x80, 0x80})},
      {16383, text({0xBF, 0xFF})},
      {16384, text({0xC0, 0x40, 0})},
      {0x1FFFFF, text({0xDF, 0xFF, 0xFF})},
      {0x200000, text({0xE0, 0x20, 0, 0})},
      {0x10000000, text({0xF0, 0x10, 0, 0, 0})},
      {0xFFFFFFFF, text({0xF0, 0xFF, 0xFF, 0xFF, 0xFF})},
      {0x100000000, text({0xF1, 0, 0, 0, 0})},
      {0x800000000, text({0xF8, 0x08, 0, 0, 0, 0})},
      {0x40000000000, text({0xFC, 0x04, 0, 0, 0, 0, 0})},
      {0x2000000000000, text({0xFE, 0x02, 0, 0, 0, 0, 0, 0})},
      {0x100000000000000, text({0xFF, 0x01, 0, 0, 0, 0, 0, 0, 0})},
      {0x8000000000000000, text({0xFF, 0x80, 0x80, 0, 0, 0, 0, 0, 0, 0})},
  };
  for (const auto& c : cases) EXPECT_EQ(formOf(c.value), c.bytes) << std::hex << c.value;
}

// On both sides of every change of length.
TEST(Varint, KeepsValueAndOrderAndRefusesCutForms) {
  std::vector<std::uint64_t> values = {0};
  for (int bit = 1; bit < 64; ++bit) {
    for (std::uint64_t value = (std::uint64_t{1} << bit) - 1; value <= (std::uint64_t{1} << bit); ++value) {
      if (value > values.back()) values.push_back(value);
    }
  }
  // Added by itself, as a shift by 64 bits is undefined.
  values.push_back(UINT64_MAX);

  std::string previous;
  for (const std::uint64_t value : values) {
    const std::string form = formOf(value);
    EXPECT_EQ(form.size(), qoVarintSize(value)) << value;
    EXPECT_LT(previous, form) << value;
    // The wide writer takes only numbers below 2^56 and always stores 8 bytes.
    if (unsigned char wide[8], *end = wide; value < std::uint64_t{1} << 56) {
      qoVarintPutWide(end, value);
      EXPECT_EQ(std::string(wide, end), form) << value;
    }
    previous = form;

    // In a block of exactly this size the sanitizer sees every byte read too much.
    for (const std::size_t behind : {0, 8}) {
      std::vector<unsigned char> bytes(form.begin(), form.end());
      bytes.insert(bytes.end(), behind, 0xA5);
      const unsigned char* const end = bytes.data() + form.size();
      const unsigned char* cursor = bytes.data();
      std::uint64_t read = 1;
      // Every cut, from no byte to one too few, must leave both `read` and the cursor alone; the
      // full read below starts from that cursor.
      for (const unsigned char* cut = cursor; cut < end; ++cut) EXPECT_FALSE(qoVarintGet(cursor, cut, read));
      EXPECT_EQ(read, 1u);
      EXPECT_TRUE(qoVarintGet(cursor, end + behind, read));
      EXPECT_EQ(read, value);
      EXPECT_EQ(cursor, end);
    }
  }
}

TEST(Varint, ReadsLongerFormsThanItWrites) {
  // 5 in the two-byte form, though the writer needs one byte. So equal numbers may differ in their
  // bytes when a form is not the shortest.
  const unsigned char bytes[] = {0x80, 0x05};
  const unsigned char* cursor = bytes;
  std::uint64_t value = 0;
  EXPECT_TRUE(qoVarintGet(cursor, std::end(bytes), value));
  EXPECT_EQ(value, 5u);
}

}  // namespace
