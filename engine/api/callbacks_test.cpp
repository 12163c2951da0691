// What callbacks may ask. Those of every kind call all functions that could take away what the call works on
// which made them; it goes on as if nobody had asked.
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

// Calls the library from inside callbacks and checks that the call in progress goes on
// undisturbed. The client's callbacks and those of a record handler pass through ask(), which runs
// the current list of questions; a question calls one function and tells whether the answer was
// right. A test fills the list, makes ordinary calls that set off the callbacks, and then looks in
// asked for the kinds that had their turn. The callbacks are plain functions without captures, so
// the handles, the list and the flag are static, and the destructor empties the lists for the next
// test.
class Callbacks : public ApiDatabaseTest {
 protected:
  // The list of questions is still empty here, so callbacks that come during the set-up return
  // their results at once. land is made before the handler is registered and stays a bystander: a
  // second database that questions may close, open and search while sea is at work.
  Callbacks() {
    write("whale.txt", "The white whale\n");
    write("box", "The application knows the text.");
    environment = environment_;
    land = make("land");
    add(land, {"whale.txt"});
    client_.internalCallback = [](char*) { ask("internal"); };
    client_.warningCallback = [](char*) { ask("warning"); };
    client_.infoCallback = [](char*) { ask("information"); };
    client_.interruptCallback = [] { return ask("interrupt", 0); };
    EXPECT_EQ(sModEnv(environment, &client_), 1);
    EXPECT_EQ(sRegisterRecHandler(environment, &descriptor, &callbacks), 1);
  }
  // Runs before the destructor of the base class. Callbacks that come while that one cleans up
  // find no questions, and so don't touch static handles that may have ended.
  ~Callbacks() override {
    questions.clear();
    asked.clear();
  }

  // Every callback asks; none when it is asked for its answers itself.
  template <typename Result>
  static Result ask(const char* kind, Result result) {
    // An empty list leaves the flag alone. Otherwise the exchange sets it and gives its old value,
    // so a callback that a question itself sets off returns here. Without this a question such as
    // sSearchDB could set off the same questions again without end.
    if (questions.empty() || std::exchange(isAsking, true)) return result;
    // Noted only behind the guard, so asked proves that the questions ran in this kind of callback
    // and not merely that the callback was reached.
    asked.insert(kind);
    // EXPECT goes on after a wrong answer, so one failure doesn't hide the others and the flag is
    // always reset below. No question may change the list, since this loop stands in it.
    for (const auto& [name, isRight] : questions) EXPECT_TRUE(isRight()) << name << " in " << kind;
    isAsking = false;
    return result;
  }
  static void ask(const char* kind) { ask(kind, 0); }

  struct Question {
    const char* name;
    std::function<bool()> isRight;
  };
  static inline std::vector<Question> questions;
  static inline bool isAsking = false;
  static inline std::set<std::string> asked;

  // Questions read these handles when they are asked, not when the list is built. So a test may
  // write its list first and set the handles later, or set one to null to take it away from them.
  static inline sEnvironment* environment;
  static inline sDatabase *sea, *land;
  static inline sTRANStag* transaction;
  static inline sHighlighter* highlighter;

 private:
  // Gives 1 in any case, so canInstantiate can use it as a factor: for "box" it returns 3 * 1 = 3
  // and has the keys filled in on the way. For other names keys() isn't called and the structure
  // stays as it was.
  static int keys(sSTORAGEKEYtag* keys) {
    *keys = {"letters", "", "box", "", 7, 0, 3, 0};
    return 1;
  }
  // This text differs from what the file "box" holds, so a test that meets Ishmael knows that it
  // came through the handler. It has two lines of 17 and 20 characters, 37 in all.
  static inline std::string text_ = "Call me Ishmael.\nThe whale is white.\n";
  static constexpr FynHandlerRecordDescriptor descriptor = {
      nullptr,
      "letters",
      [](void*, sDatabase* database) {
        // Set before asking, so that questions in the startup callback already have the handle.
        // While questions run it stays: one of them opens land again, whose startup must not take
        // the place of sea.
        if (!isAsking) sea = database;
        return ask("startup", 1);
      },
      [](void*, sDatabase* database) { return database == sea ? ask("shutdown", 1) : 1; },
      [](void*, sDatabase*, sSTORAGEKEYtag*) { return ask("keySizes", 1); },
      [](void*, sDatabase*, sSTORAGEKEYtag* found, int) {
        return ask("canInstantiate", std::strcmp(found->cntnr, "box") == 0 ? 3 * keys(found) : 0);
      },
      [](void*) { ask("release"); }};
  static constexpr FynHandlerRecordCallbacks callbacks = {
      [](void*, sSTORAGEKEYtag*) { return ask("open", static_cast<void*>(&text_)); },
      [](void*, sSTORAGEKEYtag* found) { return ask("keys", keys(found)); },
      [](void*) { return ask("remove", 1); },
      [](void*, char* data, int capacity, int* field, unsigned* position) {
        // Copies from the position on and moves it by what was copied. With room for 256
        // characters the first call gives 37 and the next, at position 37, gives 0, which is the
        // end. A position beyond 37 would make copy throw, but this function never sets one.
        const std::size_t count = text_.copy(data, static_cast<std::size_t>(capacity), *position);
        *position += static_cast<unsigned>(count);
        *field = 1;
        return ask("read", static_cast<int>(count));
      },
      [](void*, int) { return ask("size", static_cast<int>(text_.size())); },
      [](void*, char* data, int capacity, unsigned offset) {
        // Keeps no position of its own: the caller names the offset, which may be 37 at most,
        // since copy throws beyond the end.
        return ask("rawRead", static_cast<int>(text_.copy(data, static_cast<std::size_t>(capacity), offset)));
      },
      [](void*) { return ask("rawSize", static_cast<int>(text_.size())); },
      [](void*) { ask("close"); }};
};

// Takes sea through its whole life, from creation over two transactions, search, sorting, reading
// and marking to its end, with the full list asked on the way. The first part of the list must be
// refused because it would take something away from the running call; the rest concerns other
// things and must be answered.
TEST_F(Callbacks, LeaveAloneWhatTheirCallWorksOn) {
  // Static, because the list outlives the body of the test: it is emptied only in the fixture's
  // destructor.
  static sDBSTATtag status{};
  static sTRANSSTATtag counts{};
  static sINITtag client = client_;
  static int number = 0, order = 1;
  static char line[256];
  questions = {
      {"sGetStatDB", [] { return sGetStatDB(sea, &status) == 1; }},
      {"sQuit", [] { return sQuit(environment) == 0; }},
      {"sReinitEnv", [] { return sReinitEnv(environment) == 0; }},
      {"sOpenDB", [] { return sOpenDB(environment, "sea", nullptr, 0, &status) == 0; }},
      {"sDelDBL", [] { return sDelDBL(environment, "sea") == 0; }},
      {"sDelIndexDB", [] { return sDelIndexDB(environment, "sea") == 0; }},
      {"sCloseDB", [] { return sCloseDB(sea) == 0; }},
      {"sStartTransDB", [] { return !sStartTransDB(sea, 0, &number) && number == 0; }},
      {"sProcessTransDB", [] { return sProcessTransDB(transaction) == 0; }},
      {"sCommitTransDB", [] { return sCommitTransDB(transaction, nullptr) == 0; }},
      {"sAbortTransDB", [] { return sAbortTransDB(transaction) == 0; }},
      {"sRecoverAbortDB", [] { return sRecoverAbortDB(sea) == 0; }},
      {"sAddFileDB", [] { return sAddFileDB(transaction, "whale.txt") == 0; }},
      {"sDelRecordDB", [] { return sDelRecordDB(transaction, 1) == 0; }},
      {"sCopyIndexDB", [] { return sCopyIndexDB(transaction, "copy") == 0; }},
      {"sFreeHitsHistory", [] { return sFreeHitsHistory(environment, sNumHistory(environment)) == 0; }},
      {"sSearchDB", [] { return sSearchDB(sea, "whale", 0) == -1; }},
      {"sSearchDB in all",
       [] {
         return sSearchDB(reinterpret_cast<sDatabase*>(environment), "whale", 0) == (status.isOpen ? -1 : 1);
       }},
      {"sSortHitsByFieldsDB", [] { return sSortHitsByFieldsDB(sea, "text", &order, 1) == 0; }},
      {"sSeekToDocDB", [] { return sSeekToDocDB(sea, 1, nullptr) == 0; }},
      {"sGetDocLineDB", [] { return sGetDocLineDB(sea, 0, line, sizeof line) == -1; }},
      {"sCloseDocDB", [] { return sCloseDocDB(sea) == 0; }},
      {"sCloseDocRefDB", [] { return sCloseDocRefDB(sea) == 0; }},
      {"sSeekToDocHdrDB", [] { return sSeekToDocHdrDB(sea, 1) == 0; }},
      {"sGetDocHighlights", [] { return sGetDocHighlights(highlighter, 1, 0, nullptr, 0, 0) == -1; }},
      {"sFindFuzzyWordsDB", [] { return !sFindFuzzyWordsDB(sea, "whale", 1, 1); }},
      {"sVerifyDB", [] { return sVerifyDB(sea, sVerifyWords, nullptr, 0, 1) == 2; }},
      {"sDumpDB", [] { return sDumpDB(sea, 0) == 0; }},
      {"sCompareDB", [] { return sCompareDB(land, sea, 0) == 1; }},
      // These are answered.
      {"sFindDBL", [] { return sFindDBL(environment, "land", &status) == 1 && status.numDocuments == 1; }},
      {"sSetOptDB", [] { return sSetOptDB(sea, "DISPLAY:ALL") == 1; }},
      {"sNumFldDB", [] { return sNumFldDB(sea) == 1; }},
      {"sStopWordDB", [] { return sStopWordDB(sea, "THE", 3) == 1; }},
      {"sStatTransDB", [] { return !transaction || sStatTransDB(transaction, &counts) == 1; }},
      {"sModEnv", [] { return sModEnv(environment, &client) == 1; }},
      {"sClearHistory", [] { return sClearHistory(environment) == 1; }},
      {"sAddDBL", [] { return sAddDBL(environment, "boat", nullptr, nullptr) == 1; }},
      {"sDelDBL elsewhere", [] { return sDelDBL(environment, "boat") == 1; }},
      {"sCloseDB elsewhere", [] { return sCloseDB(land) == 1; }},
      {"sOpenDB elsewhere", [] { return sOpenDB(environment, "land", nullptr, 0, &status) == 1; }},
      {"sQuit elsewhere",
       [] {
         sINITtag own{};
         own.version = FYN24B_VERSION;
         return sQuit(sInit(FYN_RESOURCES, nullptr, "/tmp", &own)) == 1;
       }},
      {"sSearchDB elsewhere", [] { return sSearchDB(land, "whale", 0) == 1; }},
  };
  // ASSERT_EQ takes sea by reference, so it compares the value that the startup callback has set
  // during make().
  ASSERT_EQ(make("sea"), sea);
  // transaction is still null while the call runs, which is why the sStatTransDB question lets
  // null pass.
  transaction = sStartTransDB(sea, 1, &number);
  ASSERT_EQ(sAddFileDB(transaction, "box"), 1);
  ASSERT_EQ(sAddFileDB(transaction, "box"), 1);
  EXPECT_EQ(sAddFileDB(transaction, "nowhere"), 0);
  ASSERT_EQ(sProcessTransDB(transaction), 1);
  ASSERT_EQ(sCommitTransDB(transaction, &counts), 1);
  EXPECT_EQ(counts.recordsAdded, 2);
  transaction = sStartTransDB(sea, 1, &number);
  EXPECT_EQ(sDelRecordDB(transaction, 2), 1);
  // The exchange comes before the call, so questions during the abort see null and not the handle
  // that is ending. The deletion is undone, and the searches below still find both documents.
  EXPECT_EQ(sAbortTransDB(std::exchange(transaction, nullptr)), 1);

  EXPECT_EQ(sSearchDB(sea, "whale", 0), 2);
  EXPECT_EQ(sSortHitsByFieldsDB(sea, "text", &order, 1), 2);
  sDOCtag document{};
  ASSERT_EQ(sSeekToDocDB(sea, 1, &document), 1);
  EXPECT_EQ(sGetDocLineDB(sea, 0, line, sizeof line), 1);
  EXPECT_STREQ(line, "Call me Ishmael.\n");
  highlighter = sCreateHighlighterDB(sea, "white", 0);
  sHIGHLIGHTtag highlight{};
  EXPECT_EQ(sGetDocHighlights(highlighter, 1, 0, &highlight, 0, 1), 1);
  EXPECT_EQ(highlight.line, 1);
  std::FILE* copy = std::tmpfile();
  EXPECT_EQ(sWriteDoc(sea, 1, copy), 1);
  std::fclose(copy);
  EXPECT_EQ(sVerifyDB(sea, sVerifyDocuments, nullptr, 0, 1), 0);
  // The highlighter is still there when its database closes; freeing it afterwards gives 0.
  EXPECT_EQ(sCloseDB(sea), 1);
  EXPECT_EQ(sFreeHighlighter(highlighter), 0);
  // release is missing here because the client is still alive; the next test expects it from
  // sQuit.
  for (const char* kind :
       {"internal", "warning", "information", "interrupt", "startup", "shutdown", "keySizes",
        "canInstantiate", "open", "keys", "remove", "read", "size", "rawRead", "close"})
    EXPECT_TRUE(asked.contains(kind)) << kind;
}

// Leaves a document, a transaction and three databases open, so that sQuit has to end them itself.
// Questions about sea are refused meanwhile, but the status of its neighbours can still be had.
TEST_F(Callbacks, LeaveAloneDatabasesThatEndWithTheirClient) {
  static int result = 0;
  static sDatabase* lake;
  static sDBSTATtag status{};
  // The startup callback puts each new database into sea, so the first handle is kept here and put
  // back after lake is made.
  sDatabase* const first = make("sea");
  lake = make("lake");
  sea = first;  // and not the newest one
  add(sea, {"box"});
  ASSERT_EQ(sSeekToDocDB(sea, 1, nullptr), 1);
  transaction = sStartTransDB(sea, 1, &result);
  ASSERT_EQ(sAddFileDB(transaction, "box"), 1);
  questions = {
      {"sQuit", [] { return sQuit(environment) == 0; }},
      {"sCloseDB", [] { return sCloseDB(sea) == 0; }},
      {"sAbortTransDB", [] { return sAbortTransDB(transaction) == 0; }},
      {"sSearchDB", [] { return sSearchDB(sea, "whale", 0) == -1; }},
      {"sSeekToDocDB", [] { return sSeekToDocDB(sea, 1, nullptr) == 0; }},
      // One of these ends before the sea, and one behind it.
      {"sGetStatDB", [] { return sGetStatDB(land, &status) == 1 && sGetStatDB(lake, &status) == 1; }},
      {"sOpenDB", [] { return sOpenDB(environment, "land", nullptr, 0, &status) == 0; }},
  };
  // The fixture's handle becomes null before the call, while the static copy stays for the
  // questions.
  EXPECT_EQ(sQuit(std::exchange(environment_, nullptr)), 1);
  for (const char* kind : {"close", "shutdown", "release"}) EXPECT_TRUE(asked.contains(kind)) << kind;
  // Null also keeps the freed handle from the questions of later tests.
  delete std::exchange(transaction, nullptr);  // its handle stays
}

// Its last words name the log of texts that belong to no client.
TEST_F(Callbacks, HaveTheirClientUntilItsLastWords) {
  static sDBSTATtag status{}, late{};
  std::strcpy(late.name, "late");
  static sINITtag client = client_;
  static std::string file;
  file = directory_.path("history");
  sINITtag own{};
  own.version = FYN24B_VERSION;
  // This client has no callbacks, and it outlives the one that is asked about.
  sEnvironment* const other = sInit(FYN_RESOURCES, nullptr, "/tmp", &own);
  sMessage(5, "Nobody's text");
  // Makes the one entry that sNumHistory expects below. Closing land then makes its status say
  // that it isn't open.
  ASSERT_EQ(sSearchDB(land, "whale", 0), 1);
  ASSERT_EQ(sCloseDB(land), 1);
  asked.clear();
  questions = {
      {"sQuit", [] { return sQuit(environment) == 0; }},
      {"sModEnv", [] { return sModEnv(environment, &client) == 1; }},
      {"sNumHistory", [] { return sNumHistory(environment) == 1; }},
      {"sSaveHistory", [] { return sSaveHistory(environment, file.c_str()) == 1; }},
      {"sGetStatDB", [] { return sGetStatDB(land, &status) == 1 && !status.isOpen; }},
      {"sCreateDB", [] { return sCreateDB(environment, nullptr, &late) == 0; }},
  };
  EXPECT_EQ(sQuit(std::exchange(environment_, nullptr)), 1);
  EXPECT_TRUE(asked.contains("information"));
  // The client behind environment has ended, so no question may use that handle from here on.
  questions.clear();
  EXPECT_EQ(sQuit(other), 1);
}

// Also where the call works with nothing: what it has to say needs the client.
TEST_F(Callbacks, LeaveAloneTheirClient) {
  questions = {{"sQuit", [] { return sQuit(environment) == 0; }}};
  ASSERT_EQ(sCloseDB(land), 1);
  // One handle was closed and one never was a database. Clearing asked in each round makes both
  // show a warning of their own.
  for (sDatabase* none : {land, static_cast<sDatabase*>(nullptr)}) {
    asked.clear();
    EXPECT_EQ(sSearchDB(none, "whale", 0), -1);
    EXPECT_TRUE(asked.contains("warning"));
  }
}

// As when the user closes a window whose text is just being marked.
TEST_F(Callbacks, MayFreeAHighlighterThatIsAtWork) {
  sea = make("sea");
  add(sea, {"box"});
  highlighter = sCreateHighlighterDB(sea, "white", 0);
  // Takes the handle out of the variable, so it is freed once; if asked again the question passes
  // null, and there the answer must not be above 0 either. sGetDocHighlights received its copy of
  // the handle before and must still finish with its one place.
  questions = {
      {"sFreeHighlighter", [] { return sFreeHighlighter(std::exchange(highlighter, nullptr)) <= 0; }}};
  sHIGHLIGHTtag highlight{};
  EXPECT_EQ(sGetDocHighlights(highlighter, 1, 0, &highlight, 0, 1), 1);
  EXPECT_EQ(highlighter, nullptr);
}

// Who is told that he may not search tries again.
TEST_F(Callbacks, AreToldOnceOfARefusal) {
  static int told;
  sea = make("sea");
  told = 0;
  // These callbacks bypass ask() and its guard, so it is the library that must end the chain. The
  // limit of 100 only keeps the test from running on for ever; fewer than 10 messages are
  // expected.
  client_.warningCallback = client_.internalCallback = [](char*) {
    if (++told < 100) sSearchDB(sea, "whale", 0);
  };
  ASSERT_EQ(sModEnv(environment, &client_), 1);
  EXPECT_EQ(sSeekToDocDB(sea, 99, nullptr), 0);
  EXPECT_LT(told, 10);
}

// What is only half open can be asked for, too.
TEST_F(Callbacks, GetTheStatusOfADatabaseThatCannotBeOpened) {
  static sDBSTATtag status{};
  questions = {{"sFindDBL", [] { return sFindDBL(environment, "sea", &status) == 1; }}};
  ASSERT_EQ(sAddDBL(environment, "sea", directory_.path("sea").c_str(), nullptr), 1);
  // In the first round there is no main file at all, since the empty text is not written; in the
  // second there is one that isn't a database.
  for (const char* file : {"", "no database"}) {
    if (*file) write("sea.db", file);
    EXPECT_EQ(sOpenDB(environment, "sea", nullptr, 0, &status), 0);
  }
}

// Whoever reads a line began before the files were replaced; his format asks for the status meanwhile.
TEST_F(Callbacks, KeepTheDocumentThatIsRead) {
  static sDBSTATtag status{};
  sea = make("sea");
  add(sea, {"box"});
  // The same bytes under another name: after the rename sea.db is a new file with equal content,
  // while the document was opened from the old one.
  write("new.db", directory_.read("sea.db"));
  ASSERT_EQ(sSeekToDocDB(sea, 1, nullptr), 1);
  std::filesystem::rename(directory_.path("new.db"), directory_.path("sea.db"));
  questions = {{"sGetStatDB", [] { return sGetStatDB(sea, &status) == 1 && status.numDocuments == 1; }}};
  char line[256];
  EXPECT_EQ(sGetDocLineDB(sea, 0, line, sizeof line), 1);
  // Without this the test could pass although no question was asked while the line was read.
  EXPECT_TRUE(asked.contains("read"));
}

}  // namespace
