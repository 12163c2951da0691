/*
 * Checks that a thesaurus file named in a definition is both reported and used in searches, and
 * that the database still opens and searches when the file is gone.
 */
#include "engine/api/testing/apitest.h"

namespace {

TEST_F(ApiDatabaseTest, PutsTheThesaurusInThePlaceOfWords) {
  write("boats.txt", "BARGE\tbarge or scow\nBOAT\t(boat or\n\tyawl)\nP\xe9niche\tboat\n");
  write("one.txt", "a yawl\n");
  write("two.txt", "a boat\n");
  sTHEStag thesaurus{};
  EXPECT_EQ(sGetThesNameDB(make("sea"), &thesaurus), 0) << "it has none";

  sDatabase* lake = make("lake", "text (DS)\nthesaurus = boats boats.txt\n");
  add(lake, {"one.txt", "two.txt"});
  EXPECT_EQ(sSearchDB(lake, "boat", 0), 1);
  // Only two.txt has "boat" itself; with # the yawl of one.txt counts too, though its entry runs
  // over two lines.
  EXPECT_EQ(sSearchDB(lake, "boat#", 0), 2) << messages();
  EXPECT_EQ(sSearchDB(lake, "p\xe9niche#", 0), 1);
  EXPECT_EQ(sGetThesNameDB(lake, &thesaurus), 1);
  EXPECT_STREQ(thesaurus.name, "boats");
  EXPECT_STREQ(thesaurus.file, "boats.txt");

  // Without the file the database works on.
  ASSERT_EQ(sCloseDB(lake), 1);
  EXPECT_EQ(sGetThesNameDB(lake, &thesaurus), 0);
  std::filesystem::remove(directory_.path("boats.txt"));
  messages();
  sDBSTATtag status{};
  EXPECT_EQ(sOpenDB(environment_, "lake", nullptr, 0, &status), 1);
  EXPECT_NE(messages().find("\"boats.txt\""), std::string::npos);
  // Without synonyms the 2 hits shrink to 1.
  EXPECT_EQ(sSearchDB(lake, "boat#", 0), 1);
}

}  // namespace
