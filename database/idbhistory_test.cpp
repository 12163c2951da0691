// Documents that come, change and go, in any order, while their files are edited and lost behind the engine's
// back.
#include <algorithm>
#include <map>
#include <string>

#include "database/fynindexverifier.h"
#include "database/testing/databasetest.h"
#include "platform/testing/randomdata.h"

namespace {

// Each helper makes one change to the database and the same one to a `Known` map, from which the
// test later builds a fresh index to compare with. The helpers use ASSERT, which leaves only the
// helper, so the test has to ask for fatal failures itself.
class HistoryTest : public DatabaseTest {
 protected:
  // What the database should know: the text that was indexed of each document, whatever its file holds now.
  struct Document {
    std::string file, text;
  };
  using Known = std::map<int, Document>;

  // Any text. Where the index has no places, an edit that keeps the number of words can't always be seen.
  std::string makeText(RandomData& random) {
    std::string text = "-TEXT-";
    // Without places each text gets one word more than the last, so an edit always changes the
    // number that `takeOut` compares.
    for (int n = hasPlaces_ ? 20 : ++wordCount_; n > 0; --n) {
      text += (random.below(5) == 0 ? std::to_string(random.below(30))
                                    : "word" + std::to_string(random.below(80)));
      // Of 16 values, two start a new paragraph, one a title, one a text, and twelve give a space.
      const std::uint32_t next = random.below(16);
      text += next < 2 ? "\n\n" : next == 2 ? "\n-TITLE-" : next == 3 ? "\n-TEXT-" : " ";
    }
    text += "\n-ENDDOC-\n";
    return text;
  }
  // Each call takes a new file name, `text1`, `text2` and so on, so no two documents share a file.
  Document write(RandomData& random) {
    Document document{"text" + std::to_string(++files_), makeText(random)};
    directory_.write(document.file, document.text);
    return document;
  }

  void add(iDB& database, Known& known, RandomData& random) {
    const Document document = write(random);
    const std::int32_t id = database.indexRecord(reader(database, document.file), 0);
    ASSERT_GT(id, 0) << client_.messages.take();
    ASSERT_TRUE(known.emplace(id, document).second) << id;
  }

  // One change in three edits the file in place, with both readers on the same record. The others
  // move to a new file, and in a third of those the old file is overwritten first, so that its
  // words are no longer the indexed ones.
  void change(iDB& database, Known& known, int id, RandomData& random) {
    Document& document = known.at(id);
    if (random.below(3) == 0) {
      document.text = makeText(random);  // in its place
      directory_.write(document.file, document.text);
      ASSERT_EQ(database.reindexRecord(reader(database, document.file, id),
                                       reader(database, document.file, id), id),
                1)
          << client_.messages.take();
      return;
    }
    if (random.below(3) == 0) directory_.write(document.file, makeText(random));  // nobody was told
    const Document after = write(random);
    ASSERT_EQ(
        database.reindexRecord(reader(database, document.file, id), reader(database, after.file, id), id), 1)
        << client_.messages.take();
    document = after;
  }

  // One document in four is removed without a reader, as if its file were lost. A third of the
  // rest have other text in the file than was indexed.
  void remove(iDB& database, Known& known, int id, RandomData& random) {
    const Document& document = known.at(id);
    const bool isLost = random.below(4) == 0;
    if (!isLost && random.below(3) == 0) directory_.write(document.file, makeText(random));
    ASSERT_EQ(database.deindexRecord(isLost ? FynView() : reader(database, document.file, id), id), 1)
        << client_.messages.take();
    // Erasing comes last, as `document` refers into the map.
    known.erase(id);
  }

  bool hasPlaces_ = true;

 private:
  int wordCount_ = 0, files_ = 0;
};

TEST_F(HistoryTest, LeavesTheIndexOfTheDocumentsThatAreLeft) {
  constexpr const char* sizes[] = {"Full", "Standard", "FieldOnly", "Tiny"};
  // The 16 seeds cover each mix of four sizes, with or without partitions, and both settings of
  // the number lists; the memory limit changes with every third seed. Seed 13 gives Standard,
  // partitions, "0" for the lists and the large memory.
  for (std::uint32_t seed = 0; seed < 16; ++seed) {
    SCOPED_TRACE(seed);
    RandomData random(seed);
    const std::string name = std::to_string(seed),
                      settings = std::string("text (DS)\ntitle (DS)\nIndex_Size = ") + sizes[seed % 4];
    hasPlaces_ = seed % 4 < 2;
    const bool hasPartitions = seed / 4 % 2 != 0;
    client_.systemLines = {{numberListsLine, seed / 8 % 2 ? "0" : "1"},
                           {indexMemoryLine, seed % 3 == 0 ? "50000" : "10000000"}};
    auto database = make("history" + name, settings + (hasPartitions ? "\npartition = " + name +
                                                                           ".dic DIC\npartition = " + name +
                                                                           ".loc STORAGE_KEYS\n"
                                                                     : ""));
    Known known;
    for (int transaction = 0; transaction < 8; ++transaction) {
      ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess) << client_.messages.take();
      // The helpers change this copy while the loop walks `known`, so no iterator is lost, and an
      // abort only has to drop it. Each id gets at most one change, as `touch` allows no second
      // one.
      Known changed = known;
      for (const auto& [id, document] : known) {
        const std::uint32_t choice = random.below(5);
        if (choice == 0) remove(*database, changed, id, random);
        if (choice == 1) change(*database, changed, id, random);
      }
      for (std::uint32_t n = random.below(6); n > 0; --n) add(*database, changed, random);
      if (HasFatalFailure()) return;
      // 0 asks the flush to stop, 1 flushes normally, and both abort after it; 2 aborts without a
      // flush, and 3 to 5 commit.
      const std::uint32_t end = random.below(6);
      // Without an indexer there is nothing to interrupt, so the flush is then expected to
      // succeed.
      client_.wantsToStop = end == 0 && database->indexer();
      EXPECT_TRUE(end > 1 || database->flushIndexer() != client_.wantsToStop) << client_.messages.take();
      client_.wantsToStop = false;
      if (end < 3) {
        ASSERT_TRUE(database->abort()) << client_.messages.take();
      } else {
        ASSERT_TRUE(commit(*database)) << client_.messages.take();
        // Only a commit makes the changes part of what the database should know.
        known = changed;
      }
      // Reopening makes the next transactions start from what the files hold.
      if (random.below(3) == 0) {
        database->close();
        database = open("history" + name);
      }
    }

    auto fresh = make("fresh" + name, settings);
    ASSERT_EQ(fresh->beginTransaction(fynWrite), qoTransSuccess);
    for (const auto& [id, document] : known) {
      // Takes the remembered text, not the document's file, which may have been overwritten. One
      // file serves for all, since each text is indexed before the next is written.
      directory_.write("fresh", document.text);
      ASSERT_EQ(fresh->indexRecord(reader(*fresh, "fresh"), id), id) << client_.messages.take();
    }
    ASSERT_TRUE(commit(*fresh)) << client_.messages.take();
    ASSERT_EQ(contentOf(*database), contentOf(*fresh));

    auto copy = find("copy" + name);
    ASSERT_TRUE(copy->createFor(*database, false));
    {
      const FynReading reading(*database);
      ASSERT_TRUE(database->copyIndex(*copy)) << client_.messages.take();
    }
    ASSERT_EQ(contentOf(*copy), contentOf(*fresh));

    // Drops older messages, so a failure below shows only those that came after.
    client_.messages.take();
    for (iDB* each : {database.get(), copy.get()}) {
      EXPECT_EQ(each->index().total(), fresh->index().total());
      EXPECT_EQ(each->numDocuments(), known.size());
      const FynReading reading(*each);
      EXPECT_EQ(FynIndexVerifier(*each, FynIndexVerifier::postings).verify("", 1, 0), FynIndexVerifier::sound)
          << client_.messages.take();
    }
  }
}

}  // namespace
