// Several processes on one storage file.
#include <csignal>
#include <gtest/gtest.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>
#include <vector>

#include "platform/testing/temporarydirectory.h"
#include "storage/fynbtreefile.h"
#include "storage/fynpagemanager.h"
#include "storage/testing/btreepages.h"
#include "storage/testing/fynpageaccounting.h"

namespace {

// Forks processes, or opens several objects, on one small storage file and checks what each of
// them sees of the others' transactions. Most of the work goes through a counter stored under two
// keys: it is read, raised by one and committed in a write transaction, so lost commits show as a
// low count and torn ones as two unequal values. Children report through their exit status or
// through pipes, and the parent asserts. The tests rely on SetUp having left the counter at 1. The
// later ones use a tree or a single value instead, to follow how pages are reused and how a
// replaced file is noticed.
class PageManagerProcesses : public testing::Test {
 protected:
  // The counter is kept twice, so that half a commit would show.
  struct Counters {
    std::uint32_t first = 0, second = 0;
  };

  // The object is gone when this returns, so a test opens the file itself. Neither record exists
  // yet, so count starts from zero and leaves both at 1, the base of the totals expected below.
  void SetUp() override {
    FynPageManager file(name.c_str(), {.pageSets = {512, 1024, 4096}, .alignment = 4096}, 16);
    ASSERT_EQ(file.ctError(), nullptr);
    ASSERT_TRUE(count(file));
  }

  static VykMsg* read(FynPageManager& file, Counters& counters) {
    // Room on entry, record length afterwards. A counter fills its record exactly, so the length
    // is still 4 for the second call.
    std::uint32_t length = sizeof counters.first;
    if (VykMsg* cause = file.getKey("first", &counters.first, length)) return cause;
    return file.getKey("second", &counters.second, length);
  }
  // Adds one in a transaction, once the file is free. A writer that died is cleaned up after.
  static bool count(FynPageManager& file) {
    // A ready transaction is rolled forward, because its writer may already have counted it.
    // Anything else is rolled back. While the other writer lives both calls fail; that answer is
    // dropped and the loop simply tries again.
    for (FynTransResult state; (state = file.start(fynWrite)) != qoTransSuccess;) {
      if (state == qoTransError) return false;
      static_cast<void>(state == qoTransReadyCommitExist ? file.recover() : file.restore());
    }
    // Both start at zero, and a failed read leaves them so. That is what makes the first count on
    // a new file work.
    Counters counters;
    static_cast<void>(read(file, counters));
    ++counters.first;
    ++counters.second;
    // A null message means success, and the chain stops at the first failure, so nothing is
    // committed after a record that could not be set.
    return !file.setKey("first", &counters.first, 4) && !file.setKey("second", &counters.second, 4) &&
           !file.readyCommit() && !file.commit();
  }
  template <typename Work>
  static pid_t startProcess(Work work) {
    const pid_t process = ::fork();
    // The child leaves by _exit: it must neither return into the test nor run the exit handlers
    // and the destructors of the fixture it inherited.
    if (process == 0) ::_exit(work() ? 0 : 1);
    return process;
  }
  // A process killed by a signal has not exited in the sense of WIFEXITED, so it counts as failed
  // whatever it had done before.
  static bool succeeded(pid_t process) {
    int status = 0;
    return ::waitpid(process, &status, 0) == process && WIFEXITED(status) && WEXITSTATUS(status) == 0;
  }

  // Must stay ahead of the name, which is initialised from it.
  const TemporaryDirectory directory;
  const std::string name = directory.path("counter.db");
};

TEST_F(PageManagerProcesses, SeeTheStateOfAWriter) {
  int steps[2], done[2];
  ASSERT_EQ(::pipe(steps) + ::pipe(done), 0);
  const pid_t writer = startProcess([&] {
    FynPageManager file(name.c_str(), fynWrite, 16);
    const std::uint32_t two = 2;
    char step = 0;
    // Reports a finished step, then blocks until the parent has looked at the file. The empty
    // literal supplies one byte, its terminating zero.
    const auto next = [&] { return ::write(done[1], "", 1) == 1 && ::read(steps[0], &step, 1) == 1; };
    return file.start(fynWrite) == qoTransSuccess && !file.setKey("first", &two, 4) &&
           !file.setKey("second", &two, 4) && next() && !file.readyCommit() && next() && !file.commit() &&
           next();
  });
  FynPageManager file(name.c_str(), fynWrite, 16);
  ASSERT_EQ(file.ctError(), nullptr);
  std::uint32_t commitTime = 0;
  // Takes in the commit of SetUp, so that inside the loop a change can come from the writer's
  // commit alone.
  EXPECT_TRUE(file.headerChanged(commitTime));
  const struct {
    FynTransResult state;
    std::uint32_t counter;
  } expected[] = {{qoTransExternalWriteExist, 1}, {qoTransReadyCommitExist, 1}, {qoTransSuccess, 2}};
  // One round for each stop of the writer: records set, ready, committed. Readers get the old
  // counter 1 until the commit is through, even when the transaction is already ready.
  for (const auto& [state, counter] : expected) {
    char step = 0;
    ASSERT_EQ(::read(done[0], &step, 1), 1);
    EXPECT_EQ(file.transState(), state);
    if (state != qoTransSuccess) {
      EXPECT_EQ(file.start(fynWrite), state);
      EXPECT_NE(file.restore(), nullptr);  // it lives
      EXPECT_NE(file.recover(), nullptr);
    }
    EXPECT_EQ(file.headerChanged(commitTime), state == qoTransSuccess);
    Counters counters;
    EXPECT_EQ(file.start(fynRead), qoTransSuccess);
    EXPECT_EQ(read(file, counters), nullptr);
    EXPECT_EQ(file.commit(), nullptr);
    EXPECT_EQ(counters.first, counter);
    EXPECT_EQ(counters.second, counter);
    // Lets the writer go on; the third time it lets him exit.
    ASSERT_EQ(::write(steps[1], "", 1), 1);
  }
  EXPECT_TRUE(succeeded(writer));
}

// Writers take turns, some are killed, and a reader watches. Every commit that was reported is counted.
TEST_F(PageManagerProcesses, LoseNoCommitOfAnyWriter) {
  constexpr int writers = 4, killed = 20, commits = 40;
  int reports[2];
  ASSERT_EQ(::pipe(reports), 0);
  const auto writer = [&](int turns) {
    return startProcess([&, turns] {
      FynPageManager file(name.c_str(), fynWrite, 16);
      for (int i = 0; i < turns; ++i) {
        // The report follows the commit, so a victim killed between the two leaves at most one
        // commit that is counted but not reported.
        if (!count(file) || ::write(reports[1], "", 1) != 1) return false;
      }
      return true;
    });
  };
  const pid_t reader = startProcess([&] {
    FynPageManager file(name.c_str(), fynRead, 0);
    // Stops at 80, half of the 160 commits that the surviving writers make, so the reader comes to
    // an end without any help from the victims.
    for (Counters last, now; last.first < commits * writers / 2; last = now) {
      if (file.start(fynRead) != qoTransSuccess || read(file, now) || file.commit()) return false;
      // Unequal values would be half a commit; a smaller one would be a step back to an older
      // state.
      if (now.first != now.second || now.first < last.first) return false;
    }
    return true;
  });
  std::vector<pid_t> processes;
  for (int i = 0; i < writers; ++i) processes.push_back(writer(commits));
  for (int i = 0; i < killed; ++i) {
    // Far more turns than it can finish before the kill. The delays run from 2000 to 15300
    // microseconds, so the victims die at different points of their work.
    const pid_t victim = writer(1000000);
    ::usleep(static_cast<useconds_t>(2000 + 700 * i));
    ::kill(victim, SIGKILL);
    EXPECT_FALSE(succeeded(victim));
  }
  for (const pid_t process : processes) EXPECT_TRUE(succeeded(process));
  EXPECT_TRUE(succeeded(reader));

  ::close(reports[1]);
  // Begins with the commit of SetUp, which sent no report. Reading ends when no writing end of the
  // pipe is open, hence the close before it and the wait for all writers.
  std::uint32_t reported = 1;
  for (char report; ::read(reports[0], &report, 1) == 1;) ++reported;
  FynPageManager file(name.c_str(), fynWrite, 16);
  // Clears away what the last victim may have left, and adds one more. With 160 reports and none
  // from victims, reported is 161 and the counter must lie between 162 and 182.
  ASSERT_TRUE(count(file));
  Counters counters;
  ASSERT_EQ(read(file, counters), nullptr);
  EXPECT_EQ(counters.first, counters.second);
  EXPECT_GE(counters.first, reported + 1);
  EXPECT_LE(counters.first, reported + 1 + killed);
  EXPECT_EQ(accountForPages(directory.read("counter.db"), {}), "");
}

// However much is committed meanwhile, and whoever else reads.
TEST_F(PageManagerProcesses, KeepTheStateOfAReader) {
  constexpr int keys = 3000;
  const auto keyOf = [](int i) { return std::to_string(i); };
  FynPageManager file(name.c_str(), fynWrite, 16);
  ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
  FynBTreeFile tree("tree", &file, 100, 100, 512, 512, 0);
  // The tree commits into the file's running transaction, so it has to come before readyCommit.
  // The caller must have started the file for writing.
  const auto setAll = [&](const std::string& value) {
    for (int i = 0; i < keys; ++i) ASSERT_EQ(tree.replace(keyOf(i), value), nullptr);
    ASSERT_EQ(tree.commit(), nullptr);
    ASSERT_EQ(file.readyCommit(), nullptr);
    ASSERT_EQ(file.commit(), nullptr);
  };
  const auto expectAll = [&](FynPageManager& readerFile, const std::string& expected) {
    FynBTreeFile reader("tree", &readerFile, 1);
    for (int i = 0; i < keys; ++i) {
      std::string_view value;
      ASSERT_EQ(reader.find(keyOf(i), value), nullptr);
      ASSERT_EQ(value, expected);
    }
  };
  setAll("old");

  FynPageManager readerFile(name.c_str(), fynRead, 0);
  ASSERT_EQ(readerFile.start(fynRead), qoTransSuccess);
  VykFileOffset length[3];
  // The reader began before these three commits, so the pages they give up cannot be reused and
  // the file has to grow.
  for (const int round : {0, 1, 2}) {
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(tree.start(fynWrite, false), nullptr);
    setAll("new" + std::to_string(round));
    length[round] = file.length();
  }
  expectAll(readerFile, "old");
  EXPECT_GT(length[2], length[1]);
  ASSERT_EQ(readerFile.commit(), nullptr);

  // Then their pages are used again.
  for (int round = 0; round < 4; ++round) {
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(tree.start(fynWrite, false), nullptr);
    setAll("last");
  }
  EXPECT_EQ(file.length(), length[2]);

  // So are those that nobody sees any more, while one reader begins before the other one ends. An aborted
  // transaction forgets none of them.
  FynPageManager otherFile(name.c_str(), fynRead, 0);
  // The two readers overlap: next begins before last ends, so some older state is being read at
  // each commit.
  FynPageManager *next = &readerFile, *last = &otherFile;
  for (int round = 0; round < 12; ++round) {
    ASSERT_EQ(next->start(fynRead), qoTransSuccess);
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(file.readyCommit(), nullptr);
    ASSERT_EQ(file.abort(), nullptr);
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(tree.start(fynWrite, false), nullptr);
    setAll(std::to_string(10 + round));
    if (round == 5) length[0] = file.length();
    // The last reader began a round earlier, before that round's commit, and so sees the value of
    // two rounds ago: in round 2 that is 10, written in round 0. Before that there is no such
    // value.
    if (round > 1) expectAll(*last, std::to_string(8 + round));
    last->abort();
    std::swap(next, last);
  }
  // Rounds 6 to 11 needed no more room than round 5 had left, although a reader was always
  // present.
  EXPECT_EQ(file.length(), length[0]);
  EXPECT_EQ(accountForPages(directory.read("counter.db"), pagesOfBTree(file, "tree")), "");
}

// A server opens first and forks then.
TEST_F(PageManagerProcesses, CountEachForThemselvesAfterAFork) {
  constexpr int children = 3, commits = 100;
  FynPageManager file(name.c_str(), fynWrite, 16);
  ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
  const pid_t heir = startProcess([&] {
    // The transaction is the parent's.
    const std::uint32_t wrong = 99;
    // Setting and committing must fail in the child, abort finds nothing to undo, and a new start
    // meets the parent as a foreign writer. The parent's commits below show that its transaction
    // came through unharmed.
    return file.setKey("first", &wrong, 4) && file.commit() && !file.abort() &&
           file.start(fynWrite) == qoTransExternalWriteExist;
  });
  EXPECT_TRUE(succeeded(heir));
  ASSERT_EQ(file.readyCommit(), nullptr);
  ASSERT_EQ(file.commit(), nullptr);

  std::vector<pid_t> processes;
  for (int i = 0; i < children; ++i) {
    processes.push_back(startProcess([&] {
      for (int n = 0; n < commits; ++n) {
        while (file.start(fynWrite) != qoTransSuccess) ::usleep(100);
        Counters counters;
        // Read inside the write transaction, when no other child can commit, so no increment is
        // based on an outdated value.
        if (read(file, counters)) return false;
        ++counters.first;
        ++counters.second;
        if (file.setKey("first", &counters.first, 4) || file.setKey("second", &counters.second, 4) ||
            file.readyCommit() || file.commit()) {
          return false;
        }
      }
      return true;
    }));
  }
  for (const pid_t process : processes) EXPECT_TRUE(succeeded(process));
  Counters counters;
  ASSERT_EQ(file.start(fynRead), qoTransSuccess);
  ASSERT_EQ(read(file, counters), nullptr);
  // 1 from SetUp plus 3 times 100 gives 301; the parent's own commit changed no record.
  EXPECT_EQ(counters.first, 1U + children * commits);
}

// Also when the next commit gets the time and the pages of the one that is known, and its writer dies in
// another change.
TEST_F(PageManagerProcesses, NoticeABackupThatIsCopiedOverAFile) {
  const std::string copied = directory.path("copied.db");
  const auto set = [&](FynPageManager& file, std::uint32_t value, const FynCommit& commit = {}) {
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(file.setKey("value", &value, sizeof value), nullptr);
    ASSERT_EQ(file.readyCommit(commit), nullptr);
    ASSERT_EQ(file.commit(), nullptr);
  };
  const auto setAndDie = [&](std::uint32_t value) {
    FynPageManager file(copied.c_str(), fynWrite, 16);
    set(file, value);
    // Left open when the object goes out of scope, so the file holds a begun change on top of the
    // commit.
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
  };
  FynPageManager file(copied.c_str(), {.pageSets = {512, 4096}, .alignment = 4096}, 16);
  const auto get = [&] {
    std::uint32_t value = 0, length = sizeof value;
    EXPECT_EQ(file.start(fynRead), qoTransSuccess);
    EXPECT_EQ(file.getKey("value", &value, length), nullptr);
    EXPECT_EQ(file.commit(), nullptr);
    return value;
  };
  // Ahead of the clock, each commit is a second later than the last one.
  FynCommit ahead = file.nextCommit();
  ahead.time += 1000;
  set(file, 1, ahead);
  const std::string backup = directory.read("copied.db");
  // Both values are committed on top of the same backup and get the same time, ahead.time + 1. The
  // long-open object must tell 3 from 2 without the help of the time.
  for (const std::uint32_t value : {2U, 3U}) {
    setAndDie(value);
    EXPECT_EQ(get(), value);
    EXPECT_EQ(file.seenCommit().time, ahead.time + 1);
    directory.write("copied.db", backup);
  }
  EXPECT_EQ(get(), 1U);
}

TEST_F(PageManagerProcesses, LeaveAReadyTransactionToOthers) {
  FynPageManager file(name.c_str(), fynWrite, 16), other(name.c_str(), fynWrite, 16);
  ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
  const std::uint32_t two = 2;
  FynCommit later = file.nextCommit();
  later.time += 100;
  ASSERT_EQ(file.setKey("first", &two, 4), nullptr);
  ASSERT_EQ(file.readyCommit(later), nullptr);
  // The object is idle again, but the ready transaction stays on the disk. Reading still gives 1
  // until the other object rolls it forward.
  file.leave();
  EXPECT_FALSE(file.inTransaction());
  Counters counters;
  ASSERT_EQ(file.start(fynRead), qoTransSuccess);
  ASSERT_EQ(read(file, counters), nullptr);
  EXPECT_EQ(counters.first, 1U);
  ASSERT_EQ(file.commit(), nullptr);
  EXPECT_EQ(other.start(fynWrite), qoTransReadyCommitExist);
  ASSERT_EQ(other.recover(), nullptr);
  ASSERT_EQ(file.start(fynRead), qoTransSuccess);
  ASSERT_EQ(read(file, counters), nullptr);
  EXPECT_EQ(counters.first, 2U);
  // The commit chosen at readyCommit is kept, although another object completed it.
  EXPECT_EQ(file.seenCommit(), later);
}

}  // namespace
