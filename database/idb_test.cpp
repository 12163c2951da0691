/*
 * Takes databases through their life on real files: made, filled, closed, opened anew, replaced
 * and removed. Documents are mostly texts in the fixture's directory; readers on them go into
 * write transactions, and after the commit the index is compared with what those texts leave to
 * expect. Two tests feed the locations directly, without any text. Where a process has to die, a
 * forked child ends with `_exit`, and the parent judges by its exit status and by what the files
 * then allow.
 */
#include "database/idb.h"

#include <cstdio>
#include <ctime>
#include <filesystem>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

#include "database/testing/databasetest.h"

namespace {

TEST_F(DatabaseTest, KeepsDocumentsAndFindsTheirWordsAgain) {
  directory_.write("whale.txt", "Call me Ishmael.\nThe white whale swims.\n");
  {
    // This object ends with the block, so that what follows is read from the files and not from
    // its memory.
    const auto database = make("sea");
    ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
    EXPECT_EQ(database->indexRecord(reader(*database, "whale.txt"), 0), 1) << client_.messages.take();
    EXPECT_TRUE(commit(*database)) << client_.messages.take();
    ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
    // The same text again makes a document of its own: id 2, and a count of 2 until the abort
    // takes it back.
    EXPECT_EQ(database->indexRecord(reader(*database, "whale.txt"), 0), 2) << client_.messages.take();
    EXPECT_EQ(database->numDocuments(), 2U);
    EXPECT_TRUE(database->abort() && database->close());
    EXPECT_EQ(database->numDocuments(), 1U) << "as it was when it was open";
  }
  const auto database = open("sea", fynRead);
  EXPECT_EQ(database->numDocuments(), 1U);
  const auto words = indexOf(*database);
  std::string key;
  // The index is searched by sortable keys, not by words as written. Both "WHALE" and the text's
  // "whale" must lead to the same key; null means that it was made.
  ASSERT_EQ(database->languageSystem().sortableKey("WHALE", key), nullptr);
  ASSERT_TRUE(words.contains(key));
  EXPECT_EQ(words.at(key).front().doc, 1);

  // Declared before the view and therefore destroyed after it: the transaction outlasts the view
  // that reads in it.
  const FynReading reading(*database);
  const FynView view = database->openDocView(1, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL/FYN_DISP_POL");
  ASSERT_TRUE(view) << client_.messages.take();
  FynTextBuffer line(100);
  EXPECT_EQ(view.as<FynTextLinesMixin>()->nextLine(line), 1);
  EXPECT_EQ(line.view(), "Call me Ishmael.\n");
}

// An edit that keeps the number of words can't be seen, and leaves nothing behind all the same.
TEST_F(DatabaseTest, GoesOnAfterAnEditThatCouldNotBeSeen) {
  const auto database = make("sea");
  directory_.write("old", "one\n\ntwo\n\nthree\n\nwhale\n");
  ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
  ASSERT_EQ(database->indexRecord(reader(*database, "old"), 0), 1) << client_.messages.take();
  ASSERT_TRUE(commit(*database));
  // Four words take the place of the four that were indexed, none of them the same. The count
  // gives nothing away, and "whale" is now in the index without being in the text.
  directory_.write("old", "four five six seven\n");
  std::string key;
  ASSERT_EQ(database->languageSystem().sortableKey("WHALE", key), nullptr);
  // The first pass hands in four words for the four indexed. It leaves seven, so in the second
  // pass the same old text has the wrong count: four against seven. Both ways must leave the
  // whales of the new text alone.
  const struct {
    const char* text;
    std::size_t whales;
  } cases[] = {{"one two three four five whale whale\n", 2}, {"another whale\n", 1}};
  for (const auto& c : cases) {
    directory_.write("new", c.text);
    ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
    ASSERT_EQ(database->reindexRecord(reader(*database, "old", 1), reader(*database, "new", 1), 1), 1);
    ASSERT_TRUE(commit(*database)) << client_.messages.take();
    // The size counts occurrences, so a whale left over from the pass before would show here as
    // one too many.
    EXPECT_EQ(indexOf(*database)[key].size(), c.whales);
  }
  // Two words for the two of "another whale", again none the same: taking out must work as
  // replacing does.
  directory_.write("new", "no squid\n");
  ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
  ASSERT_EQ(database->deindexRecord(reader(*database, "new", 1), 1), 1);
  ASSERT_TRUE(commit(*database)) << client_.messages.take();
  EXPECT_EQ(contentOf(*database), "");
}

// Also where the index doesn't know its places.
TEST_F(DatabaseTest, TakesOutAllOfATextInWhichAWordWasCorrected) {
  for (const std::string size : {"Full", "Standard", "FieldOnly", "Tiny"}) {
    const auto database = make(size, "text (DS)\nIndex_Size = " + size + "\n");
    // Both documents come from the same file, which is written over once the first is committed.
    for (const char* text : {"white whale\n", "blue whale\n"}) {
      directory_.write("letter", text);
      ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
      ASSERT_GT(database->indexRecord(reader(*database, "letter"), 0), 0) << client_.messages.take();
      ASSERT_TRUE(commit(*database));
    }
    // Still two words, as in both documents. For the first, "white" fits and "whale" doesn't; for
    // the second, neither word does. What the text no longer names must go too.
    directory_.write("letter", "white shark\n");
    ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
    for (const int id : {1, 2}) ASSERT_EQ(database->deindexRecord(reader(*database, "letter", id), id), 1);
    ASSERT_TRUE(commit(*database)) << client_.messages.take();
    EXPECT_EQ(contentOf(*database), "") << size;
  }
}

// As many as a byte can number at a time, and any number one after another.
TEST_F(DatabaseTest, TakesDocumentsOfOtherFormatsInThePlaceOfOldOnes) {
  const auto database = make("sea");
  ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
  FynLocations& locations = database->locations();
  FynRecordKeys keys(&client_.handler());
  // A class and an app of its own for every id, so that no two documents can share a format.
  const auto store = [&](int id) {
    return keys.setClass("class " + std::to_string(id)) && keys.setApp("app " + std::to_string(id)) &&
           locations.store(id, keys);
  };
  for (int id = 1; id <= 255; ++id) ASSERT_TRUE(store(id)) << id << client_.messages.take();
  EXPECT_FALSE(store(256));
  // One goes before one comes, which keeps 255 at a time: the first pass removes 56 and stores the
  // refused 256, the last removes 400 and stores 600. In the end 1 to 55 and 401 to 600 are there.
  for (int id = 256; id <= 600; ++id) {
    ASSERT_TRUE(locations.remove(id - 200)) << id;
    ASSERT_TRUE(store(id)) << id << client_.messages.take();
  }
  for (const int id : {1, 255, 401, 600}) {
    EXPECT_EQ(locations.find(id, keys), id != 255) << id;
    EXPECT_TRUE(id == 255 || keys.app() == "app " + std::to_string(id)) << id;
  }
}

// Without a way through the whole dictionary for each.
TEST_F(DatabaseTest, ReplacesDocumentsOfSmallIndexesInTime) {
  const auto database = make("sea", "text (DS)\nIndex_Size = FieldOnly\n");
  std::string words;
  for (int i = 0; i < 100'000; ++i) words += "word" + std::to_string(i) + "\n";
  directory_.write("many", words);
  directory_.write("old", "whale whale\n");
  directory_.write("new", "squid squid\n");
  std::clock_t begin = std::clock();
  ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
  // The small document stands between two large ones and gets id 2, which the replacements below
  // rely on.
  for (const char* file : {"many", "old", "many"})
    ASSERT_GT(database->indexRecord(reader(*database, file), 0), 0) << client_.messages.take();
  ASSERT_TRUE(commit(*database));
  const std::clock_t indexed = std::clock() - begin;
  begin = std::clock();
  for (int i = 0; i < 10; ++i) {
    ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
    // The texts take turns: pass 0 replaces "old" by "new", pass 1 "new" by "old". The text before
    // is thus what was indexed, which spares the flush the way through the dictionary.
    const char *before = i % 2 ? "new" : "old", *after = i % 2 ? "old" : "new";
    ASSERT_EQ(database->reindexRecord(reader(*database, before, 2), reader(*database, after, 2), 2), 1);
    ASSERT_TRUE(commit(*database));
  }
  // Ten commits together must take less processor time than indexing the 200,000 words of the
  // large documents; a walk through 100,000 dictionary entries for each would show.
  EXPECT_LT(std::clock() - begin, indexed);
}

// Who saves a letter again and again asks for those of its file each time.
TEST_F(DatabaseTest, KnowsNewDocumentsOfAFileInTime) {
  const auto database = make("sea");
  FynLocations& locations = database->locations();
  ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
  FynRecordKeys keys(&client_.handler());
  ASSERT_TRUE(keys.setClass("class") && keys.setApp("app"));
  // Both runs do the same but for `documentsIn`, so the difference in time is the price of asking.
  // The second run starts with 3,000 documents already there.
  const auto store = [&](bool isAsked) {
    const std::clock_t begin = std::clock();
    for (int i = 0; i < 3'000; ++i) {
      const std::int32_t docid = locations.highestId() + 1;
      EXPECT_TRUE(keys.setCntnr("letter" + std::to_string(docid)) && locations.store(docid, keys));
      const std::uint32_t file = locations.containerOf(docid);
      EXPECT_TRUE(!isAsked || locations.documentsIn(file) == std::vector{docid});
    }
    return std::clock() - begin;
  };
  const std::clock_t stored = store(false);
  EXPECT_LT(store(true), 10 * stored);
  // As letters of one file that are written anew each time.
  ASSERT_TRUE(keys.setCntnr("box"));
  const std::clock_t begin = std::clock();
  for (int i = 0; i < 3'000; ++i) {
    // Both ids are read before the store changes them. The new letter comes before the old one
    // goes, and in pass 0 nothing is removed, as the last document then belongs to another file.
    const std::int32_t before = locations.last(), docid = locations.highestId() + 1;
    EXPECT_TRUE(locations.store(docid, keys) && (i == 0 || locations.remove(before)));
    EXPECT_EQ(locations.documentsIn(locations.containerOf(docid)), std::vector{docid});
  }
  EXPECT_LT(std::clock() - begin, 10 * stored);
  // One that is replaced is stored again.
  const std::int32_t last = locations.last(), next = locations.highestId() + 1;
  EXPECT_TRUE(locations.store(next, keys) && locations.remove(last) && locations.store(last, keys));
  // Ids come in ascending order, although the lower one was stored later.
  EXPECT_EQ(locations.documentsIn(locations.containerOf(last)), (std::vector{last, next}));
}

// One client has a database open while others put new files in the place of its own, or take them away.
TEST_F(DatabaseTest, FollowsItsFiles) {
  directory_.write("whale.txt", "white whale\n");
  const auto add = [this](iDB& database) {
    return database.beginTransaction(fynWrite) == qoTransSuccess &&
           database.indexRecord(reader(database, "whale.txt"), 0) > 0 && commit(database);
  };
  // The database made here is closed at once; `database` below is the client that stays open
  // throughout.
  make("sea");
  const auto database = open("sea");
  ASSERT_TRUE(add(*database)) << client_.messages.take();
  const std::string backup = directory_.read("sea.db");
  // The first pass writes the backup under the database's own name, where the rename changes
  // nothing; the second moves another file into its place. Both must be noticed.
  for (const char* file : {"sea.db", "restored"}) {
    ASSERT_TRUE(add(*database)) << client_.messages.take();
    directory_.write(file, backup);
    std::filesystem::rename(directory_.path(file), directory_.path("sea.db"));
    // The backup holds one document, while this client has just committed more. No transaction
    // runs here: the count alone must notice the change.
    EXPECT_EQ(database->numDocuments(), 1U) << file;
    ASSERT_TRUE(add(*database)) << client_.messages.take();
    // Another client reads the files anew, which shows that the addition went into the restored
    // database and not into the one it replaced.
    EXPECT_EQ(open("sea")->numDocuments(), 2U) << file;
  }

  ASSERT_TRUE(find("sea")->deleteFiles());
  // With the files gone both modes must fail, and the object must still be usable when new ones
  // appear.
  EXPECT_EQ(database->beginTransaction(fynWrite), qoTransError);
  EXPECT_EQ(database->beginTransaction(fynRead), qoTransError);
  client_.messages.take();
  make("sea", "text (DS)\nlanguage = german\npartition = sea.dic DIC\n");
  // The new files differ in language and partitions, so the client must take over settings and
  // language system too, not just pages.
  ASSERT_TRUE(add(*database)) << client_.messages.take();
  EXPECT_TRUE(database->decompounds());
  EXPECT_EQ(contentOf(*database), contentOf(*open("sea")));
}

// A writer died with his commit ready; then one of the files can't be had while the database is to be
// removed.
TEST_F(DatabaseTest, StaysWholeWhenItCantBeRemoved) {
  directory_.write("whale.txt", "Call me Ishmael.\n");
  make("sea", "partition = sea.dic DIC\npartition = sea.loc STORAGE_KEYS\n");
  const pid_t writer = ::fork();
  if (writer == 0) {
    // The child leaves through `_exit`, which runs no destructors: nothing commits, aborts or
    // closes on its behalf, and the ready commit stays behind.
    const auto database = open("sea");
    const bool isReady = database->beginTransaction(fynWrite) == qoTransSuccess &&
                         database->indexRecord(reader(*database, "whale.txt"), 0) == 1 &&
                         database->flushIndexer() && database->readyCommit();
    ::_exit(isReady ? 0 : 1);
  }
  int status = -1;
  ASSERT_EQ(::waitpid(writer, &status, 0), writer);
  ASSERT_EQ(status, 0);

  const std::string file = directory_.path("sea.loc"), away = directory_.path("away");
  ASSERT_EQ(std::rename(file.c_str(), away.c_str()), 0);
  // With one partition away nothing may be removed, or the database could not be opened below.
  EXPECT_FALSE(find("sea")->deleteFiles());
  ASSERT_EQ(std::rename(away.c_str(), file.c_str()), 0);
  {
    const auto database = open("sea");
    ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess) << client_.messages.take();
    // The dead writer's document counts: a commit that was ready is carried through, not dropped.
    EXPECT_EQ(database->numDocuments(), 1U);
    EXPECT_FALSE(find("sea")->deleteFiles()) << "somebody writes";
    EXPECT_TRUE(database->abort());
  }
  EXPECT_TRUE(find("sea")->deleteFiles()) << client_.messages.take();
  for (const char* name : {"sea.db", "sea.dic", "sea.loc", "sea.lck"}) {
    EXPECT_NE(::access(directory_.path(name).c_str(), F_OK), 0) << name;
  }
}

// The system's files; when so many were removed the process dies.
class MortalFiles : public VykFileSystem {
 public:
  // Puts itself in the place of the system's files and passes calls on to those that were there
  // before. It is meant for a child process that ends by `_exit`.
  explicit MortalFiles(int removals) : left_(removals), files_(*replace(this)) {}

  VykMsg* create(const VykString& name, Access access, std::unique_ptr<VykAbsBinaryFile>& file) override {
    return files_.create(name, access, file);
  }
  VykMsg* open(const VykString& name, bool writable, std::unique_ptr<VykAbsBinaryFile>& file) override {
    return files_.open(name, writable, file);
  }
  VykMsg* exists(const VykString& name) override { return files_.exists(name); }
  VykMsg* rename(const VykString& from, const VykString& to) override { return files_.rename(from, to); }
  VykMsg* remove(const VykString& name) override {
    // Counts before removing: with 0 the process dies at the first call and nothing goes, with 2
    // the third call is the end. Status 0 tells the parent that it died here.
    if (left_-- == 0) ::_exit(0);
    return files_.remove(name);
  }

 private:
  int left_;
  VykFileSystem& files_;
};

TEST_F(DatabaseTest, FinishesARemovalThatWasCutOff) {
  // The next pass makes the database again, which needs its files gone, so each pass depends on
  // the removal finished by the one before.
  for (int removals = 0; removals < 3; ++removals) {
    make("sea", "partition = sea.dic DIC\npartition = sea.loc STORAGE_KEYS\n");
    const pid_t process = ::fork();
    if (process == 0) {
      // Works by being there: its constructor puts it in place before `deleteFiles` runs. Should
      // that return after too few removals, the child exits with 1 and the test fails.
      const MortalFiles files(removals);
      find("sea")->deleteFiles();
      ::_exit(1);
    }
    int status = -1;
    ASSERT_EQ(::waitpid(process, &status, 0), process);
    ASSERT_EQ(status, 0);
    // Files that the cut-off removal has already taken must not count as missing ones, which would
    // make this refuse.
    EXPECT_TRUE(find("sea")->deleteFiles()) << removals << client_.messages.take();
    for (const char* name : {"sea.db", "sea.dic", "sea.loc", "sea.lck"}) {
      EXPECT_NE(::access(directory_.path(name).c_str(), F_OK), 0) << name;
    }
  }
}

}  // namespace
