// A database of three files on a disk that fails.
#include <array>
#include <limits>
#include <string>

#include "database/testing/databasetest.h"
#include "storage/testing/simulateddisk.h"

namespace {

class FailingDisk : public DatabaseTest {
 protected:
  // Two documents in the database, and two more beside it.
  void SetUp() override {
    for (const char* name : {"one", "two", "three", "four"}) {
      files_[directory_.path(name)] = std::string("whale ") + name + "\n";
      directory_.write(name, files_[directory_.path(name)]);
    }
    {
      const auto database = make("sea", "partition = sea.dic DIC\npartition = sea.loc STORAGE_KEYS\n");
      ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess);
      for (const char* name : {"one", "two"}) {
        ASSERT_GT(database->indexRecord(reader(*database, name), 0), 0) << client_.messages.take();
      }
      ASSERT_TRUE(commit(*database)) << client_.messages.take();
    }
    for (const char* name : {"sea.def", "sea.db", "sea.dic", "sea.loc"}) {
      files_[directory_.path(name)] = directory_.read(name);
    }
  }
  // Replaces a document, takes one out and adds one.
  bool change(iDB& database) {
    return database.beginTransaction(fynWrite) == qoTransSuccess &&
           database.reindexRecord(reader(database, "one", 1), reader(database, "three", 1), 1) == 1 &&
           database.deindexRecord(reader(database, "two", 2), 2) == 1 &&
           database.indexRecord(reader(database, "four"), 0) == 3 && commit(database);
  }
  std::string stateOf(iDB& database) {
    std::string state = std::to_string(database.numDocuments()) + "\n" + contentOf(database);
    const FynReading reading(database);
    for (std::int32_t docid = database.locations().first(); docid > 0;
         docid = database.locations().step(docid, 1)) {
      FynRecordKeys keys(&client_.handler());
      EXPECT_TRUE(database.locations().find(docid, keys)) << docid;
      state += std::to_string(docid) + " " + std::string(FynRecordKeys::nameIn(keys.cntnr())) + "\n";
    }
    return state;
  }

  SimulatedDisk::Files files_;
};

// Each write, change of length and sync of a transaction fails in turn, alone or with all that follow. What
// was reported as committed is there, in the object that did it as in a new one; after a failure and an abort
// nothing has changed, but where the commit had begun.
TEST_F(FailingDisk, LeavesTheOldStateOrTheNewOne) {
  std::array<std::string, 2> states;
  {
    SimulatedDisk disk;
    disk.replaceFiles(files_);
    const auto database = open("sea");
    states[0] = stateOf(*database);
    ASSERT_TRUE(change(*database)) << client_.messages.take();
    states[1] = stateOf(*database);
    ASSERT_NE(states[0], states[1]);
  }
  for (const std::size_t failures : {std::size_t{1}, std::numeric_limits<std::size_t>::max()}) {
    bool hasFailed = true;
    for (std::size_t n = 0; hasFailed; ++n) {
      SCOPED_TRACE(std::to_string(failures) + " failures from operation " + std::to_string(n));
      SimulatedDisk disk;
      disk.replaceFiles(files_);
      const auto database = open("sea");
      disk.failFrom(disk.operations() + n, failures);
      const bool isCommitted = change(*database);
      const bool isAborted = !isCommitted && (!database->inTransaction() || database->abort());
      hasFailed = disk.hasFailed();
      disk.failFrom(0, 0);
      client_.messages.take();
      if (!isCommitted && !isAborted) {
        // The next writer settles it.
        ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess) << client_.messages.take();
        ASSERT_TRUE(database->abort());
      }

      const std::string state = stateOf(*database);
      ASSERT_EQ(state, stateOf(*open("sea"))) << client_.messages.take();
      if (isCommitted || isAborted) {
        ASSERT_EQ(state, states[isCommitted]);
      } else {
        ASSERT_TRUE(state == states[0] || state == states[1]) << state;
      }
      if (state == states[0]) {
        ASSERT_TRUE(change(*database)) << client_.messages.take();
      }
      ASSERT_EQ(stateOf(*database), states[1]);
    }
  }
}

TEST_F(FailingDisk, LeavesNothingLockedWhenMemoryRunsOut) {
  bool isCommitted = false;
  for (std::size_t n = 0; !isCommitted; ++n) {
    SCOPED_TRACE(n);
    SimulatedDisk disk;
    disk.replaceFiles(files_);
    const auto database = open("sea");
    disk.exhaustMemoryAt(disk.operations() + n);
    try {
      isCommitted = change(*database);
    } catch (const std::bad_alloc&) {
    }
    disk.exhaustMemoryAt(std::numeric_limits<std::size_t>::max());
    if (database->inTransaction()) database->abort();
    client_.messages.take();
    ASSERT_EQ(database->beginTransaction(fynWrite), qoTransSuccess) << client_.messages.take();
    ASSERT_TRUE(database->abort());
  }
}

}  // namespace
