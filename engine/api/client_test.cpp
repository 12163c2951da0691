// Clients and their databases, through the public header alone.
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "engine/api/fyn24b.h"
#include "engine/api/testing/apitest.h"

namespace {

TEST_F(ApiDatabaseTest, LeadsFromATextToItsLineWithTheHitMarked) {
  write("whale.txt", "Call me Ishmael.\nThe white whale swims.\n");
  write("bread.txt", "White bread\n");
  sDatabase* database = make("sea");
  add(database, {"whale.txt", "bread.txt"});

  EXPECT_EQ(sSearchDB(database, "white whale", 1), 1) << messages();
  unsigned docid = 0;
  EXPECT_EQ(sGetHitDocidDB(database, &docid), database);
  EXPECT_EQ(docid, 1U);
  EXPECT_EQ(sGetHitDocidDB(database, &docid), nullptr);

  ASSERT_EQ(sSeekToDocDB(database, 1, nullptr), 1) << messages();
  std::vector<std::string> lines;
  char line[100];
  int start = 0, end = 0;
  while (sGetDocLineDB(database, 0, line, sizeof line) > 0) {
    std::string text(line);
    if (sHighLightDB(database, line, &start, &end)) {
      text.insert(static_cast<std::size_t>(end), "]").insert(static_cast<std::size_t>(start), "[");
    }
    lines.push_back(text);
  }
  EXPECT_EQ(lines, (std::vector<std::string>{"Call me Ishmael.\n", "The [white] whale swims.\n"}));
}

}  // namespace
