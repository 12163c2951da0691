// Clients and their databases, through the public header alone.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <limits>
#include <string>
#include <vector>

#include "engine/api/fyn24b.h"
#include "engine/api/testing/apitest.h"

namespace {

// Drives the library as an application would: tests write small texts into a directory, make
// databases there, add the texts and compare hits, ids, marks and messages with what the texts
// must give. Ids count from 1 in the order of adding. Changes go through sStartTransDB, calls that
// add or delete, sProcessTransDB and sCommitTransDB, or end with sAbortTransDB. messages() hands
// over what the client was told and starts anew, so its place among the calls matters. Several
// tests put other files under a database that is open, or change it through a second client, and
// expect the first handle to follow.
TEST_F(ApiDatabaseTest, LeadsFromATextToItsLineWithTheHitMarked) {
  write("whale.txt", "Call me Ishmael.\nThe white whale swims.\n");
  write("bread.txt", "White bread\n");
  sDatabase* database = make("sea");
  add(database, {"whale.txt", "bread.txt"});

  EXPECT_EQ(sSearchDB(database, "white whale", 1), 1) << messages();
  unsigned docid = 0;
  EXPECT_EQ(sGetHitDocidDB(database, &docid), database);
  EXPECT_EQ(docid, 1U);
  EXPECT_EQ(sGetHitDocidDB(database, &docid), nullptr);

  ASSERT_EQ(sSeekToDocDB(database, 1, nullptr), 1) << messages();
  std::vector<std::string> lines;
  char line[100];
  int start = 0, end = 0;
  while (sGetDocLineDB(database, 0, line, sizeof line) > 0) {
    std::string text(line);
    if (sHighLightDB(database, line, &start, &end)) {
      text.insert(static_cast<std::size_t>(end), "]").insert(static_cast<std::size_t>(start), "[");
    }
    lines.push_back(text);
  }
  EXPECT_EQ(lines, (std::vector<std::string>{"Call me Ishmael.\n", "The [white] whale swims.\n"}));
}

TEST_F(ApiDatabaseTest, ShowsTheSignsOfAPlainText) {
  // «mot»: £5, 20°C, 3×4, and quotation marks as Windows writes them.
  const std::string text = "\253mot\273: \2435, 20\260C, 3\3274, \223a\224\n";
  write("signs.txt", text);
  // Has the same words and numbers without their signs. If a sign were dropped from a query,
  // "20\260C" could find the 20 here and the result would no longer be "1" alone.
  write("other.txt", "Word, 20, 3\n");
  sDatabase* database = make("signs");
  add(database, {"signs.txt", "other.txt"});
  char line[100];
  ASSERT_EQ(sSeekToDocDB(database, 1, nullptr), 1) << messages();
  EXPECT_EQ(sGetDocLineDB(database, 0, line, sizeof line), 1);
  EXPECT_EQ(line, text);
  for (const char* query : {"mot", "\253mot\273", "\2435", "20\260C", "4", "3\3274"}) {
    EXPECT_EQ(find(database, query), "1") << query;
  }
}

TEST_F(ApiDatabaseTest, ServesManyClientsOneAfterAnother) {
  for (int i = 0; i < 100; ++i) {
    sINITtag other{};
    // Other low bits in the version do no harm, while the 0x17000000 below is refused.
    other.version = FYN24B_VERSION | 0x1234;
    // A client starts although the directories it names are none of the test's.
    sEnvironment* second = sInit("elsewhere", nullptr, "elsewhere", &other);
    ASSERT_NE(second, nullptr) << messages();
    EXPECT_EQ(sQuit(second), 1);
  }
  sINITtag old{};
  old.version = 0x17000000;
  // No client comes into being here, so the message can only take the callback from the structure
  // that was passed in.
  old.internalCallback = client_.internalCallback;
  EXPECT_EQ(sInit(FYN_RESOURCES, nullptr, "/tmp", &old), nullptr);
  EXPECT_EQ(messages(), "Versions don't match, FYN library out of date.\n");
  // Without a structure there is no callback either, hence no message.
  EXPECT_EQ(sInit(FYN_RESOURCES, nullptr, "/tmp", nullptr), nullptr);
  EXPECT_EQ(messages(), "");

  // 48 characters and the zero at the end.
  char version[49];
  EXPECT_EQ(sGetVersion(environment_, version), 1);
  EXPECT_EQ(std::strlen(version), 48U) << version;
}

// From the working directory, as a program is started: "letters/sea".
TEST_F(ApiDatabaseTest, FindsWhatLiesBesideADatabaseByItsRelativePath) {
  write("sea.def", "text (DS)\nauthor (DS)\n");
  write("one.txt", "-AUTHOR-Ahab\n-ENDDOC-\n");
  sDBSTATtag status{};
  std::strcpy(status.name, "sea");
  // string::copy writes no zero. The structure was zeroed and the last place is left free, so the
  // path ends properly even when it is cut.
  std::filesystem::relative(directory_.path("sea")).string().copy(status.path, sizeof status.path - 1);
  ASSERT_EQ(sCreateDB(environment_, nullptr, &status), 1) << messages();
  add(status.handle, {"one.txt"});
  EXPECT_EQ(sSearchDB(status.handle, "ahab @author", 0), 1) << messages();
}

// The names given here are relative, and the working directory changes while they are in use. The
// partition adds a second file, sea.dic, which must be found from the old directory as well.
TEST_F(ApiDatabaseTest, KeepsTheDirectoryThatADatabaseWasOpenedIn) {
  write("sea.def", "text (DS)\npartition = sea.dic DIC\n");
  write("one.txt", "white whale\n");
  // The working directory belongs to the whole process, so it is put back at the end for the tests
  // that follow.
  const std::filesystem::path before = std::filesystem::current_path();
  std::filesystem::current_path(directory_.path());
  sDBSTATtag status{};
  std::strcpy(status.name, "sea");
  EXPECT_EQ(sCreateDB(environment_, nullptr, &status), 1) << messages();
  // This client learns the relative name of its list before the change and writes it after. The
  // file must still land in the directory of the test.
  sEnvironment* other = sInit(".", "list", ".", &client_);
  std::filesystem::current_path("/");
  EXPECT_EQ(sAddDBL(other, "sea", nullptr, nullptr), 1);
  EXPECT_EQ(sWriteDBL(other), 1);
  EXPECT_EQ(sQuit(other), 1);
  EXPECT_TRUE(std::filesystem::exists(directory_.path("list")));
  add(status.handle, {"one.txt"});
  EXPECT_EQ(sSearchDB(status.handle, "whale", 0), 1);
  EXPECT_EQ(sSeekToDocDB(status.handle, 1, nullptr), 1);
  int result = 0;
  sTRANStag* transaction = sStartTransDB(status.handle, 1, &result);
  EXPECT_TRUE(std::filesystem::exists(directory_.path("sea.lck")));
  EXPECT_EQ(sAbortTransDB(transaction), 1);
  EXPECT_EQ(sGetStatDB(status.handle, &status), 1);
  // The status gives the path as the application wrote it, not the full one that is used inside.
  EXPECT_STREQ(status.path, "sea");
  EXPECT_EQ(sDelIndexDB(environment_, "sea"), 1) << "where it was opened";
  EXPECT_FALSE(std::filesystem::exists(directory_.path("sea.db")));
  std::filesystem::current_path(before);
  EXPECT_EQ(messages(), "");
}

// Any of these may be the first to meet new files, with things of the old ones in its hands.
TEST_F(ApiDatabaseTest, FollowsFilesThatOthersPutInTheirPlace) {
  write("whale.txt", "white whale\n");
  sDatabase* sea = make("sea");
  add(sea, {"whale.txt"});
  char line[100];
  const int order = 0;
  // Each entry gets a round of its own, in which it is the first call after the files were
  // replaced. The one that adds a document must stay last: every round starts by expecting one
  // hit.
  const std::function<void()> calls[] = {
      [&] { sSeekToDocDB(sea, 1, nullptr); },
      [&] { sSeekToDocHdrDB(sea, 1); },
      [&] { sGetDocHdrLineDB(sea, 0, line, sizeof line); },
      [&] { sJmpDocDB(sea, 1); },
      [&] { sNumDocHitsDB(sea, 1); },
      [&] { sSortHitsByFieldsDB(sea, "text", &order, 1); },
      [&] { sExpandDB(sea, "whale", 10); },
      [&] { sFreeHighlighter(sCreateHighlighterDB(sea, "whale", 0)); },
      [&] { sReinitEnv(environment_); },
      [&] { sSearchDB(sea, "whale", 0); },
      [&] { add(sea, {"whale.txt"}); },
  };
  for (const auto& call : calls) {
    SCOPED_TRACE(&call - calls);
    // These three calls load the handle with things of the old file: hits, an open document and
    // its header.
    EXPECT_EQ(sSearchDB(sea, "whale", 0), 1) << messages();
    EXPECT_EQ(sSeekToDocDB(sea, 1, nullptr), 1);
    EXPECT_EQ(sSeekToDocHdrDB(sea, 1), 1);
    // Copying and then renaming gives a new file with the same content, and there is no moment
    // without a sea.db.
    std::filesystem::copy_file(directory_.path("sea.db"), directory_.path("new"));
    std::filesystem::rename(directory_.path("new"), directory_.path("sea.db"));
    call();
  }
  EXPECT_EQ(find(sea, "whale"), "1 2");
}

// Many commits in a second run ahead of the clock: then the times of others come once more.
TEST_F(ApiDatabaseTest, FollowsABackupThatIsCopiedOverItsFile) {
  // Opens the same files through a client of its own, adds one text that consists of the given
  // word, and commits. The handle sea learns of it only from the files.
  const auto commitElsewhere = [this](const char* word) {
    write(word, word);
    sEnvironment* other = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client_);
    sDBSTATtag status{};
    EXPECT_EQ(sAddDBL(other, "sea", directory_.path("sea").c_str(), nullptr), 1);
    EXPECT_EQ(sOpenDB(other, "sea", nullptr, 1, &status), 1) << messages();
    add(status.handle, {word});
    EXPECT_EQ(sQuit(other), 1);
  };
  sDatabase* sea = make("sea");
  // Five documents, then a backup. "wrong" becomes document 6, the backup takes it back, and
  // "right" becomes document 6 again. Both states have had six commits and as many documents, so
  // such numbers can't tell them apart.
  for (int i = 0; i < 5; ++i) commitElsewhere("old");
  const std::string backup = directory_.read("sea.db");
  commitElsewhere("wrong");
  EXPECT_EQ(find(sea, "wrong"), "6");
  write("sea.db", backup);
  commitElsewhere("right");
  EXPECT_EQ(find(sea, "wrong"), "");
  // A commit through the old handle must build on the new state: if it used what it remembered,
  // "right" would be lost.
  add(sea, {"old"});
  EXPECT_EQ(find(sea, "right"), "6");
}

// The message about the definition file comes when the old main file is open, and the others aren't yet.
TEST_F(ApiDatabaseTest, FollowsABackupWhoseMainFileTakesItsNameLast) {
  write("whale.txt", "white whale\n");
  sDatabase* sea = make("sea", "text (DS)\npartition = sea.dic DIC\n");
  add(sea, {"whale.txt"});
  // The backup has one document in both files; the database then goes on to two.
  std::filesystem::copy_file(directory_.path("sea.db"), directory_.path("backup.db"));
  std::filesystem::copy_file(directory_.path("sea.dic"), directory_.path("backup.dic"));
  add(sea, {"whale.txt"});

  write("sea.def", "text (DS)\npartition = sea.dic DIC\nnonsense\n");
  // The callback can't capture anything, so it finds the paths in statics.
  static std::string from, to;
  from = directory_.path("backup.db");
  to = directory_.path("sea.db");
  sINITtag client = client_;
  // The line "nonsense" in the definition file brings a warning when the database is opened anew,
  // and that is the moment at which the main file is changed. After the first time the backup is
  // gone, and further warnings do nothing.
  client.warningCallback = [](char*) {
    if (std::filesystem::exists(from)) std::filesystem::rename(from, to);
  };
  ASSERT_EQ(sModEnv(environment_, &client), 1);
  // The dictionary is already the old one while the main file is still the new one, until the
  // callback completes the pair.
  std::filesystem::rename(directory_.path("backup.dic"), directory_.path("sea.dic"));
  // "1" is the answer of the backup. The main file with two documents must not be read together
  // with the older dictionary.
  EXPECT_EQ(find(sea, "whale"), "1");
  // Shows that the callback ran; otherwise the test would prove nothing.
  EXPECT_FALSE(std::filesystem::exists(from));
  EXPECT_EQ(messages(), "");
}

// Each message brings another main file, at first one that belongs to the dictionary.
TEST_F(ApiDatabaseTest, EndsItsSearchWhenOthersReplaceFilesForEver) {
  write("whale.txt", "white whale\n");
  sDatabase* sea = make("sea", "text (DS)\npartition = sea.dic DIC\n");
  add(sea, {"whale.txt"});
  write("sea.def", "text (DS)\npartition = sea.dic DIC\nnonsense\n");
  static std::string file;
  file = directory_.path("sea.db");
  sINITtag client = client_;
  // Every warning puts a fresh copy of the main file in place, so whoever opens the database anew
  // and is warned finds it replaced once more.
  client.warningCallback = [](char*) {
    std::filesystem::copy_file(file, file + "new");
    std::filesystem::rename(file + "new", file);
  };
  // In the first round the main file fits the dictionary, and the search must succeed in spite of
  // the changes. In the second an older main file is written back after a commit, the two never
  // fit, and the search must give up with -1.
  for (const bool belongs : {true, false}) {
    const std::string before = directory_.read("sea.db");
    if (!belongs) add(sea, {"whale.txt"});
    write("sea.db", before);
    ASSERT_EQ(sModEnv(environment_, &client), 1);
    // Called by hand once, so that the search finds a new file from the start.
    client.warningCallback(nullptr);
    EXPECT_EQ(sSearchDB(sea, "whale", 0), belongs ? 1 : -1);
    // The usual callbacks come back, or adding in the next round would set off replacements too.
    ASSERT_EQ(sModEnv(environment_, &client_), 1);
  }
}

TEST_F(ApiDatabaseTest, ForgetsFieldsThatADatabaseMadeAnewLacks) {
  write("one.txt", "-AUTHOR-Ahab\n-ENDDOC-\n");
  sDatabase *sea = make("sea", "text (DS)\nauthor (DS)\n"), *other = make("other", "text (DS)\n");
  add(sea, {"one.txt"});
  // Closed first, since its main file is about to become that of sea.
  ASSERT_EQ(sCloseDB(other), 1);
  write("sea.def", "text (DS)\n");
  std::filesystem::rename(directory_.path("other.db"), directory_.path("sea.db"));
  add(sea, {"one.txt"});
  EXPECT_EQ(sNumFldDB(sea), 1);
  // The definition no longer knows AUTHOR, so the name is found in the text field. The new file
  // had no documents, hence id 1.
  EXPECT_EQ(find(sea, "ahab @text"), "1");
}

// They are as whoever opens the database now finds them, but for what the application has changed.
TEST_F(ApiDatabaseTest, ReadsTheSettingsOfNewFiles) {
  write("one.txt", "-AUTHOR-Ahab\n-ENDDOC-\n");
  // year stands between the two old fields, so author moves from the second place to the third. An
  // option that the application set for author must go by the name and not by the number.
  const std::string definition =
      "text (DS)\nyear (D)\nauthor (DS)\nFieldList = people author\nHIDE_FIELDS = Y\n";
  sDatabase* sea = make("sea", "text (DS)\nauthor (DS)\nFieldList = people author\n");
  sDatabase* other = make("other", definition);
  add(other, {"one.txt"});
  ASSERT_EQ(sCloseDB(other), 1);
  // The client's default is 1 and the database is then set to 0. After the files change, 0 shows
  // that the application's own setting won over the default.
  client_.queryStemming = 1;
  EXPECT_EQ(sModEnv(environment_, &client_), 1);
  sDBSTATtag status{};
  EXPECT_EQ(sGetStatDB(sea, &status), 1);
  status.queryStemming = 0;
  EXPECT_EQ(sModDB(sea, &status), 1);
  EXPECT_EQ(sSetOptDB(sea, "NOSEARCH:author"), 1);
  add(sea, {});  // the commit stores them, and they stay his

  write("sea.def", definition);
  std::filesystem::rename(directory_.path("other.db"), directory_.path("sea.db"));
  EXPECT_EQ(find(sea, "ahab @people"), "1");
  EXPECT_EQ(sGetStatDB(sea, &status), 1);
  // This one was never touched by the application, so it comes from the new definition.
  EXPECT_EQ(status.hideFieldLabels, 1);
  EXPECT_EQ(status.queryStemming, 0);
  sFLDtag author{};
  EXPECT_EQ(sFindFldDB(sea, "author", &author), 1);
  EXPECT_EQ(author.search, 0);
}

// Whoever stores an option stores all marks of the definition file with it.
TEST_F(ApiDatabaseTest, KeepsItsOptionsWhenOthersCommitTheirs) {
  sDatabase* sea = make("sea", "text (DS)\n");
  EXPECT_EQ(sSetOptDB(sea, "NODISPLAY:text"), 1);
  EXPECT_EQ(sSetOptDB(sea, "AUTOSTEM:1"), 1);
  add(sea, {});
  sEnvironment* other = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client_);
  EXPECT_EQ(sAddDBL(other, "sea", directory_.path("sea").c_str(), nullptr), 1);
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(other, "sea", nullptr, 1, &status), 1) << messages();
  // The other client stores the opposite of what was set through sea. After its commit the first
  // handle must still have its own two options.
  EXPECT_EQ(sSetOptDB(status.handle, "AUTOSTEM:0"), 1);
  add(status.handle, {});
  EXPECT_EQ(sQuit(other), 1);

  // There are no documents, so nothing is found; the search makes sea meet the commit of the other
  // client before its settings are read.
  EXPECT_EQ(find(sea, "whale"), "");
  sFLDtag text{};
  EXPECT_EQ(sFindFldDB(sea, "text", &text), 1);
  EXPECT_EQ(text.display, 0);
  EXPECT_EQ(sGetStatDB(sea, &status), 1);
  EXPECT_EQ(status.queryStemming, 1);
}

// What an application holds of the old files ends with them.
TEST_F(ApiDatabaseTest, MarksAndListsNothingOfFilesThatWereReplaced) {
  write("whale.txt", "white whales and a whale\n");
  sDatabase* sea = make("sea");
  add(sea, {"whale.txt"});
  sHighlighter* highlighter = sCreateHighlighterDB(sea, "whale+", 0);
  sFuzzyList* words = sFindFuzzyWordsDB(sea, "whale", 1, 0);
  sHIGHLIGHTtag found[9];
  EXPECT_EQ(sGetDocHighlights(highlighter, 1, 0, found, 0, 9), 2) << messages();
  // Two rounds, because the first call that meets the new files changes what the handle holds. The
  // highlighter is tried after one replacement, the word list after another.
  for (int i = 0; i < 2; ++i) {
    std::filesystem::copy_file(directory_.path("sea.db"), directory_.path("new"));
    std::filesystem::rename(directory_.path("new"), directory_.path("sea.db"));
    if (i == 0) {
      EXPECT_EQ(sGetDocHighlights(highlighter, 1, 0, found, 0, 9), -1);
    } else {
      EXPECT_EQ(sSeekFuzzyListDB(words, QOSEEK_SET, 2), 1) << "the one that was there already";
    }
  }
  sFreeHighlighter(highlighter);
  sCloseFuzzyListDB(words);
  std::filesystem::copy_file(directory_.path("sea.db"), directory_.path("new"));
  std::filesystem::rename(directory_.path("new"), directory_.path("sea.db"));
  words = sFindFuzzyWordsDB(sea, "whale", 1, 0);
  EXPECT_NE(words, nullptr) << "those of the new files";
  sCloseFuzzyListDB(words);

  // WHITE, WHALES and WHALE; "and" and "a" are not in the dictionary.
  EXPECT_EQ(sNumDictDB(sea), 3);
  std::filesystem::remove(directory_.path("sea.db"));
  // The handle is still open, but without its main file it has no words to count.
  EXPECT_EQ(sNumDictDB(sea), 0);
}

TEST_F(ApiDatabaseTest, TakesNoBlankLinesForADocument) {
  // The first marker ends a document with a word, the second one that is blank but closed
  // explicitly, which counts. The blank lines behind it have no marker and make no third.
  write("two.txt", "-TEXT-\nwhale\n-ENDDOC-\n\n-ENDDOC-\n\r\n \n");
  sDatabase* sea = make("sea");
  add(sea, {"two.txt"});
  EXPECT_EQ(sNumDLDB(sea), 2);
}

TEST_F(ApiDatabaseTest, TakesIdsOfTheApplication) {
  write("one.txt", "white whale\n");
  sDatabase* sea = make("sea");
  // The largest id is 2147483646, one below the largest int.
  const int highest = std::numeric_limits<int>::max() - 1;
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  ASSERT_NE(transaction, nullptr) << messages();
  // The ids come in no order, with wide gaps between them.
  for (const int docid : {20261223, 3, highest}) EXPECT_EQ(sAddFileAtDB(transaction, "one.txt", docid), 1);
  EXPECT_EQ(messages(), "");
  // 3 was given in this very transaction; -3, 2147483647 and 0 lie outside the range. Each is
  // refused with a message, and the transaction stays usable.
  for (const int docid : {3, -3, highest + 1, 0}) {
    EXPECT_EQ(sAddFileAtDB(transaction, "one.txt", docid), 0) << docid;
    EXPECT_NE(messages(), "") << docid;
    EXPECT_EQ(transaction->state, 0) << "the rest can still be added after " << docid;
  }
  EXPECT_EQ(sProcessTransDB(transaction), 1) << messages();
  EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1) << messages();
  // A word, everything, and a negation. The last must count the three documents that exist and not
  // the ids in the gaps.
  for (const char* query : {"whale", "*", "not ship"}) {
    EXPECT_EQ(sSearchDB(sea, query, 0), 3) << query;
    // Hits that aren't ranked come with the highest id first.
    for (const int docid : {highest, 20261223, 3}) {
      unsigned found = 0;
      EXPECT_EQ(sGetHitDocidDB(sea, &found), sea);
      EXPECT_EQ(found, static_cast<unsigned>(docid)) << query;
    }
  }
  EXPECT_EQ(sVerifyDB(sea, sVerifyPostings, nullptr, 0, 1), 0) << messages();
  transaction = sStartTransDB(sea, 1, &result);
  // Without an id from the caller the next one would have to follow the highest, and none is left.
  // An id in a gap can still be named, as the next call shows.
  EXPECT_EQ(sAddFileDB(transaction, "one.txt"), 0);
  EXPECT_NE(messages().find("are used up"), std::string::npos);
  EXPECT_EQ(sAddFileAtDB(transaction, "one.txt", 4), 1) << messages();
  EXPECT_EQ(sAbortTransDB(transaction), 1);
}

TEST_F(ApiDatabaseTest, KnowsDatabasesByName) {
  make("sea");
  EXPECT_EQ(sAddDBL(environment_, "my letters", directory_.path("my letters").c_str(), nullptr), 1);
  // Names in the list are compared without regard to case, so this is a second "sea".
  EXPECT_EQ(sAddDBL(environment_, "SEA", "sea", nullptr), 0);
  EXPECT_NE(messages(), "");
  EXPECT_EQ(sAddDBL(environment_, std::string(100, 'n').c_str(), "n", nullptr), 0);
  EXPECT_EQ(sNumDBL(environment_), 2);
  EXPECT_EQ(sWriteDBL(environment_), 1) << messages();
  ASSERT_EQ(sQuit(environment_), 1);

  // The new client reads the list that sWriteDBL has stored. It takes the place of the old one in
  // the fixture.
  environment_ =
      sInit(FYN_RESOURCES, directory_.path("databases").c_str(), directory_.path().c_str(), &client_);
  EXPECT_EQ(client_.numDatabases, 2);
  char name[100], path[240];
  // 7 is neither answer, so the 0 below must have been written by the call.
  int isOpen = 7;
  EXPECT_EQ(sSeekDBL(environment_, QOSEEK_END, 0), 1);
  EXPECT_EQ(sGetNameDBL(environment_, name, path, &isOpen), 1);
  EXPECT_STREQ(name, "my letters");
  EXPECT_EQ(path, directory_.path("my letters"));
  EXPECT_EQ(isOpen, 0);
  // Reading moved the cursor behind the last entry.
  EXPECT_EQ(sGetNameDBL(environment_, name, path, &isOpen), 0);

  sDBSTATtag status{};
  EXPECT_EQ(sOpenDB(environment_, "Sea", nullptr, 0, &status), 1) << messages();
  EXPECT_STREQ(status.language, "english");
  EXPECT_EQ(status.isOpen, 1);
  EXPECT_EQ(sOpenDB(environment_, "Sea", nullptr, 1, &status), 0) << "it is open for reading";
  EXPECT_EQ(sDelDBL(environment_, "Sea"), 0) << "here the case counts";
  EXPECT_EQ(sDelIndexDB(environment_, "Sea"), 1) << messages();
  EXPECT_FALSE(std::filesystem::exists(directory_.path("sea.db")));
  EXPECT_EQ(sDelDBL(environment_, "sea"), 1);
  EXPECT_EQ(sNumDBL(environment_), 1);
}

TEST_F(ApiDatabaseTest, ChangesDocumentsAndTellsWhereTheyAre) {
  write("one.txt", "A whale\n");
  write("two.txt", "A shark\n");
  write("three.txt", "A squid\n");
  sDatabase* database = make("sea");
  add(database, {"one.txt", "two.txt"});

  int result = 0;
  sTRANStag* transaction = sStartTransDB(database, 1, &result);
  ASSERT_NE(transaction, nullptr);
  EXPECT_EQ(sStartTransDB(database, 0, &result), nullptr);
  // The second transaction is refused, and the reason comes through the result argument.
  EXPECT_EQ(result, 2);
  EXPECT_EQ(sCloseDB(database), 0) << "while it is in a transaction";
  EXPECT_EQ(sAddFileDB(transaction, "missing.txt"), 0);
  EXPECT_EQ(transaction->code, 1003);
  // Names of files do count the case: nothing is deleted here, and the call still succeeds. The
  // two deletions counted below are others.
  EXPECT_EQ(sDelFileDB(transaction, "ONE.TXT"), 1) << "it would be another file";
  EXPECT_EQ(sDelFileDB(transaction, "two.txt"), 1) << messages();
  EXPECT_EQ(sDelRecordDB(transaction, 2), 0) << "it has gone already";
  EXPECT_TRUE(messages().ends_with("\nDocument 2 was already handled in this transaction."));
  // With 1 as the last argument the new text is also appended to the document's file. The refused
  // repetition must not append it again, as the content of one.txt shows.
  EXPECT_EQ(sUpdRecordFromDB(transaction, 1, "three.txt", 1), 1) << messages();
  EXPECT_EQ(sUpdRecordFromDB(transaction, 1, "three.txt", 1), 0) << "it was handled already";
  EXPECT_EQ(directory_.read("one.txt"), "A whale\nA squid\n");
  EXPECT_EQ(sDelRecordDB(transaction, 1), 0) << "it was handled already";
  // The first name is the container and the second the source: the shark is appended to three.txt
  // and becomes a document there.
  EXPECT_EQ(sAddIntoFileDB(transaction, "three.txt", "two.txt"), 1) << messages();
  EXPECT_EQ(sProcessTransDB(transaction), 1) << messages();
  sTRANSSTATtag counts{};
  EXPECT_EQ(sCommitTransDB(transaction, &counts), 1) << messages();
  // Added are the new version of document 1 and the shark; deleted are the old version of 1 and
  // document 2.
  EXPECT_EQ(counts.recordsAdded, 2);
  EXPECT_EQ(counts.recordsDeleted, 2);

  EXPECT_EQ(sSearchDB(database, "whale", 0), 0) << "the text that was replaced";
  // Only document 1. three.txt begins with the squid too, but document 3 is just the part that was
  // appended.
  EXPECT_EQ(sSearchDB(database, "squid", 0), 1);
  EXPECT_EQ(sSearchDB(database, "shark", 0), 1);
  unsigned docid = 0;
  sGetHitDocidDB(database, &docid);
  EXPECT_EQ(docid, 3U) << "ids are not given again";
  sSTORAGEKEYtag keys{};
  EXPECT_EQ(sGetDocKeysDB(database, 3, &keys), 1);
  EXPECT_STREQ(keys.cntnr, "three.txt");
  EXPECT_EQ(sGetDocKeysDB(database, 2, &keys), 0);
  // one.txt and three.txt; nothing is left of two.txt.
  EXPECT_EQ(sNumCntnrDB(database), 2);

  std::FILE* copy = std::fopen(directory_.path("copy").c_str(), "wb");
  EXPECT_EQ(sWriteDoc(database, 1, copy), 1) << messages();
  std::fclose(copy);
  // Just the part of one.txt that belongs to document 1, without the whale in front of it.
  EXPECT_EQ(directory_.read("copy"), "A squid\n");
}

// Each by its name, however many there are.
TEST_F(ApiDatabaseTest, TakesManyFilesOutInTime) {
  constexpr int files = 4'000;
  sDatabase* sea = make("sea");
  // Calls the function for all 4000 names in one transaction and returns the processor time of
  // these calls alone; processing and committing are not measured.
  const auto change = [sea](int (*function)(sTRANStag*, const char*)) {
    int result = 0;
    sTRANStag* transaction = sStartTransDB(sea, 1, &result);
    const std::clock_t begin = std::clock();
    for (int i = 0; i < files; ++i)
      EXPECT_EQ(function(transaction, std::to_string(i).c_str()), 1) << messages();
    const std::clock_t time = std::clock() - begin;
    EXPECT_EQ(sProcessTransDB(transaction), 1) << messages();
    EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1) << messages();
    return time;
  };
  for (int i = 0; i < files; ++i) write(std::to_string(i), "whale\n");
  const std::clock_t added = change(sAddFileDB);
  // Names such as "un17" were never added. Deleting them succeeds, and it must not be slow either.
  const auto removeUnknown = [](sTRANStag* transaction, const char* file) {
    return sDelFileDB(transaction, (std::string("un") + file).c_str());
  };
  // Measured against adding on the same machine, so that the limit doesn't depend on its speed. A
  // walk through all files for each name would grow with the square of their number.
  EXPECT_LT(change(removeUnknown), 5 * added);
  EXPECT_LT(change(sDelFileDB), 5 * added);
  EXPECT_EQ(sNumDLDB(sea), 0);
}

TEST_F(ApiDatabaseTest, RanksHitsAndRemembersSearches) {
  write("one.txt", "whale whale whale whale\n");
  write("two.txt", "whale and many other words that make it long, such as bread and butter\n");
  write("three.txt", "whale whale\n");
  sDatabase *sea = make("sea"), *land = make("land");
  add(sea, {"one.txt", "two.txt"});
  add(land, {"three.txt", "one.txt"});

  sDBSTATtag all{};
  // Without a name this opens all databases of the client as one.
  ASSERT_EQ(sOpenDB(environment_, nullptr, nullptr, 0, &all), 1);
  EXPECT_EQ(sSearchDB(all.handle, "whale", 1), 4);
  std::vector<int> scores(4);
  EXPECT_EQ(sBarDB(all.handle, scores.data(), 4), 4);
  EXPECT_TRUE(std::ranges::is_sorted(scores, std::greater())) << scores[0] << " " << scores[3];
  // The end with 0 is the last hit, the one with the lowest score.
  EXPECT_EQ(sSeekToHitNumDB(all.handle, QOSEEK_END, 0), 1);
  unsigned docid = 0;
  EXPECT_EQ(sGetHitDocidDB(all.handle, &docid), sea);
  EXPECT_EQ(docid, 2U) << "the long one";

  // Gives the whale search in sea a name, Q_1, that later queries can use. Its two documents
  // without the one about bread leave one.
  EXPECT_EQ(sSaveAsHitsDB(sea), 1);
  EXPECT_EQ(sSearchDB(sea, "bread", 1), 1);
  EXPECT_EQ(sSearchDB(sea, "Q_1 not bread", 1), 1) << messages();
  // The search in all databases left an entry for sea and one for land; with the two that followed
  // in sea that makes 4.
  EXPECT_EQ(sNumHistory(environment_), 4);
  sHISTORYtag entry{};
  EXPECT_EQ(sGetHistory(environment_, &entry), 1);
  EXPECT_STREQ(entry.query, "whale");
  EXPECT_EQ(entry.hitCount, 2);
  EXPECT_EQ(entry.saved, 1);
  EXPECT_EQ(entry.database, sea);
  EXPECT_EQ(sSaveHistory(environment_, directory_.path("history").c_str()), 1);
  EXPECT_EQ(sClearHistory(environment_), 1);
  // The history was cleared, so the four entries can only come from the file.
  EXPECT_EQ(sRestoreHistory(environment_, directory_.path("history").c_str()), 1) << messages();
  EXPECT_EQ(sNumHistory(environment_), 4);

  // Limits searches to no documents until the limit is lifted again.
  EXPECT_EQ(sSetDomainNullDB(sea), 1);
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 0);
  EXPECT_EQ(sSetDomainAllDB(sea), 1);
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 2);
}

TEST_F(ApiDatabaseTest, ShowsFieldsAndWords) {
  write("one.txt", "Zebra 12 apple\n");
  write("two.txt", "apple banana\n");
  sDatabase* sea = make("sea", "text (DS)\nauthor (DT)\ndate (N)\n");
  sDatabase* land = make("land");
  add(sea, {"one.txt"});
  add(land, {"two.txt"});

  EXPECT_EQ(sNumFldDB(sea), 3);
  sFLDtag field{};
  EXPECT_EQ(sFindFldDB(sea, "Author", &field), 1);
  EXPECT_EQ(field.number, 2);
  EXPECT_EQ(field.title, 1);
  EXPECT_EQ(field.search, 0);
  // Case and blanks don't matter here. The call succeeds for date too, although it has no index
  // and so stays out of searches, as is seen below.
  EXPECT_EQ(sSetOptDB(sea, "search: author, date"), 1) << messages();
  EXPECT_EQ(sSetOptDB(sea, "nodisplay:ALL"), 1) << messages();
  EXPECT_EQ(sSetOptDB(sea, "display"), 0);
  // Places count from 0, so 1 is author. Reading a field moves on, and the next read gives date.
  EXPECT_EQ(sSeekFldDB(sea, QOSEEK_SET, 1), 1);
  EXPECT_EQ(sGetFldDB(sea, &field), 1);
  EXPECT_EQ(field.search, 1);
  EXPECT_EQ(field.display, 0);
  EXPECT_EQ(sGetFldDB(sea, &field), 1);
  EXPECT_EQ(field.search, 0) << "it is not indexed";

  sDBSTATtag all{};
  ASSERT_EQ(sOpenDB(environment_, nullptr, nullptr, 0, &all), 1);
  // Three words of sea and two of land. APPLE is in both and counts twice.
  EXPECT_EQ(sNumDictDB(all.handle), 5);
  const auto next = [&](sDatabase* from) {
    sDICTtag word{};
    return sGetDictDB(from, &word) ? std::string(word.word) : "";
  };
  std::vector<std::string> words;
  for (std::string word; !(word = next(all.handle)).empty();) words.push_back(word);
  // The words of both databases come in one order. Numbers are filled up with zeros to ten digits.
  EXPECT_EQ(words, (std::vector<std::string>{"0000000012", "APPLE", "APPLE", "BANANA", "ZEBRA"}));
  // Goes to each place of the joined list, so the jumps cross from one database to the other and
  // back.
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(sSeekDictDB(all.handle, QOSEEK_SET, i), 1);
    EXPECT_EQ(sTellDictDB(all.handle), i);
    EXPECT_EQ(next(all.handle), words[static_cast<std::size_t>(i)]);
  }
  sDICTtag found{};
  // The number is found as it is typed, though it is stored with zeros. The cursor then stands
  // behind it, so the next word is APPLE.
  EXPECT_EQ(sFindDictDB(sea, "12", &found), sea) << messages();
  EXPECT_EQ(sSearchDB(sea, "zebra", 0), 1) << "searches don't move the cursor";
  EXPECT_EQ(next(sea), "APPLE");
  EXPECT_EQ(sSeekDictDB(sea, QOSEEK_END, 1), 1);
  EXPECT_EQ(next(sea), "ZEBRA");
  // Where the word is missing the cursor stands at the next one: BREAD would come between APPLE
  // and ZEBRA.
  EXPECT_EQ(sFindDictDB(sea, "bread", &found), nullptr);
  EXPECT_EQ(next(sea), "ZEBRA");
}

TEST_F(ApiDatabaseTest, MarksTheWordsOfQueriesInDocuments) {
  write("one.txt", "A white bird\nand the white\nwhale; a whale\n");
  sDatabase* sea = make("sea");
  add(sea, {"one.txt"});
  ASSERT_EQ(sSearchDB(sea, "\"white whale\"", 0), 1) << messages();
  EXPECT_EQ(sNumDocHitsDB(sea, 1), 2) << "the other ones don't stand beside each other";
  sDOCHITtag hits[3];
  ASSERT_EQ(sGetDocHitsDB(sea, 1, hits, 0, 3), 2);
  // Positions count from 1 and pass over words like "a" and "the": white 1, bird 2, white 3, whale
  // 4.
  EXPECT_EQ(hits[0].position, 3);
  EXPECT_EQ(hits[1].position, 4);
  ASSERT_EQ(sSeekToDocDB(sea, 1, nullptr), 1);
  // The next line to be read is then the one with the first hit.
  EXPECT_EQ(sJmpDocDB(sea, 1), 1);
  char line[100];
  EXPECT_EQ(sGetDocLineDB(sea, 0, line, sizeof line), 1);
  EXPECT_STREQ(line, "and the white\n");

  sHighlighter* highlighter = sCreateHighlighterDB(sea, "wh* @text", 0);
  sHIGHLIGHTtag found[9];
  const auto places = [&](int count) {
    std::string text;
    for (int i = 0; i < count; ++i) {
      const sHIGHLIGHTtag& at = found[i];
      text += std::to_string(at.line) + ":" + std::to_string(at.lineOffset) + "+" +
              std::to_string(at.length) + "=" + std::to_string(at.fieldOffset) + " ";
    }
    return text;
  };
  EXPECT_EQ(places(sGetDocHighlights(highlighter, 1, 0, found, 0, 9)), "0:2+5=2 1:8+5=21 2:0+5=27 2:9+5=36 ");
  // The 3 is the number of the first place wanted, counted from 0, so only the fourth comes back.
  EXPECT_EQ(places(sGetDocHighlights(highlighter, 1, 0, found, 3, 9)), "2:9+5=36 ");
  sHighlighter* stopWords = sCreateHighlighterDB(sea, "an*", 0);
  EXPECT_EQ(places(sGetDocHighlights(stopWords, 1, 0, found, 0, 9)), "");
  // With this flag words that are otherwise passed over are marked as well.
  EXPECT_EQ(places(sGetDocHighlights(stopWords, 1, 0x40, found, 0, 9)), "1:0+3=13 ");
  EXPECT_EQ(sFreeHighlighter(stopWords), 0);
  write("two.txt", "and whales\n");
  // This file was never added to the database; only the query of the highlighter is used on it.
  EXPECT_EQ(places(sGetFileHighlights(highlighter, "two.txt", 0, found, 0, 9)), "0:4+6=4 ") << messages();
  EXPECT_EQ(sGetFileHighlights(highlighter, "missing.txt", 0, found, 0, 9), -1);
  EXPECT_EQ(sCloseDB(sea), 1);
  EXPECT_EQ(sGetDocHighlights(highlighter, 2, 0, found, 0, 9), -1) << "its database is closed";
  EXPECT_EQ(sFreeHighlighter(highlighter), 0);
}

TEST_F(ApiDatabaseTest, MarksWordsInLongDocuments) {
  std::string text;
  std::vector<std::size_t> whales;
  for (std::size_t i = 0; text.size() < 300'000; ++i) {
    // Every hundredth step puts in a whale and a ship and notes where the whale begins. At every
    // third of them the ship is in the same paragraph; at the others a blank line lies between.
    if (i % 100 == 0) {
      whales.push_back(text.size());
      text += i % 300 == 0 ? "whale\nship\n\n" : "whale\n\nship\n\n";
    }
    text += "word" + std::to_string(i * i % 977);
    // Out of 9000 steps, 6000 break the line at every eleventh word and 3000 hardly ever, which
    // gives lines far longer than the buffer below.
    text += i % 9000 < 6000 && i % 11 == 0 ? '\n' : ' ';  // some lines go on and on
  }
  write("long.txt", text);
  sDatabase* sea = make("sea");
  add(sea, {"long.txt"});
  std::vector<std::string> lines;
  ASSERT_EQ(sSeekToDocDB(sea, 1, nullptr), 1);
  // A long line comes in pieces of at most 255 characters, and each piece counts as a line here.
  for (char line[256]; sGetDocLineDB(sea, 0, line, sizeof line) > 0;) lines.emplace_back(line);

  // Room for both words of every pair and one more, so that a mark too many would be seen.
  std::vector<sHIGHLIGHTtag> found(2 * whales.size() + 1);
  const auto search = [&](const char* query) {
    sHighlighter* highlighter = sCreateHighlighterDB(sea, query, 0);
    const int count = sGetDocHighlights(highlighter, 1, 0, found.data(), 0, static_cast<int>(found.size()));
    EXPECT_EQ(sFreeHighlighter(highlighter), 0);
    return static_cast<std::size_t>(count);
  };
  // ASSERT, because the loop below relies on this many entries in both lists.
  ASSERT_EQ(search("whale"), whales.size());
  for (std::size_t i = 0; i < whales.size(); ++i) {
    ASSERT_EQ(found[i].fieldOffset, whales[i]);
    // The line number of a mark must agree with the pieces that sGetDocLineDB gives, or an
    // application would mark the wrong line.
    const std::string& line = lines.at(static_cast<std::size_t>(found[i].line));
    ASSERT_TRUE(line.substr(found[i].lineOffset).starts_with("whale\n")) << line;
  }
  EXPECT_EQ(search("\"whale ship\""), 2 * whales.size());
  // Both words of a pair are marked, in every third pair from the first on. With 7 pairs these are
  // numbers 0, 3 and 6, and (7 + 2) / 3 = 3.
  EXPECT_EQ(search("whale same ship"), 2 * ((whales.size() + 2) / 3));
}

TEST_F(ApiDatabaseTest, KeepsResultsAndListsDocuments) {
  write("one.txt", "whale whale sea sea\n");
  write("two.txt", "whale sea sea sea\n");
  sDatabase* sea = make("sea");
  int docid = 0;
  EXPECT_EQ(sGetDLDB(sea, &docid), 0) << "there is none";
  add(sea, {"two.txt", "one.txt", "two.txt", "two.txt"});
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sDelRecordDB(transaction, 3), 1);
  EXPECT_EQ(sProcessTransDB(transaction), 1);
  EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1);

  // Calls the function until it gives 0. The cursor stays where that leaves it, so the order of
  // the lists below matters.
  const auto list = [&](int (*next)(sDatabase*, int*)) {
    std::string ids;
    while (next(sea, &docid)) ids += std::to_string(docid) + " ";
    return ids;
  };
  EXPECT_EQ(sNumDLDB(sea), 3);
  // sNextDLDB moves and then reads, so it ends on 4, and going back from there starts with 2.
  EXPECT_EQ(list(sNextDLDB), "1 2 4 ");
  EXPECT_EQ(list(sPrevDLDB), "2 1 ");
  // sGetDLDB reads and then moves, so it ends behind 4: nothing can be fetched there, and going
  // back starts with 4 itself.
  EXPECT_EQ(list(sGetDLDB), "1 2 4 ");
  EXPECT_EQ(sFetchDLDB(sea, &docid), 0);
  EXPECT_EQ(list(sPrevDLDB), "4 2 1 ");
  EXPECT_EQ(sSetDLDB(sea, 3), 1);
  EXPECT_EQ(list(sGetDLDB), "4 ") << "document 3 is gone";
  // Counted back from the last one: 0 would be 4, and 1 is 2.
  EXPECT_EQ(sSeekDLDB(sea, QOSEEK_END, 1), 1);
  EXPECT_EQ(sFetchDLDB(sea, &docid), 1);
  EXPECT_EQ(docid, 2);
  EXPECT_EQ(sSeekDLDB(sea, QOSEEK_SET, 5), 0);

  sSearchResult* found = nullptr;
  sHitIterator* hits = nullptr;
  // The functions for search results return 0 for success, unlike most others here.
  ASSERT_EQ(sDbCreateSearchResult(sea, "whale", 1, &found), 0) << messages();
  int start = 0, end = 0;
  EXPECT_EQ(sHighLightDB(sea, "a whale", &start, &end), 1) << "the words of this search, too";
  ASSERT_EQ(sSrCreateIter(found, &hits), 0);
  std::string ids;
  sHLITEMtag hit{};
  while (sHliGetItem(hits, &hit) == 0) ids += std::to_string(hit.docid) + " ";
  // Document 2 has two whales. Documents 1 and 4 have the same text and so the same score.
  EXPECT_EQ(ids, "2 1 4 ") << "of equal ones the oldest first";
  EXPECT_EQ(sHliGetItem(hits, &hit), 348233);
  EXPECT_EQ(sHliSeekItem(hits, QOSEEK_SET, -5), 0);
  // The result belongs to the application and outlives the database. Its hits can still be read,
  // but they no longer name a database.
  EXPECT_EQ(sCloseDB(sea), 1);
  EXPECT_EQ(sHliGetItem(hits, &hit), 0);
  EXPECT_EQ(hit.database, nullptr);
  EXPECT_EQ(sHliFree(hits) + sSrFree(found), 0);
}

TEST_F(ApiDatabaseTest, FindsWordsAndDocumentsThatAreLikeOthers) {
  sDatabase* sea = make("sea");
  write("captain.txt", "whale captain harpoon\n");
  write("harpoon.txt", "harpoon captain rope\n");
  write("whale.txt", "whale captain harpoon ship\n");
  write("bread.txt", "bread butter cheese milk\n");
  write("whales.txt", "whalers whaler\n");
  add(sea, {"captain.txt", "harpoon.txt", "whale.txt", "whales.txt"});
  // Twenty texts without any word of the first four, so that those words are rare in the database
  // as a whole.
  for (int i = 0; i < 20; ++i) add(sea, {"bread.txt"});

  const auto words = [&](auto next, auto from) {
    std::string text;
    for (sWORDtag word{}; next(from, &word);) text += std::string(word.word) + " ";
    return text;
  };
  EXPECT_EQ(sExpandDB(sea, "whale", 10), 3) << messages();
  EXPECT_EQ(words(sGetExpListDB, sea), "WHALE CAPTAIN HARPOON ");
  // The last entry; reading from there gives just one word.
  EXPECT_EQ(sSeekExpListDB(sea, QOSEEK_END, 0), 1);
  EXPECT_EQ(words(sGetExpListDB, sea), "HARPOON ");
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 2);
  EXPECT_EQ(sSearchDB(sea, "whale!", 0), 3) << "the one with captain and harpoon too";
  // D_2 stands for documents like number 2. Documents 1 and 3 share words with it but have the
  // whale, so 2 itself is left.
  EXPECT_EQ(sSearchDB(sea, "D_2 not whale", 0), 1);

  sFuzzyList* list = sFindFuzzyWordsDB(sea, "whale", 2, 0);
  int count = 0;
  EXPECT_EQ(sNumFuzzyListDB(list, &count), 0);
  EXPECT_EQ(count, 2);
  // Words at most two letters away: WHALER needs one more letter and WHALERS two.
  EXPECT_EQ(words(sGetFuzzyListDB, list), "WHALE WHALER WHALERS ");
  EXPECT_EQ(sNumFuzzyListDB(list, &count), 1);
  EXPECT_EQ(sSeekFuzzyListDB(list, QOSEEK_SET, 1), 1);
  EXPECT_EQ(words(sGetFuzzyListDB, list), "WHALER WHALERS ");
  EXPECT_EQ(sCloseFuzzyListDB(list), 1);
  // The text has no word in it, so there is no list.
  EXPECT_EQ(sFindFuzzyWordsDB(sea, " - ", 2, 0), nullptr);
}

TEST_F(ApiDatabaseTest, AsksForMoreWithoutForgettingTheRest) {
  sDatabase* sea = make("sea");
  write("compass.txt", "anchor compass sextant rudder\n");
  write("whale.txt", "whale captain krill bread\n");
  write("bread.txt", "bread butter cheese milk\n");
  std::string text = "whale whale whale whale harpoon harpoon harpoon\n";
  for (int i = 0; i < 500; ++i) text += std::to_string(i) + " ";
  write("long.txt", text);
  add(sea, {"compass.txt", "long.txt"});
  for (int i = 0; i < 10; ++i) add(sea, {"whale.txt"});
  // bread is in whale.txt as well, but also in these hundred, so it says nothing about whales and
  // must not get into the list below.
  for (int i = 0; i < 100; ++i) add(sea, {"bread.txt"});

  // Room for 99, yet only four words qualify; the many numbers in long.txt are left out.
  EXPECT_EQ(sExpandDB(sea, "whale", 99), 4) << messages();
  sWORDtag word{};
  std::string words;
  while (sGetExpListDB(sea, &word)) words += std::string(word.word) + " ";
  EXPECT_EQ(words, "WHALE CAPTAIN KRILL HARPOON ") << "what says most about whales is long";
  unsigned docid = 0;
  // Ten copies of whale.txt, long.txt and compass.txt.
  EXPECT_EQ(sSearchDB(sea, "whale! or anchor or compass or sextant or rudder", 1), 12);
  EXPECT_EQ(sGetHitDocidDB(sea, &docid), sea);
  // compass.txt matches four words that were asked for. The words that whale! adds on its own must
  // not lift the others above it.
  EXPECT_EQ(docid, 1) << "it has all other words";
}

// Starts the fixture with one setting changed to 0. Scores are then figures that can be added up
// by hand: 200 for one word that occurs once.
class SumsOfWeightsTest : public ApiDatabaseTest {
 protected:
  SumsOfWeightsTest() : ApiDatabaseTest({{scoringLine, "0"}}) {}
};

// whal* and ~whale reach three words, and each counts for itself: 3 * 200 = 600. whale+ takes
// whale and whales for one word that comes twice, which gives 204 and not 400.
TEST_F(SumsOfWeightsTest, CountTheWordsOfAPatternButNotTheFormsOfAWord) {
  sDatabase* sea = make("sea");
  write("whale.txt", "whale whales whaler\n");
  add(sea, {"whale.txt"});
  const struct {
    const char* query;
    int score;
  } cases[] = {{"whale", 200}, {"whale+", 204}, {"whal*", 600}, {"~whale", 600}, {"whale or whaler", 400}};
  for (const auto& [query, expected] : cases) {
    int score = 0;
    EXPECT_EQ(sSearchDB(sea, query, 1), 1) << query;
    EXPECT_EQ(sBarDB(sea, &score, 1), 1);
    EXPECT_EQ(score, expected) << query;
  }
}

TEST_F(ApiDatabaseTest, SortsByFieldsAndReplacesByKey) {
  sDatabase* sea = make("sea", "text (DS)\nname (DS)\nnumber (DSK)\n");
  const auto document = [](const std::string& name, const std::string& number, const std::string& text) {
    return "-NAME-" + name + "\n-NUMBER-" + number + "\n-TEXT-\n" + text + "\n-ENDDOC-\n";
  };
  // Adds a file by key in a transaction of its own. If that is refused the transaction is aborted,
  // so the database stays as it was, and the result is 0.
  const auto load = [&](const char* file) {
    int result = 0;
    sTRANStag* transaction = sStartTransDB(sea, 1, &result);
    if (!sAddFileByKeyDB(transaction, file)) return sAbortTransDB(transaction), 0;
    return sProcessTransDB(transaction) * sCommitTransDB(transaction, nullptr);
  };
  // The three become documents 1, 2 and 3. Queequeg later replaces Starbuck under the same key and
  // keeps id 1.
  write("one.txt", document("Starbuck", "12", "whale") + document("Ahab", "12 A", "whale") +
                       document("Pip", "7", "whale"));
  EXPECT_EQ(load("one.txt"), 1) << messages();
  EXPECT_EQ(sNumDLDB(sea), 3);
  write("two.txt", document("Queequeg", "12", "whale harpoon"));
  EXPECT_EQ(load("two.txt"), 1) << messages();
  EXPECT_EQ(sNumDLDB(sea), 3) << "12 was there already, and is not 12 A";
  write("three.txt", document("Stubb", "1", "whale") + document("Flask", "1", "whale"));
  EXPECT_EQ(load("three.txt"), 0) << "two with one key";
  EXPECT_EQ(sNumDLDB(sea), 3);

  // Searches anew each time, so that one order doesn't rest on the one before. In the list 0 sorts
  // upwards and 1 downwards.
  const auto order = [&](const char* fields, std::vector<int> orders) {
    std::string ids;
    EXPECT_EQ(sSearchDB(sea, "whale", 1), 3);
    EXPECT_EQ(sSortHitsByFieldsDB(sea, fields, orders.data(), static_cast<int>(orders.size())), 3)
        << messages();
    for (unsigned docid; sGetHitDocidDB(sea, &docid);) ids += std::to_string(docid) + " ";
    return ids;
  };
  EXPECT_EQ(order("name", {0}), "2 3 1 ");
  EXPECT_EQ(order("name", {1}), "1 3 2 ");
  // "whale" comes before "whale harpoon", so 2 and 3 lead. They have the same text, and the names
  // in falling order put Pip before Ahab.
  EXPECT_EQ(order("text, name", {0, 1}), "3 2 1 ");
  const int rising = 0;
  EXPECT_EQ(sSortHitsByFieldsDB(sea, "nothing", &rising, 1), -1);
  // Sorting reads the fields from the texts themselves, so it fails when a file is gone.
  std::filesystem::remove(directory_.path("one.txt"));
  // Throws away what was said so far; the message below must come from the sort.
  messages();
  EXPECT_EQ(sSortHitsByFieldsDB(sea, "name", &rising, 1), -1);
  EXPECT_NE(messages().find("Cannot open document 3 "), std::string::npos);
}

TEST_F(ApiDatabaseTest, ForgetsWordsThatWereEditedBeforeTheirDocumentWasReplaced) {
  sDatabase* sea = make("sea");
  write("one.txt", "a ship sails\n");
  write("two.txt", "a harpoon flies\n");
  write("new.txt", "the whale sings\n");
  add(sea, {"one.txt", "two.txt"});
  // The files no longer tell which words were indexed: one has other words and the other is gone.
  // What has to be removed must come from the index.
  write("one.txt", "a boat sails\n");  // as many words as before
  std::filesystem::remove(directory_.path("two.txt").c_str());
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sUpdRecordFromDB(transaction, 1, "new.txt", 0), 1) << messages();
  EXPECT_EQ(sDelRecordDB(transaction, 2), 1) << messages();
  sTRANSSTATtag counts{};
  EXPECT_EQ(sProcessTransDB(transaction) && sCommitTransDB(transaction, &counts), 1) << messages();
  EXPECT_EQ(counts.wordsDeleted, 4) << "ship sails, harpoon flies";
  transaction = sStartTransDB(sea, 1, &result);
  // Gives id 2 again. If anything of the old document had stayed in the index, harpoon would now
  // lead to this new one.
  EXPECT_EQ(sAddFileAtDB(transaction, "new.txt", 2), 1) << messages();
  EXPECT_EQ(sProcessTransDB(transaction) && sCommitTransDB(transaction, nullptr), 1) << messages();
  EXPECT_EQ(find(sea, "ship"), "");
  EXPECT_EQ(find(sea, "harpoon"), "");
  EXPECT_EQ(find(sea, "whale"), "1 2");
}

// An index that knows no places can't tell that a word has gone while another came twice.
TEST_F(ApiDatabaseTest, FindsNothingWhenAllDocumentsHaveGone) {
  // The misspelt word is indexed, and the edit then replaces it by a second "received". The number
  // of words is the same, so a count can't show the change.
  write("letter", "recieved and received\n");
  sDatabase* sea = make("sea", "text (DS)\nIndex_Size = FieldOnly\n");
  add(sea, {"letter"});
  write("letter", "received and received\n");
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sDelFileDB(transaction, "letter"), 1) << messages();
  EXPECT_EQ(sProcessTransDB(transaction), 1) << messages();
  EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1) << messages();
  // The index may not be able to tell that the word has gone, but no document is left, and so
  // nothing may be found.
  EXPECT_EQ(sSearchDB(sea, "recieved", 0), 0);
}

}  // namespace
