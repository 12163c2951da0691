/*
 * Tests loading, looking up and setting cells on temporary files. `streamOf` makes a stream from a
 * text and `find` turns a lookup into a string that can be compared. The streams begin behind
 * three filler bytes, so a failed load that went back to the start of the file instead of its own
 * start would be noticed.
 */
#include "documents/components/fynmatrix.h"

#include <gtest/gtest.h>
#include <utility>

#include "platform/testing/clientmessages.h"

namespace {

using Stream = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

// A stream behind the first three bytes of the text.
Stream streamOf(const std::string& text) {
  Stream stream(std::tmpfile(), &std::fclose);
  std::fwrite(text.data(), 1, text.size(), stream.get());
  std::fseek(stream.get(), 3, SEEK_SET);
  return stream;
}

std::string find(bool (*get)(const FynMatrix&, std::int32_t, std::int32_t, std::string&),
                 const FynMatrix& matrix, std::int32_t column, std::int32_t row) {
  std::string word;
  // "-" stands for no cell.
  return get(matrix, column, row, word) ? word : "-";
}

TEST(Matrix, FindsTheNearestCell) {
  // The mark has text behind it, and the keys are split over lines otherwise than by columns and
  // rows.
  const Stream stream =
      streamOf("...FYN_MATRIX of colours\n5 2 3\n10 20\n30 1 5 red green blue\n\tone two three\n");
  const std::unique_ptr<FynMatrix> matrix = qoMatrixLoad(stream.get());
  ASSERT_TRUE(matrix);
  // For column 25 and row 2 the row is that of 5; the columns beside 25 are 20 and 30, hence "two"
  // and "three". No row reaches 6, so both lookups fail there.
  const struct {
    std::int32_t column, row;
    std::string near, above;
  } cases[] = {{20, 1, "green", "green"},
               {25, 2, "two", "three"},
               {9, 0, "-", "red"},
               {31, 5, "three", "-"},
               {20, 6, "-", "-"}};
  for (const auto& c : cases) {
    EXPECT_EQ(find(qoMatrixGetNear, *matrix, c.column, c.row), c.near) << c.column;
    EXPECT_EQ(find(qoMatrixGetAbove, *matrix, c.column, c.row), c.above) << c.column;
  }

  EXPECT_TRUE(qoMatrixSet(*matrix, 20, 5, "2"));
  EXPECT_EQ(find(qoMatrixGetNear, *matrix, 20, 5), "2");
  // Refused are a column between two keys, a row beyond the last, and six letters where five are
  // allowed.
  EXPECT_FALSE(qoMatrixSet(*matrix, 21, 5, "2"));
  EXPECT_FALSE(qoMatrixSet(*matrix, 20, 6, "2"));
  EXPECT_FALSE(qoMatrixSet(*matrix, 20, 5, "twelve"));
}

TEST(Matrix, ReadsLongLines) {
  std::string text = "...FYN_MATRIX\n4 1 200\n";
  // These keys make a line of 1000 bytes, more than the 256 that the first two lines are read
  // with.
  for (int i = 0; i < 200; ++i) text += std::to_string(1000 + i) + " ";
  text += "7";
  for (int i = 0; i < 200; ++i) text += " w" + std::to_string(i);
  const std::unique_ptr<FynMatrix> matrix = qoMatrixLoad(streamOf(text).get());
  ASSERT_TRUE(matrix);
  EXPECT_EQ(find(qoMatrixGetNear, *matrix, 1199, 7), "w199");
}

TEST(Matrix, LeavesAStreamWithoutOneWhereItIs) {
  // Each text breaks off or errs one step later than those before, up to the cells. The last one
  // announces a huge table but has three keys: it must fail for the missing fourth, not for want
  // of memory.
  const struct {
    std::string text;
    const char* number;
  } cases[] = {
      {"no matrix", "1780"},
      {"FYN_MATRIX", "1771"},
      {"FYN_MATRIX\n5 2\n3", "1772"},
      {"FYN_MATRIX\n256 1 1\n1 1 a", "1781"},
      {"FYN_MATRIX\n5 2 3\n1 2", "1774"},
      {"FYN_MATRIX\n5 2 3\n1 2 3 4 x", "1776"},
      {"FYN_MATRIX\n5 2 3\n1 2 3 1 2 a b c d e", "1778"},
      {"FYN_MATRIX\n1 1 1\n1 1 ab", "1778"},
      {"FYN_MATRIX\n5 999999999 999999999\n1 2 3", "1774"},
  };
  ClientMessages client;
  for (const auto& c : cases) {
    const Stream stream = streamOf("..." + c.text);
    EXPECT_EQ(qoMatrixLoad(stream.get()), nullptr) << c.text;
    EXPECT_NE(client.take().find(c.number), std::string::npos) << c.text;
    EXPECT_EQ(std::ftell(stream.get()), 3);
  }
}

}  // namespace
