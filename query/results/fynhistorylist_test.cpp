/*
 * Checks the order in which lists hand out hits, the limits of a search domain, and the history's
 * file and its query texts. One fixture serves all three groups: it opens a query file in a
 * temporary directory, which its lists share, and makes hits with known documents and scores, so
 * that a test can compare plain document numbers. The history tests write with one object and read
 * with another, and some change the bytes in between.
 */
#include "query/results/fynhistorylist.h"

#include <algorithm>
#include <ctime>
#include <gtest/gtest.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "platform/testing/clientmessages.h"
#include "platform/testing/temporarydirectory.h"
#include "query/results/fynsearchdomain.h"
#include "storage/testing/overflowfile.h"

namespace {

using namespace std::string_literals;

// Hits as a search leaves them, the newest document first.
FynDynArrayPointer makeHits(const std::vector<std::uint16_t>& scores, std::int32_t block = 1000) {
  // Documents count down to 1: the scores {7, 9, 7, 60000} belong to documents 4, 3, 2 and 1.
  FynDynArrayWriter writer(sizeof(FynHit), 1, block);
  for (std::size_t i = 0; i < scores.size(); ++i) {
    const FynHit hit = {static_cast<std::uint32_t>(scores.size() - i), 0, scores[i]};
    EXPECT_TRUE(writer.append(&hit));
  }
  return writer.detach();
}

class ResultsTest : public OverflowTest {
 protected:
  ResultsTest() { EXPECT_EQ(FynQueryFile::create(VykString(directory.path("queries")), queries), nullptr); }

  VykPointer<FynHitList> list(const std::string& query, bool ranked = true) {
    const VykPointer<FynHitList> hits(new FynHitList(queries, ranked));
    EXPECT_EQ(hits->setQuery(query), nullptr);
    return hits;
  }
  static std::string queryOf(const FynHitList& hits) {
    std::string query;
    EXPECT_EQ(hits.getQuery(query), nullptr);
    return query;
  }
  // Asks for one hit after another until there is none, so a ranked list is put in order in
  // growing steps here, not all at once.
  static std::vector<std::uint32_t> documentsOf(FynHitList& hits) {
    std::vector<std::uint32_t> documents;
    FynHit hit;
    for (std::int32_t i = 0; hits.hit(i, hit); ++i) documents.push_back(hit.document);
    return documents;
  }

  VykPointer<FynQueryFile> queries;
  ClientMessages client;
};

using HitList = ResultsTest;
using History = ResultsTest;
using SearchDomain = ResultsTest;

TEST_F(HitList, HandsOutByRelevanceOrAsFound) {
  const auto ranked = list("q"), found = list("q", false);
  ranked->setHits(makeHits({7, 9, 7, 60000}));
  found->setHits(makeHits({7, 9, 7, 60000}));
  // Document 1 has 60000 and document 3 has 9; 4 and 2 both have 7, and of equal scores the higher
  // document number comes first.
  EXPECT_EQ(documentsOf(*ranked), (std::vector<std::uint32_t>{1, 3, 4, 2}));
  EXPECT_EQ(documentsOf(*found), (std::vector<std::uint32_t>{4, 3, 2, 1}));
  EXPECT_FALSE(ranked->isInSearchOrder());
  EXPECT_TRUE(found->isInSearchOrder());
  // Even an unranked list counts as rearranged after an exchange, since swap() marks all its hits
  // as placed.
  EXPECT_TRUE(found->swap(0, 1));
  EXPECT_FALSE(found->isInSearchOrder());
}

TEST_F(HitList, OrdersPageByPageAsAtOnce) {
  std::vector<std::uint16_t> scores(3000);
  // 3000 hits share 1009 possible scores, so each score comes two or three times and the order of
  // equals is tested too.
  for (std::size_t i = 0; i < scores.size(); ++i) scores[i] = static_cast<std::uint16_t>(i * 7919 % 1009);
  const auto pages = list("q"), atOnce = list("q");
  pages->setHits(makeHits(scores, 5000));
  atOnce->setHits(makeHits(scores, 5000));
  atOnce->orderUpTo(atOnce->size());
  // With all hits in memory, asking for 10 orders 64, the least that is done at a time. Reading on
  // orders 256, and then all, because the next step of 1024 is no longer below a quarter of 3000.
  EXPECT_LT(pages->orderUpTo(10), 200) << "no more than somebody asks for";
  EXPECT_EQ(documentsOf(*pages), documentsOf(*atOnce));
}

TEST_F(HitList, KeepsAnExchange) {
  const auto hits = list("q");
  // With equal scores the documents stand from 500 down to 1, so the exchange brings 1 to the
  // front and 500 to the back. Reading afterwards must not sort them again.
  hits->setHits(makeHits(std::vector<std::uint16_t>(500, 1), 5000));
  ASSERT_TRUE(hits->swap(0, 499));
  // Places run from 0 to 499. swap() reads both hits before it writes either, so a place outside
  // changes nothing.
  EXPECT_FALSE(hits->swap(0, 500));
  EXPECT_FALSE(hits->swap(-1, 0));
  const auto documents = documentsOf(*hits);
  EXPECT_EQ(documents.front(), 1U);
  EXPECT_EQ(documents.back(), 500U);
}

TEST_F(SearchDomain, LimitsHits) {
  FynSearchDomain domain;
  const auto inside = [&] {
    const auto hits = list("q", false);
    FynDynArrayPointer found = makeHits({1, 2, 3, 4, 5});
    EXPECT_TRUE(domain.filter(found));
    hits->setHits(found);
    return documentsOf(*hits);
  };
  // Keeps the state without any range, in which all documents pass; restore() at the end must
  // bring it back.
  domain.save();
  domain.add({10, 1, 2});
  domain.add({20, 4, 4});
  // A second range under the same number 10, inside the first: document 2 must still come out
  // once, and remove(10) must take both ranges away.
  domain.add({10, 2, 2});
  EXPECT_EQ(inside(), (std::vector<std::uint32_t>{4, 2, 1}));
  domain.remove(10);
  EXPECT_EQ(inside(), (std::vector<std::uint32_t>{4}));
  domain.setToNone();
  EXPECT_EQ(inside(), std::vector<std::uint32_t>());
  domain.restore();
  EXPECT_EQ(inside().size(), 5U);
}

// Each of many entries of a hierarchy, and one that others lie in.
TEST_F(SearchDomain, LimitsHitsToManyRangesInTime) {
  constexpr int documents = 100'000;
  FynSearchDomain domain;
  // Single even documents, added from the highest down, so the ranges don't arrive sorted.
  for (int i = documents; i > 0; i -= 2) domain.add({i, i, i});
  domain.add({1, 1001, 2000});
  FynDynArrayPointer hits = makeHits(std::vector<std::uint16_t>(documents, 1), documents);
  const std::clock_t begin = std::clock();
  EXPECT_TRUE(domain.filter(hits));
  EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC / 4);
  // The 50,000 even documents, and the 500 odd ones from 1001 to 1999 that only the wide range
  // holds; its even ones must not count twice.
  EXPECT_EQ(qoDynArrayCount(*hits), documents / 2 + 500);
}

TEST_F(History, IsSavedWithoutTheHits) {
  const std::string file = directory.path("history");
  FynHistoryList history(*client.handler(), queries);
  history.append(list("apple"));
  history.entry(1)->value = 1;
  history.entry(1)->setHits(makeHits(std::vector<std::uint16_t>(12, 1)));
  history.append(list(std::string(5000, 'q')));
  ASSERT_TRUE(history.save(VykString(file)));
  const std::string bytes = directory.read("history");
  // 64 bytes of header, 4 for the count of 2, and the first record with 19: value 1, length 5,
  // "apple", 12 hits as \xC, "NN". The literal needs its s suffix, or it would end at the first
  // zero.
  EXPECT_EQ(bytes.substr(0, 87),
            "FYN_HIST 4\n" + std::string(53, '\0') + "\0\0\0\2\0\0\0\1\0\0\0\5apple\0\0\0\xCNN"s);

  FynHistoryList other(*client.handler(), queries);
  ASSERT_TRUE(other.restore(VykString(file)));
  ASSERT_EQ(other.count(), 2);
  EXPECT_EQ(queryOf(*other.entry(1)), "apple");
  EXPECT_EQ(other.entry(1)->hitCount(), 12);
  EXPECT_EQ(other.entry(1)->size(), 0);
  EXPECT_EQ(queryOf(*other.entry(2)), std::string(5000, 'q'));
  EXPECT_EQ(client.take(), "");
}

TEST_F(History, TakesWhatIsWholeOfADamagedFile) {
  FynHistoryList saved(*client.handler(), queries);
  for (const char* query : {"one", "two", "three"}) saved.append(list(query));
  ASSERT_TRUE(saved.save(VykString(directory.path("history"))));
  const std::string bytes = directory.read("history");
  // One record cut short, one whose query would be longer than the file.
  std::string tooLong = bytes;
  // The first record takes 4 + 4 + 3 + 4 + 2 = 17 bytes after the 68 of header and count. Another
  // 4 skip the value of the second, so this is the high byte of its query length, which becomes
  // 0xFF000003.
  tooLong[68 + 17 + 4] = '\xFF';
  // A damaged record still counts as accepted, with the entries before it. A count cut short, as
  // in the 66 bytes, or a wrong header gives nothing. The last case keeps all offsets, as its 12
  // characters replace 12 bytes.
  const struct {
    std::string bytes;
    bool accepted;
    std::int32_t entries;
  } cases[] = {{bytes.substr(0, bytes.size() - 1), true, 2},
               {tooLong, true, 1},
               {bytes.substr(0, 66), false, 0},
               {"FYN_HIST 5" + bytes.substr(10), false, 0},
               {"FYN_LIST 4" + bytes.substr(10), false, 0},
               {"", false, 0},
               {"FYN_HIST  4x" + bytes.substr(12), true, 3}};
  for (const auto& c : cases) {
    directory.write("damaged", c.bytes);
    FynHistoryList history(*client.handler(), queries);
    EXPECT_EQ(history.restore(VykString(directory.path("damaged"))), c.accepted);
    EXPECT_EQ(history.count(), c.entries);
  }
}

TEST_F(History, StartsAnewWithoutHarmToListsInUse) {
  FynHistoryList history(*client.handler(), queries);
  const auto current = list("still in use");
  history.append(current);
  ASSERT_TRUE(history.clear());
  EXPECT_EQ(history.count(), 0);
  EXPECT_EQ(history.entry(1), nullptr);
  EXPECT_EQ(queryOf(*current), "still in use");
  // The fixture still holds the old file, which the list reads from. Its text must be found at the
  // same offset after the move.
  ASSERT_EQ(queries->moveTo(VykString(directory.path("moved"))), nullptr);
  EXPECT_EQ(queryOf(*current), "still in use");
}

// Both processes would write at offset 6, behind "before", if they shared the file. The child's
// first append therefore copies the texts to a file of its own.
TEST_F(History, KeepsItsTextsWhenTheProcessForks) {
  const auto before = list("before");
  const pid_t child = ::fork();
  const auto after = list(child == 0 ? "the child's" : "the parent's");
  // _exit ends the child here, so it neither runs the remaining tests nor the parent's clean-up at
  // exit.
  if (child == 0) ::_exit(queryOf(*before) == "before" && queryOf(*after) == "the child's" ? 0 : 1);
  // Starts as a failure: if fork gives -1, waitpid can give -1 as well, and only this value then
  // fails the test.
  int status = 1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(queryOf(*after), "the parent's");
}

}  // namespace
