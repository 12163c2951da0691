/*
 * Runs the inverted file on a real page file in a temporary directory, with postings and
 * dictionary in the same file. The fixture leaves its first write transaction open, so a test can
 * store at once; after `commit` it needs `start` before it changes anything again. `reopen` builds
 * a new object from what was stored, which shows what has reached the file and not just memory.
 */
#include "index/fyninvfile.h"

#include <gtest/gtest.h>
#include <map>
#include <string>

#include "platform/testing/temporarydirectory.h"

namespace {

class InvertedFile : public testing::Test {
 protected:
  using Words = std::map<std::string, std::string>;

  InvertedFile() {
    EXPECT_EQ(files_.start(fynWrite), qoTransSuccess);
    index_ = std::make_unique<FynInvFile>("Index", files_, files_, std::uint16_t{512}, std::uint16_t{512}, 0);
    EXPECT_EQ(index_->ctError(), nullptr);
  }

  void start(bool reload = false) {
    ASSERT_EQ(files_.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(index_->start(fynWrite, reload), nullptr);
  }
  // The index goes first, as its commit still writes lists, state and dictionary into `files_`;
  // only then may the files themselves commit.
  void commit() {
    ASSERT_EQ(index_->commit(), nullptr);
    ASSERT_EQ(files_.readyCommit(), nullptr);
    ASSERT_EQ(files_.commit(), nullptr);
  }
  void reopen() {
    index_ = std::make_unique<FynInvFile>("Index", files_, files_, 0);
    ASSERT_EQ(index_->ctError(), nullptr);
  }
  std::string find(const std::string& key) {
    std::string_view value;
    EXPECT_EQ(index_->find(key, value), nullptr);
    return std::string(value);
  }
  Words words() {
    Words words;
    std::string_view key, value;
    // No key sorts before the empty one, so the cursor lands on the first word, or at the end of
    // an empty dictionary.
    EXPECT_EQ(index_->find("", value), nullptr);
    EXPECT_EQ(index_->current(key, value), nullptr);
    while (!key.empty()) {
      // Key and value are copied before `next`, which ends the life of both views.
      words[std::string(key)] = value;
      EXPECT_EQ(index_->next(key, value), nullptr);
    }
    return words;
  }

  TemporaryDirectory directory_;
  FynPageManager files_{VykString(directory_.path("db")), {{64, 1024, 65536}}, 64};
  std::unique_ptr<FynInvFile> index_;
};

TEST_F(InvertedFile, KeepsWordsAndOtherListsApart) {
  EXPECT_EQ(words(), Words());
  EXPECT_EQ(find("A"), "");
  ASSERT_EQ(index_->store("B", "b"), nullptr);
  ASSERT_EQ(index_->store("A", "a"), nullptr);
  ASSERT_EQ(index_->store("A", "again"), nullptr);
  ASSERT_EQ(index_->store(FynInvFile::listKey(0), "lengths"), nullptr);
  index_->addToTotal(5);
  commit();
  reopen();
  EXPECT_EQ(words(), (Words{{"A", "again"}, {"B", "b"}}));
  EXPECT_EQ(find(FynInvFile::listKey(0)), "lengths");
  EXPECT_EQ(find(FynInvFile::listKey(1)), "");
  EXPECT_EQ(index_->total(), 5);

  start();
  ASSERT_EQ(index_->store("A", ""), nullptr);
  ASSERT_EQ(index_->store("C", ""), nullptr) << "there is no such word";
  ASSERT_EQ(index_->store(FynInvFile::listKey(0), ""), nullptr);
  commit();
  EXPECT_EQ(words(), (Words{{"B", "b"}}));
  // The total is still 5 although list 0 is gone. In a read transaction `find` would report this
  // as bad data, so the check relies on none being open.
  EXPECT_EQ(find(FynInvFile::listKey(0)), "");
}

TEST_F(InvertedFile, FindsTheNextWordInThePlaceOfAMissingOne) {
  for (const char* word : {"A", "C", "E"}) ASSERT_EQ(index_->store(word, word), nullptr);
  EXPECT_EQ(find("B"), "");
  std::string_view key, value;
  ASSERT_EQ(index_->current(key, value), nullptr);
  EXPECT_EQ(key, "C");
  EXPECT_EQ(find("F"), "");
  // Behind the last word there is an empty key and no failure.
  ASSERT_EQ(index_->current(key, value), nullptr);
  EXPECT_EQ(key, "");
}

TEST_F(InvertedFile, ForgetsWhatWasAborted) {
  ASSERT_EQ(index_->store("A", "a"), nullptr);
  ASSERT_EQ(index_->store(FynInvFile::listKey(7), "seven"), nullptr);
  commit();
  start();
  ASSERT_EQ(index_->store("A", "changed"), nullptr);
  ASSERT_EQ(index_->store(FynInvFile::listKey(7), "changed"), nullptr);
  index_->addToTotal(9);
  ASSERT_EQ(files_.abort(), nullptr);
  ASSERT_EQ(index_->abort(), nullptr);
  // Started without asking for a reload: the abort alone must bring back the stored total and
  // lists, or the 9 would remain.
  start();
  EXPECT_EQ(words(), (Words{{"A", "a"}}));
  EXPECT_EQ(find(FynInvFile::listKey(7)), "seven");
  EXPECT_EQ(index_->total(), 0);
}

TEST_F(InvertedFile, HasRoomForAllOtherLists) {
  // The values alone take 256 * 240 = 61440 bytes, so the first block of 1024 has to double
  // several times, and the page must come back whole after `reopen`.
  for (int list = 0; list < 256; ++list) {
    ASSERT_EQ(index_->store(FynInvFile::listKey(static_cast<std::uint8_t>(list)), std::string(240, 'x')),
              nullptr);
  }
  commit();
  reopen();
  for (int list = 0; list < 256; ++list) {
    EXPECT_EQ(find(FynInvFile::listKey(static_cast<std::uint8_t>(list))), std::string(240, 'x'));
  }
}

TEST_F(InvertedFile, HasAStateThatOldAndNewFilesShare) {
  const auto bytes = [](std::initializer_list<int> values) {
    return std::string(values.begin(), values.end());
  };
  std::string state(33, 'x');
  std::uint32_t size = 33;
  // The length 6 is that of the five letters and the zero byte behind them, which belongs to the
  // key of the record.
  ASSERT_EQ(files_.getKey(std::string_view("Index", 6), state.data(), size), nullptr);
  EXPECT_EQ(size, 33U);
  // In fours: major 2, minor 1, no deletions, form 0, and lists 1 for lengths without numbers. The
  // 13 zeros are the null page id and the total.
  EXPECT_EQ(state,
            bytes({0, 0, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}) + std::string(13, '\0'));

  // One that keeps no lists but those of words, and postings in the other form.
  const std::string old = bytes({0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 5});
  ASSERT_EQ(files_.setKey(std::string_view("Old", 4), old.data(), 16), nullptr);
  // Makes the dictionary under the name that opening "Old" will look for. The object goes at once;
  // what it made in `files_` is all that is needed.
  FynBTreeFile("Old FynBTreeFile Ver 3.0", &files_, 255, 255, 512, 512, 0);
  FynInvFile index("Old", files_, files_, 0);
  ASSERT_EQ(index.ctError(), nullptr);
  EXPECT_EQ(index.deletions(), FynInvFile::withPostingsLeft);
  EXPECT_EQ(index.form(), 5U);
  EXPECT_FALSE(index.hasLengths() || index.hasNumbers());
  EXPECT_NE(index.store(FynInvFile::listKey(0), "lengths"), nullptr);

  const std::string newer = bytes({0, 0, 0, 3}) + old.substr(4);
  ASSERT_EQ(files_.setKey(std::string_view("Old", 4), newer.data(), 16), nullptr);
  EXPECT_NE(FynInvFile("Old", files_, files_, 0).ctError(), nullptr);
}

TEST_F(InvertedFile, StopsCountingAtTheLargestNumber) {
  index_->addToTotal(std::int64_t{1} << 40);
  // The surplus of 2^40 is forgotten, so the 7 is taken from the limit and not from the true sum.
  EXPECT_EQ(index_->total(), INT32_MAX);
  index_->addToTotal(-7);
  EXPECT_EQ(index_->total(), INT32_MAX - 7);
}

}  // namespace
