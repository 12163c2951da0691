// For tests: whatever is kept in a storage file must survive crashes and full disks.
//
//   class Dictionary : public StorageWorkload { ... };
//   surviveEveryCrash(dictionary, layout, 10);
//   surviveFullDisk(dictionary, layout, 4);
//   surviveDamage(dictionary, layout, 1000);
#pragma once

#include <gtest/gtest.h>
#include <limits>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/testing/silence.h"
#include "storage/fynpagemanager.h"
#include "storage/testing/fynpageaccounting.h"
#include "storage/testing/simulateddisk.h"

// Structures in a storage file, opened anew for every call.
class StorageWorkload {
 public:
  virtual ~StorageWorkload() = default;
  // Changes the structures in a write transaction, in a way that depends only on the step and on what they
  // hold; step 0 makes them.
  virtual VykMsg* change(FynPageManager& file, int step) = 0;
  // All that can be read from the structures.
  virtual VykMsg* read(FynPageManager& file, std::string& content) = 0;
  // The pages that they use.
  virtual std::vector<FynPageId> pages(FynPageManager& file) = 0;

  // One transaction; null when it was committed. After a failure it is still open.
  VykMsg* transaction(FynPageManager& file, int step) {
    if (file.start(fynWrite) != qoTransSuccess) return VykError(VYK_FAILED_FILE_OPEN, file.fileName());
    if (VykMsg* cause = change(file, step)) return cause;
    if (VykMsg* cause = file.readyCommit()) return cause;
    return file.commit();
  }
  // The content, when it can be read and every page has one use.
  std::string check(FynPageManager& file, SimulatedDisk& disk) {
    std::string content;
    EXPECT_EQ(file.start(fynRead), qoTransSuccess);
    EXPECT_EQ(read(file, content), nullptr);
    EXPECT_EQ(accountForPages(disk[file.fileName().c_str()], pages(file)), "");
    EXPECT_EQ(file.commit(), nullptr);
    return content;
  }
};

inline constexpr const char* crashFile = "crash.db";

// Runs a workload once, then stops it after each write, change of length and sync in turn, in several ways,
// and expects that the file can be brought to exactly the old or exactly the new content, and be used again.
inline void surviveEveryCrash(StorageWorkload& workload, const FynPageManagerLayout& layout, int steps) {
  struct Transaction {
    std::size_t begun, done;  // operations before and after it
    bool committed;
    std::string text;  // what it leaves, or would have left
  };
  std::vector<Transaction> transactions;
  SimulatedDisk record;
  {
    FynPageManager file(crashFile, layout, 16);
    ASSERT_EQ(file.ctError(), nullptr);
    ASSERT_EQ(workload.transaction(file, 0), nullptr);
    record.settle();
    transactions.push_back({0, 0, true, workload.check(file, record)});
    for (int step = 1; step < steps; ++step) {
      // Some are aborted, ready or not.
      const bool ready = step % 4 != 1, committed = step % 4 > 1;
      const std::size_t begun = record.operations();
      ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
      ASSERT_EQ(workload.change(file, step), nullptr);
      ASSERT_EQ(ready ? file.readyCommit() : nullptr, nullptr);
      std::string text;
      ASSERT_EQ(ready ? workload.read(file, text) : nullptr, nullptr);
      ASSERT_EQ(committed ? file.commit() : file.abort(), nullptr);
      transactions.push_back({begun, record.operations(), committed, text});
      ASSERT_EQ(workload.check(file, record) == text, committed);
    }
  }

  using Cut = SimulatedDisk::Cut;
  std::vector<std::pair<Cut, unsigned>> cuts = {{Cut::process, 0}, {Cut::power, 0}};
  for (unsigned seed = 1; seed <= 4; ++seed) cuts.emplace_back(Cut::powerInPart, seed);
  std::string before;
  auto running = transactions.begin();
  for (std::size_t n = 0; n <= record.operations(); ++n) {
    for (; running != transactions.end() && running->done <= n; ++running) {
      if (running->committed) before = running->text;
    }
    for (const auto& [cut, seed] : cuts) {
      SCOPED_TRACE("stopped after " + std::to_string(n) + ", cut " + std::to_string(static_cast<int>(cut)) +
                   "/" + std::to_string(seed));
      SimulatedDisk disk;
      disk.replaceFiles(record.after(n, cut, seed));
      FynPageManager file(crashFile, fynWrite, 16);
      ASSERT_EQ(file.ctError(), nullptr);
      const FynTransResult state = file.transState();
      const bool forward = state == qoTransReadyCommitExist && seed % 2 == 0;
      if (state != qoTransSuccess) {
        ASSERT_EQ(forward ? file.recover() : file.restore(), nullptr);
      }
      const std::string text = workload.check(file, disk);
      if (forward || (state == qoTransSuccess && text != before)) {
        ASSERT_NE(running, transactions.end());
        ASSERT_TRUE(forward || running->committed);
        ASSERT_EQ(text, running->text);
      } else {
        ASSERT_EQ(text, before);
      }
      ASSERT_EQ(workload.transaction(file, steps), nullptr);
      workload.check(file, disk);
      if (testing::Test::HasFailure()) return;
    }
  }
}

// Lets each operation of a workload fail in turn, alone or with all that follow. A transaction that reports
// success must be there whole, and one that reports a failure and is aborted must leave no trace.
inline void surviveFullDisk(StorageWorkload& workload, const FynPageManagerLayout& layout, int steps) {
  const Silence silence;
  std::vector<std::string> texts;
  SimulatedDisk::Files made;
  {
    SimulatedDisk disk;
    FynPageManager file(crashFile, layout, 16);
    for (int step = 0; step < steps; ++step) {
      ASSERT_EQ(workload.transaction(file, step), nullptr);
      texts.push_back(workload.check(file, disk));
      if (step == 0) made = disk.files();
    }
  }
  for (const std::size_t failures : {std::size_t{1}, std::numeric_limits<std::size_t>::max()}) {
    bool failed = true;
    for (std::size_t n = 0; failed; ++n) {
      SCOPED_TRACE(std::to_string(failures) + " failures from operation " + std::to_string(n));
      SimulatedDisk disk;
      disk.replaceFiles(made);
      auto file = std::make_unique<FynPageManager>(crashFile, fynWrite, 16);
      disk.failFrom(n, failures);
      int step = 1;
      bool aborted = true;
      for (; step < steps && !disk.hasFailed(); ++step) {
        if (!workload.transaction(*file, step)) continue;
        ASSERT_TRUE(disk.hasFailed());
        aborted = !file->abort();
        if (!aborted) {
          // The process gives up, and the disk is mended.
          file.reset();
          disk.failFrom(0, 0);
          file = std::make_unique<FynPageManager>(crashFile, fynWrite, 16);
          ASSERT_EQ(file->restore(), nullptr);
        }
        break;
      }
      failed = disk.hasFailed();
      disk.failFrom(0, 0);
      const std::string text = workload.check(*file, disk);
      const auto expected = texts.begin() + step - 1;
      ASSERT_TRUE(text == *expected || (!aborted && text == *(expected + 1))) << text;
      ASSERT_EQ(workload.transaction(*file, steps), nullptr);
      workload.check(*file, disk);
      if (testing::Test::HasFailure()) return;
    }
  }
}

// Flips bits and cuts the end of a file that holds a transaction which is ready. What comes of it is a
// message: no crash, no endless chain, no memory for a size that cannot be.
inline void surviveDamage(StorageWorkload& workload, const FynPageManagerLayout& layout, int trials) {
  const Silence silence;
  SimulatedDisk disk;
  {
    FynPageManager file(crashFile, layout, 0);
    for (int step = 0; step < 4; ++step) ASSERT_EQ(workload.transaction(file, step), nullptr);
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(workload.change(file, 4), nullptr);
    ASSERT_EQ(file.readyCommit(), nullptr);
  }
  const std::string sound = disk[crashFile];
  std::mt19937 random(1);
  int usable = 0;
  for (int trial = 0; trial < trials; ++trial) {
    std::string damaged = sound;
    if (trial % 10 == 0) damaged.resize(random() % sound.size());
    for (auto flips = random() % 4; flips > 0 && !damaged.empty(); --flips) {
      // Half of them in the file header, where everything begins.
      const std::size_t end = std::min<std::size_t>(random() % 2 ? 120 : damaged.size(), damaged.size());
      damaged[random() % end] ^= static_cast<char>(1 << random() % 8);
    }
    disk.replaceFiles({{crashFile, damaged}});
    FynPageManager file(crashFile, fynWrite, 0);
    if (file.ctError()) continue;
    if (random() % 2 == 0 || file.recover()) static_cast<void>(file.restore());
    std::vector<FynPageStats> stats;
    static_cast<void>(file.pageSetStats(stats));
    std::string content;
    static_cast<void>(workload.read(file, content));
    for (int step = 5; step < 8; ++step) {
      if (!workload.transaction(file, step)) {
        ++usable;
      } else if (file.abort()) {
        break;
      }
    }
  }
  EXPECT_GT(usable, trials / 10);
}
