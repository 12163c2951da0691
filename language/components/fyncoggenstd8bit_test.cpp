#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "language/components/fyndictionary.h"
#include "language/components/testing/shippedlanguage.h"
#include "resources/oli.h"
#include "storage/testing/simulateddisk.h"

namespace {

class Dictionary : public testing::Test {
 protected:
  Dictionary() : pages_("main.db", {.pageSets = {512, 1024, 4096}, .alignment = 4096}, 0) {
    EXPECT_EQ(pages_.start(fynWrite), qoTransSuccess);
    EXPECT_EQ(tree_.start(fynWrite, false), nullptr);
  }
  void fill(const std::vector<std::string>& words) {
    for (const std::string& word : words) ASSERT_EQ(tree_.insert(word, "\x80\xC8"), nullptr) << word;
  }

  // Before the disk takes the place of the real one.
  const VykPointer<FynLanguageSystem> english_ = makeShippedLanguage("english");
  SimulatedDisk disk_;
  FynPageManager pages_;
  FynBTreeFile tree_{"Words", &pages_, 255, 255, 512, 512, 0};
  FynDictionary dictionary_{tree_};
};

TEST_F(Dictionary, HasAPlaceBehindTheLastWord) {
  FynDictionary::Entry entry;
  bool found = true;
  ASSERT_EQ(dictionary_.locate("A", found), nullptr) << "empty";
  EXPECT_FALSE(found);
  EXPECT_EQ(VykResultCode(dictionary_.current(entry)), OLI_ITERATOR_ATEND);

  fill({"BEE", "CAT", "DOG"});
  const struct {
    std::string key;
    std::int32_t position;
    bool found;
  } cases[] = {{"A", 0, false}, {"BEE", 0, true}, {"BEER", 1, false}, {"DOG", 2, true}, {"EEL", 3, false}};
  for (const auto& c : cases) {
    ASSERT_EQ(dictionary_.locate(c.key, found), nullptr) << c.key;
    EXPECT_EQ(dictionary_.position(), c.position) << c.key;
    EXPECT_EQ(found, c.found) << c.key;
  }
  ASSERT_EQ(dictionary_.back(1), nullptr);
  ASSERT_EQ(dictionary_.current(entry), nullptr);
  EXPECT_EQ(entry.key, "DOG");
  EXPECT_EQ(entry.value, 200U);
}

TEST_F(Dictionary, FindsTheWordsOfOneStem) {
  const auto cognates = [&](const std::string& word, bool keysStemmed) {
    FynToken token;
    EXPECT_EQ(token.take(*english_, FynToken::indexTerm, word, 0, word.size()), nullptr);
    std::unique_ptr<FynCognateIterator> iterator;
    EXPECT_EQ(english_->makeCognateIterator(token, keysStemmed, dictionary_, iterator), nullptr);
    std::string words;
    for (; iterator && !iterator->atEnd(); iterator->next()) {
      EXPECT_EQ(iterator->current(token), nullptr);
      EXPECT_EQ(token.is(FynToken::stemmed), keysStemmed);
      words += std::string(token.view()) + " ";
    }
    return words;
  };
  EXPECT_EQ(cognates("RUNNING", false), "") << "an empty dictionary";
  fill({"PONIES", "PONY", "RUM", "RUN", "RUNNER", "RUNNING", "RUNS", "RUST", "RUT"});
  EXPECT_EQ(cognates("RUNNING", false), "RUN RUNNER RUNNING RUNS ");
  EXPECT_EQ(cognates("PONY", false), "PONIES PONY ");
  EXPECT_EQ(cognates("PONY", true), "PONY ");
  EXPECT_EQ(cognates("ZEBRA", false), "") << "behind the last word";
  EXPECT_EQ(cognates("A", false), "");
}

}  // namespace
