/*
 * Checks `copyIndex` by comparing the copy with an index that was built afresh from the same
 * documents. One test takes a document out of the source first, the other sets the source back to
 * an older state, in which it has no lengths. The fixture closes each copy and opens it again, so
 * the comparisons see what was stored.
 */
#include "database/testing/databasetest.h"

namespace {

class CopyTest : public DatabaseTest {
 protected:
  // The checks here are EXPECT, as ASSERT can't stand in a function that returns a value.
  std::unique_ptr<iDB> copy(iDB& source, bool noPageSets) {
    auto copy = find("copy");
    EXPECT_TRUE(copy->createFor(source, noPageSets)) << client_.messages.take();
    const FynReading reading(source);
    EXPECT_TRUE(source.copyIndex(*copy)) << client_.messages.take();
    copy->close();
    return open("copy");
  }
  void add(iDB& database, const std::map<int, std::string>& files) {
    ASSERT_EQ(database.beginTransaction(fynWrite), qoTransSuccess) << client_.messages.take();
    for (const auto& [id, file] : files) {
      ASSERT_EQ(database.indexRecord(reader(database, file), id), id) << client_.messages.take();
    }
    ASSERT_TRUE(commit(database)) << client_.messages.take();
  }
};

TEST_F(CopyTest, HoldsWhatAFreshIndexOfTheDocumentsHolds) {
  const std::string definition = "text (DS)\n\"L\xE4nge\" (DT)\nIndex_Size = Standard\n";
  auto source = make("source", definition);
  std::string text;
  // Gives `whale0` to `whale499` six times each, and the numbers 0 to 2999 once each.
  for (int i = 0; i < 3000; ++i) text += "whale" + std::to_string(i % 500) + " " + std::to_string(i) + "\n";
  directory_.write("large", text);
  directory_.write("gone", "white whale 12");
  directory_.write("left", "white bread 12 0012 1234567890");
  add(*source, {{1, "gone"}, {2, "large"}, {3, "left"}});
  ASSERT_EQ(source->beginTransaction(fynWrite), qoTransSuccess);
  // With an empty reader there is no text to go by, so the stored postings of document 1 are
  // removed instead.
  ASSERT_EQ(source->deindexRecord({}, 1), 1);
  ASSERT_TRUE(commit(*source));

  directory_.write("copy.def", definition);
  const auto copied = copy(*source, true), fresh = make("fresh", definition);
  // The ids must be those of the source, 2 and 3, or the contents would differ.
  add(*fresh, {{2, "large"}, {3, "left"}});
  EXPECT_EQ(contentOf(*copied), contentOf(*fresh));
  EXPECT_EQ(copied->index().total(), fresh->index().total());
  EXPECT_EQ(copied->numDocuments(), 2U);
  EXPECT_TRUE(copied->noPageSets());
  EXPECT_EQ(copied->schema().indexSize(), FynMemoryIndexer::standard);
  ASSERT_EQ(copied->fields().size(), source->fields().size());
  for (std::size_t i = 0; i < copied->fields().size(); ++i) {
    EXPECT_EQ(copied->fields()[i].name, source->fields()[i].name);
    EXPECT_EQ(copied->fields()[i].search, source->fields()[i].search);
  }
  // A copy must also take new documents.
  add(*copied, {{4, "gone"}});
}

// It had neither lengths nor lists of numbers.
TEST_F(CopyTest, GivesAnOldIndexTheListsThatItLacks) {
  directory_.write("a", "white whale 12 7");
  directory_.write("b", "white bread 0012 1234567890 7a");
  // The temporary database is gone at the end of this statement, before the page manager opens its
  // file.
  add(*make("old"), {{1, "a"}, {2, "b"}});
  {
    FynPageManager file(VykString(directory_.path("old.db")), fynWrite, 64);
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    unsigned char state[33] = {0, 0, 0, 2};
    // The text has 17 characters; the length of 18 takes the closing null byte into the key.
    ASSERT_EQ(file.setKey(std::string_view("Inverted File 2.0", 18), state, sizeof state), nullptr);
    ASSERT_EQ(file.readyCommit(), nullptr);
    ASSERT_EQ(file.commit(), nullptr);
  }
  const auto old = open("old");
  EXPECT_FALSE(old->index().hasLengths());
  const auto fresh = make("fresh");
  add(*fresh, {{1, "a"}, {2, "b"}});
  auto expected = indexOf(*fresh);
  // The real lengths can't be had from the old index, so the copy records 1 for each document, and
  // a total of 2 for both.
  for (posting& length : expected.at(FynInvFile::listKey(0))) length.position = 1;
  const auto copied = copy(*old, false);
  EXPECT_EQ(indexOf(*copied), expected);
  EXPECT_EQ(copied->index().total(), 2);
}

}  // namespace
