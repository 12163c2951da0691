// Copies of an index, through the public header alone.
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

#include "engine/api/fyn24b.h"
#include "engine/api/testing/apitest.h"

namespace {

using Copy = int (*)(sTRANStag*, const char*);

// Runs the three copy functions, each inside a transaction of the source, and then opens the
// results under names of their own. The tests look at the content and settings of a copy, and at
// what is left after a refusal, an interruption or the death of the process. A copy must be
// committed by copy() before open() can be expected to give a handle.
class Copies : public ApiDatabaseTest {
 protected:
  // The result of the function decides how the transaction ends: nonzero expects code 1000 and is
  // processed and committed, 0 expects code 1001 and is aborted. Thus none stays open on the
  // source when a test goes on to its next copy.
  int copy(Copy function, sDatabase* database, const std::string& name) {
    int result = 0;
    sTRANStag* transaction = sStartTransDB(database, 0, &result);
    EXPECT_NE(transaction, nullptr) << messages();
    result = function(transaction, directory_.path(name).c_str());
    EXPECT_EQ(transaction->code, result ? 1000 : 1001);
    if (result) {
      EXPECT_EQ(sProcessTransDB(transaction), 1);
      EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1);
    } else {
      EXPECT_EQ(sAbortTransDB(transaction), 1);
    }
    return result;
  }
  // Results are not checked here, because some tests expect a refusal. The status starts zeroed,
  // and callers look at its handle.
  sDBSTATtag open(const std::string& name, const char* password = nullptr) {
    sDBSTATtag status{};
    sAddDBL(environment_, name.c_str(), directory_.path(name).c_str(), nullptr);
    sOpenDB(environment_, name.c_str(), password, 1, &status);
    return status;
  }
};

TEST_F(Copies, AreDatabasesOfTheirOwn) {
  write("whale.txt", "The white whale\n");
  write("bread.txt", "White bread\n");
  sDatabase* sea = make("sea");
  add(sea, {"whale.txt", "bread.txt"});
  ASSERT_EQ(copy(sArchiveCopyIndexDB, sea, "archive"), 1) << messages();
  const sDBSTATtag archive = open("archive");
  ASSERT_NE(archive.handle, nullptr) << messages();
  EXPECT_EQ(archive.noPageSets, 1);
  EXPECT_EQ(sSearchDB(archive.handle, "white", 1), 2);
  // The source is now the archive, whose noPageSets is 1. Unarchiving has to turn it to 0, and the
  // plain copy below has to keep the 1.
  ASSERT_EQ(copy(sUnArchiveCopyIndexDB, archive.handle, "again"), 1) << messages();
  EXPECT_EQ(open("again").noPageSets, 0);
  ASSERT_EQ(copy(sCopyIndexDB, archive.handle, "same"), 1) << messages();
  EXPECT_EQ(open("same").noPageSets, 1);

  // Takes away earlier messages, so that the one expected below comes from the refused copy.
  messages();
  EXPECT_EQ(copy(sCopyIndexDB, sea, "again"), 0) << "it is there";
  EXPECT_NE(messages(), "");
  EXPECT_EQ(sSearchDB(open("again").handle, "whale", 1), 1) << "and stays";
  EXPECT_EQ(copy(sCopyIndexDB, sea, "nowhere/sea"), 0);
}

TEST_F(Copies, LeaveNothingWhenTheyAreInterrupted) {
  write("whale.txt", "The white whale\n");
  sDatabase* sea = make("sea");
  add(sea, {"whale.txt"});
  // Set only after the document was added, so that the interruption meets the copy and not the
  // indexing. The environment learns of the callback through sModEnv.
  client_.interruptCallback = [] { return 1; };
  ASSERT_EQ(sModEnv(environment_, &client_), 1);
  EXPECT_EQ(copy(sCopyIndexDB, sea, "half"), 0);
  const std::string told = messages();
  EXPECT_NE(told.find("interupted"), std::string::npos);
  EXPECT_EQ(told.find("failed"), std::string::npos) << told;
  EXPECT_EQ(directory_.read("half.db"), "");
}

TEST_F(Copies, OpenOnlyWhenTheyAreWhole) {
  write("whale.txt", "The white whale\n");
  sDatabase* sea = make("sea");
  add(sea, {"whale.txt"});
  const pid_t process = ::fork();
  if (process == 0) {
    // The child ends inside the callback, in the middle of its copy and without any cleanup. If
    // the callback is never called, it reaches the exit with 1 and the parent's check fails. The
    // parent's own client_ has no such callback, so its later copy can finish.
    client_.interruptCallback = []() -> int { ::_exit(0); };
    sModEnv(environment_, &client_);
    copy(sCopyIndexDB, sea, "copy");
    ::_exit(1);
  }
  // Starting at -1 keeps a failed fork from passing as a child that ended with 0.
  int status = -1;
  ASSERT_EQ(::waitpid(process, &status, 0), process);
  ASSERT_EQ(status, 0);
  EXPECT_EQ(open("copy").handle, nullptr);
  ASSERT_EQ(copy(sCopyIndexDB, sea, "copy"), 1) << messages();
  EXPECT_EQ(sSearchDB(open("copy").handle, "whale", 1), 1);
}

TEST_F(Copies, AreProtectedLikeTheOriginal) {
  write("sea.aut", "boss DATABASE ALL FULL\n");
  write("whale.txt", "The white whale\n");
  sDatabase* sea = make("sea", "", "boss");
  add(sea, {"whale.txt"});
  write("copy.aut", directory_.read("sea.aut"));  // as one that was killed near its end leaves it
  ASSERT_EQ(copy(sCopyIndexDB, sea, "copy"), 1) << messages();
  EXPECT_EQ(open("copy").handle, nullptr);
  EXPECT_EQ(open("copy", "eve").handle, nullptr);
  sDatabase* copied = open("copy", "boss").handle;
  ASSERT_NE(copied, nullptr) << messages();
  EXPECT_EQ(sSearchDB(copied, "whale", 1), 1);
  EXPECT_EQ(sSeekToDocDB(copied, 1, nullptr), 1) << messages();

  // Unlike copy.aut above, this file differs from that of the source, so the copy is refused and
  // the file must stay as it was.
  write("land.aut", "eve DATABASE ALL FULL\n");
  EXPECT_EQ(copy(sCopyIndexDB, sea, "land"), 0);
  EXPECT_EQ(directory_.read("land.aut"), "eve DATABASE ALL FULL\n") << "for a database of its own";
}

}  // namespace
