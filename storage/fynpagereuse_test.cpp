// Several processes on one storage file, at random and in the midst of one another: readers that keep their
// state for long, writers that commit, abort, fail or are killed at any write, backups that take the place of
// the file or are copied over it, power cuts. Whoever reads finds his state whole for as long as he reads,
// and every page of the file has one use.
//
// `--gtest_random_seed=7` makes others than usual, and `--gtest_repeat=100` goes on with new ones.
#include <array>
#include <gtest/gtest.h>
#include <memory>
#include <new>
#include <set>
#include <string>
#include <unistd.h>

#include "platform/testing/randomdata.h"
#include "storage/testing/filledpages.h"

// While the disk is simulated nobody needs to wait for others: they work when they are asked for.
static bool isTimeSimulated = false;
extern "C" int usleep(useconds_t microseconds) {
  const timespec time = {microseconds / 1'000'000, microseconds % 1'000'000 * 1000L};
  return isTimeSimulated ? 0 : ::nanosleep(&time, nullptr);
}

namespace {

class Processes : private VykErrorProcessor {
 public:
  explicit Processes(unsigned seed)
      : VykErrorProcessor(VykGetErrorContext()),
        random_(seed),
        layout_(pageLayouts[seed % std::size(pageLayouts)]),
        pages_(layout_.pageSets.back()),
        mayFail_(random_.below(2) == 0),
        writers_(1 + random_.below(2)) {
    isTimeSimulated = true;
    FynPageManager file(crashFile, layout_, 16);
    EXPECT_EQ(pages_.transaction(file, 0), nullptr);
    states_ = std::make_shared<States>(States{pages_.check(file, disk_)});
    keepBackup();
  }
  ~Processes() override { isTimeSimulated = false; }

  void work(int steps) {
    disk_.meanwhile = [this] {
      if (!isStill_ && random_.below(8) == 0) act(anyProcess());
    };
    for (int step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
      const auto event = random_.below(200);
      if (event == 0) keepBackup();
      if (event == 1) copyBackup();
      if (event == 2) replaceFile();
      if (event == 3) cutPower();
      const std::size_t now = disk_.operations();
      if (mayFail_ && random_.below(8) == 0) disk_.failFrom(now + random_.below(25), random_.below(6));
      if (random_.below(8) == 0) disk_.exhaustMemoryAt(now + random_.below(40));
      act(anyProcess());
      checkFile();
    }
  }
  std::size_t commits() const { return commits_; }

 private:
  using States = std::set<std::string>;
  struct Process {
    std::unique_ptr<FynPageManager> file;
    std::shared_ptr<States> states;  // that the file which it has open may be in
    std::string state;               // that it reads
    unsigned patience = 1;           // how long
    bool isBusy = false;
  };

  VykMsg* process(VykMsg* message) override {
    EXPECT_TRUE(disk_.hasFailed()) << message->text().c_str();
    return nullptr;
  }

  Process& anyProcess() { return processes_[random_.below(random_.below(2) == 0 ? writers_ : 6)]; }

  void act(Process& process) {
    if (process.isBusy) return;
    process.isBusy = true;
    try {
      if (process.file && process.file->inTransaction()) {
        EXPECT_EQ(read(*process.file), process.state);
        if (random_.below(process.patience) == 0) {
          EXPECT_EQ(process.file->commit(), nullptr);
        }
      } else {
        open(process);
        if (isWriter(process) && random_.below(4) > 0) {
          write(process);
        } else {
          EXPECT_EQ(process.file->start(fynRead), qoTransSuccess);
          process.state = read(*process.file);
          process.patience = isWriter(process) ? 1 : 1 + random_.below(30);
          EXPECT_TRUE(process.states->contains(process.state)) << process.state;
        }
      }
    } catch (const std::bad_alloc&) {
      disk_.exhaustMemoryAt(std::size_t(-1));
      process.file.reset();  // killed
      isStill_ = false;
    }
    process.isBusy = false;
  }

  bool isWriter(const Process& process) const { return &process < &processes_[writers_]; }

  void open(Process& process) {
    if (!process.file || process.states != states_) {
      process.file = std::make_unique<FynPageManager>(crashFile, isWriter(process) ? fynWrite : fynRead, 16);
      EXPECT_EQ(process.file->ctError(), nullptr);
    }
    process.states = states_;
  }

  std::string read(FynPageManager& file) {
    std::string state;
    EXPECT_EQ(pages_.read(file, state), nullptr);
    EXPECT_EQ(state.find("damaged"), state.npos) << state;
    return state;
  }

  void write(Process& process) {
    FynPageManager& file = *process.file;
    States& states = *process.states;
    const FynTransResult found = file.start(fynWrite);
    if (found != qoTransSuccess) {
      // Somebody else writes, or did so until he was killed.
      const bool forward = found == qoTransReadyCommitExist && random_.below(2) == 0;
      static_cast<void>(forward ? file.recover() : file.restore());
      return;
    }
    const std::string before = read(file);
    EXPECT_TRUE(states.contains(before)) << before;
    states = {before};
    if (!pages_.change(file, 1 + static_cast<int>(random_.below(1'000'000)))) {
      const std::string after = read(file);
      states.insert(after);
      // Another file of the database may be ahead.
      FynCommit commit = file.nextCommit();
      commit.time += random_.below(3);
      if (!file.readyCommit(commit) && random_.below(4) > 0) {
        if (!file.commit()) {
          states = {after};
          ++commits_;
          return;
        }
        // Who has seen a commit that fails in the end loses it, and nobody looks before it is taken back.
        isStill_ = true;
        for (Process& other : processes_) {
          if (other.file && other.state == after && other.states == process.states) other.file->abort();
        }
      }
    }
    if (!file.abort()) {
      states = {before};
    } else {
      EXPECT_TRUE(disk_.hasFailed());
      process.file.reset();
    }
    isStill_ = false;
  }

  void checkFile() {
    isStill_ = true;
    disk_.failFrom(0, 0);
    FynPageManager file(crashFile, fynRead, 0);
    if (file.transState() == qoTransSuccess) {
      EXPECT_TRUE(states_->contains(pages_.check(file, disk_)));
    }
    isStill_ = false;
  }

  void keepBackup() {
    backup_ = disk_[crashFile];
    backupStates_ = *states_;
  }
  // No object learns of it. What others read there is gone.
  void copyBackup() {
    for (Process& process : processes_) {
      if (process.file && process.states == states_) {
        EXPECT_EQ(process.file->abort(), nullptr);
      }
    }
    disk_[crashFile] = backup_;
    *states_ = backupStates_;
    disk_.settle();
  }
  // Who has the old file open goes on with it.
  void replaceFile() {
    disk_.replaceFiles({{crashFile, backup_}});
    states_ = std::make_shared<States>(backupStates_);
  }
  void cutPower() {
    for (Process& process : processes_) process.file.reset();
    disk_.replaceFiles(
        disk_.after(disk_.operations(), SimulatedDisk::Cut::powerInPart, random_.below(1'000'000)));
  }

  RandomData random_;
  const FynPageManagerLayout& layout_;
  FilledPages pages_;
  const bool mayFail_;  // the disk
  const unsigned writers_;
  SimulatedDisk disk_;
  std::array<Process, 6> processes_;
  std::shared_ptr<States> states_;  // that the file may be in
  std::string backup_;
  States backupStates_;
  std::size_t commits_ = 0;
  bool isStill_ = false;  // nobody else works
};

TEST(PageReuse, KeepsEveryStateThatIsRead) {
  static unsigned next = static_cast<unsigned>(GTEST_FLAG_GET(random_seed)) * 40'000;
  std::size_t commits = 0;
  for (int runs = 0; runs < 30; ++runs, ++next) {
    SCOPED_TRACE("seed " + std::to_string(next));
    Processes processes(next);
    processes.work(300);
    commits += processes.commits();
    if (HasFailure()) return;
  }
  EXPECT_GT(commits, 600U);
}

}  // namespace
