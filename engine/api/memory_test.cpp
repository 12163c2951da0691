// What the library keeps in memory, and for how long.
#include <cstring>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <malloc.h>
#include <string>
#include <utility>

#include "engine/api/testing/apitest.h"

namespace {

// Which request for memory is refused, counted from now on, and whether all behind it are, too.
long left = -1;
// Where malloc is not replaced below, nothing counts left down. The loops that run while unused <=
// 0 then end with n = 1.
bool refusesAll = false;

}  // namespace

#ifndef __SANITIZE_ADDRESS__
extern "C" void* __libc_malloc(std::size_t size);
// Takes the place of the C library's malloc in the whole program, and passes on to __libc_malloc,
// as calling malloc would lead back here. Strings of the tests count too while left is set, so the
// tests prepare their files before.
extern "C" void* malloc(std::size_t size) noexcept {
  // With left = 2, two requests are granted and the third is refused. Then left becomes -1, which
  // grants everything again, or stays 0, which goes on refusing until the test sets it back.
  if (left == 0) {
    if (!refusesAll) left = -1;
    return nullptr;
  }
  if (left > 0) --left;
  return __libc_malloc(size);
}
#endif

namespace {

// Each request of the library's allocator reaches the one above.
class WithoutPools : public ApiDatabaseTest {
 protected:
  WithoutPools() : ApiDatabaseTest({{poolSizesLine, "0"}}) {}
};

// The sanitizers have an allocator of their own, which tells nothing: there it checks less.
TEST_F(ApiDatabaseTest, KeepsNothingOfSearchesInClosedDatabases) {
  std::string text;
  for (int i = 0; i < 2'000'000; ++i) text += i % 2 == 0 ? "white " : "whale ";
  write("sea.txt", text);
  sDatabase* sea = make("sea");
  add(sea, {"sea.txt"});
  ASSERT_EQ(sCloseDB(sea), 1);

  // Large blocks are mapped apart from the heap and counted in hblkhd, so both numbers are needed.
  const auto inUse = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  // Taken after the database was closed once, so that what the library keeps from adding doesn't
  // count.
  const std::size_t before = inUse();
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(environment_, "sea", nullptr, 0, &status), 1);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(find(sea, "\"white whale\""), "1");
  ASSERT_EQ(sCloseDB(sea), 1);
  // The text has each of the two words a million times. Keeping even one byte for each place would
  // pass this limit.
  EXPECT_LT(inUse(), before + 300'000);
}

// Whatever it hits, the next search and the next change find all that was committed, and nothing else.
TEST_F(ApiDatabaseTest, GoesOnWhenThereIsMemoryAgain) {
  std::string text;
  for (int i = 0; i < 100; ++i) text += "white whale\n";  // their places take a page
  write("new", text);
  sDatabase* sea = make("sea");
  add(sea, {"new"});
  int documents = 1;
  for (const bool all : {false, true}) {
    refusesAll = all;
    // Round n grants n requests and refuses the next. If left is still above 0 afterwards, nothing
    // was refused, so every request has had its turn and the loop ends. A rest of 0 means one more
    // round, as all were used up exactly.
    for (long n = 0, unused = 0; unused <= 0; ++n) {
      // Only every other round, so that both the file that was open and a new one in its place
      // meet the refusals.
      if (n % 2 == 0) {  // a backup takes the place of the open file
        write("copy", directory_.read("sea.db"));
        std::filesystem::rename(directory_.path("copy"), directory_.path("sea.db"));
      }
      left = n;
      int result = 0;
      sTRANStag* change = sStartTransDB(sea, 1, &result);
      const bool isCommitted =
          change && sAddFileDB(change, "new") && sProcessTransDB(change) && sCommitTransDB(change, nullptr);
      // With all requests refused, this has to do without memory as well.
      if (change && !isCommitted) sAbortTransDB(change);
      sSearchDB(sea, "whale", 1);
      // Memory is granted again before anything is checked, so the checks themselves can't fail
      // for want of it.
      unused = std::exchange(left, -1);
      // Counted only if the commit reported success. The search below then fails both when a
      // reported commit is missing and when one that was reported as failed shows up.
      documents += isCommitted;
      messages();
      ASSERT_EQ(sSearchDB(sea, "whale", 1), documents) << n << messages();
      // A change that was cut off must not keep the next one from starting. Aborting it leaves the
      // count as it is.
      change = sStartTransDB(sea, 1, &result);
      ASSERT_NE(change, nullptr) << n << messages();
      ASSERT_EQ(sAbortTransDB(change), 1) << n << messages();
    }
  }
  EXPECT_EQ(sVerifyDB(sea, sVerifyPostings, nullptr, 0, 1), 0) << messages();
}

// Whatever it hits, the next search finds the same, and its words in a text.
TEST_F(WithoutPools, SearchesWhenThereIsMemoryAgain) {
  write("letter", "The white whale\n");
  sDatabase* sea = make("sea", "text (DS)\nFieldList = letter text\n");
  add(sea, {"letter"});
  // Before each refused search there is something to do anew: either the file was replaced, or an
  // option was set.
  for (const bool isReplaced : {true, false}) {
    for (const bool all : {false, true}) {
      refusesAll = all;
      for (long n = 0, unused = 0; unused <= 0; ++n) {
        if (isReplaced) {  // a backup takes the place of the open file
          write("copy", directory_.read("sea.db"));
          std::filesystem::rename(directory_.path("copy"), directory_.path("sea.db"));
        } else {
          sSetOptDB(sea, "DISPLAY:ALL");
        }
        left = n;
        sSearchDB(sea, "whale", 1);
        unused = std::exchange(left, -1);
        messages();
        int start = 0, end = 0;
        // Its result isn't checked, as the search before may have failed. It must only do no harm,
        // and the search after it must be right.
        sHighLightDB(sea, "whale", &start, &end);
        ASSERT_EQ(sSearchDB(sea, "whale @letter", 1), 1) << n << messages();
      }
    }
  }
}

// Another client adds them.
TEST_F(ApiDatabaseTest, FindsNewDocumentsWhenThereIsMemoryAgain) {
  write("letter", "whale\n");
  sDatabase* sea = make("sea");
  // A second environment in the same process, with settings of its own, which writes while the
  // first one searches.
  sINITtag own = client_;
  sEnvironment* other = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &own);
  ASSERT_EQ(sAddDBL(other, "sea", directory_.path("sea").c_str(), nullptr), 1);
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(other, "sea", nullptr, 1, &status), 1) << messages();
  refusesAll = false;
  int documents = 0;
  for (long n = 0, unused = 0; unused <= 0; ++n) {
    // Added before the refusals begin, so there is one new document in every round, and the
    // refused search is the one that first meets it.
    add(status.handle, {"letter"});
    left = n;
    sSearchDB(sea, "whale", 0);
    unused = std::exchange(left, -1);
    messages();
    EXPECT_EQ(sSearchDB(sea, "whale", 0), ++documents) << n << messages();
  }
  sQuit(other);
}

// Refuses each request while something is read from its beginning. Who then reads on misses nothing.
template <typename Begin, typename Next>
void expectToReadOn(Begin begin, Next next) {
  constexpr std::size_t enough = 20'000;
  std::string all, shown;
  // Room for everything beforehand, so that appending makes no request of its own and only those
  // of the library are refused. The last piece may go beyond enough, by less than 100.
  shown.reserve(enough + 100);
  const auto readOn = [&] {
    while (shown.size() < enough && next(shown)) continue;
  };
  refusesAll = false;
  for (long n = -1, unused = 0; unused <= 0; ++n) {
    ASSERT_TRUE(begin()) << n;
    shown.clear();
    left = n;
    readOn();
    unused = std::exchange(left, -1);
    readOn();
    if (n < 0) all = shown;
    ASSERT_EQ(shown, all) << n;
  }
  // Two empty texts would be equal as well.
  EXPECT_FALSE(all.empty());
}

// In little room, where lines come in pieces.
TEST_F(ApiDatabaseTest, ShowsEachLineWhenThereIsMemoryAgain) {
  // The length is given because the text has zeros in it, at which it would end otherwise.
  std::string text, decoded("\xFFWPC\x10\0\0\0\x01\x0A\0\x01????", 16);
  // Lines of 40 to 200 characters, while a piece holds 39 and the terminator: even the shortest
  // takes two calls.
  for (int i = 1; i < 6; ++i) text += std::string(static_cast<std::size_t>(40 * i), 'x') + "\n";
  for (int i = 0; i < 3000; ++i) decoded += std::to_string(i) + " ";
  write("long", text);
  write("decoded", decoded);
  sDatabase* sea = make("sea");
  add(sea, {"long", "decoded"});
  for (const int docid : {1, 2}) {
    expectToReadOn([&] { return sSeekToDocDB(sea, docid, nullptr) == 1; },
                   [&](std::string& shown) {
                     char piece[40];
                     const bool isThere = sGetDocLineDB(sea, 0, piece, sizeof piece) > 0;
                     if (isThere) shown += piece;
                     return isThere;
                   });
  }
}

// Some of them wait on the disk.
TEST_F(ApiDatabaseTest, GivesEachHitWhenThereIsMemoryAgain) {
  std::string letters;
  for (int i = 0; i < 1500; ++i)
    letters += i % 2 == 0 ? "-TEXT-whale\n-ENDDOC-\n" : "-TEXT-whale whale\n-ENDDOC-\n";
  write("letters", letters);
  sDatabase* sea = make("sea", "text (DS)\nPostMax = 1000\n");
  add(sea, {"letters"});
  // Numbers of up to 1500 with a space make fewer than 20,000 characters, so the reading comes to
  // the last hit.
  expectToReadOn([&] { return sSearchDB(sea, "whale", 1) == 1500; },
                 [&](std::string& shown) {
                   unsigned docid = 0;
                   const bool isThere = sGetHitDocidDB(sea, &docid);
                   if (isThere) shown += std::to_string(docid) + " ";
                   return isThere;
                 });
}

TEST_F(WithoutPools, GivesEachWordWhenThereIsMemoryAgain) {
  std::string words;
  for (char letter = 'a'; letter <= 'z'; ++letter) words += std::string("harpoon") + letter + " ";
  write("words", words);
  sDatabase* sea = make("sea");
  add(sea, {"words"});
  expectToReadOn([&] { return sSeekDictDB(sea, 0, 0) == 1; },
                 [&](std::string& shown) {
                   sDICTtag word{};
                   const bool isThere = sGetDictDB(sea, &word);
                   if (isThere) shown += word.word;
                   return isThere;
                 });
  sFuzzyList* similar = nullptr;
  expectToReadOn(
      [&] {
        // Each round begins with a new list and gives back the one before. The last one is closed
        // after the test, and in the first round there is none yet.
        sCloseFuzzyListDB(similar);
        return (similar = sFindFuzzyWordsDB(sea, "harpoons", 3, 0)) != nullptr;
      },
      [&](std::string& shown) {
        sWORDtag word{};
        const bool isThere = sGetFuzzyListDB(similar, &word) == 1;
        if (isThere) shown += word.word;
        return isThere;
      });
  sCloseFuzzyListDB(similar);
}

// Each letter takes the place of the one with its key, and none comes twice.
TEST_F(ApiDatabaseTest, ReplacesByKeyWhenThereIsMemoryAgain) {
  write("letters", "-NUMBER-1\n-TEXT-whale\n-ENDDOC-\n-NUMBER-2\n-TEXT-whale\n-ENDDOC-\n");
  sDatabase* sea = make("sea", "number (DSK)\ntext (DS)\n");
  add(sea, {"letters"});
  // Adds both letters by their key, in one transaction that is aborted if any step fails. It
  // serves for the refused try as well as for the one that must succeed.
  const auto load = [sea] {
    int result = 0;
    sTRANStag* change = sStartTransDB(sea, 1, &result);
    const bool isCommitted = change && sAddFileByKeyDB(change, "letters") && sProcessTransDB(change) &&
                             sCommitTransDB(change, nullptr);
    if (change && !isCommitted) sAbortTransDB(change);
    return isCommitted;
  };
  for (const bool all : {false, true}) {
    refusesAll = all;
    // The steps grow: by 1 up to 40, then by 2, from 80 on by 3. So a long run of requests is
    // sampled, and the early ones are tried one by one.
    for (long n = 0, unused = 0; unused <= 0; n += 1 + n / 40) {
      left = n;
      load();
      unused = std::exchange(left, -1);
      messages();
      ASSERT_TRUE(load()) << n << messages();
      // Four would mean that the new letters came beside the old ones, fewer than two that a
      // letter was taken out without its successor.
      ASSERT_EQ(sNumDLDB(sea), 2) << n;
    }
  }
}

TEST_F(ApiDatabaseTest, CutsContainersBackWhenThereIsNoMemory) {
  const std::string letter = "-NUMBER-1\n-TEXT-whale\n-ENDDOC-\n";
  write("letter", letter);
  sDatabase* sea = make("sea", "number (DSK)\ntext (DS)\n");
  for (const auto addInto : {sAddIntoFileDB, sAddFileIntoByKeyDB}) {
    for (const bool all : {false, true}) {
      refusesAll = all;
      for (long n = 0, unused = 0; unused <= 0; ++n) {
        int result = 0;
        write("box", "");
        sTRANStag* change = sStartTransDB(sea, 1, &result);
        // Set after the transaction has started, so only the call that adds meets the refusal.
        left = n;
        const bool isAdded = addInto(change, "box", "letter") == 1;
        unused = std::exchange(left, -1);
        // Looked at before the transaction is aborted: the call itself has to cut the file back to
        // its former length, or else have written the whole letter.
        EXPECT_EQ(directory_.read("box"), isAdded ? letter : "") << n << messages();
        sAbortTransDB(change);
      }
    }
  }
}

// A file that can't be removed stays, and costs the next search for a name some memory.
TEST_F(ApiDatabaseTest, SortsWhenThereIsMemoryAgain) {
  write("letter", "whale\n");
  sDatabase* sea = make("sea");
  add(sea, {"letter"});
  ASSERT_EQ(sSearchDB(sea, "whale", 0), 1);
  constexpr int order = 1;
  refusesAll = false;
  for (long n = 0, unused = 0; unused <= 0; n += 1 + n / 10) {
    left = n;
    // The hits come from the one search above. A sort that was refused has to leave them so that
    // the next one can still sort them.
    sSortHitsByFieldsDB(sea, "text", &order, 1);
    unused = std::exchange(left, -1);
    messages();
    ASSERT_EQ(sSortHitsByFieldsDB(sea, "text", &order, 1), 1) << n << messages();
  }
}

TEST_F(ApiDatabaseTest, MakesOpensAndRemovesDatabasesWhenThereIsMemoryAgain) {
  sDBSTATtag status{};
  std::strcpy(status.name, "sea");
  // One less than the room, as copy writes no terminator: the last byte stays zero from the
  // initialisation.
  directory_.path("sea").copy(status.path, sizeof status.path - 1);
  // The steps build on each other, and the last two take away what the first one made, so that
  // every round begins without the database.
  const std::function<int()> steps[] = {
      [&] { return sCreateDB(environment_, nullptr, &status); }, [&] { return sCloseDB(status.handle); },
      [&] { return sOpenDB(environment_, "sea", nullptr, 1, &status); },
      [&] { return sDelIndexDB(environment_, "sea"); }, [&] { return sDelDBL(environment_, "sea"); }};
  for (const bool all : {false, true}) {
    refusesAll = all;
    bool isRefused = true;
    for (long n = 0; isRefused; n += 1 + n / 10) {
      isRefused = false;
      for (const auto& step : steps) {
        left = n;
        const bool isDone = step() == 1;
        // The round counts as refused if any of the five steps used up its requests. The loop ends
        // only when all of them had some left.
        isRefused |= std::exchange(left, -1) <= 0;
        messages();
        if (isDone) continue;
        // A step that failed must have left things so that it can simply be done again, now with
        // memory. The steps after it need it done.
        ASSERT_EQ(step(), 1) << n << " " << &step - steps << messages();
      }
    }
  }
}

// The last requests are for what the calls tell, when all is done.
TEST_F(WithoutPools, SaysWhetherADatabaseIsOpenWhenThereIsNoMemory) {
  sDBSTATtag status{};
  const auto create = [&] {
    status = {};
    std::strcpy(status.name, "sea");
    directory_.path("sea").copy(status.path, sizeof status.path - 1);
    return sCreateDB(environment_, nullptr, &status);
  };
  const auto open = [&] { return sOpenDB(environment_, "sea", nullptr, 1, &status); };
  const auto isOpen = [&] {
    sDBSTATtag now{};
    return sFindDBL(environment_, "sea", &now) == 1 && now.isOpen;
  };
  refusesAll = false;
  constexpr long enough = 1'000'000;
  long forCreation = 0, forOpening = 0;
  // Two rounds with n below 0 count the requests, and the second count holds. Then the refusal
  // moves from the end to the front: n = 0 refuses nothing, n = 1 the last request, n = 2 the last
  // but one.
  for (long n = -2; n < 30; ++n) {  // the first rounds count them
    left = n < 0 ? enough : forCreation - n;
    const int isMade = create();
    if (n < 0) forCreation = enough - left;
    left = -1;
    // What the call returned and what the list says must agree, whichever way it went.
    EXPECT_EQ(isOpen(), isMade) << n << messages();
    // Done again with memory, so that there is a database to close and to open below.
    if (!isMade) create();
    sCloseDB(status.handle);
    left = n < 0 ? enough : forOpening - n;
    const int isOpened = open();
    if (n < 0) forOpening = enough - left;
    left = -1;
    EXPECT_EQ(isOpen(), isOpened) << n << messages();
    ASSERT_EQ(sDelIndexDB(environment_, "sea") + sDelDBL(environment_, "sea"), 2) << n << messages();
  }
}

// The first database that a client opens takes over its settings, and they stay for the next ones.
TEST_F(WithoutPools, KeepsSettingsWhenThereIsMemoryAgain) {
  make("sea");
  const std::string path = directory_.path("sea");
  refusesAll = false;
  for (long n = 0, unused = 0; unused <= 0; n += 1 + n / 10) {
    sINITtag own = client_;
    sEnvironment* client = sInit(library_.path().c_str(), nullptr, directory_.path().c_str(), &own);
    // Turned round from the usual value, so that a setting that was lost and replaced by the usual
    // one would be noticed.
    const int stemming = own.queryStemming = !own.queryStemming;
    ASSERT_EQ(sModEnv(client, &own), 1) << messages();
    ASSERT_EQ(sAddDBL(client, "sea", path.c_str(), nullptr), 1) << messages();
    sDBSTATtag status{};
    // Only the first opening is refused. Each round needs a new client, since a client opens its
    // first database only once.
    left = n;
    sOpenDB(client, "sea", nullptr, 0, &status);
    unused = std::exchange(left, -1);
    messages();
    ASSERT_EQ(sOpenDB(client, "sea", nullptr, 0, &status), 1) << n << messages();
    EXPECT_EQ(status.queryStemming, stemming) << n;
    sQuit(client);
  }
}

// Of the passwords ann and bob stand hashes there that are made fast. Who can't come in leaves the database
// to the user before, with all that he has found.
TEST_F(ApiDatabaseTest, ChangesTheUserWhollyOrNotAtAllWhenThereIsNoMemory) {
  const std::string ann = "wke06GPNojnOBklU1zziiEdFbJdRaGzUJhm008n6K14 ",
                    bob = "IAmWoif56H2mJBWDVoy58fjvI3TKeQ9t6tKYoWiGXV3 ";
  // Both may read, but the field with the secret is closed to bob. So a search for it tells who
  // the user is: ann finds one letter, bob none.
  write("sea.aut", "#protected $5$rounds=1000$salt\n" + ann + "DATABASE ALL WRITE\n" + bob +
                       "DATABASE ALL READ\n" + bob + "FIELD notes NONE\n");
  write("letter", "-NOTES-secret\n-TEXT-whale\n-ENDDOC-\n");
  sDatabase* sea = make("sea", "text (DS)\nnotes (DS)\n", "ann");
  add(sea, {"letter"});
  ASSERT_EQ(sCloseDB(sea), 1);
  sDBSTATtag status{};
  for (const bool all : {false, true}) {
    refusesAll = all;
    for (long n = 0, unused = 0; unused <= 0; n += 1 + n / 40) {
      ASSERT_EQ(sOpenDB(environment_, "sea", "ann", 0, &status), 1) << n << messages();
      ASSERT_EQ(sSearchDB(sea, "secret", 0), 1) << n << messages();
      left = n;
      const int isBob = sOpenDB(environment_, "sea", "bob", 0, &status);
      unused = std::exchange(left, -1);
      // The number from the last search, without a new one. If bob came in, ann's hit must be
      // gone.
      const int hits = sGetNumHitsDB(sea);
      EXPECT_LE(hits, 1 - isBob) << n;
      // A new search goes by the rights of the present user. If ann's hit was kept while the
      // rights were already bob's, or the other way round, the two numbers would differ.
      EXPECT_EQ(sSearchDB(sea, "secret", 0), hits) << n << messages();
    }
  }
}

}  // namespace
