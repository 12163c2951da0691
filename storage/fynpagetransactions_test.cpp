#include <gtest/gtest.h>
#include <random>
#include <set>
#include <string>
#include <tuple>
#include <utility>

#include "storage/testing/filledpages.h"

namespace {

TEST(PageTransactions, SurviveACrashAtAnyMoment) {
  for (const FynPageManagerLayout& layout : pageLayouts) {
    FilledPages pages(layout.pageSets.back());
    surviveEveryCrash(pages, layout, 30);
  }
}

// The new header lies on two sectors, with the directory of the free pages in the second. When only the first
// arrives it must not look ready.
TEST(PageTransactions, AreNotReadyWithHalfAHeader) {
  SimulatedDisk disk;
  FynPageManager file(crashFile, {.pageSets = {414, 4096}}, 0);
  ASSERT_EQ(file.ctError(), nullptr);
  disk.settle();
  ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
  ASSERT_EQ(file.setKey("key", "data", 4), nullptr);
  FynPageId page;
  ASSERT_EQ(file.allocate(1, page), nullptr);
  ASSERT_EQ(file.readyCommit(), nullptr);
  for (std::size_t n = 0; n <= disk.operations(); ++n) {
    for (unsigned seed = 0; seed < 16; ++seed) {
      SimulatedDisk crashed;
      crashed.replaceFiles(disk.after(n, SimulatedDisk::Cut::powerInPart, seed));
      FynPageManager found(crashFile, fynWrite, 0);
      if (found.transState() != qoTransReadyCommitExist) continue;
      ASSERT_EQ(found.recover(), nullptr);
      ASSERT_EQ(accountForPages(crashed[crashFile], {page}), "") << n;
    }
  }
}

// One process is killed, another one brings the file in order and goes on, and then the power goes. What the
// first one wrote last may not have been on the disk yet.
TEST(PageTransactions, SurviveAPowerCutAfterAKilledWriter) {
  for (const FynPageManagerLayout& layout : pageLayouts) {
    FilledPages pages(layout.pageSets.back());
    SimulatedDisk killed;
    std::vector<std::string> texts;
    {
      FynPageManager file(crashFile, layout, 16);
      for (int step = 0; step < 6; ++step) {
        killed.settle();
        ASSERT_EQ(pages.transaction(file, step), nullptr);
        texts.push_back(pages.check(file, killed));
      }
      texts.erase(texts.begin(), texts.end() - 2);
    }
    const auto open = [] {
      auto file = std::make_unique<FynPageManager>(crashFile, fynWrite, 16);
      // Nobody sees that a commit which looks whole may not be on the disk.
      const FynTransResult state = file->ctError() ? qoTransSuccess : file->transState();
      if (state != qoTransSuccess) {
        EXPECT_EQ(state == qoTransReadyCommitExist ? file->recover() : file->restore(), nullptr);
      }
      return file;
    };
    for (std::size_t n = 0; n <= killed.operations(); ++n) {
      SimulatedDisk disk;
      disk.continueAfter(killed, n);
      {
        const auto file = open();
        ASSERT_EQ(pages.transaction(*file, 6), nullptr);
        texts.push_back(pages.check(*file, disk));
      }
      for (std::size_t m = n; m <= std::min(n + 8, disk.operations()); ++m) {
        for (unsigned seed = 0; seed < 50; ++seed) {
          SCOPED_TRACE("killed after " + std::to_string(n) + ", power cut after " + std::to_string(m) + "/" +
                       std::to_string(seed));
          SimulatedDisk cut;
          cut.replaceFiles(disk.after(m, SimulatedDisk::Cut::powerInPart, seed));
          const auto file = open();
          ASSERT_EQ(file->ctError(), nullptr);
          ASSERT_TRUE(std::ranges::count(texts, pages.check(*file, cut)));
        }
      }
    }
  }
}

// Processes take turns and are killed, the disk fails and recovers, the power goes, backups are copied over
// the open file. What was reported as committed is there, and what was given up is there whole or not at all.
TEST(PageTransactions, SurviveKilledProcessesFailuresAndPowerCutsInAnyOrder) {
  const Silence silence;
  for (unsigned seed = 0; seed < 2000; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    const FynPageManagerLayout& layout = pageLayouts[seed % std::size(pageLayouts)];
    FilledPages pages(layout.pageSets.back());
    SimulatedDisk disk;
    std::unique_ptr<FynPageManager> processes[3];
    std::set<std::string> possible;
    {
      FynPageManager file(crashFile, layout, 16);
      ASSERT_EQ(pages.transaction(file, 0), nullptr);
      possible.insert(pages.check(file, disk));
    }
    auto backup = std::pair(disk[crashFile], possible);
    for (int step = 1; step < 20; ++step) {
      const auto action = random() % 8;
      if (action == 0) backup = {disk[crashFile], possible};
      if (action == 1) {  // no object learns of it
        std::tie(disk[crashFile], possible) = backup;
        disk.settle();
      }
      std::unique_ptr<FynPageManager>& file = processes[random() % std::size(processes)];
      if (!file) file = std::make_unique<FynPageManager>(crashFile, fynWrite, 16);
      ASSERT_EQ(file->ctError(), nullptr);
      const std::size_t now = disk.operations();
      disk.failFrom(now + random() % 25, random() % 6);
      if (random() % 3 == 0) disk.exhaustMemoryAt(now + random() % 40);
      try {
        const FynTransResult state = file->start(fynWrite);
        if (state == qoTransSuccess) {
          std::string before, after;
          ASSERT_EQ(pages.read(*file, before), nullptr);
          ASSERT_TRUE(possible.contains(before));
          possible = {before};
          if (!pages.change(*file, step) && !pages.read(*file, after)) {
            possible.insert(after);
            if (!file->readyCommit() && random() % 4 > 0 && !file->commit()) possible = {after};
          }
          if (file->inTransaction() && random() % 4 > 0 && !file->abort()) possible = {before};
          if (file->inTransaction()) file.reset();
        } else if (state == qoTransReadyCommitExist && random() % 2 == 0) {
          static_cast<void>(file->recover());
        } else {
          static_cast<void>(file->restore());
        }
      } catch (const std::bad_alloc&) {
        file.reset();  // killed
      }
      disk.failFrom(0, 0);
      disk.exhaustMemoryAt(std::size_t(-1));
      if (random() % 4 != 0) continue;

      for (auto& process : processes) process.reset();
      disk.replaceFiles(disk.after(disk.operations(), SimulatedDisk::Cut::powerInPart, seed));
      FynPageManager found(crashFile, fynWrite, 16);
      ASSERT_EQ(found.ctError(), nullptr);
      const bool forward = found.transState() == qoTransReadyCommitExist && random() % 2 == 0;
      ASSERT_EQ(forward ? found.recover() : found.restore(), nullptr);
      ASSERT_TRUE(possible.contains(pages.check(found, disk)));
    }
    if (HasFailure()) return;
  }
}

// Of a commit and an abort that both failed to wait for the disk, either header may be there. The next writer
// fails too, and must not cut off what the commit added.
TEST(PageTransactions, KeepThePagesThatTheDiskMayStillNeed) {
  const Silence silence;
  FilledPages pages(4096);
  for (unsigned seed = 0; seed < 100; ++seed) {
    SimulatedDisk disk;
    {
      FynPageManager file(crashFile, pageLayouts[2], 0);
      ASSERT_EQ(pages.transaction(file, 0), nullptr);
      ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
      ASSERT_EQ(pages.change(file, 1), nullptr);
      ASSERT_EQ(file.readyCommit(), nullptr);
      disk.failFrom(disk.operations() + 1, 1);
      ASSERT_NE(file.commit(), nullptr);
      disk.failFrom(disk.operations() + 1, 1);
      ASSERT_NE(file.abort(), nullptr);
    }
    {
      FynPageManager file(crashFile, fynWrite, 0);
      disk.failFrom(disk.operations() + 1, 1);
      ASSERT_EQ(file.start(fynWrite), qoTransError);
    }
    disk.replaceFiles(disk.after(disk.operations(), SimulatedDisk::Cut::powerInPart, seed));
    FynPageManager file(crashFile, fynWrite, 0);
    ASSERT_EQ(file.ctError(), nullptr);
    ASSERT_EQ(file.restore(), nullptr);
    pages.check(file, disk);
  }
}

// A commit that fails at its last step may have been seen. It must not be taken for the next one.
TEST(PageTransactions, AreNotMistakenForOneThatFailed) {
  SimulatedDisk disk;
  FynPageManager file(crashFile, {.pageSets = {512, 4096}, .alignment = 4096}, 0);
  FynPageManager reader(crashFile, fynRead, 0);
  const auto read = [&] {
    char found = 0;
    std::uint32_t length = 1;
    EXPECT_EQ(reader.start(fynRead), qoTransSuccess);
    EXPECT_EQ(reader.getKey("key", &found, length), nullptr);
    EXPECT_EQ(reader.commit(), nullptr);
    return found;
  };
  const auto change = [&](char content) {
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(file.setKey("key", &content, 1), nullptr);
    ASSERT_EQ(file.readyCommit(), nullptr);
  };
  change('a');
  disk.failFrom(disk.operations() + 1, 1);  // the sync after the header
  ASSERT_NE(file.commit(), nullptr);
  EXPECT_EQ(read(), 'a');
  std::uint32_t seen = 0;
  EXPECT_TRUE(reader.headerChanged(seen));
  ASSERT_EQ(file.abort(), nullptr);
  EXPECT_TRUE(reader.headerChanged(seen));
  change('b');
  ASSERT_EQ(file.commit(), nullptr);
  EXPECT_TRUE(reader.headerChanged(seen));
  EXPECT_EQ(read(), 'b');
}

// The lists of free pages would be joined twice, and pages given to two users.
TEST(PageTransactions, CannotBeReadiedAgainWhenMemoryRanOut) {
  FilledPages pages(pageLayouts[1].pageSets.back());
  SimulatedDisk disk;
  FynPageManager file(crashFile, pageLayouts[1], 16);
  for (int step = 0; step < 5; ++step) ASSERT_EQ(pages.transaction(file, step), nullptr);
  const std::string before = pages.check(file, disk);
  for (std::size_t n = 0;; ++n) {
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(pages.change(file, 5), nullptr);
    const std::size_t begun = disk.operations();
    disk.exhaustMemoryAt(begun + n);
    try {
      ASSERT_EQ(file.readyCommit(), nullptr);
      EXPECT_EQ(n, disk.operations() - begun);
      break;
    } catch (const std::bad_alloc&) {
      disk.exhaustMemoryAt(0);
      ASSERT_NE(file.readyCommit(), nullptr);
      ASSERT_EQ(file.abort(), nullptr);
      ASSERT_EQ(pages.check(file, disk), before);
    }
  }
}

// Writers would wait for that reader, and use no page again, as long as he has the file open.
TEST(PageTransactions, LeaveNoMarkWhenMemoryRanOut) {
  SimulatedDisk disk;
  FynPageManager file(crashFile, pageLayouts[0], 16);
  disk.meanwhile = [] { throw std::bad_alloc(); };
  EXPECT_THROW(file.start(fynRead), std::bad_alloc);
  disk.meanwhile = nullptr;
  EXPECT_EQ(file.abort(), nullptr);
  std::unique_ptr<VykAbsBinaryFile> other;
  ASSERT_EQ(VykBinaryFileOpenRead(crashFile, other), nullptr);
  EXPECT_FALSE(other->isMarkedBefore(UINT32_MAX));
}

TEST(PageTransactions, SurviveAFullDisk) {
  for (const FynPageManagerLayout& layout : pageLayouts) {
    FilledPages pages(layout.pageSets.back());
    surviveFullDisk(pages, layout, 4);
  }
}

TEST(PageTransactions, RefuseDamagedFiles) {
  for (const FynPageManagerLayout& layout : pageLayouts) {
    FilledPages pages(layout.pageSets.back());
    surviveDamage(pages, layout, 3000);
  }
}

}  // namespace
