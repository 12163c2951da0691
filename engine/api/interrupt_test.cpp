// A search that the user stops keeps what it has found, and leaves no trace in the next one.
#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

// Runs each query to its end, counts how often the search asked the callback, and then stops it at
// up to fifty points along that way. The callback counts down left_, which search sets anew before
// it starts, so the callback has to be installed before the first query. The hits of each stopped
// run are compared with those of the full one.
class InterruptTest : public ApiDatabaseTest {
 protected:
  using Hits = std::vector<unsigned>;

  // Asks the callback so many times before it says stop.
  Hits search(const char* query, int questions) const {
    left_ = questions;
    EXPECT_GE(sSearchDB(sea_, query, 0), 0) << query;
    Hits hits;
    for (unsigned docid = 0; sGetHitDocidDB(sea_, &docid);) hits.push_back(docid);
    EXPECT_EQ(static_cast<int>(hits.size()), sGetNumHitsDB(sea_));
    return hits;
  }

  static inline int left_ = 0;
  sDatabase* sea_ = make("sea");
};

TEST_F(InterruptTest, KeepsTheHitsFoundSoFar) {
  // Long lists, which are read piece by piece.
  const std::string sentence = "The whale and another whale saw ";
  std::string texts;
  for (int i = 0; i < 3000; ++i) {
    texts += "-TEXT-\n";
    for (int j = 0; j < 9; ++j) texts += sentence + (i % 3 ? "a ship. " : "a boat. ");
    texts +=
        "\n\nThe " + std::string(i % 7 ? "ship" : "oil") + " of sea" + std::to_string(i) + "\n-ENDDOC-\n";
  }
  write("texts.txt", texts);
  add(sea_, {"texts.txt"});
  // It captures nothing, so left_ has to be static. With left_ at 2 it answers 0, 0, 1: the third
  // question stops the search.
  client_.interruptCallback = [] { return left_-- <= 0 ? 1 : 0; };
  ASSERT_EQ(sModEnv(environment_, &client_), 1);

  int stopped = 0;
  for (const char* query : {"whale", "whale boat", "oil or boat", "\"saw a ship\"", "sea1*", "*",
                            "whale not boat", "sea2999 not sea*", "not sea1*", "whale notsame ship",
                            "sea2999 notsame sea*", "sea2999 not (oil or *9)"}) {
    const Hits all = search(query, 1'000'000);
    const int questions = 1'000'000 - left_;
    for (int i = 0; i < questions; i += 1 + questions / 50) {
      const Hits some = search(query, i);
      // Both lists must run from the highest docid down for this comparison.
      EXPECT_TRUE(std::ranges::includes(all, some, std::greater())) << query << ", stopped after " << i;
      stopped += some.size() < all.size();
    }
    EXPECT_EQ(search(query, 1'000'000), all) << query;
  }
  // Otherwise the test could pass without a search that was cut short.
  EXPECT_GT(stopped, 10);
  EXPECT_EQ(messages(), "");
}

}  // namespace
