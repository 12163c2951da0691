/*
 * Checks a byte buffer through its public calls: the capacities it takes, how seldom it grows,
 * copying, shifting and stripping, and reading and writing streams. Zero bytes inside the texts
 * show that lengths count, not terminators.
 */
#include "platform/fynbytebuffer.h"

#include <gtest/gtest.h>
#include <string>
#include <utility>

#include "platform/testing/temporarydirectory.h"

namespace {

TEST(FynByteBuffer, HasTheCapacityThatWasAskedFor) {
  FynByteBuffer filled(10, 0xAB);
  EXPECT_EQ(filled.capacity(), 1024u);
  EXPECT_EQ(filled.length(), 0u);
  EXPECT_EQ(filled.data()[1023], 0xAB);
  // An empty text still gets 32 bytes, while the ten bytes below get exactly ten.
  EXPECT_EQ(FynByteBuffer(std::string_view()).capacity(), 32u);

  FynByteBuffer bytes(std::string_view("0123456789"));
  EXPECT_EQ(bytes.capacity(), 10u);
  EXPECT_EQ(bytes.reserve(100), 100u);
  EXPECT_EQ(bytes.reserve(9), 100u) << "the bytes keep their room";
  EXPECT_EQ(bytes.reserve(10), 10u);
  EXPECT_EQ(bytes.reserve(SIZE_MAX / 2), 10u) << "no memory";
  EXPECT_EQ(bytes.view(), "0123456789");
  bytes.length(11);
  EXPECT_EQ(bytes.length(), 10u);
}

TEST(FynByteBuffer, GrowsInFewSteps) {
  FynByteBuffer bytes;
  std::size_t steps = 0;
  for (std::size_t capacity = bytes.capacity(), i = 0; i < 100'000; ++i) {
    ASSERT_TRUE(bytes.append("0123456789"));
    steps += bytes.capacity() != std::exchange(capacity, bytes.capacity());
  }
  EXPECT_EQ(bytes.length(), 1'000'000u);
  // Growing by half from 1024, the capacity passes 1,000,000 at step 17.
  EXPECT_LT(steps, 20u);
}

TEST(FynByteBuffer, CopiesMovesAndStrips) {
  const FynByteBuffer original(std::string_view("a\0b", 3));
  FynByteBuffer bytes(original);
  bytes.append("c");
  EXPECT_EQ(bytes.shift(2), 2u);
  // Shifting "a\0bc" by 2 moves it back and leaves the old "a\0" standing in the opened bytes.
  EXPECT_EQ(bytes.view(), std::string_view("a\0a\0bc", 6)) << "the first bytes keep their values";
  EXPECT_EQ(bytes.shift(-5), 5u);
  EXPECT_EQ(bytes.view(), "c");
  // Only one byte is left, so one is dropped and reported, not five.
  EXPECT_EQ(bytes.shift(-5), 1u);
  bytes = original;
  const FynByteBuffer& same = bytes;
  // Assigns the buffer to itself, which must keep its bytes.
  bytes = same;
  EXPECT_EQ(bytes.view(), original.view());
  char two[2];
  EXPECT_EQ(bytes.copyOut(two, 2), 2u);
  EXPECT_EQ(bytes.copyOut(nullptr, 2), 0u);

  // Rows three and four differ in the zero byte: with the set "-" it goes too, 3 - 1 = 2 bytes
  // dropped; with null it is no white space and stays.
  const struct {
    std::string_view text;
    VykString::StripType type;
    const char* set;
    std::string_view left;
  } cases[] = {{" \va b\n", VykString::both, nullptr, "a b"},
               {"--a-", VykString::trailing, "-", "--a"},
               {{"\0-a", 3}, VykString::leading, "-", "a"},
               {{"\0a", 2}, VykString::leading, nullptr, {"\0a", 2}},
               {"---", VykString::both, "-", ""}};
  for (const auto& c : cases) {
    FynByteBuffer stripped(c.text);
    EXPECT_EQ(stripped.strip(c.type, c.set), c.text.size() - c.left.size()) << c.text;
    EXPECT_EQ(stripped.view(), c.left) << c.text;
  }
}

TEST(FynByteBuffer, ReadsAndWritesStreams) {
  const TemporaryDirectory directory;
  const std::string text = std::string(3000, 'x') + "\nend";
  std::FILE* file = std::fopen(directory.path("f").c_str(), "w+");
  EXPECT_EQ(FynByteBuffer(text).writeTo(file), text.size());
  FynByteBuffer bytes;
  // A stream that was written must be repositioned before it is read.
  std::rewind(file);
  EXPECT_EQ(bytes.readFrom(file, 2000), 2000u);
  // 3000 - 2000 = 1000 letters are left on the line, plus its line feed.
  EXPECT_EQ(bytes.readLine(file), 1001u);
  EXPECT_EQ(bytes.readLine(file), 3u);
  EXPECT_EQ(bytes.readLine(file), 0u);
  std::rewind(file);
  // The limit is no size to allocate: reading ends with the file.
  bytes.readFrom(file, SIZE_MAX);
  EXPECT_EQ(bytes.view(), text);
  std::fclose(file);

  file = std::fopen(directory.path().c_str(), "r");
  ASSERT_NE(file, nullptr) << "a directory opens, but cannot be read";
  EXPECT_EQ(bytes.readLine(file) + bytes.readFrom(file, 10), 0u);
  std::fclose(file);
}

}  // namespace
