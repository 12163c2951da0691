#include <gtest/gtest.h>
#include <random>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

#include "storage/testing/crashloop.h"

namespace {

using namespace std::string_literals;

// Pages of all sizes, each filled with one byte, and a page that lists them in any order.
class FilledPages : public StorageWorkload {
 public:
  explicit FilledPages(std::uint32_t largest) : largest_(largest) {}

  VykMsg* change(FynPageManager& file, int step) override {
    FynPageId list;
    std::vector<Entry> entries;
    if (step > 0) {
      if (VykMsg* cause = read(file, list, entries)) return cause;
      if (VykMsg* cause = file.deallocate(list)) return cause;
    }
    std::mt19937 random(static_cast<unsigned>(step));
    for (int i = 0; i < 10; ++i) {
      if (random() % 2 == 0 && !entries.empty()) {
        if (VykMsg* cause = file.deallocate(entries.back().page)) return cause;
        entries.pop_back();
      } else {
        Entry entry{{}, static_cast<std::uint8_t>(random())};
        const auto size = static_cast<std::uint32_t>(1 + random() % largest_);
        if (VykMsg* cause = file.allocate(size, entry.page)) return cause;
        const std::string content(entry.page.size, static_cast<char>(entry.fill));
        if (VykMsg* cause = file.put(entry.page, 0, content.data(), entry.page.size)) return cause;
        entries.insert(entries.begin() + static_cast<std::ptrdiff_t>(random() % (entries.size() + 1)), entry);
      }
    }
    const std::string name = "step " + std::to_string(step);
    if (VykMsg* cause = file.setKey(name, &step, sizeof step)) return cause;
    return write(file, entries);
  }

  VykMsg* read(FynPageManager& file, std::string& content) override {
    FynPageId list;
    std::vector<Entry> entries;
    if (VykMsg* cause = read(file, list, entries)) return cause;
    VykString key;
    std::vector<unsigned char> data;
    for (std::uint32_t n = 0; !file.getKeyAt(n, key, data); ++n) content += key.view();
    for (const Entry& entry : entries) {
      std::string bytes(std::min(entry.page.size, largest_), '\0');
      if (VykMsg* cause = file.get(entry.page, 0, bytes.data(), static_cast<std::uint32_t>(bytes.size()))) {
        return cause;
      }
      const bool whole = bytes == std::string(bytes.size(), static_cast<char>(entry.fill));
      content +=
          (whole ? " " : " damaged ") + std::to_string(bytes.size()) + "x" + std::to_string(entry.fill);
    }
    return nullptr;
  }

  std::vector<FynPageId> pages(FynPageManager& file) override {
    std::vector<FynPageId> result(1);
    std::vector<Entry> entries;
    EXPECT_EQ(read(file, result[0], entries), nullptr);
    for (const Entry& entry : entries) result.push_back(entry.page);
    return result;
  }

 private:
  struct Entry {
    FynPageId page;
    std::uint8_t fill;
  };
  static constexpr std::string_view rootKey{"list\0", 5};
  static constexpr std::size_t entrySize = FynPageId::storedSize + 1;

  // The list has its length in the named record beside its page.
  static VykMsg* read(FynPageManager& file, FynPageId& list, std::vector<Entry>& entries) {
    unsigned char root[FynPageId::storedSize + 4];
    std::uint32_t length = sizeof root, count = 0;
    if (VykMsg* cause = file.getKey(rootKey, root, length)) return cause;
    FynPackedBuffer buffer(root);
    qoPackGetU32(qoPackGetPageId(buffer, list), count);
    if (count > list.size / entrySize) return VykError(VYK_EOF, file.fileName());
    std::vector<unsigned char> bytes(count * entrySize);
    if (VykMsg* cause = file.get(list, 0, bytes.data(), static_cast<std::uint32_t>(bytes.size())))
      return cause;
    entries.resize(count);
    FynPackedBuffer stored(bytes);
    for (Entry& entry : entries) qoPackGetU8(qoPackGetPageId(stored, entry.page), entry.fill);
    return nullptr;
  }
  static VykMsg* write(FynPageManager& file, const std::vector<Entry>& entries) {
    std::vector<unsigned char> bytes(entries.size() * entrySize);
    FynPackedBuffer stored(bytes);
    for (const Entry& entry : entries) qoPackPutU8(qoPackPutPageId(stored, entry.page), entry.fill);
    const auto size = static_cast<std::uint32_t>(bytes.size());
    FynPageId list;
    if (VykMsg* cause = file.allocate(size, list)) return cause;
    if (VykMsg* cause = file.put(list, 0, bytes.data(), size)) return cause;
    unsigned char root[FynPageId::storedSize + 4];
    FynPackedBuffer buffer(root);
    qoPackPutU32(qoPackPutPageId(buffer, list), static_cast<std::uint32_t>(entries.size()));
    return file.setKey(rootKey, root, sizeof root);
  }

  std::uint32_t largest_;
};

// Pages that begin anywhere in a sector; pages that share blocks, with lists of free pages on many pages and
// on one.
const FynPageManagerLayout layouts[] = {
    {.pageSets = {360, 1000, 3000}, .freeTableCapacity = 22, .alignment = 0},
    {.pageSets = {256, 512, 1024, 2048, 4096}, .freeTableCapacity = 3, .alignment = 1024},
    {.pageSets = {512, 1024, 4096}, .freeTableCapacity = 22, .alignment = 4096},
};

TEST(PageTransactions, SurviveACrashAtAnyMoment) {
  for (const FynPageManagerLayout& layout : layouts) {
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
  for (const FynPageManagerLayout& layout : layouts) {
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
      if (file->ctError()) return file;
      EXPECT_EQ(file->transState() == qoTransReadyCommitExist ? file->recover() : file->restore(), nullptr);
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
    const FynPageManagerLayout& layout = layouts[seed % std::size(layouts)];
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
      FynPageManager file(crashFile, layouts[2], 0);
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
  FilledPages pages(layouts[1].pageSets.back());
  SimulatedDisk disk;
  FynPageManager file(crashFile, layouts[1], 16);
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

TEST(PageTransactions, SurviveAFullDisk) {
  for (const FynPageManagerLayout& layout : layouts) {
    FilledPages pages(layout.pageSets.back());
    surviveFullDisk(pages, layout, 4);
  }
}

TEST(PageTransactions, RefuseDamagedFiles) {
  for (const FynPageManagerLayout& layout : layouts) {
    FilledPages pages(layout.pageSets.back());
    surviveDamage(pages, layout, 3000);
  }
}

}  // namespace
