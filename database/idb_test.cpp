#include "database/idb.h"

#include "database/testing/databasetest.h"

namespace {

TEST_F(DatabaseTest, KeepsDocumentsAndFindsTheirWordsAgain) {
  directory_.write("whale.txt", "Call me Ishmael.\nThe white whale swims.\n");
  {
    const auto database = make("sea");
    ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
    EXPECT_EQ(database->indexRecord(reader(*database, "whale.txt"), 0), 1) << client_.messages.take();
    EXPECT_TRUE(commit(*database)) << client_.messages.take();
  }
  const auto database = open("sea", fynRead);
  EXPECT_EQ(database->numDocuments(), 1U);
  const auto words = indexOf(*database);
  std::string key;
  ASSERT_EQ(database->languageSystem().sortableKey("WHALE", key), nullptr);
  ASSERT_TRUE(words.contains(key));
  EXPECT_EQ(words.at(key).front().doc, 1);

  const FynReading reading(*database);
  const FynView view = database->openDocView(1, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL/FYN_DISP_POL");
  ASSERT_TRUE(view) << client_.messages.take();
  FynTextBuffer line(100);
  EXPECT_EQ(view.as<FynTextLinesMixin>()->nextLine(line), 1);
  EXPECT_EQ(line.view(), "Call me Ishmael.\n");
}

}  // namespace
