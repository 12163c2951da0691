/*
 * Checks the places that a dictionary over a B-tree gives to keys, and the cognates that a
 * language system finds in it. The fixture makes its language systems first, then a tree on a
 * simulated disk. fill stores words under the keys of a system, and cognates joins what the
 * iterator yields, so that one string shows both the words and their order.
 */
#include <filesystem>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "language/components/fyndictionary.h"
#include "language/components/testing/shippedlanguage.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/oli.h"
#include "storage/testing/simulateddisk.h"

namespace {

// Sorts letters with accents among those without.
VykPointer<FynLanguageSystem> makeSorted() {
  // Lives only as long as this function, so the system must have read its files by the return.
  const TemporaryDirectory library;
  std::filesystem::create_directories(library.path("latin1/english"));
  library.write("stop.txt", "THE\n");
  // U and 0XDC share rule 4 and so the primary weight 14; only the secondary ones, 11 and 12, tell
  // them apart.
  library.write("order.txt", "N\nR\nS\nU 0XDC\n");
  library.write("latin1/english/lss.fyn",
                "LanguageSystem = << subprotocol = StandardFrameWork StringOps = ( Standard8Bit )"
                " WordScanner = ( Standard8Bit ) Stemmer = ( English ) CognateGenerator = ( Standard8Bit )"
                " Collator = ( Weighted8Bit order.txt ) StopWordList = ( Standard8Bit stop.txt )"
                " ParagraphScanner = ( Standard8Bit ) >>");
  return makeShippedLanguage("english", library.path());
}

class Dictionary : public testing::Test {
 protected:
  Dictionary() : pages_("main.db", {.pageSets = {512, 1024, 4096}, .alignment = 4096}, 0) {
    EXPECT_EQ(pages_.start(fynWrite), qoTransSuccess);
    EXPECT_EQ(tree_.start(fynWrite, false), nullptr);
  }
  void fill(const std::vector<std::string>& words) { fill(*english_, words); }
  void fill(FynLanguageSystem& system, const std::vector<std::string>& words) {
    std::string key;
    for (const std::string& word : words) {
      // The generator looks words up by sortableKey, so they have to be stored by it. The value is
      // the same for every word; the test of places reads it back as 200.
      ASSERT_EQ(system.sortableKey(word, key), nullptr) << word;
      ASSERT_EQ(tree_.insert(key, "\x80\xC8"), nullptr) << word;
    }
  }
  std::string cognates(FynLanguageSystem& system, const std::string& word, bool keysStemmed) {
    FynToken token;
    EXPECT_EQ(token.take(system, FynToken::indexTerm, word, 0, word.size()), nullptr);
    std::unique_ptr<FynCognateIterator> iterator;
    EXPECT_EQ(system.makeCognateIterator(token, keysStemmed, dictionary_, iterator), nullptr);
    std::string words;
    for (; iterator && !iterator->atEnd(); iterator->next()) {
      EXPECT_EQ(iterator->current(token), nullptr);
      EXPECT_EQ(token.is(FynToken::stemmed), keysStemmed);
      words += std::string(token.view()) + " ";
    }
    return words;
  }

  // Before the disk takes the place of the real one.
  const VykPointer<FynLanguageSystem> english_ = makeShippedLanguage("english"),
                                      italian_ = makeShippedLanguage("italian"), sorted_ = makeSorted();
  // Declared in the order of use: the tree needs the pages and the dictionary the tree, and they
  // go away in reverse.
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
  // A missing key gets the place of the next greater one: BEER stands at 1, where CAT is, and EEL
  // at 3, behind all.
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
  // Counts back from 3, where the last case left the dictionary.
  ASSERT_EQ(dictionary_.back(1), nullptr);
  ASSERT_EQ(dictionary_.current(entry), nullptr);
  EXPECT_EQ(entry.key, "DOG");
  EXPECT_EQ(entry.value, 200U);
}

TEST_F(Dictionary, FindsTheWordsOfOneStem) {
  EXPECT_EQ(cognates(*english_, "RUNNING", false), "") << "an empty dictionary";
  fill({"PONIES", "PONY", "RUM", "RUN", "RUNNER", "RUNNING", "RUNS", "RUST", "RUT"});
  EXPECT_EQ(cognates(*english_, "RUNNING", false), "RUN RUNNER RUNNING RUNS ");
  EXPECT_EQ(cognates(*english_, "PONY", false), "PONIES PONY ");
  // Keys taken as stems are not stemmed again, so PONIES no longer meets PONY.
  EXPECT_EQ(cognates(*english_, "PONY", true), "PONY ");
  EXPECT_EQ(cognates(*english_, "ZEBRA", false), "") << "behind the last word";
  // A sorts before the first word, so the scan stops at PONIES at once.
  EXPECT_EQ(cognates(*english_, "A", false), "");
}

// RELIABLE is the stem of RELIABILITY, and QUARIST that of QUARESIMA.
TEST_F(Dictionary, FindsWordsThatEndUnlikeTheirStem) {
  // RELIANT shares the beginning RELIA but not the stem, so it must not turn up.
  fill({"QUARESIMA", "RELIABILITY", "RELIABLE", "RELIABLY", "RELIANT"});
  for (const char* word : {"RELIABILITY", "RELIABLE", "RELIABLY"}) {
    EXPECT_EQ(cognates(*english_, word, false), "RELIABILITY RELIABLE RELIABLY ") << word;
  }
  EXPECT_EQ(cognates(*italian_, "QUARESIMA", false), "QUARESIMA ");
}

TEST_F(Dictionary, FindsTheWordsOfOneStemBetweenOthers) {
  // The second word sorts between RUN and RUNS and has the same primary weights as RUN, so the
  // scan meets it and must go on past it to reach RUNS.
  fill(*sorted_, {"RUN", "R\xDCN", "RUNS", "SUN"});
  EXPECT_EQ(cognates(*sorted_, "RUNS", false), "RUN RUNS ");
}

}  // namespace
