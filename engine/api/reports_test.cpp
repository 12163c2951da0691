// What the library tells of an index, through the public header alone.
#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "engine/api/fyn24b.h"
#include "engine/api/testing/apitest.h"

namespace {

// Builds a small index and compares what the reports tell of it with the expected text. The
// client's infoCallback appends each text to told_, and told() hands over what has been collected
// and empties it, so a test must call it after making or adding something, or that text mixes with
// the next report. told_ is static because the callback is a plain function pointer that gets the
// text alone.
class Reports : public ApiDatabaseTest {
 protected:
  Reports() {
    client_.infoCallback = [](char* text) { told_ += text; };
    EXPECT_EQ(sModEnv(environment_, &client_), 1);
    // The index gets four keys and six postings: 0000000012, BREAD, WHALE twice and WHITE twice.
    // The word "the" does not become a key.
    write("whale.txt", "The white whale\n\nwhale 12\n");
    write("bread.txt", "White bread\n");
    sea_ = make("sea");
    add(sea_, {"whale.txt", "bread.txt"});
    told();
  }
  static std::string told() { return std::exchange(told_, {}); }
  static int dump(sDatabase* database) { return sDumpDB(database, 1); }

  sDatabase* sea_ = nullptr;

 private:
  static inline std::string told_;
};

TEST_F(Reports, SayWhetherAnIndexIsSound) {
  EXPECT_EQ(sVerifyDB(sea_, sVerifyProgress | sVerifyDocuments, nullptr, 0, 1), 0) << messages();
  EXPECT_EQ(told(), "4 words to verify0 words verified (0%)0 errors, 0 warnings");
  // SEA is not in the index, so the check begins at the next key, WHALE; with WHITE that leaves 2
  // words.
  EXPECT_EQ(sVerifyDB(sea_, sVerifyProgress | sVerifyWords, "sea", 1, 0), 0) << messages();
  EXPECT_EQ(
      told(),
      "Start word not found; going on at WHALE2 words to verify0 words verified (0%)0 errors, 0 warnings");
  EXPECT_EQ(messages(), "");
}

TEST_F(Reports, CompareIndexes) {
  EXPECT_EQ(sCompareDB(sea_, sea_, 0), 0) << messages();
  EXPECT_EQ(told(), "No differences found.");
  sDatabase* other = make("other");
  add(other, {"whale.txt"});
  told();
  EXPECT_EQ(sCompareDB(sea_, other, 0), 0) << messages();
  // The mark < stands for the first database. The numbers are the posting that the other one
  // lacks: WHITE in document 2, as in the dump at level 3.
  EXPECT_EQ(told(),
            "< BREAD"
            "< WHITE (2, 1, 1, 0)"
            "< _UPL_ (2, 1, 1, 2)"
            "3 differences found.");
  // Option 2 lists the words too: 3 from other, 4 from sea and the _UPL_ difference make 8.
  EXPECT_EQ(sCompareDB(other, sea_, 2), 0) << messages();
  EXPECT_EQ(told(),
            "< 0000000012< WHALE< WHITE> 0000000012> BREAD> WHALE> WHITE"
            "> _UPL_ (2, 1, 1, 2)"
            "8 differences found.");
}

TEST_F(Reports, DumpAnIndex) {
  // Levels 1, 2 and 3 show one, two and four numbers of a posting. WHALE has 2 postings but a
  // single line at level 1, since both are in document 1. Level 4 shows nothing for lists this
  // short.
  const struct {
    int level;
    std::string told;
  } cases[] = {
      {0, "0000000012\t(1)\nBREAD\t(1)\nWHALE\t(2)\nWHITE\t(2)\nUniversal List\t(2)\nField 1\t(1)\n"},
      {7, "0000000012\t(1)\nBREAD\t(1)\nWHALE\t(2)\nWHITE\t(2)\nUniversal List\t(2)\nField 1\t(1)\n"},
      {1,
       "0000000012\t(1)\n\t1\nBREAD\t(1)\n\t2\nWHALE\t(2)\n\t1\nWHITE\t(2)\n\t2\n\t1\n"
       "Universal List\t(2)\n\t2\n\t1\nField 1\t(1)\n\t1\n"},
      {2,
       "0000000012\t(1)\n\t1\t1\nBREAD\t(1)\n\t2\t1\nWHALE\t(2)\n\t1\t1\nWHITE\t(2)\n\t2\t1\n\t1\t1\n"
       "Universal List\t(2)\n\t2\t1\n\t1\t1\nField 1\t(1)\n\t1\t1\n"},
      {3,
       "0000000012\t(1)\n\t1\t1\t2\t3\nBREAD\t(1)\n\t2\t1\t1\t1\nWHALE\t(2)\n\t1\t1\t1\t1\n\t1\t1\t2\t2\n"
       "WHITE\t(2)\n\t2\t1\t1\t0\n\t1\t1\t1\t0\n"
       "Universal List\t(2)\n\t2\t1\t1\t2\n\t1\t1\t1\t4\nField 1\t(1)\n\t1\t1\t1\t12\n"},
      {4, ""},
  };
  for (const auto& [level, expected] : cases) {
    EXPECT_EQ(sDumpDB(sea_, level), 1) << messages();
    EXPECT_EQ(told(), expected);
  }
}

// A word whose list takes several pages.
TEST_F(Reports, MeasureAnIndex) {
  std::string text;
  // Writes whale 100,000 times, with an empty line after each multiple of 300. The two in
  // whale.txt make it 100,002.
  for (int i = 0; i < 100000; ++i) text += i % 300 == 0 ? "whale\n\n" : "whale ";
  write("large.txt", text);
  add(sea_, {"large.txt"});
  told();
  EXPECT_EQ(sDumpDB(sea_, 4), 1);
  const std::string pages = told();
  EXPECT_EQ(pages.find("WHALE (100002)\t"), 0U) << pages;

  EXPECT_EQ(sStuffDB(sea_), 1) << messages();
  const std::string measured = told();
  // The dump at level 4 has one line for the word itself, so the kids are its lines less one.
  const auto kids = std::to_string(std::count(pages.begin(), pages.end(), '\n') - 1);
  // Three of the four keys have at most 2 postings, hence the running 75%; WHALE alone fills the
  // bracket above 100,000.
  for (const std::string& line : std::vector<std::string>{
           "\n               4 keys\n         100,006 postings\n",
           "               1 larges\n",
           "               1 larges have " + kids + " kids\n",
           "         100,001 -         200,000 :                1 = 100% 100%\n",
           "               2 -               2 :                1 =   0%  75%\n",
           "\nU reports 3 records and 100006 words\nField 1 has 1 numbers\n",
           "\nDefault file free space\n",
       }) {
    EXPECT_NE(measured.find(line), measured.npos) << line << measured;
  }
  EXPECT_EQ(measured.find("Dict file free space"), measured.npos);
  const std::string last = measured.substr(measured.find("Bytes un accounted for"));
  std::string unknown = last.substr(last.find_first_of("-0123456789"));
  // stoi stops at a comma: 12,345 would be read as 12.
  std::erase(unknown, ',');
  EXPECT_GE(std::stoi(unknown), 0) << measured;
  EXPECT_LT(std::stoi(unknown), 64 << 10) << "headers, settings and the language take no more";

  sDatabase* parted = make("parted", "partition = parted.dic DIC\npartition = parted.loc STORAGE_KEYS\n");
  told();
  EXPECT_EQ(sStuffDB(parted), 1) << messages();
  const std::string empty = told();
  for (const char* line : {"\n               0 keys\n", "\nDict file free", "\nLoc file free"}) {
    EXPECT_NE(empty.find(line), empty.npos) << empty;
  }
}

// Whomever else the process serves.
TEST_F(Reports, GoToTheClientThatAsks) {
  // Its callback drops the text, so a report sent to the wrong client leaves told() empty.
  sINITtag other{};
  other.version = FYN24B_VERSION;
  other.infoCallback = [](char*) {};
  sEnvironment* second = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &other);
  for (const auto report : {sStuffDB, dump}) {
    EXPECT_EQ(report(sea_), 1);
    EXPECT_NE(told(), "");
  }
  EXPECT_EQ(sCompareDB(sea_, sea_, 0), 0);
  EXPECT_EQ(told(), "No differences found.");
  EXPECT_EQ(sQuit(second), 1);
}

// Each block of the database is lost in turn.
TEST_F(Reports, PassOverWhatCannotBeRead) {
  std::string text;
  // Squares modulo 1999 repeat: 1 and 1998 both give word1. The 3000 words are 1000 different
  // ones.
  for (int i = 0; i < 3000; ++i) text += "word" + std::to_string(i * i % 1999) + " ";
  write("words.txt", text);
  add(sea_, {"words.txt"});
  constexpr int (*reports[])(sDatabase*) = {
      sStuffDB, dump,
      [](sDatabase* database) { return sVerifyDB(database, sVerifyProgress | sVerifyWords, nullptr, 0, 1); }};
  std::string good[3];
  for (std::size_t i = 0; i < 3; ++i) {
    told();
    reports[i](sea_);
    good[i] = told();
  }
  ASSERT_EQ(sCloseDB(sea_), 1);

  const std::string bytes = directory_.read("sea.db");
  constexpr std::size_t size = 4096;
  int mostlyTold[3] = {};
  for (std::size_t at = 0; at < bytes.size(); at += size) {
    // Each round spoils a fresh copy, so that one block at a time is bad.
    write("sea.db", std::string(bytes).replace(at, size, size, '\xAA'));
    sDBSTATtag status{};
    if (sOpenDB(environment_, "sea", nullptr, 0, &status) != 1) continue;
    for (std::size_t i = 0; i < 3; ++i) {
      told();
      messages();
      reports[i](status.handle);
      const std::string found = told();
      if (found == good[i]) continue;
      EXPECT_TRUE(found.find("% ") != found.npos || messages() != "") << at << found;
      mostlyTold[i] += found.size() > good[i].size() * 3 / 4;
    }
    sCloseDB(status.handle);
  }
  // For each report, at least 6 of the lost blocks must change the text and still leave more than
  // three quarters of its length.
  for (const int count : mostlyTold) EXPECT_GE(count, 6);
}

}  // namespace
