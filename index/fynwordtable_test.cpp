#include "index/fynwordtable.h"

#include <gtest/gtest.h>
#include <map>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "language/components/testing/shippedlanguage.h"
#include "platform/testing/randomdata.h"

namespace {

// Everything in the order of lists; what a posting came as, and its segment.
using Place = std::tuple<int, int, int>;  // minus the document, field, position
using List = std::map<Place, std::pair<int, int>>;
using Index = std::map<std::string, List>;

Place placeOf(const posting& found) {
  return {-found.doc, found.field, found.position};
}

// Empties the table.
Index contents(FynWordTable& table) {
  Index index;
  EXPECT_EQ(table.sort(), nullptr);
  std::string previous;
  for (table.nextWord(); !table.key().empty(); table.nextWord()) {
    EXPECT_LT(previous, table.key());
    previous = table.key();
    List& list = index[previous];
    const posting* found;
    for (table.next(found); found; table.next(found)) {
      EXPECT_TRUE(list.empty() || list.rbegin()->first < placeOf(*found)) << previous;
      list[placeOf(*found)] = {found->score, found->segment};
    }
  }
  return index;
}

struct WordTable : testing::Test {
  bool add(std::string_view word, posting found) {
    const FynTextBuffer text(word);
    return table.add(text, FynWordTable::hashOf(text), found);
  }

  VykPointer<FynLanguageSystem> english = makeShippedLanguage("english");
  FynWordTable table{*english, 1 << 20};
};

// Documents with growing and with any ids, fields in any order, words of all lengths and many alike, until
// the table is full; and once more in the same memory.
TEST_F(WordTable, GivesBackWhatCame) {
  RandomData random(1);
  const std::string longWord(300, 'x');
  for (const bool inOrder : {true, false}) {
    Index expected;
    std::size_t count = 0;
    for (int doc = 1;; doc = inOrder ? doc + 1 : static_cast<int>(random.below(1000))) {
      posting found{doc, 1, 1, 0, 1};
      bool fits = true;
      for (std::uint32_t i = random.below(200); fits && i > 0; --i, ++count) {
        if (random.below(20) == 0) {
          found.field = static_cast<int>(inOrder ? found.field + 1 : random.below(255) + 1);
          found.position = 0;
        }
        found.position += static_cast<int>(random.below(3) == 0 ? random.below(100000) : 1);
        found.segment += static_cast<int>(random.below(2));
        std::string word = std::to_string(random.below(random.below(2000) + 1));
        if (random.below(10) == 0) word.insert(0, longWord, 0, random.below(300));
        fits = add(word, found);
        if (fits) expected[word.substr(0, 255)][placeOf(found)] = {1, found.segment};
      }
      if (!fits) break;
    }
    EXPECT_GT(count, 10000);
    EXPECT_EQ(contents(table), expected);
    EXPECT_EQ(table.wordCount(), 0U);
  }
}

// A re-indexed document: its old text is taken out, its new one added.
TEST_F(WordTable, LetsAnAdditionCountMoreThanRemovals) {
  for (const int score : {-1, -1, 1, -1}) {
    ASSERT_TRUE(add("kept", {7, score, 1, 5, 1}));
    ASSERT_TRUE(add("moved", {7, score, 1, 6, score > 0 ? 3 : 2}));
  }
  ASSERT_TRUE(add("gone", {7, -1, 1, 8, 1}));
  ASSERT_TRUE(table.add(2, {7, -1, 2, 1999, 1}));
  ASSERT_TRUE(table.add(2, {7, 1, 2, 1998, 1}));
  EXPECT_EQ(contents(table),
            (Index{{"kept", {{{-7, 1, 5}, {1, 1}}}},
                   {"moved", {{{-7, 1, 6}, {1, 3}}}},
                   {"gone", {{{-7, 1, 8}, {-1, 1}}}},
                   {std::string("\0\0\0\0\2", 5), {{{-7, 2, 1998}, {1, 1}}, {{-7, 2, 1999}, {-1, 1}}}}}));
}

TEST_F(WordTable, HasRoomForALongWordWhenItsSlotsGrow) {
  std::size_t count = 0;
  const auto addOne = [&](const std::string& word) {
    const bool fits = add(word, {1, 1, 1, static_cast<int>(count), 1});
    count += fits;
    return fits;
  };
  while (count < 49'840) ASSERT_TRUE(addOne("w" + std::to_string(count % 512)));
  ASSERT_TRUE(addOne(std::string(60'000, 'x')));
  while (addOne("w" + std::to_string(count % 512))) continue;
  std::size_t found = 0;
  for (const auto& [word, list] : contents(table)) found += list.size();
  EXPECT_EQ(found, count);
}

// So the postings of one word, too, find room beside the table when they are handed on.
TEST_F(WordTable, IsFullWhenOneWordHasVeryMany) {
  posting found{1, 1, 1, 0, 1};
  while (add("a", found)) ++found.position;
  EXPECT_GT(found.position, 1000);
  EXPECT_LE(found.position * sizeof(posting), (1 << 20) / 8);
  EXPECT_TRUE(add("b", found));
  EXPECT_FALSE(FynWordTable(*english, FynWordTable::leastMemory - 1).created());
}

}  // namespace
