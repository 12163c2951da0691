/*
 * Feeds an occurrence counter with the postings of many random words and compares it with a plain
 * map. Each word goes through valueOf into bytes that are parsed back before the counter gets
 * them, and the map tallies the same postings by document. A second counter, filled from the
 * first, is then walked down through the documents against that map.
 */
#include "index/postings/fynoccurrencecounts.h"

#include <gtest/gtest.h>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "platform/testing/randomdata.h"

namespace {

// A value that holds all postings.
std::string valueOf(const std::vector<posting>& postings) {
  // Each delta is taken from the posting before it, so the first has none and stands in the value
  // itself. The list must not be empty, since front() and back() need a posting.
  std::string chain;
  for (std::size_t i = 1; i < postings.size(); ++i) {
    unsigned char delta[qoPostingRoom], *end = delta;
    qoPostingPutDelta(end, postings[i - 1], postings[i]);
    chain.append(reinterpret_cast<char*>(delta), static_cast<std::size_t>(end - delta));
  }
  std::string value;
  FynPostingsValue{FynPostingsValue::small,
                   static_cast<std::int32_t>(postings.size()),
                   postings.front(),
                   postings.back(),
                   {},
                   0,
                   chain}
      .appendTo(value, 0);
  return value;
}

TEST(OccurrenceCounts, AreThoseOfAllWords) {
  RandomData random(5);
  // With 30 the words keep meeting in the same documents, with 100'000 they seldom do.
  for (const std::uint32_t highest : {30U, 100'000U}) {
    const FynFieldSet fields = FynFieldSet().set().reset(2);
    FynOccurrenceCounts counts(fields);
    std::map<std::int32_t, std::int32_t, std::greater<>> expected;
    std::int32_t total = 0;
    for (int word = 0; word < 40; ++word) {
      std::set<posting> postings;
      for (int i = 0; i < 20; ++i) {
        postings.insert({static_cast<std::int32_t>(1 + random.below(highest)), 1,
                         static_cast<std::int32_t>(1 + random.below(3)),
                         static_cast<std::int32_t>(random.below(100)), 1});
      }
      for (const posting& p : postings) {
        if (fields[static_cast<std::size_t>(p.field)]) ++expected[p.doc];
      }
      // The total takes in field 2 as well, which the counts leave out.
      total += static_cast<std::int32_t>(postings.size());
      const FynPaddedBytes bytes(valueOf({postings.begin(), postings.end()}));
      FynPostingsValue value;
      ASSERT_EQ(value.parse(bytes.view(), 0), nullptr);
      ASSERT_EQ(counts.add(value), nullptr);
    }
    EXPECT_EQ(counts.total(), total);

    // The same once more, from something that goes through documents.
    FynOccurrenceCounts twice(fields);
    ASSERT_EQ(twice.add(counts), nullptr);
    for (std::int32_t most = FynDocumentWalk::highest;;) {
      ASSERT_EQ(twice.seek(most), nullptr);
      // As the map runs downwards, this is the highest document that isn't above most.
      const auto found = expected.lower_bound(most);
      ASSERT_EQ(twice.document(), found == expected.end() ? 0 : found->first);
      if (found == expected.end()) break;
      std::int32_t count = 0;
      ASSERT_EQ(twice.count(fields, 10, count), nullptr);
      ASSERT_EQ(count, std::min(found->second, 10));
      // Skips up to two documents: after 12 the next search starts at 11, 10 or 9.
      most = found->first - 1 - static_cast<std::int32_t>(random.below(3));
    }
  }
}

}  // namespace
