/*
 * Loads one generated file and checks that a word list keeps 350 lines of at most 131 characters,
 * and that a failed load empties it.
 */
#include "engine/fynwordfilelist.h"

#include <gtest/gtest.h>

#include "platform/testing/temporarydirectory.h"

namespace {

TEST(WordFileList, HoldsTheFirstLinesOfAFile) {
  const TemporaryDirectory directory;
  std::string lines = "whale\r\nship\n\n" + std::string(200, 'x');
  for (int i = 0; i < 400; ++i) lines += '\n' + std::to_string(i);
  FynWordFileList words;
  ASSERT_TRUE(words.load(VykString(directory.write("words", lines))));
  EXPECT_EQ(words.count(), 350U);
  EXPECT_EQ(words.word(0), "whale");
  EXPECT_EQ(words.word(2), "");
  EXPECT_EQ(words.word(3), std::string(131, 'x'));
  // Word 4 is the first number, 0, so word 349 is 345, and 346 to 399 are left out.
  EXPECT_EQ(words.word(349), "345");
  EXPECT_EQ(words.word(350), "");
  EXPECT_FALSE(words.load(VykString(directory.path("missing"))));
  EXPECT_EQ(words.count(), 0U);
}

}  // namespace
