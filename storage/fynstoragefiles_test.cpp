/*
 * Checks that three storage files, each holding the same number, show one state of the database
 * whatever interrupts a change. A `Database` drives the files through its transactions and
 * afterwards compares the numbers, so a half-finished change appears as a missing number. One
 * group of tests records the operations on a simulated disk and replays them up to each point,
 * with a kill, a power cut, a failing operation or a lack of memory there. The fixture group works
 * with real files and forked processes, where lock files, owners and killed writers matter. After
 * an interruption a test opens the files anew or starts again, and then usually writes once more,
 * to show that nothing is left blocked.
 */
#include "storage/fynstoragefiles.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <limits>
#include <memory>
#include <new>
#include <optional>
#include <random>
#include <string>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "platform/testing/silence.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/iss.h"
#include "storage/testing/simulateddisk.h"

namespace {

const FynPageManagerLayout layout = {.pageSets = {512, 4096}, .alignment = 4096};

// A main file and two others, all with the same number in them.
class Database {
 public:
  // The order counts: `open` and `create` go through it from the front, so ".db" becomes the main
  // file. Tests also build file names from it. The lock file isn't among them.
  static constexpr const char* suffixes[] = {".db", ".one", ".two"};

  explicit Database(const std::string& path, bool recoversAlone = true)
      : files(handler, "test", path.c_str(), 16, recoversAlone), path_(path) {}

  // Stops at the first failure and leaves a null pointer in `pages_` for that file, so `write` and
  // `number` may only be called after a success.
  VykMsg* open(FynMode mode = fynWrite) {
    for (const char* suffix : suffixes) {
      FynPageManager*& file = pages_.emplace_back();
      if (VykMsg* cause = files.open((path_ + suffix).c_str(), mode, file)) return cause;
    }
    return nullptr;
  }
  // The first file begins the write transaction that the commit at the end finishes. After a
  // failure it still runs, and the destructor of `files` aborts it, which removes what was made.
  VykMsg* create(std::uint32_t number) {
    for (const char* suffix : suffixes) {
      FynPageManager*& file = pages_.emplace_back();
      if (VykMsg* cause = files.create((path_ + suffix).c_str(), layout, file)) return cause;
    }
    if (VykMsg* cause = write(number)) return cause;
    if (VykMsg* cause = files.readyCommit()) return cause;
    return files.commit();
  }
  // Needs a running write transaction. A failure halfway leaves the files with different numbers
  // in it, so then it has to be aborted.
  VykMsg* write(std::uint32_t number) {
    for (FynPageManager* file : pages_) {
      if (VykMsg* cause = file->setKey("number", &number, sizeof number)) return cause;
    }
    return nullptr;
  }
  // One transaction; after a failure it is still open.
  VykMsg* change(std::uint32_t number) {
    // A refused start has only a result and no message, so one is made here for callers that
    // expect a message. In this case no transaction is open.
    if (files.start(fynWrite) != qoTransSuccess) return VykError(ISS_PGMNGR_HAS_TRANS_FAILURE, "test");
    if (VykMsg* cause = write(number)) return cause;
    if (VykMsg* cause = files.readyCommit()) return cause;
    return files.commit();
  }
  // The number in the transaction that runs, when all files have the same.
  std::optional<std::uint32_t> number() {
    std::optional<std::uint32_t> result;
    for (FynPageManager* file : pages_) {
      std::uint32_t number = 0, length = sizeof number;
      // For the first file `result` is empty, so `value_or` compares the number with itself. With
      // 2, 2 and 1 in the files the third comparison is 1 against 2, and the answer is empty.
      if (file->getKey("number", &number, length) || number != result.value_or(number)) return {};
      result = number;
    }
    return result;
  }
  // Runs a read transaction of its own, so none may be open on this object. It is ended even when
  // the numbers differ; empty means a refused start, a missing key or a disagreement.
  std::optional<std::uint32_t> read() {
    if (files.start(fynRead) != qoTransSuccess) return {};
    const std::optional<std::uint32_t> result = number();
    EXPECT_EQ(files.commit(), nullptr);
    return result;
  }

  // Stands before `files`, which keeps a reference to it: members are destroyed in reverse order,
  // and the abort in the destructor of `files` may still need the handler.
  const FynErrorHandler handler{nullptr, nullptr, nullptr};
  FynStorageFiles files;

 private:
  std::string path_;
  std::vector<FynPageManager*> pages_;
};

// Whatever moment the world stops at, the files have the same state afterwards: that of the last commit, or
// of the one that was running.
TEST(StorageFiles, ChangeTogetherOrNotAtAll) {
  constexpr std::uint32_t steps = 6;
  SimulatedDisk record;
  std::vector<std::pair<std::size_t, std::uint32_t>> commits;  // operations after each
  {
    Database database("crash");
    ASSERT_EQ(database.create(0), nullptr);
    // Operations count from here, with the creation already on the disk. That is why the first
    // entry of `commits` is 0 operations with the number 0.
    record.settle();
    commits.emplace_back(0, 0);
    // Steps 1 and 4 are aborted before they are ready, 2 and 5 after, and only 3 is committed. So
    // `commits` ends with two entries, for 0 and 3.
    for (std::uint32_t step = 1; step < steps; ++step) {
      ASSERT_EQ(database.files.start(fynWrite), qoTransSuccess);
      ASSERT_EQ(database.write(step), nullptr);
      ASSERT_EQ(step % 3 != 1 ? database.files.readyCommit() : nullptr, nullptr);
      if (step % 3 == 0) {
        ASSERT_EQ(database.files.commit(), nullptr);
        commits.emplace_back(record.operations(), step);
      } else {
        ASSERT_EQ(database.files.abort(), nullptr);
      }
    }
  }
  using Cut = SimulatedDisk::Cut;
  // Count how the recoveries went, so that the test can't pass without having seen enough of both
  // kinds.
  int forward = 0, back = 0;
  for (std::size_t n = 0; n <= record.operations(); ++n) {
    // The first commit that was not complete after `n` operations, or the end. The entry for 0
    // operations never matches, so there is always one before `last`.
    const auto last = std::ranges::find_if(commits, [&](const auto& commit) { return commit.first > n; });
    for (const auto& [cut, seed] :
         {std::pair(Cut::process, 0U), {Cut::power, 0U}, {Cut::powerInPart, 1U}, {Cut::powerInPart, 2U}}) {
      SCOPED_TRACE("stopped after " + std::to_string(n) + ", cut " + std::to_string(static_cast<int>(cut)) +
                   "/" + std::to_string(seed));
      SimulatedDisk disk;
      // A kill loses nothing that was written, so the disk goes on from there. After a power cut
      // there is only what `after` leaves of the files, which in part depends on the seed.
      if (cut == Cut::process) {
        disk.continueAfter(record, n);
      } else {
        disk.replaceFiles(record.after(n, cut, seed));
      }
      Database database("crash");
      ASSERT_EQ(database.open(), nullptr);
      // A reader settles only what he can't do without.
      Database reader("crash", false);
      ASSERT_EQ(reader.open(fynRead), nullptr);
      // Must come before the writer starts, which would settle what was left and hide whether a
      // reader copes with it. Only after a kill is the reader asked.
      const std::optional<std::uint32_t> read = cut == Cut::process ? reader.read() : std::nullopt;
      ASSERT_TRUE(read || cut != Cut::process);
      ASSERT_EQ(database.files.start(fynWrite), qoTransSuccess);
      const FynRecovery recovery = database.files.recovery();
      forward += recovery == FynRecovery::committed;
      back += recovery == FynRecovery::aborted;
      const std::optional<std::uint32_t> found = database.number();
      ASSERT_TRUE(found);
      ASSERT_EQ(database.files.abort(), nullptr);
      // A transaction that was ready may be finished, also one that was about to be aborted.
      ASSERT_GE(*found, (last - 1)->second);
      // Stopped before the commit of 3 is complete, the files may hold 0 to 3; 2 is possible
      // because step 2 was ready before its abort. After that commit 3 to 6 are allowed, which
      // covers the ready step 5.
      ASSERT_LE(*found, last == commits.end() ? steps : last->second);
      // The reader may have seen the state before a ready transaction, which the writer then
      // finished. Without such a finished commit both must have found the same.
      ASSERT_TRUE(cut != Cut::process || read == found || recovery == FynRecovery::committed);
      ASSERT_EQ(database.change(steps), nullptr);
      // The power goes now: what was settled is on the disk.
      disk.replaceFiles(disk.after(disk.operations(), Cut::power));
      // A new object, because what `database` has open belongs to the files before they were
      // replaced.
      Database again("crash");
      ASSERT_EQ(again.open(), nullptr);
      ASSERT_EQ(again.read(), steps);
    }
  }
  EXPECT_GT(forward, 10);
  EXPECT_GT(back, 10);
}

// A commit that reports success is there, one that is aborted with success has left no trace, and in between
// the next start decides.
TEST(StorageFiles, AgreeAfterEveryFailureOfTheDisk) {
  const Silence silence;
  SimulatedDisk::Files made;
  {
    SimulatedDisk disk;
    Database database("full");
    ASSERT_EQ(database.create(1), nullptr);
    // Copied once, so that each round starts from the same files with the number 1.
    made = disk.files();
  }
  int finished = 0;
  // A single failure lets the abort that follows use a working disk; a long row of them can make
  // the abort fail too.
  for (const std::size_t failures : {std::size_t{1}, std::size_t{1000}}) {
    bool failed = true;
    // Moves the first failure one operation further in each round, until a change and its abort
    // get through without meeting it.
    for (std::size_t n = 0; failed; ++n) {
      SCOPED_TRACE(std::to_string(failures) + " failures from operation " + std::to_string(n));
      SimulatedDisk disk;
      disk.replaceFiles(made);
      Database database("full");
      ASSERT_EQ(database.open(), nullptr);
      disk.failFrom(n, failures);
      const VykMsg* failure = database.change(2);
      const bool committed = !failure;
      // True only when the change failed and the abort then reported success. If both failed,
      // neither `committed` nor `aborted` is set, and 1 and 2 are both right.
      const bool aborted = failure && !database.files.abort();
      // Asked before the failures are switched off, as the loop ends by it.
      failed = disk.hasFailed();
      disk.failFrom(0, 0);
      // Even an abort that fails ends the transaction, so the same object can start again.
      EXPECT_FALSE(database.files.inTransaction());
      EXPECT_EQ(database.files.start(fynWrite), qoTransSuccess);
      const std::optional<std::uint32_t> found = database.number();
      ASSERT_TRUE(found);
      // Finding 1 contradicts a reported commit, finding 2 contradicts a reported abort.
      ASSERT_TRUE((*found == 1 && !committed) || (*found == 2 && !aborted));
      // Counts the changes that reported a failure and were finished by the next start all the
      // same. The check at the end makes sure that this happened.
      finished += !committed && *found == 2;
      ASSERT_EQ(database.files.abort(), nullptr);
      ASSERT_EQ(database.change(3), nullptr);
      ASSERT_EQ(database.read(), 3U);
    }
  }
  EXPECT_GT(finished, 0);
}

// Who runs out of memory over what a dead writer left keeps nobody else from it.
TEST(StorageFiles, GiveTheirLocksBackWhenMemoryRanOut) {
  const Silence silence;
  SimulatedDisk disk;
  SimulatedDisk::Files left;
  {
    Database database("short");
    ASSERT_EQ(database.create(1), nullptr);
    ASSERT_EQ(database.files.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(database.write(2), nullptr);
    ASSERT_EQ(database.files.readyCommit(), nullptr);
    // Taken while the transaction is ready and before the destructor of `database` aborts it, so
    // these are the files of a writer that died ready.
    left = disk.files();
  }
  for (const bool onDemand : {false, true}) {
    bool isShort = true;
    // Memory runs out one operation later each round, until a recovery gets through without an
    // exception.
    for (std::size_t n = 0; isShort; ++n) {
      SCOPED_TRACE((onDemand ? "on demand, operation " : "at the start, operation ") + std::to_string(n));
      disk.replaceFiles(left);
      // Both objects stay alive for the whole round. If `database` kept a lock after the
      // exception, `other` could not write below.
      Database database("short"), other("short");
      ASSERT_EQ(database.open(), nullptr);
      ASSERT_EQ(other.open(), nullptr);
      // Counted from the present number of operations, because the same disk serves all rounds.
      disk.exhaustMemoryAt(disk.operations() + n);
      try {
        EXPECT_EQ(onDemand ? database.files.rollForward() : database.files.start(fynWrite), qoTransSuccess);
        isShort = false;
      } catch (const std::bad_alloc&) {
      }
      disk.exhaustMemoryAt(std::numeric_limits<std::size_t>::max());
      if (!isShort) {
        // After a start this ends the write transaction, which would keep `other` out. After
        // `rollForward` none runs, and the abort must succeed as well.
        EXPECT_EQ(database.files.abort(), nullptr);
      }
      ASSERT_EQ(other.change(3), nullptr);
      ASSERT_EQ(database.read(), 3U);
    }
  }
}

// Gives tests a directory of their own and child processes that can die with the files open.
class StorageFilesOnDisk : public testing::Test {
 protected:
  // The child leaves through `_exit` and never returns into the test, where destructors would act
  // on the directory that the parent still uses. Objects inside `work` are destroyed before that,
  // unless `work` itself exits.
  template <typename Work>
  static pid_t startProcess(Work work) {
    const pid_t process = ::fork();
    if (process == 0) {
      ::alarm(60);  // a test that fails leaves nobody behind
      ::_exit(work() ? 0 : 1);
    }
    return process;
  }
  // Waits for the process to end and collects it, so it can be asked once for each. One that was
  // killed by a signal has not succeeded.
  static bool succeeded(pid_t process) {
    int status = 0;
    return ::waitpid(process, &status, 0) == process && WIFEXITED(status) && WEXITSTATUS(status) == 0;
  }
  // Runs `work` in a process that dies there.
  template <typename Work>
  static void die(Work work) {
    // To leave a transaction behind, `work` has to call `_exit(0)` itself while its database is
    // alive. If it returns false instead, a step before failed, and so does the test.
    EXPECT_TRUE(succeeded(startProcess(work)));
  }
  // Tells whether the lock file exists, not whether somebody holds it: one left by a dead writer
  // counts too.
  bool isLocked() const { return std::filesystem::exists(path + ".lck"); }

  // Declared before `path`, which is made from it.
  const TemporaryDirectory directory;
  const std::string path = directory.path("base");
};

TEST_F(StorageFilesOnDisk, HaveOneWriter) {
  Database database(path), other(path);
  ASSERT_EQ(database.create(1), nullptr);
  EXPECT_FALSE(isLocked());
  ASSERT_EQ(other.open(), nullptr);
  EXPECT_EQ(other.read(), 1U);

  ASSERT_EQ(database.files.start(fynWrite), qoTransSuccess);
  EXPECT_FALSE(database.files.changed());
  EXPECT_TRUE(isLocked());
  EXPECT_EQ(database.files.start(fynRead), qoTransThisProcessExist);
  // The writer is in the same process here, but for another object he is as external as one
  // elsewhere.
  for (const FynTransResult result :
       {other.files.start(fynWrite), other.files.rollForward(), other.files.rollBack()}) {
    EXPECT_EQ(result, qoTransExternalWriteExist);
  }
  // The refusal must not spoil the transaction: it is written to, made ready and committed below.
  EXPECT_NE(database.files.commit(), nullptr);  // it isn't ready
  ASSERT_EQ(database.write(2), nullptr);
  ASSERT_EQ(database.files.readyCommit(), nullptr);
  // Being ready is not enough for a reader to see the 2.
  EXPECT_EQ(other.read(), 1U);
  EXPECT_FALSE(other.files.changed());
  // A child has no part in it.
  EXPECT_TRUE(succeeded(startProcess([&] {
    return database.files.start(fynWrite) == qoTransExternalWriteExist && !database.files.abort() &&
           database.read() == 1U;
  })));
  ASSERT_EQ(database.files.commit(), nullptr);
  EXPECT_FALSE(isLocked());

  EXPECT_EQ(other.read(), 2U);
  EXPECT_TRUE(other.files.changed());
  ASSERT_EQ(other.files.start(fynWrite), qoTransSuccess);
  // False, because `other` has already seen this commit in the read before.
  EXPECT_FALSE(other.files.changed());
  ASSERT_EQ(other.files.abort(), nullptr);
  ASSERT_EQ(other.files.start(fynRead), qoTransSuccess);
  EXPECT_TRUE(other.files.changed());  // what was changed in memory is to be forgotten
}

// Root may write to the database of a service and die: the service goes on.
TEST_F(StorageFilesOnDisk, LetWhoMayWriteTakeTheirLockFileOver) {
  ASSERT_EQ(Database(path).create(1), nullptr);
  // Only root can give the file to another user, which makes its owner differ from the process.
  // For others the condition is true without a call, and owner and group are simply compared.
  ASSERT_TRUE(::geteuid() != 0 || ::chown((path + ".db").c_str(), 1, 1) == 0);
  ASSERT_EQ(::chmod((path + ".db").c_str(), 0666), 0);
  Database database(path);
  ASSERT_EQ(database.open(), nullptr);
  ASSERT_EQ(database.files.start(fynWrite), qoTransSuccess);
  struct stat file, lock;
  ASSERT_EQ(::stat((path + ".db").c_str(), &file), 0);
  ASSERT_EQ(::stat((path + ".lck").c_str(), &lock), 0);
  // The lock file must look like the main file in owner, group and mode, or those who may write to
  // the database could not take over one that was left.
  EXPECT_EQ(lock.st_uid, file.st_uid);
  EXPECT_EQ(lock.st_gid, file.st_gid);
  EXPECT_EQ(lock.st_mode, file.st_mode);
}

TEST_F(StorageFilesOnDisk, SettleWhatADeadWriterLeft) {
  // Writes 2 and dies in the transaction, ready or not. `_exit` is reached only if the steps
  // before it succeeded, and it keeps the destructor from aborting; the `true` behind it just
  // gives the expression a value.
  const auto leave = [&](bool ready) {
    die([&] {
      Database database(path);
      return !database.open() && database.files.start(fynWrite) == qoTransSuccess && !database.write(2) &&
             (!ready || !database.files.readyCommit()) && (::_exit(0), true);
    });
  };
  ASSERT_EQ(Database(path).create(1), nullptr);
  Database patient(path, false), quick(path);
  ASSERT_EQ(patient.open(), nullptr);
  ASSERT_EQ(quick.open(), nullptr);

  leave(false);
  EXPECT_TRUE(isLocked());
  // A lock file that was left over keeps out writers, but not readers.
  EXPECT_EQ(patient.read(), 1U);
  EXPECT_EQ(patient.files.start(fynWrite), qoTransExternalWriteExist);
  // Nothing was ready, so there is no commit to finish. The refusal leaves the lock file where it
  // is, for whoever decides to roll back.
  EXPECT_EQ(patient.files.rollForward(), qoTransMustRollback);
  EXPECT_TRUE(isLocked());
  EXPECT_EQ(patient.files.rollBack(), qoTransSuccess);
  EXPECT_FALSE(isLocked());
  EXPECT_EQ(patient.read(), 1U);

  leave(true);
  // A ready transaction can still be undone on demand, as none of its files is committed yet.
  EXPECT_EQ(patient.files.rollBack(), qoTransSuccess);
  EXPECT_EQ(patient.read(), 1U);
  leave(true);
  EXPECT_EQ(patient.files.start(fynWrite), qoTransExternalWriteExist);
  EXPECT_EQ(patient.files.rollForward(), qoTransSuccess);
  EXPECT_EQ(patient.read(), 2U);

  leave(true);
  // The files held 2 already and the dead writer wrote 2 again, so the number can't show what
  // happened; `recovery` does.
  EXPECT_EQ(quick.files.start(fynWrite), qoTransSuccess);
  EXPECT_EQ(quick.files.recovery(), FynRecovery::committed);
  EXPECT_EQ(quick.files.abort(), nullptr);
  leave(false);
  EXPECT_EQ(quick.files.start(fynWrite), qoTransSuccess);
  EXPECT_EQ(quick.files.recovery(), FynRecovery::aborted);
}

// The system gives back what a killed process held one after another: the lock file may be free first.
TEST_F(StorageFilesOnDisk, WaitForTheRestOfADeadWriter) {
  ASSERT_EQ(Database(path).create(1), nullptr);
  Database database(path);
  ASSERT_EQ(database.open(), nullptr);
  // The unready case comes first and leaves the files at 1, so that a 2 in the next round can only
  // come from the ready transaction.
  for (const bool isReady : {false, true}) {
    die([&] {
      Database left(path);
      return !left.open() && left.files.start(fynWrite) == qoTransSuccess && !left.write(2) &&
             (!isReady || !left.files.readyCommit()) && (::_exit(0), true);
    });
    int held[2];
    ASSERT_EQ(::pipe(held), 0);
    // Plays the part of a dead writer's lock that is not released yet: it holds ".one" for 20
    // milliseconds, while nobody holds the lock file.
    const pid_t rest = startProcess([&] {
      std::unique_ptr<VykAbsBinaryFile> file;
      return !VykBinaryFileOpenReadWrite((path + ".one").c_str(), file) && file->tryLock() &&
             ::write(held[1], "", 1) == 1 && ::usleep(20000) == 0;
    });
    char step = 0;
    // Blocks until the child has the lock; otherwise the start below might run before there is
    // anything to wait for.
    ASSERT_EQ(::read(held[0], &step, 1), 1);
    // Must wait for the file instead of refusing, although it is locked at first.
    EXPECT_EQ(database.files.start(fynWrite), qoTransSuccess);
    EXPECT_EQ(database.number(), isReady ? 2U : 1U);
    EXPECT_EQ(database.files.abort(), nullptr);
    EXPECT_TRUE(succeeded(rest));
  }
}

TEST_F(StorageFilesOnDisk, RefuseFilesFromDifferentCopies) {
  const Silence silence;
  ASSERT_EQ(Database(path).create(1), nullptr);
  // The file as of the first commit. Put back below, it stands beside two files of the second, and
  // no dead writer explains the difference.
  const std::string old = directory.read("base.one");
  {
    Database database(path);
    ASSERT_EQ(database.open(), nullptr);
    ASSERT_EQ(database.change(2), nullptr);
  }
  directory.write("base.one", old);
  Database database(path);
  ASSERT_EQ(database.open(), nullptr);
  EXPECT_EQ(database.files.start(fynRead), qoTransError);
  EXPECT_EQ(database.files.start(fynWrite), qoTransError);
  EXPECT_FALSE(database.files.inTransaction());
  // A refused writer must not leave his lock file behind either.
  EXPECT_FALSE(isLocked());
}

TEST_F(StorageFilesOnDisk, AreToBeOpenedAnewWhenABackupTakesTheirPlacesMeanwhile) {
  ASSERT_EQ(Database(path).create(1), nullptr);
  std::filesystem::create_directory(directory.path("backup"));
  for (const bool isMainFirst : {true, false}) {
    for (const char* suffix : Database::suffixes) {
      // Copied anew each round, because `rename` takes the copies away. Each round ends with the
      // number 1 in place, so the next backup holds 1 again.
      std::filesystem::copy(path + suffix, directory.path("backup/base") + suffix);
    }
    Database changed(path), database(path);
    ASSERT_EQ(changed.open(), nullptr);
    ASSERT_EQ(changed.change(2), nullptr);
    const auto bringBack = [&](const char* suffix) {
      // A rename puts another file under the name, while whoever has the old one open keeps that
      // one. This is what `areInPlace` has to notice.
      std::filesystem::rename(directory.path("backup/base") + suffix, path + suffix);
    };
    // One file of the backup is in place when `database` opens, so it has files of two states. The
    // others follow while its start is at work.
    bringBack(isMainFirst ? ".db" : ".one");
    ASSERT_EQ(database.open(fynRead), nullptr);
    const pid_t other = startProcess([&] {
      ::usleep(50000);
      bringBack(isMainFirst ? ".one" : ".db");
      bringBack(".two");
      return true;
    });
    testing::internal::CaptureStderr();
    EXPECT_EQ(database.files.start(fynRead), qoTransError);
    // The start fails, but without a message: the files disagree only because a backup is
    // arriving.
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_TRUE(succeeded(other));
    EXPECT_FALSE(database.files.areInPlace());
    Database anew(path);
    ASSERT_EQ(anew.open(), nullptr);
    EXPECT_EQ(anew.read(), 1U);
  }
}

// Commits that run ahead of the clock get the same times again when a backup is brought back.
TEST(StorageFiles, RefuseTheFileOfAnotherCommitAtTheSameTime) {
  const Silence silence;
  SimulatedDisk disk;
  {
    Database database("mixed");
    ASSERT_EQ(database.create(0), nullptr);
    // So many commits in quick succession push their times ahead of the clock, so that the next
    // time follows from the last commit and not from the moment.
    for (std::uint32_t number = 1; number < 100; ++number) ASSERT_EQ(database.change(number), nullptr);
  }
  const SimulatedDisk::Files backup = disk.files();
  SimulatedDisk::Files after[2];
  std::uint32_t times[2];
  for (const std::uint32_t i : {0U, 1U}) {
    // Both changes start from the same files, which gives two different commits, 100 and 101, on
    // the same predecessor.
    disk.replaceFiles(backup);
    Database database("mixed");
    ASSERT_EQ(database.open(), nullptr);
    ASSERT_EQ(database.change(100 + i), nullptr);
    times[i] = database.files.commitTime();
    after[i] = disk.files();
  }
  // The precondition of the test: with different times the files could be told apart without
  // anything else in the commit.
  ASSERT_EQ(times[0], times[1]);
  for (const char* suffix : Database::suffixes) {
    SimulatedDisk::Files mixed = after[0];
    // Two files come from the first change and one from the second, each file in turn, so the odd
    // one is also the main file once.
    mixed["mixed" + std::string(suffix)] = after[1]["mixed" + std::string(suffix)];
    disk.replaceFiles(mixed);
    Database database("mixed");
    ASSERT_EQ(database.open(), nullptr);
    EXPECT_EQ(database.files.start(fynRead), qoTransError) << suffix;
    EXPECT_EQ(database.files.start(fynWrite), qoTransError) << suffix;
  }
}

// At any step of a transaction, however it ends. The backup holds the last commit or the one before it, and
// was copied while nobody wrote or in a transaction that was aborted.
TEST(StorageFiles, LeaveABackupAloneThatWasCopiedOverThem) {
  const Silence silence;
  enum Step { started, changed, ready };
  enum End { aborted, committed, killed };
  // One number stands for a combination of 2 * 2 * 3 * 3 choices. For 23 the backup is old and of
  // a writer, the step is `ready` (23 / 4 = 5, 5 % 3 = 2) and the end is `committed` (23 / 12 =
  // 1).
  for (unsigned n = 0; n < 36; ++n) {
    const bool isOld = n % 2, isOfWriter = n / 2 % 2;
    const Step step = Step(n / 4 % 3);
    const End end = End(n / 12);
    SCOPED_TRACE(testing::Message() << "old " << isOld << ", of a writer " << isOfWriter << ", step " << step
                                    << ", end " << end);
    SimulatedDisk disk;
    Database database("sea");
    ASSERT_EQ(database.create(1), nullptr);
    ASSERT_EQ(database.change(2), nullptr);
    ASSERT_EQ(database.files.start(isOfWriter ? fynWrite : fynRead), qoTransSuccess);
    // Copied inside a transaction, so with a writer the backup also holds whatever his start
    // leaves in the files. The committed number in it is 2.
    const SimulatedDisk::Files backup = disk.files();
    ASSERT_EQ(database.files.abort(), nullptr);
    // One more commit makes the backup the older state; otherwise it has the same last commit as
    // the files.
    ASSERT_EQ(isOld ? database.change(3) : nullptr, nullptr);

    ASSERT_EQ(database.files.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(step >= changed ? database.write(4) : nullptr, nullptr);
    ASSERT_EQ(step >= ready ? database.files.readyCommit() : nullptr, nullptr);
    // Overwrites the content of the files, so what `database` has open changes under it, unlike
    // with a rename.
    for (const auto& [name, content] : backup) disk[name] = content;
    if (end == committed) {
      // The next step towards the commit must notice it: `commit` when the files were ready before
      // the copy, else `readyCommit`.
      const VykMsg* cause = step >= ready ? database.files.commit() : database.files.readyCommit();
      EXPECT_EQ(VykResultCode(cause), ISS_FILES_REPLACED);
    }
    if (end == killed) {
      disk.replaceFiles(disk.files());  // what is open belongs to the old ones
    } else {
      // The abort must succeed without writing its old pages over the backup. The read then finds
      // 2, neither the 3 of a later commit nor the 4 of this transaction.
      EXPECT_EQ(database.files.abort(), nullptr);
      EXPECT_EQ(database.read(), 2U);
    }
    Database other("sea");
    ASSERT_EQ(other.open(), nullptr);
    EXPECT_EQ(other.read(), 2U);
    EXPECT_EQ(other.change(5), nullptr);
    EXPECT_EQ(other.read(), 5U);
  }
}

// Their commits have no more in common than the time.
TEST(StorageFiles, GoOnWithThoseOfEarlierVersions) {
  const SimulatedDisk disk;
  const std::uint32_t number = 1;
  FynCommit commit;
  for (const char* suffix : Database::suffixes) {
    // Each file is written through its own page manager, without the object that otherwise keeps
    // them together and without a lock file.
    FynPageManager file(("old" + std::string(suffix)).c_str(), layout, 16);
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(file.setKey("number", &number, sizeof number), nullptr);
    // Taken from the first file only and used for all three, as the time is what has to agree. The
    // rest of the commit stays at its defaults.
    if (commit.time == 0) commit.time = file.nextCommit().time + 10;
    ASSERT_EQ(file.readyCommit(commit), nullptr);
    ASSERT_EQ(file.commit(), nullptr);
  }
  Database database("old");
  ASSERT_EQ(database.open(), nullptr);
  EXPECT_EQ(database.read(), 1U);
  EXPECT_EQ(database.change(2), nullptr);
  EXPECT_EQ(database.read(), 2U);
}

TEST_F(StorageFilesOnDisk, AreRemovedWithACreationThatFails) {
  directory.write("base.two", "a letter");
  {
    // By the time ".two" is refused, ".db" and ".one" exist. The destructor at the end of the
    // block aborts and removes these, but not the file that was there before.
    Database database(path);
    EXPECT_EQ(VykResultCode(database.create(1)), ISS_PGMNGR_FILE_EXISTS);
  }
  EXPECT_EQ(directory.read("base.two"), "a letter");
  for (const char* suffix : {".db", ".one", ".lck"}) EXPECT_FALSE(std::filesystem::exists(path + suffix));

  std::filesystem::remove(path + ".two");
  ASSERT_EQ(Database(path).create(1), nullptr);
  // Fails at the first file. The abort that follows must leave the whole database that is already
  // there, as the read below shows.
  EXPECT_EQ(VykResultCode(Database(path).create(2)), ISS_PGMNGR_FILE_EXISTS);
  Database database(path);
  ASSERT_EQ(database.open(), nullptr);
  EXPECT_EQ(database.read(), 1U);
}

// The power goes while somebody settles what a killed writer left.
TEST(StorageFiles, AgreeAfterAPowerCutInARecovery) {
  SimulatedDisk killed;
  {
    Database database("crash");
    ASSERT_EQ(database.create(0), nullptr);
    killed.settle();
    ASSERT_EQ(database.change(1), nullptr);
    ASSERT_EQ(database.files.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(database.write(2), nullptr);
    ASSERT_EQ(database.files.readyCommit(), nullptr);
    // The recording goes from a commit through a ready transaction to its abort, so a kill within
    // it can leave something to finish or to undo.
    ASSERT_EQ(database.files.abort(), nullptr);
  }
  for (std::size_t n = 0; n <= killed.operations(); ++n) {
    SimulatedDisk disk;
    disk.continueAfter(killed, n);
    Database heir("crash");
    ASSERT_EQ(heir.open(), nullptr);
    ASSERT_EQ(heir.files.start(fynWrite), qoTransSuccess);
    // The disk goes on counting from `n`, so the operations from there to the end are those of the
    // heir. The power is cut after each of them.
    for (std::size_t m = n; m <= disk.operations(); ++m) {
      SCOPED_TRACE("killed after " + std::to_string(n) + ", power cut after " + std::to_string(m));
      SimulatedDisk cut;
      cut.replaceFiles(disk.after(m, SimulatedDisk::Cut::power));
      Database found("crash");
      ASSERT_EQ(found.open(), nullptr);
      ASSERT_EQ(found.files.start(fynWrite), qoTransSuccess);
      // Only agreement is asked for, as the right number depends on where the kill and the power
      // cut fell.
      ASSERT_TRUE(found.number());
    }
  }
}

// After a kill at any moment the database is there whole, or can be made again.
TEST(StorageFiles, CanBeMadeAgainWhenACreationWasCutOff) {
  SimulatedDisk record;
  // Here the recording is not settled after the creation, because the creation itself is to be
  // cut.
  ASSERT_EQ(Database("new").create(1), nullptr);
  for (std::size_t n = 0; n <= record.operations(); ++n) {
    SCOPED_TRACE("stopped after " + std::to_string(n));
    SimulatedDisk disk;
    disk.continueAfter(record, n);
    Database made("new");
    const bool isWhole = !made.open() && made.read() == 1U;
    // Exactly one of two things must hold: the database can be read and is protected from being
    // replaced, or a new one can be made in its place. A success has the code 0.
    ASSERT_EQ(VykResultCode(Database("new").create(2)), isWhole ? ISS_PGMNGR_FILE_EXISTS : 0);
  }
  // A kill may also cut a write, between two pages of memory.
  SimulatedDisk disk;
  // Only the main file exists, with its first 4096 bytes as written and zeros in the next 4096.
  disk.replaceFiles({{"new.db", record["new.db"].substr(0, 4096) + std::string(4096, '\0')}});
  EXPECT_EQ(Database("new").create(2), nullptr);
}

// Writers are killed at random moments, and readers watch.
TEST_F(StorageFilesOnDisk, LoseNoCommitAndShowNoHalf) {
  constexpr int killed = 30;
  ASSERT_EQ(Database(path).create(0), nullptr);
  int reports[2];
  ASSERT_EQ(::pipe(reports), 0);
  // Fails when a read gives nothing or a number lower than one seen before. It ends with 1000000,
  // which the test writes last, and wants more than 100 reads by then.
  const pid_t reader = startProcess([&] {
    Database database(path);
    if (database.open()) return false;
    for (std::uint32_t last = 0, reads = 0;; ++reads) {
      const std::optional<std::uint32_t> now = database.read();
      if (!now || *now < last) return false;
      last = *now;
      if (last == 1000000) return reads > 100;
    }
  });
  std::mt19937 random(1);
  std::uint32_t reported = 0;
  Database database(path);
  ASSERT_EQ(database.open(), nullptr);
  for (int i = 0; i < killed; ++i) {
    const pid_t writer = startProcess([&] {
      Database own(path);
      if (own.open()) return false;
      for (;;) {
        if (own.files.start(fynWrite) != qoTransSuccess) continue;  // a reader may be settling
        // The number is taken inside the write transaction, so each commit counts one further than
        // the last, whoever made that.
        const std::uint32_t next = own.number().value_or(0) + 1;
        if (own.write(next) || own.files.readyCommit() || own.files.commit()) return false;
        // Reported only after the commit, so a reported number may not get lost. A write this
        // small to a pipe is not divided, so a kill leaves no part of a number.
        if (::write(reports[1], &next, sizeof next) != sizeof next) return false;
      }
    });
    const auto readReport = [&](std::uint32_t& next) {
      ASSERT_EQ(::read(reports[0], &next, sizeof next), ssize_t{sizeof next});
      // 0 is the mark for the end. Other numbers must rise, also from one writer to the next.
      ASSERT_TRUE(next == 0 || next > reported);
      reported = std::max(reported, next);
    };
    std::uint32_t next = 0;
    // Waits for none to two commits and then a moment longer, so that the kill hits writers at
    // different stages.
    for (auto commits = random() % 3; commits > 0; --commits) readReport(next);
    ::usleep(static_cast<useconds_t>(random() % 8000));
    ::kill(writer, SIGKILL);
    // Also waits for the end of the writer, so no report can come after the mark that is written
    // next.
    EXPECT_FALSE(succeeded(writer));
    const std::uint32_t end = 0;
    // The parent holds the writing end of the pipe too, so reading would block on an empty one and
    // not see an end. The mark tells when the reports of this writer are used up.
    ASSERT_EQ(::write(reports[1], &end, sizeof end), ssize_t{sizeof end});
    do {
      readReport(next);
    } while (next != 0);
    // Besides, the last writer may have committed one, and finished one that his predecessor had ready.
    const std::optional<std::uint32_t> found = database.read();
    ASSERT_TRUE(found);
    ASSERT_GE(*found, reported);
    // With 7 known, the dead writer may have finished a ready 8, committed 9 and been killed
    // before he reported it.
    ASSERT_LE(*found, reported + 2);
    // Includes what was committed without a report, so the next round measures from the real
    // state.
    reported = *found;
  }
  EXPECT_GT(reported, 10U);
  while (database.files.start(fynWrite) != qoTransSuccess) ::usleep(1000);
  // The sign for the reader to stop; it is far above what the writers count up to.
  ASSERT_EQ(database.write(1000000), nullptr);
  ASSERT_EQ(database.files.readyCommit(), nullptr);
  ASSERT_EQ(database.files.commit(), nullptr);
  EXPECT_TRUE(succeeded(reader));
}

}  // namespace
