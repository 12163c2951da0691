// Processes that change and search one database of three files, and are killed at random moments.
#include <algorithm>
#include <csignal>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

#include "engine/api/fyn24b.h"
#include "engine/api/testing/apitest.h"

namespace {

// Commit n adds two documents with the words "common" and "pair<n>", and takes out the two that are ten
// older.
class KilledProcesses : public ApiDatabaseTest {
 protected:
  // The documents of this many commits stay, so a search for the common word finds 2 * kept = 20
  // at most.
  static constexpr int kept = 10;

  // A process of its own, with the database open.
  template <typename Work>
  pid_t startProcess(int mode, Work work) {
    // The parent gets the process number at once, or -1 on failure. The child never returns from
    // here: it ends in _exit, so that neither the fixture's destructors nor the other tests run in
    // it.
    const pid_t process = ::fork();
    if (process != 0) return process;
    ::alarm(60);  // a test that fails leaves nobody behind
    sEnvironment* environment = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client_);
    sDBSTATtag status{};
    const bool isOpen = environment && sAddDBL(environment, "sea", directory_.path("sea").c_str(), nullptr) &&
                        sOpenDB(environment, "sea", nullptr, mode, &status);
    const bool isDone = isOpen && work(status.handle);
    if (!isDone) std::fputs(messages().c_str(), stderr);
    ::_exit(isDone ? 0 : 1);
  }
  // Waits until the process has ended. One that was ended by a signal has not succeeded.
  static bool succeeded(pid_t process) {
    int status = 0;
    return ::waitpid(process, &status, 0) == process && WIFEXITED(status) && WEXITSTATUS(status) == 0;
  }

  // The last commit, by the last document.
  static int lastCommit(sDatabase* database) {
    int docid = 0;
    if (sNumDLDB(database) == 0) return 0;
    // Commit n adds the documents 2n - 1 and 2n, so document 14 belongs to commit 7. If a call
    // fails, -1 tells so.
    return sSeekDLDB(database, QOSEEK_END, 0) && sFetchDLDB(database, &docid) ? docid / 2 : -1;
  }
  // Another may be settling what was left.
  static sTRANStag* start(sDatabase* database) {
    sTRANStag* transaction = nullptr;
    // Result 3 asks for another try, and is set at first so that the loop runs at least once. Any
    // other result without a transaction goes back to the caller as null.
    for (int result = 3; !transaction && result == 3;) transaction = sStartTransDB(database, 1, &result);
    return transaction;
  }
  bool commitNext(sDatabase* database, int& number) const {
    sTRANStag* const transaction = start(database);
    if (!transaction) return false;
    // Looked up within the transaction, as starting it may settle what a killed writer left. Since
    // the number comes from the database, a new writer goes on where the one before stopped.
    number = lastCommit(database) + 1;
    for (const char* name : {"first", "second"}) {
      const std::string file = name + std::to_string(number);
      write(file, "common pair" + std::to_string(number) + "\n");
      if (!sAddFileDB(transaction, file.c_str())) return false;
    }
    // Commit 11 takes out the documents 1 and 2, commit 12 takes out 3 and 4. Up to commit 10
    // nothing goes.
    for (int docid = 2 * (number - kept) - 1; number > kept && docid <= 2 * (number - kept); ++docid) {
      if (!sDelRecordDB(transaction, docid)) return false;
    }
    return sProcessTransDB(transaction) && sCommitTransDB(transaction, nullptr);
  }
};

TEST_F(KilledProcesses, LoseNothingAndShowNoHalf) {
  constexpr int killed = 25;
  sDatabase* database = make("sea", "partition = sea.dic DIC\npartition = sea.loc STORAGE_KEYS\n");
  for (const char* file : {"sea.db", "sea.dic", "sea.loc"}) EXPECT_NE(directory_.read(file), "");
  int reports[2];
  ASSERT_EQ(::pipe(reports), 0);
  // Searches all the while. A commit adds two documents and takes out two or none, so a count that
  // is odd, falls or passes 20 would show half a commit. The word "end" stops it.
  const pid_t reader = startProcess(0, [&](sDatabase* own) {
    for (int hits = 0, searches = 0;; ++searches) {
      const int now = sSearchDB(own, "common", 1);
      if (now % 2 != 0 || now < hits || now > 2 * kept) return false;
      hits = now;
      if (sSearchDB(own, "end", 1) > 0) return searches > 10;
    }
  });
  std::mt19937 random(1);
  int last = 0;
  for (int i = 0; i < killed; ++i) {
    const pid_t writer = startProcess(1, [&](sDatabase* own) {
      // A number goes into the pipe only after its commit, so whatever the test reads there must
      // not be lost.
      for (int number = 0; commitNext(own, number);) {
        if (::write(reports[1], &number, sizeof number) != sizeof number) return false;
      }
      return false;
    });
    int number = 0;
    // Waits for none, one or two commits, so a writer may also be killed while it still opens the
    // database.
    for (auto commits = random() % 3; commits > 0; --commits) {
      ASSERT_EQ(::read(reports[0], &number, sizeof number), ssize_t{sizeof number});
      EXPECT_GT(number, last);
      last = number;
    }
    ::usleep(static_cast<useconds_t>(random() % 40000));
    ::kill(writer, SIGKILL);
    // Waiting for its end also makes sure that no number follows the marker below.
    EXPECT_FALSE(succeeded(writer));
    // The test holds the writing end itself, so without a marker the loop would wait forever for
    // more.
    const int end = -1;
    ASSERT_EQ(::write(reports[1], &end, sizeof end), ssize_t{sizeof end});
    while (::read(reports[0], &number, sizeof number) == sizeof number && number != end) last = number;

    // From the first call on.
    const int hits = sSearchDB(database, "common", 1);
    const int found = lastCommit(database);
    ASSERT_GE(found, last) << messages();
    // Besides, the last writer may have committed one, and finished one that his predecessor had ready.
    ASSERT_LE(found, last + 2);
    ASSERT_EQ(hits, 2 * std::min(found, kept)) << messages();
    last = found;
    // With last = 25, commit 15 is gone, 16 to 25 have two documents each, and 26 isn't there yet.
    for (int commit = std::max(1, last - kept); commit <= last + 1; ++commit) {
      const bool isThere = commit > last - kept && commit <= last;
      ASSERT_EQ(sSearchDB(database, ("pair" + std::to_string(commit)).c_str(), 1), isThere ? 2 : 0) << commit;
    }
  }
  EXPECT_GT(last, kept);
  EXPECT_EQ(sVerifyDB(database, sVerifyDocuments, nullptr, 0, 1), 0) << messages();
  write("last", "end\n");
  sTRANStag* const transaction = start(database);
  EXPECT_EQ(sAddFileDB(transaction, "last"), 1) << messages();
  EXPECT_TRUE(sProcessTransDB(transaction) && sCommitTransDB(transaction, nullptr)) << messages();
  EXPECT_TRUE(succeeded(reader));
}

}  // namespace
