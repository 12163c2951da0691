// Settings that meet: an index that leaves something out, and what needs it.
#include <string>

#include "engine/api/testing/apitest.h"

namespace {

// bob may read sea but not its field notes, and nothing of that field may show through the
// smallest index, even after somebody else has changed the definition.
TEST_F(ApiDatabaseTest, FindsWordsOfAllSearchedFieldsInTheSmallestIndex) {
  write("sea.aut", "ann DATABASE ALL WRITE\nbob DATABASE ALL READ\nbob FIELD notes NONE\n");
  write("letters", "-NUMBER-7\n-AUTHOR-Ahab\n-NOTES-secret 1851\n-ENDDOC-\n");
  sDatabase* sea = make("sea", "number (DK)\nauthor (DS)\nnotes (DS)\nIndex_Size = TINY\n", "ann");
  add(sea, {"letters"});
  EXPECT_EQ(find(sea, "ahab"), "1");
  EXPECT_EQ(find(sea, "secret"), "1");

  ASSERT_EQ(sCloseDB(sea), 1);
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(environment_, "sea", "bob", 0, &status), 1) << messages();
  sDICTtag word{};
  // Only notes holds secret and the 1851 that is above 1850, so a hit for the last query would
  // mean that a number of notes passed for one of author.
  for (const char* query : {"secret", "secret @number", "secret @all", "author > 1850"}) {
    EXPECT_EQ(find(status.handle, query), "") << query;
  }
  EXPECT_EQ(sGetDictDB(status.handle, &word), nullptr) << word.word;

  // Meanwhile somebody adds a field.
  write("sea.def", "number (DK)\nauthor (DS)\nnotes (DS)\ntext (DS)\nIndex_Size = TINY\n");
  sEnvironment* other = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client_);
  sDBSTATtag theirs{};
  EXPECT_EQ(sAddDBL(other, "sea", directory_.path("sea").c_str(), nullptr), 1);
  ASSERT_EQ(sOpenDB(other, "sea", "ann", 1, &theirs), 1) << messages();
  add(theirs.handle, {"letters"});
  EXPECT_EQ(sQuit(other), 1);
  EXPECT_EQ(find(status.handle, "secret"), "");
  // Four fields instead of three show that the open handle has taken up the new definition.
  EXPECT_EQ(sNumFldDB(status.handle), 4);
}

TEST_F(ApiDatabaseTest, FindsCompoundWordsWithoutTheirPlaces) {
  // The byte fc is u umlaut in Latin-1, hence the charset below. The escape ends before r, which
  // is no hex digit.
  write("letter", "Die Haust\xfcr steht offen.\n");
  for (const std::string size : {"FULL", "FIELDONLY", "TINY"}) {
    sDatabase* house =
        make(size, "text (DS)\nlanguage = german\nCharset = latin1\nIndex_Size = " + size + "\n");
    add(house, {"letter"});
    EXPECT_EQ(find(house, "Haust\xfcr"), "1") << size;
  }
}

TEST_F(ApiDatabaseTest, RefusesKeysThatNothingFinds) {
  sDatabase* sea = make("sea", "text (DS)\nnumber (DKN)\n");
  write("letters", "-NUMBER-7\n-TEXT-whale\n-ENDDOC-\n");
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  // add() won't do here, as it expects each file to be taken and then commits; after the refusal
  // the transaction is still open and has to be aborted.
  EXPECT_EQ(sAddFileByKeyDB(transaction, "letters"), 0);
  EXPECT_EQ(sAbortTransDB(transaction), 1);
}

TEST_F(ApiDatabaseTest, TakesBlocksOfAnySize) {
  write("letter", "whale " + std::string(250, 'a') + "\n");
  // The last size is the largest signed 32-bit number, which overflows as soon as anything is
  // added to it in that type.
  for (const std::string size : {"1", "65536", "2147483647"}) {
    sDatabase* sea = make("sea" + size, "text (DS)\nINDEX_BLOCK_SIZE = " + size + "\n");
    add(sea, {"letter"});
    EXPECT_EQ(find(sea, "whale"), "1") << size;
  }
}

TEST_F(ApiDatabaseTest, EndsHeadersThatThereAreNot) {
  sDatabase* sea = make("sea", "text (DST)\nHitList = hierarchy contents.hir\n");
  write("letter", "whale\n");
  add(sea, {"letter"});
  char line[100];
  EXPECT_EQ(sSeekToDocHdrDB(sea, 1), 0);
  EXPECT_EQ(sGetDocHdrLineDB(sea, 0, line, sizeof line), -1);
}

class MarksThatAreWords : public ApiDatabaseTest {
 protected:
  MarksThatAreWords() : ApiDatabaseTest({{fuzzyLine, "like"}, {patternLine, "any"}}) {}
};

TEST_F(MarksThatAreWords, ChangeNoWordBesideThem) {
  sDatabase* sea = make("sea");
  write("a", "white whale\n");
  write("b", "black whales like any ship\n");
  add(sea, {"a", "b"});
  // If like still made whale fuzzy, whales in document 2 could be found too, but only 1 is
  // expected. any alone finds document 1 as well, which doesn't contain the word.
  const struct {
    const char *query, *found;
  } cases[] = {
      {"like", ""}, {"whale like", "1"}, {"like whale", "1"}, {"any", "1 2"}, {"\"like any ship\"", "2"}};
  for (const auto& [query, found] : cases) EXPECT_EQ(find(sea, query), found) << query;
}

class ThesaurusForAll : public ApiDatabaseTest {
 protected:
  ThesaurusForAll() : ApiDatabaseTest({{thesaurusLine, "Y"}, {allFieldsLine, "any"}}) {}
};

TEST_F(ThesaurusForAll, StandsForOneWordAlsoInPhrases) {
  write("words", "whale\twhale or orca\nnot\tnever\na\tone\n");
  sDatabase* sea = make("sea", "text (DS)\nthesaurus = sea words\n");
  for (const char* text : {"a white orca", "a white whale", "a white ship", "an orca"}) write(text, text);
  add(sea, {"a white orca", "a white whale", "a white ship", "an orca"});
  for (const char* query :
       {"white whale", "\"white whale\"", "white adj whale", "white whale @any", "a white whale"}) {
    // whale or orca takes one place in the phrase, so 1 and 2 fit, while 4 has an orca but nothing
    // white.
    EXPECT_EQ(find(sea, query), "1 2") << query;
  }
  EXPECT_EQ(find(sea, "not whale"), "3") << "neither has an operator";
  // Through orca, 1 and 4 would be found as well.
  EXPECT_EQ(find(sea, "whale*"), "2") << "a part of a word has no synonyms";
}

}  // namespace
