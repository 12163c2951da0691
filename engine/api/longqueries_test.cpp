// Queries of any length are answered: on a small stack, and in time that grows with their length.
#include <ctime>
#include <functional>
#include <gtest/gtest.h>
#include <pthread.h>
#include <string>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

#if defined(__SANITIZE_ADDRESS__)  // each call needs more of the stack, and ten times as long
constexpr std::size_t smallStack = 4 << 20;
constexpr int many = 2'000, veryMany = 20'000;
#else
// With 100,000 open brackets this leaves less than three bytes of stack for each, so a call within
// a call for every bracket would overflow it.
constexpr std::size_t smallStack = 256 << 10;
constexpr int many = 10'000, veryMany = 100'000;
#endif

// Counts only the processor time of the calling thread, so it has to be called on the thread that
// is measured. Waiting for other processes doesn't count.
double secondsOfThread() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

// On a thread with a small stack: the time that it takes the processor.
double run(std::function<void()> work) {
  // Takes the work into the thread and the time out of it through one pointer. It may live on the
  // stack of run, as run joins the thread before it returns.
  struct Job {
    std::function<void()> work;
    double seconds;
  } job{std::move(work), 0};
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  EXPECT_EQ(pthread_attr_setstacksize(&attributes, smallStack), 0);
  pthread_t thread{};
  const auto start = [](void* argument) -> void* {
    const double begin = secondsOfThread();
    static_cast<Job*>(argument)->work();
    static_cast<Job*>(argument)->seconds = secondsOfThread() - begin;
    return nullptr;
  };
  EXPECT_EQ(pthread_create(&thread, &attributes, start, &job), 0);
  // The time is written by the thread, and may be read only after this.
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  return job.seconds;
}

std::string repeat(const std::string& piece, int count) {
  std::string text;
  while (count-- > 0) text += piece;
  return text;
}

// Document 1 has the whale and a word of 250 letters, document 2 only the ship. The tests below
// count on these two and their order.
class LongQueriesTest : public ApiDatabaseTest {
 protected:
  LongQueriesTest() {
    write("one.txt", "The white whale, 1851 " + std::string(250, 'a') + "\n");
    write("two.txt", "A ship\n");
    add(sea_, {"one.txt", "two.txt"});
    EXPECT_EQ(sSearchDB(sea_, "whale", 1), 1);
  }

  // Made before the body of the constructor runs, which already adds documents to it.
  sDatabase* sea_ = make("sea", "text (DS)\ntitle (DS)\n");
};

// Four shapes: words in a row, a chain of operators, brackets within brackets, and one word with a
// wildcard after each letter. Each finds at least the document with the whale, so an answer of 0
// would be wrong.
std::vector<std::string> mixture(int count) {
  return {repeat("whale ", count), repeat("whale or ship and ", count / 2),
          std::string(count, '(') + "whale" + std::string(count, ')'), repeat("a*", count) + " or whale"};
}

TEST_F(LongQueriesTest, AreAnswered) {
  for (const std::string& query : mixture(veryMany)) {
    run([&] { EXPECT_GE(sSearchDB(sea_, query.c_str(), 1), 1) << query.substr(0, 20); });
  }
}

// Many of these pieces make no proper query when repeated. The test asks only that each gets an
// answer that isn't negative, without a message, and in time.
TEST_F(LongQueriesTest, TakeTimeByTheirLength) {
  for (const char* piece : {"whale ",      "whale or ",
                            "whale not ",  "not ",
                            "not whale ",  "whale near/3 ",
                            "whale same ", "whale notsame ",
                            "w/",          "(",
                            ")",           "()",
                            "(whale ",     "(whale or ",
                            "(not ",       "(a not ",
                            "whale) ",     "{whale (",
                            "\"",          "\"whale ",
                            "@text ",      "whale @text ",
                            ":: text ",    "whale :: text ",
                            "text < ",     "text < 5 ",
                            "5 <= ",       "whale = ",
                            "text != a ",  "text,",
                            "* ",          "*a",
                            "a?",          "^",
                            "~",           "whale~",
                            "~whale ",     "whale! ",
                            "D_1 ",        "Q_1 ",
                            "whale# ",     "whale+ ",
                            "b.c'",        "\n\xff"}) {
    const std::string query = repeat(piece, many), part = repeat(piece, many / 10);
    const double little = run([&] { EXPECT_GE(sSearchDB(sea_, part.c_str(), 1), 0); });
    const double much = run([&] { EXPECT_GE(sSearchDB(sea_, query.c_str(), 1), 0); });
    // The query is ten times as long as its part. Time that grows with the length gives a factor
    // of about 10, with its square about 100, so 30 tells them apart. The half second keeps very
    // short times from deciding.
    EXPECT_LT(much, 30 * little + 0.5) << piece;  // new memory costs most of it on a busy machine
  }
  EXPECT_EQ(messages(), "");
}

class ManyWordsTest : public ApiDatabaseTest {
 protected:
  ManyWordsTest() : ApiDatabaseTest({{mostListsLine, "100"}}) {}
};

// The places of a word are read, but not again for every word that comes after it.
TEST_F(ManyWordsTest, StandBesideAnotherInTime) {
  std::string text;
  for (int i = 0; i < 100'000; ++i) text += "w" + std::to_string(i) + " ";
  write("words.txt", text + "whale\n");
  sDatabase* words = make("words");
  add(words, {"words.txt"});
  const double alone = run([&] { EXPECT_EQ(find(words, "w*"), "1"); });
  // Every one of the 100,001 words begins with w, so each of them is a candidate to stand before
  // the whale. The search without the neighbour serves as the measure, whatever the speed of the
  // machine.
  EXPECT_LT(run([&] { EXPECT_EQ(find(words, "w* adj whale"), "1"); }), 100 * alone + 0.1);
}

// All that takes a query, or goes on with that of the last search.
TEST_F(LongQueriesTest, AreTakenEverywhere) {
  // The order matters: the calls up to the history rely on the long query being the last search,
  // and the search for "not Q_" replaces it.
  const auto search = [this](const std::string& query) {
    const int found = sSearchDB(sea_, query.c_str(), 1);
    EXPECT_GE(found, 1);
    int start = 0, end = 0;
    EXPECT_EQ(sHighLightDB(sea_, "a whale", &start, &end), 1);
    // In "a whale" the word begins after two characters.
    EXPECT_EQ(start, 2);
    EXPECT_EQ(sNumDocHitsDB(sea_, 1), 1);
    sHISTORYtag entry{};
    EXPECT_EQ(sSeekHistory(environment_, QOSEEK_END, 0), 1);
    EXPECT_EQ(sGetHistory(environment_, &entry), 1);
    // The entry has room for a part of the query only, and the whole room is compared, without a
    // terminator.
    EXPECT_EQ(std::string(entry.query, sizeof entry.query), query.substr(0, sizeof entry.query));
    // The number of the entry stands for its query, and there are two documents: if it found one,
    // the opposite finds the other; if it found both, nothing is left.
    EXPECT_EQ(sSearchDB(sea_, ("not Q_" + std::to_string(entry.number)).c_str(), 0), 2 - found);

    sHighlighter* highlighter = sCreateHighlighterDB(sea_, query.c_str(), 1);
    sHIGHLIGHTtag places[9];
    EXPECT_EQ(sGetDocHighlights(highlighter, 1, 0, places, 0, 9), 1);
    EXPECT_EQ(sFreeHighlighter(highlighter), 0);
    sSearchResult* result = nullptr;
    EXPECT_EQ(sDbCreateSearchResult(sea_, query.c_str(), 1, &result), 0);
    EXPECT_EQ(sSrFree(result), 0);
    EXPECT_GE(sExpandDB(sea_, query.c_str(), 5), 0);
  };
  for (const std::string& query : mixture(many)) {
    SCOPED_TRACE(query.substr(0, 20));
    run([&] { search(query); });
  }
  // The long queries are in the history by now, so they have to survive being written to a file
  // and read back.
  const std::string file = directory_.path("history");
  const int searches = sNumHistory(environment_);
  EXPECT_EQ(sSaveHistory(environment_, file.c_str()), 1);
  EXPECT_EQ(sClearHistory(environment_), 1);
  EXPECT_EQ(sRestoreHistory(environment_, file.c_str()), 1);
  EXPECT_EQ(sNumHistory(environment_), searches);
  EXPECT_EQ(messages(), "");
}

}  // namespace
