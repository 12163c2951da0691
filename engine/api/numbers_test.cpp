// Numbers are found however many zeros they were written with, alone and in spans.
#include <gtest/gtest.h>
#include <string>

#include "engine/api/testing/apitest.h"

namespace {

// Stores five numbers as documents 1 to 5 and searches for them with more or fewer zeros in front.
TEST_F(ApiDatabaseTest, FindsNumbersWithZerosInFront) {
  std::string texts;
  for (const char* number : {"7", "0123456789", "00493012345", "00493012345678", "000000000000"}) {
    texts += std::string("-TEXT-\n") + number + "\n-ENDDOC-\n";
  }
  write("numbers.txt", texts);
  sDatabase* numbers = make("numbers", "text (DS)\n");
  add(numbers, {"numbers.txt"});

  // Spans go by value: 7, 123456789 and 0 lie below 200000000, which gives 1 2 5, and
  // 0000500000000 also lets in 493012345, document 3.
  const struct {
    const char *query, *found;
  } cases[] = {
      {"007", "1"},
      {"123456789", "2"},
      {"493012345", "3"},
      {"00493012345", "3"},
      {"00493012345678", "4"},
      {"0", "5"},
      {"00493*", "3 4"},
      {"text < 200000000", "1 2 5"},
      {"text < 0000500000000", "1 2 3 5"},
      {"100000000 <= text < 00493012345", "2"},
  };
  for (const auto& [query, found] : cases) EXPECT_EQ(find(numbers, query), found) << query;
}

}  // namespace
