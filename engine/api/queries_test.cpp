// Every example of QUERIES.md finds what it says there.
#include "engine/api/testing/apitest.h"
#include "engine/api/testing/guide.h"

namespace {

// Loads the letters of the guide into a database and compares the documents that queries find with
// the numbers expected. One test takes queries and answers from the tables of the guide, the other
// renames the operators by settings and asks in the new words and marks.
TEST_F(ApiDatabaseTest, FindsWhatTheGuideToQueriesSays) {
  sDatabase* letters = make("letters", "text (DS)\nauthor (DS)\nyear (DS)\n");
  write("letters.txt", guideLetters());
  add(letters, {"letters.txt"});
  int examples = 0;
  for (const GuideExample& example : readGuide(FYN_SOURCE "/QUERIES.md")) {
    for (const auto& row : example.rows) {
      if (!row[0].starts_with('`')) continue;
      // Asked even when the row gives no answer, so such a query is run too, but its result isn't
      // compared and it doesn't count as an example.
      const std::string query = queryOf(row), found = find(letters, query);
      if (row[1].empty()) continue;
      EXPECT_EQ(found, row[1]) << query;
      ++examples;
    }
  }
  // If the guide were read wrongly there might be nothing to compare, and the test would pass
  // without this.
  EXPECT_GT(examples, 30);
}

// Words where others have marks, and marks where they have words.
class OtherOperatorsTest : public ApiDatabaseTest {
 protected:
  // The default operator is the same mark as that for and, so words side by side must both fit: of
  // 3 and 4, which [oil|sea] finds, a whale behind it leaves 3.
  OtherOperatorsTest()
      : ApiDatabaseTest({{orLine, "|"},
                         {andLine, "&"},
                         {defaultOperatorLine, "&"},
                         {notLine, "but not"},
                         {withinLine, "within"},
                         {equalLine, "is"},
                         {greaterLine, "after"},
                         {inFieldsLine, "inside"},
                         {patternLine, "$"},
                         {beginLine, "["},
                         {endLine, "]"}}) {}
};

TEST_F(OtherOperatorsTest, AskTheSame) {
  sDatabase* letters = make("letters", "text (DS)\nauthor (DS)\nyear (DS)\n");
  write("letters.txt", guideLetters());
  add(letters, {"letters.txt"});
  const std::pair<const char*, const char*> cases[] = {{"[oil|sea]", "3 4"},
                                                       {"[oil | sea] whale", "3"},
                                                       {"white&whale", "1 2"},
                                                       {"whale but not white", "3"},
                                                       {"whale within 9 ship", "1 2"},
                                                       {"year is 1851", "1 5"},
                                                       {"year after 1846 whale", "1 3"},
                                                       {"this-is-oil", "3"},
                                                       {"ahab inside author", "1"},
                                                       {"ship inside", ""},
                                                       {"harp$", "5"},
                                                       {"$", "1 2 3 4 5"}};
  for (const auto& [query, found] : cases) EXPECT_EQ(find(letters, query), found) << query;
}

}  // namespace
