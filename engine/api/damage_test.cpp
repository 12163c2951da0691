// Searches in a damaged index fail; they don't find less, or something else.
#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

// Builds a database of 60 generated letters, keeps the bytes of its index file and its answers to
// a fixed list of queries, and then checks what damaged copies of the file answer. The constructor
// fills good_ and right_, and both must stay as they are, since the tests copy from the one and
// compare with the other. searchIn() writes a damaged copy, has search() open and query it, and
// counts wrong and failed answers apart. The last test swaps the file under an open handle
// instead, and puts the good one back at the end of each round.
class DamageTest : public ApiDatabaseTest {
 protected:
  using Answers = std::vector<std::string>;
  // Other answers are empty or made of numbers that each have a space behind them, so this word
  // can't be taken for one of them.
  static constexpr const char* failure = "failure";

  DamageTest() {
    const std::vector<std::string> words = {"whale", "ship",    "sea",     "boat",
                                            "oil",   "harpoon", "captain", "rope"};
    std::string texts;
    for (std::size_t n = 0; n < 60; ++n) {
      // Letter 9 has the title "letter ship" and the year 1809; letter 50 is back at 1800. "white"
      // is in all the texts, hence the 60 hits that the last test expects.
      texts += "-TITLE-\nletter " + words[n % 8] + "\n-YEAR-\n" + std::to_string(1800 + n % 50) +
               "\n-TEXT-\nwhite ";
      for (std::size_t i = 0; i < 40; ++i) {
        // For n = 1 and i = 2 this is (7 + 12) % 8 = 3, so "boat word2 ". A blank line comes after
        // the first word at i = 0, 9, 18, 27 and 36.
        texts += words[(n * 7 + i * i * 3) % 8] + (i % 9 == 0 ? "\n\nword" : " word") +
                 std::to_string(i * n % 97) + " ";
      }
      texts += "\n-ENDDOC-\n";
    }
    write("texts.txt", texts);
    sDatabase* database = make("sea", "text (DS)\ntitle (DS)\nyear (DS)\n");
    add(database, {"texts.txt"});
    EXPECT_EQ(sCloseDB(database), 1);
    good_ = directory_.read("sea.db");
    right_ = search();
    // A failure among the right answers would make a damaged file that does answer count as wrong.
    EXPECT_EQ(std::ranges::count(right_, failure), 0);
  }

  // The answers stand in the order of the queries, as searchIn() compares them by place. Where the
  // database can't be opened, all of them are failures, so the number stays the same.
  Answers search() const {
    constexpr const char* queries[] = {"white",          "whale ship",    "whale not rope", "\"white whale\"",
                                       "word1*",         "letter @title", "year > 1830",    "*",
                                       "word5 same oil", "~captian",      "not harpoon"};
    Answers answers;
    sDBSTATtag status{};
    const bool isOpen = sOpenDB(environment_, "sea", nullptr, 0, &status) == 1;
    for (const char* query : queries) {
      std::string& answer = answers.emplace_back();
      if (!isOpen || sSearchDB(status.handle, query, 0) < 0) answer = failure;
      // A list of hits that breaks off early isn't marked as a failure: it differs from the right
      // answer and counts as wrong.
      for (unsigned docid = 0; answer != failure && sGetHitDocidDB(status.handle, &docid);) {
        answer += std::to_string(docid) + " ";
      }
    }
    if (isOpen) {
      useOtherwise(status.handle);
      sCloseDB(status.handle);
    }
    return answers;
  }

  // What else reads the index: it may fail, and nothing more.
  static void useOtherwise(sDatabase* database) {
    sVerifyDB(database, sVerifyWords | sVerifyPostings, nullptr, 0, 1);
    sExpandDB(database, "whale", 5);
    sDICTtag word{};
    // The limits here and below end the walk also where a damaged index would go on giving words
    // or lines.
    for (int i = 0; i < 1000 && sGetDictDB(database, &word); ++i) continue;
    char line[100];
    for (int docid = 0; sNextDLDB(database, &docid) && docid < 5;) {
      if (!sSeekToDocDB(database, docid, nullptr)) continue;
      for (int i = 0; i < 100 && sGetDocLineDB(database, 0, line, sizeof line) >= 0; ++i) continue;
    }
    sNumDocHitsDB(database, 1);
  }

  // How many queries have another answer than before, and how many fail.
  struct Outcome {
    int wrong = 0, failed = 0;
  };
  Outcome searchIn(const std::string& bytes) const {
    write("sea.db", bytes);
    Outcome outcome;
    const Answers answers = search();
    for (std::size_t i = 0; i < answers.size(); ++i) {
      if (answers[i] == failure) {
        ++outcome.failed;
      } else if (answers[i] != right_[i]) {
        ++outcome.wrong;
      }
    }
    messages();
    return outcome;
  }

  std::string good_;
  Answers right_;
  // With a fixed seed the same places are damaged in each run, so a failing round can be repeated.
  std::mt19937 random_{7};
};

// What disks do: a block is lost, holds something else or stands in the place of another.
TEST_F(DamageTest, OfWholeBlocksIsSeen) {
  int failures = 0;
  for (const std::size_t size : {512U, 4096U}) {
    for (std::size_t at = 0; at + size <= good_.size(); at += size) {
      // A block of zeros is passed over: losing it would change nothing. When only zeros follow,
      // the search gives npos, which is large enough too.
      if (good_.find_first_not_of('\0', at) >= at + size) continue;
      std::string lost = good_, other = good_, swapped = good_;
      std::string noise(size, '\0');
      for (char& byte : noise) byte = static_cast<char>(random_());
      // The start of a random block: in 10000 bytes there are 19 whole blocks of 512, so it is at
      // most 18 * 512 = 9216. It may be the block at hand, and then the swap changes nothing.
      const std::size_t from = random_() % (good_.size() / size) * size;
      lost.replace(at, size, size, '\0');
      other.replace(at, size, noise);
      // Both halves come from good_, not from the string that is being changed, or the second
      // would copy the first back.
      swapped.replace(at, size, good_, from, size).replace(from, size, good_, at, size);
      for (const std::string& bytes : {lost, other, swapped}) {
        const Outcome outcome = searchIn(bytes);
        EXPECT_EQ(outcome.wrong, 0) << size << " bytes at " << at << ", those at " << from;
        failures += outcome.failed;
      }
    }
  }
  // Without this the test would also pass if no query ever met the damage. One damaged file can
  // add up to 11, the number of queries.
  EXPECT_GT(failures, 300);
}

// A list in which one bit is another can still make sense. That is rare.
TEST_F(DamageTest, OfSingleBitsIsMostlySeen) {
  int wrong = 0, failed = 0;
  for (int i = 0; i < 3000; ++i) {
    std::string bytes = good_;
    char& byte = bytes[random_() % bytes.size()];
    if (byte == 0) continue;
    // The shift is done before the exclusive or: 0x61 with bit 3 turned becomes 0x69.
    byte = static_cast<char>(byte ^ 1 << random_() % 8);
    const Outcome outcome = searchIn(bytes);
    wrong += outcome.wrong;
    failed += outcome.failed;
  }
  // Three wrong answers need more than 30 failures beside them; with none wrong there must still
  // be a failure.
  EXPECT_LT(10 * wrong, failed);
}

// A lost block is met at any step of an opening.
TEST_F(DamageTest, LeavesADatabaseOpenOrClosedAsItWas) {
  // On POSIX systems a rename gives the name to another file, while a handle that has the old one
  // open goes on reading that.
  const auto put = [this](const std::string& bytes) {
    write("new", bytes);
    std::filesystem::rename(directory_.path("new"), directory_.path("sea.db"));
  };
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(environment_, "sea", nullptr, 0, &status), 1);
  sDatabase* sea = status.handle;
  int refused = 0, opened = 0;
  for (std::size_t at = 0; at < good_.size(); at += 512) {
    if (good_.find_first_not_of('\0', at) >= at + 512) continue;
    // A shorter piece at the end becomes a whole block: of 1300 bytes the last 276 give way to 512
    // zeros.
    const std::string damaged = std::string(good_).replace(at, 512, 512, '\0');
    // Hits and a current document are set up first, so that it shows below whether they are kept
    // or dropped.
    ASSERT_EQ(sSearchDB(sea, "white", 0), 60) << at << messages();
    ASSERT_EQ(sSeekToDocDB(sea, 7, nullptr), 1) << at;
    put(damaged);
    int result = 0;
    sTRANStag* reading = sStartTransDB(sea, 0, &result);
    ++(reading ? opened : refused);
    if (reading) sCommitTransDB(reading, nullptr);
    // A refused transaction must leave the 60 hits and document 7 in place; one that begins on the
    // new file must drop both.
    EXPECT_EQ(sGetNumHitsDB(sea), reading ? 0 : 60) << at;
    EXPECT_EQ(sTellCurDocid(sea), reading ? 0 : 7) << at;

    ASSERT_EQ(sCloseDB(sea), 1) << at;
    const bool isOpen = sOpenDB(environment_, "sea", nullptr, 0, &status) == 1;
    EXPECT_EQ(isOpen, reading != nullptr) << at;
    // The handle is asked after the close, and also when the opening was refused.
    EXPECT_EQ(sGetStatDB(sea, &status), 1) << at;
    EXPECT_EQ(status.isOpen, int{isOpen}) << at;
    put(good_);
    ASSERT_EQ(sOpenDB(environment_, "sea", nullptr, 0, &status), 1) << at << messages();
  }
  // Both outcomes must come up more than ten times, or one side of the checks above would hardly
  // be tried.
  EXPECT_GT(std::min(refused, opened), 10);
}

}  // namespace
