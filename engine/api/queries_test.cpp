// Every example of QUERIES.md finds what it says there.
#include "engine/api/testing/apitest.h"
#include "engine/api/testing/guide.h"

namespace {

TEST_F(ApiDatabaseTest, FindsWhatTheGuideToQueriesSays) {
  sDatabase* letters = make("letters", "text (DS)\nauthor (DS)\nyear (DS)\n");
  write("letters.txt", guideLetters());
  add(letters, {"letters.txt"});
  int examples = 0;
  for (const GuideExample& example : readGuide(FYN_SOURCE "/QUERIES.md")) {
    for (const auto& row : example.rows) {
      if (!row[0].starts_with('`')) continue;
      const std::string query = queryOf(row), found = find(letters, query);
      if (row[1].empty()) continue;
      EXPECT_EQ(found, row[1]) << query;
      ++examples;
    }
  }
  EXPECT_GT(examples, 30);
}

}  // namespace
