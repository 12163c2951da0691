// What the library keeps in memory, and for how long.
#include <gtest/gtest.h>
#include <malloc.h>
#include <string>

#include "engine/api/testing/apitest.h"

namespace {

// The sanitizers have an allocator of their own, which tells nothing: there it checks less.
TEST_F(ApiDatabaseTest, KeepsNothingOfSearchesInClosedDatabases) {
  std::string text;
  for (int i = 0; i < 2'000'000; ++i) text += i % 2 == 0 ? "white " : "whale ";
  write("sea.txt", text);
  sDatabase* sea = make("sea");
  add(sea, {"sea.txt"});
  ASSERT_EQ(sCloseDB(sea), 1);

  const auto inUse = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  const std::size_t before = inUse();
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(environment_, "sea", nullptr, 0, &status), 1);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(find(sea, "\"white whale\""), "1");
  ASSERT_EQ(sCloseDB(sea), 1);
  EXPECT_LT(inUse(), before + 300'000);
}

}  // namespace
