// Settings that meet: an index that leaves something out, and what needs it.
#include <string>

#include "engine/api/testing/apitest.h"

namespace {

TEST_F(ApiDatabaseTest, TakesBlocksOfAnySize) {
  write("letter", "whale " + std::string(250, 'a') + "\n");
  for (const std::string size : {"1", "65536", "2147483647"}) {
    sDatabase* sea = make("sea" + size, "text (DS)\nINDEX_BLOCK_SIZE = " + size + "\n");
    add(sea, {"letter"});
    EXPECT_EQ(find(sea, "whale"), "1") << size;
  }
}

}  // namespace
