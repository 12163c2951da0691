// Where the functions that go through hits and lists stand at the ends, and between calls of several of them.
#include <filesystem>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

// Moves the cursors of document lists, hits, fuzzy words, text lines and the history, and checks
// where each one stands after a step, a refused seek or a call of another function. Most tests
// build small databases, often through makeWith, and some then open all databases under one handle
// to see how it works with the single ones. The calls within a test build on each other, since a
// cursor keeps its place from one to the next.
class Cursors : public ApiDatabaseTest {
 protected:
  // All texts go into one file, where the ENDDOC line ends a document, so they are numbered from 1
  // in the order given.
  sDatabase* makeWith(const std::string& name, const std::vector<std::string>& documents) {
    std::string texts;
    for (const std::string& text : documents) texts += "-TEXT-\n" + text + "\n-ENDDOC-\n";
    write(name + ".txt", texts);
    sDatabase* database = make(name);
    add(database, {(name + ".txt").c_str()});
    return database;
  }
};

TEST_F(Cursors, GoThroughAllDocuments) {
  sDatabase* sea = makeWith("sea", std::vector<std::string>(9, "whale"));
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  // Documents 3, 7 and 9 are left, and the steps below move among these three.
  for (const int id : {1, 2, 4, 5, 6, 8}) EXPECT_EQ(sDelRecordDB(transaction, id), 1);
  EXPECT_EQ(sProcessTransDB(transaction), 1);
  EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1);

  // Gives 0 when the function fails, which no document has as its number.
  const auto take = [sea](int (*next)(sDatabase*, int*)) {
    int id = 0;
    return next(sea, &id) ? id : 0;
  };
  // sGetDLDB gives the current document and then moves on, while sNextDLDB moves first. So after 3
  // the cursor is on 7, and the next call gives 9.
  EXPECT_EQ(take(sGetDLDB), 3);
  EXPECT_EQ(take(sNextDLDB), 9) << "the cursor stood on 7";
  EXPECT_EQ(sSeekDLDB(sea, QOSEEK_END, 3), 0);
  EXPECT_EQ(take(sNextDLDB), 3) << "it stood before the first one";
  EXPECT_EQ(sSeekDLDB(sea, QOSEEK_END, 3), 0);
  // sFetchDLDB moves to 3 and stays there, so the next step gives 7 and not 9.
  EXPECT_EQ(take(sFetchDLDB), 3);
  EXPECT_EQ(take(sNextDLDB), 7);
  // Going back three from 7 would pass the beginning. The cursor stops there, and 3 comes again.
  EXPECT_EQ(sSeekDLDB(sea, QOSEEK_CUR, -3), 0);
  EXPECT_EQ(take(sGetDLDB), 3);
}

TEST_F(Cursors, SeeWhatOthersHaveAdded) {
  EXPECT_EQ(sCloseDB(makeWith("sea", {"whale"})), 1);
  sDBSTATtag ours{}, theirs{};
  ASSERT_EQ(sOpenDB(environment_, "sea", nullptr, 0, &ours), 1);
  sINITtag client{};
  client.version = FYN24B_VERSION;
  sEnvironment* other = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client);
  EXPECT_EQ(sAddDBL(other, "sea", directory_.path("sea").c_str(), nullptr), 1);
  ASSERT_EQ(sOpenDB(other, "sea", nullptr, 1, &theirs), 1) << messages();
  // The same file is added a second time through another environment. The handle opened before
  // that must count 2 without being opened again.
  add(theirs.handle, {"sea.txt"});
  EXPECT_EQ(sNumDLDB(ours.handle), 2);
  EXPECT_EQ(sQuit(other), 1);
}

TEST_F(Cursors, GoThroughTheHitsOfAllDatabases) {
  sDatabase *sea = makeWith("sea", {"whale", "whale whale", "ship"}),
            *land = makeWith("land", {"whale boat"});
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(environment_, nullptr, nullptr, 0, &status), 1);
  sDatabase* all = status.handle;
  ASSERT_EQ(sSearchDB(all, "whale", 1), 3);
  // The 7s show how far sBarDB writes: three scores and the closing 0, with the fifth place
  // untouched.
  std::vector<int> scores(10, 7);
  EXPECT_EQ(sBarDB(all, scores.data(), 10), 4) << "with a 0 at the end";
  EXPECT_EQ(scores[3], 0);
  EXPECT_EQ(scores[4], 7);
  EXPECT_EQ(sSeekToHitNumDB(all, QOSEEK_SET, 2), 1);
  // Hits count from 0, so 3 would be the fourth of three. The refused seek leaves this cursor on
  // the last hit.
  EXPECT_EQ(sSeekToHitNumDB(all, QOSEEK_SET, 3), 0);
  EXPECT_EQ(sTellHitDB(all), 2) << "there is no fourth one";
  unsigned docid = 0;
  EXPECT_NE(sGetHitDocidDB(all, &docid), nullptr);
  EXPECT_EQ(sTellHitDB(all), 3);
  EXPECT_EQ(sTellHitDB(land), -1);

  // The search over all databases also left its two hits in sea, where the last one is number 1. A
  // refused seek here gives -1, unlike the one on the common handle.
  EXPECT_EQ(sSeekToHitNumDB(sea, QOSEEK_END, 0), 1);
  EXPECT_EQ(sTellHitDB(sea), 1);
  EXPECT_EQ(sSeekToHitNumDB(sea, QOSEEK_SET, 2), 0);
  EXPECT_EQ(sTellHitDB(sea), -1);
}

// Who shows a text on a narrow screen goes to the same lines as others.
TEST_F(Cursors, CountWholeLinesInLittleRoom) {
  std::string text;
  // Each line has 97 bytes with its newline, and only the line with index 6 holds the whale.
  for (int i = 0; i < 9; ++i) text += std::string(90, 'x') + (i == 6 ? " whale\n" : " water\n");
  write("sea.txt", text);
  sDatabase* sea = make("sea");
  add(sea, {"sea.txt"});
  ASSERT_EQ(sSearchDB(sea, "whale", 0), 1);
  ASSERT_EQ(sSeekToDocDB(sea, 1, nullptr), 1);
  std::string shown;
  // Room for 39 characters and the closing zero, so a line comes as 39, 39 and 19. Nine calls are
  // three whole lines, and the line number must not count the pieces.
  char piece[40];
  for (int i = 0; i < 9; ++i) {
    EXPECT_EQ(sGetDocLineDB(sea, 0, piece, sizeof piece), 1);
    shown += piece;
  }
  EXPECT_EQ(shown, text.substr(0, 3 * 97)) << "three pieces each";
  EXPECT_EQ(sTellDocLineDB(sea, 0), 3);
  // A word that is not found leaves the place alone: the byte is still 291.
  EXPECT_EQ(sFindDocLineDB(sea, 0, "boat"), -1);
  EXPECT_EQ(sTellDocByteDB(sea, 0), 3 * 97);
  EXPECT_EQ(sJmpDocDB(sea, 1), 1);
  EXPECT_EQ(sTellDocLineDB(sea, 0), 6);
}

TEST_F(Cursors, SortDatabasesWithOtherFields) {
  write("sea.txt", "-NAME-Pip\n-ENDDOC-\n-NAME-Starbuck\n-ENDDOC-\n");
  write("land.txt", "-PORT-Salem\n-ENDDOC-\n-PORT-Nantucket\n-ENDDOC-\n");
  add(make("sea", "name (DS)\nport (DS)\n"), {"sea.txt"});
  add(make("land", "port (DS)\n"), {"land.txt"});
  sDBSTATtag all{};
  ASSERT_EQ(sOpenDB(environment_, nullptr, nullptr, 0, &all), 1);
  ASSERT_EQ(sSearchDB(all.handle, "?*", 0), 4) << messages();
  // The 1 sorts name downwards and the 0 sorts port upwards. The documents of land have no name,
  // so they come after Starbuck and Pip, and among them the port decides.
  const int orders[] = {1, 0};
  EXPECT_EQ(sSortHitsByFieldsDB(all.handle, "name,port", orders, 2), 4) << messages();
  std::string ids;
  for (unsigned docid; sGetHitDocidDB(all.handle, &docid);) ids += std::to_string(docid);
  EXPECT_EQ(ids, "2121") << "Starbuck, Pip, Nantucket, Salem";
}

TEST_F(Cursors, PassOverADatabaseThatCannotBeSearched) {
  makeWith("sea", {"whale", "ship"});
  makeWith("land", {"whale"});
  sDBSTATtag all{};
  ASSERT_EQ(sOpenDB(environment_, nullptr, nullptr, 0, &all), 1);
  EXPECT_EQ(sSearchDB(all.handle, "whale", 0), 2);
  // The hit that land had in the first search must not be counted again when its index is gone.
  std::filesystem::remove(directory_.path("land.db"));
  EXPECT_EQ(sSearchDB(all.handle, "ship", 0), 1);
  EXPECT_EQ(sGetNumHitsDB(all.handle), 1) << "the whale on land is none";
  messages();
}

TEST_F(Cursors, GoThroughSimilarWords) {
  sDatabase* sea = makeWith("sea", {"whale whaler whalers whales"});
  // The cases run in order on one list, which finds its words only as far as needed, so the count
  // grows from 2 to 4. QOSEEK_END starts from the last word found so far: with two known, offset 1
  // leads to cursor 2 and a count of 3. Seeks past either end stop there, and the unknown whence 7
  // leaves the cursor on 3.
  const struct {
    int whence, offset, cursor, count;  // one after the other
  } cases[] = {{QOSEEK_SET, 2, 2, 2}, {QOSEEK_END, 0, 1, 2},  {QOSEEK_END, 1, 2, 3}, {QOSEEK_END, -1, 1, 3},
               {QOSEEK_CUR, 9, 4, 4}, {QOSEEK_CUR, -9, 0, 4}, {QOSEEK_END, 5, 3, 4}, {7, 1, 3, 4}};
  sFuzzyList* list = sFindFuzzyWordsDB(sea, "whale", 0, 0);
  for (const auto& c : cases) {
    int count = 0;
    EXPECT_EQ(sSeekFuzzyListDB(list, c.whence, c.offset), c.cursor) << c.whence << " " << c.offset;
    sNumFuzzyListDB(list, &count);
    EXPECT_EQ(count, c.count) << c.whence << " " << c.offset;
  }
  EXPECT_NE(messages(), "") << "of the last one";
  sCloseFuzzyListDB(list);

  list = sFindFuzzyWordsDB(sea, "whale", 2147483647, 0);
  sWORDtag word{};
  EXPECT_EQ(sGetFuzzyListDB(list, &word), 1) << "any number at a time";
  sCloseFuzzyListDB(list);
}

// A text is shown piece by piece, and a word goes over the end of one.
TEST_F(Cursors, GoThroughPiecesOfAText) {
  sDatabase* sea = makeWith("sea", {"a bird whale fish cod whale"});
  ASSERT_EQ(sSearchDB(sea, "whale", 0), 1);
  unsigned position = 0;
  int length = 0;
  std::string places;
  // The seven bytes of the TEXT line come first, so the words start at 14 and 29, the last bytes
  // of the pieces 0 to 14 and 15 to 29. Each must be told once, in the piece where it starts. The
  // position carries over to the next piece, while advanced starts again from 0.
  for (int piece = 0; piece < 3; ++piece) {
    int advanced = 0;
    while (sLocateDocHitsDB(sea, 1, 1, 0, 15, &position, &length, &advanced) == 2) {
      places += std::to_string(position) + "=" + std::to_string(piece) + "+" + std::to_string(advanced) + " ";
    }
    EXPECT_EQ(position, 15U * static_cast<unsigned>(piece + 1));
    EXPECT_EQ(advanced, 15);
  }
  EXPECT_EQ(places, "14=0+14 29=1+14 ");
}

TEST_F(Cursors, LeadToSearchesOfTheApplication) {
  sDatabase* sea = makeWith("sea", {"whale", "ship"});
  sHISTORYtag entry{};
  // std::string::copy writes no closing zero. It is there because entry was zeroed.
  std::string("whale").copy(entry.query, sizeof entry.query);
  entry.database = sea;
  EXPECT_EQ(sAddHistory(environment_, &entry), 1);
  EXPECT_EQ(sSearchDB(sea, "Q_1", 0), 1);
  entry.number = 1;
  // With this value the entry no longer serves as a search, so Q_1 finds nothing.
  entry.value = 5;
  EXPECT_EQ(sUpdHistory(environment_, &entry), 1);
  EXPECT_EQ(sSearchDB(sea, "Q_1", 0), 0) << "it is something else";
}

TEST_F(Cursors, LeadToTheLinesThatAreDisplayedNow) {
  sDatabase* sea = make("sea", "author (DS)\ntext (DS)\n");
  write("sea.txt", "-AUTHOR-Ahab\n-TEXT-a\nwhale\n-ENDDOC-\n");
  add(sea, {"sea.txt"});
  ASSERT_EQ(sSearchDB(sea, "whale", 0), 1);
  sHighlighter* highlighter = sCreateHighlighterDB(sea, "whale", 0);
  for (const int line : {2, 1}) {
    sHIGHLIGHTtag highlight{};
    EXPECT_EQ(sGetDocHighlights(highlighter, 1, 0, &highlight, 0, 1), 1);
    EXPECT_EQ(highlight.line, line);
    EXPECT_EQ(sSeekToDocDB(sea, 1, nullptr), 1);
    EXPECT_EQ(sJmpDocDB(sea, 1), 2);
    EXPECT_EQ(sTellDocLineDB(sea, 0), line);
    EXPECT_EQ(sSetOptDB(sea, "NODISPLAY:author"), 1);
  }
  sFreeHighlighter(highlighter);
}

TEST_F(Cursors, KnowTheWordsOfAnEarlierSearch) {
  sDatabase* sea = makeWith("sea", {"whale ship"});
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 1);
  // The query names whale only through Q_1, yet the word must still be marked.
  EXPECT_EQ(sSearchDB(sea, "Q_1 ship", 0), 1);
  int start = 0, end = 0;
  EXPECT_EQ(sHighLightDB(sea, "a whale", &start, &end), 1);
  EXPECT_EQ(end, 7);
}

TEST_F(Cursors, ChangeTheSameFieldOfAllDatabases) {
  // The field author is the second in sea but the first in land, so the change has to go by name.
  // Using one number for both would change text in one of them.
  sDatabase *sea = make("sea", "text (DS)\nauthor (DS)\nyear (DS)\n"),
            *land = make("land", "author (DS)\ntext (DS)\n");
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(environment_, nullptr, nullptr, 0, &status), 1);
  sFLDtag field{};
  EXPECT_EQ(sFindFldDB(status.handle, "author", &field), 1);
  field.search = 0;
  EXPECT_EQ(sModFldDB(status.handle, &field), 1);
  for (sDatabase* database : {sea, land}) {
    EXPECT_EQ(sFindFldDB(database, "author", &field), 1);
    EXPECT_EQ(field.search, 0);
    EXPECT_EQ(sFindFldDB(database, "text", &field), 1);
    EXPECT_EQ(field.search, 1);
  }
  // There are three different field names in all, so 0 and 4 lie just outside the valid numbers.
  for (const int number : {0, 4}) {
    field.number = number;
    messages();
    EXPECT_EQ(sModFldDB(status.handle, &field), 0);
    EXPECT_NE(messages().find("Invalid field id"), std::string::npos) << number;
  }
}

TEST_F(Cursors, NameNoClosedDatabaseInTheHistory) {
  sDatabase* sea = makeWith("sea", {"whale"});
  sHISTORYtag entry{};
  entry.query[0] = 'a';
  EXPECT_EQ(sAddHistory(environment_, &entry), 0);
  entry.database = sea;
  EXPECT_EQ(sAddHistory(environment_, &entry), 1);
  EXPECT_EQ(sGetHistory(environment_, &entry), 1);
  EXPECT_EQ(sCloseDB(sea), 1);
  // The entry outlives its database but can no longer be changed with the closed handle. When read
  // again it has a null database, and the refused calls have added nothing, so one entry remains.
  EXPECT_EQ(sUpdHistory(environment_, &entry), 0);
  EXPECT_EQ(sDelDBL(environment_, "sea"), 1);
  EXPECT_EQ(sAddHistory(environment_, &entry), 0) << "an application may still have its handle";
  EXPECT_EQ(sSeekHistory(environment_, QOSEEK_SET, 0), 1);
  EXPECT_EQ(sGetHistory(environment_, &entry), 1);
  EXPECT_EQ(entry.database, nullptr);
  EXPECT_EQ(sNumHistory(environment_), 1);
}

}  // namespace
