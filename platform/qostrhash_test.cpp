/*
 * Checks sizes, order and repeated keys of the hash table through its functions, and looks into
 * its buckets where the exact place matters. The helper walk collects a full walk as pairs, and
 * most tests compare its result or its length. Two tests set up their tables so that the bucket or
 * the place in the chain can be told beforehand.
 */
#include "platform/qostrhash.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

namespace {

using Pairs = std::vector<std::pair<std::string, std::uint32_t>>;

Pairs walk(FynStrHash& table) {
  Pairs pairs;
  FynStrHashKey key;
  std::uint32_t value;
  // Stops one pair above the count, so a walk that goes in circles fails the comparison instead of
  // running forever.
  for (bool more = qoStrHashFirst(table, key, value); more && pairs.size() <= table.count;
       more = qoStrHashNext(table, key, value)) {
    pairs.emplace_back(key, value);
  }
  return pairs;
}

TEST(StrHash, TakesTheSizesThatDecideTheOrderOfStoredWords) {
  // Sizes that do not fit go up by a quarter first: 10 gives 12, made odd 13; 100 gives 125, and
  // 127 is the next prime. 9000 would pass the maximum and gets 10000, while the prime 10007 is
  // taken as asked.
  const std::pair<std::uint32_t, std::size_t> sizes[] = {
      {0, 1}, {1, 1}, {2, 3}, {9, 11}, {10, 13}, {13, 13}, {100, 127}, {9000, 10000}, {10007, 10007}};
  for (const auto& [asked, size] : sizes) EXPECT_EQ(qoStrHashSize(*qoStrHashCreate(asked)), size) << asked;

  const auto table = qoStrHashCreate(1);
  std::vector<std::size_t> grown;
  // The table grows when an insertion finds as many entries as buckets. The thirtieth finds 29 in
  // 29 and brings the last size, 37.
  for (std::uint32_t i = 0; i < 30; ++i) {
    ASSERT_TRUE(qoStrHashInsert(*table, std::to_string(i).c_str(), i));
    if (grown.empty() || grown.back() != qoStrHashSize(*table)) grown.push_back(qoStrHashSize(*table));
  }
  EXPECT_EQ(grown, (std::vector<std::size_t>{1, 3, 5, 7, 11, 13, 17, 23, 29, 37}));
}

TEST(StrHash, WalksInTheOrderOfTheHashFunction) {
  // Their hashes are 87 x 256, 1 x 256 + 209, and for a: T[98] = 148 in the high byte, T[97] = 56 in the low
  // one.
  const auto table = qoStrHashCreate(65537);
  for (const char* key : {"a", "", "\xFF"}) qoStrHashInsert(*table, key, 1);
  EXPECT_EQ(walk(*table), (Pairs{{"\xFF", 1}, {"", 1}, {"a", 1}}));
  EXPECT_FALSE(table->buckets[1 * 256 + 209].empty());
  EXPECT_FALSE(table->buckets[87 * 256].empty());
  EXPECT_FALSE(table->buckets[148 * 256 + 56].empty());

  // In one chain a new key goes to the head, and an entry with a known key behind its equals.
  const auto chain = qoStrHashCreate(1);
  chain->count = 100;  // full already: it does not grow
  // The chain becomes a1; b1 a1; b1 a1 a2; c1 b1 a1 a2; and at last b0 goes behind b1. Values are
  // not sorted.
  const Pairs added = {{"a", 1}, {"b", 1}, {"a", 2}, {"c", 1}, {"b", 0}};
  for (const auto& [key, value] : added) qoStrHashInsert(*chain, key.c_str(), value);
  EXPECT_EQ(walk(*chain), (Pairs{{"c", 1}, {"b", 1}, {"b", 0}, {"a", 1}, {"a", 2}}));
}

TEST(StrHash, WalksPastPairsThatAreStoredTwice) {
  // Six entries make the table grow from 3 to 5 and then to 7, so the equal pairs are also moved
  // twice.
  const auto table = qoStrHashCreate(3);
  for (const char* key : {"the", "of", "the", "the", "and"}) qoStrHashInsert(*table, key, 0);
  qoStrHashInsert(*table, "the", 5);
  const Pairs all = walk(*table);
  EXPECT_EQ(all.size(), 6u);
  EXPECT_EQ(std::count(all.begin(), all.end(), std::pair<std::string, std::uint32_t>("the", 0)), 3);

  // The second round shows that a new search starts from the front, whatever the last one
  // remembered.
  for (int round = 0; round < 2; ++round) {
    std::uint32_t value;
    std::vector<std::uint32_t> values;
    for (bool more = qoStrHashFind(*table, "the", value); more && values.size() < 9;
         more = qoStrHashFindNext(*table, "the", value)) {
      values.push_back(value);
    }
    EXPECT_EQ(values, (std::vector<std::uint32_t>{0, 0, 0, 5}));
  }

  // The place of a walk is found again after the table has changed.
  FynStrHashKey key = "the";
  std::uint32_t value = 0;
  // Removing clears the remembered place. The next step finds the first of the two pairs left by
  // key and value and gives out the second.
  EXPECT_TRUE(qoStrHashRemove(*table, "the", 0));
  EXPECT_TRUE(qoStrHashNext(*table, key, value));
  EXPECT_STREQ(key, "the");
  EXPECT_FALSE(qoStrHashRemove(*table, "the", 1));
  EXPECT_FALSE(qoStrHashRemove(*table, "a", 0));
  EXPECT_EQ(qoStrHashCount(*table), 5u);
}

TEST(StrHash, KeepsManyWordsAndRefusesTooLongOnes) {
  const auto table = qoStrHashCreate(7);
  // More entries than the largest size has buckets, so chains must hold several and still give
  // each key its own value.
  for (std::uint32_t i = 0; i < 12000; ++i)
    ASSERT_TRUE(qoStrHashInsert(*table, std::to_string(i).c_str(), i));
  EXPECT_EQ(qoStrHashSize(*table), 10000u);
  EXPECT_EQ(walk(*table).size(), 12000u);
  std::uint32_t value;
  for (std::uint32_t i = 0; i < 12000; ++i) {
    ASSERT_TRUE(qoStrHashFind(*table, std::to_string(i).c_str(), value));
    ASSERT_EQ(value, i);
  }
  EXPECT_FALSE(qoStrHashFind(*table, "x", value));
  EXPECT_EQ(value, 0u);

  // The longest key that fits in FynStrHashKey with its zero byte, and one byte more.
  EXPECT_TRUE(qoStrHashInsert(*table, std::string(255, 'x').c_str(), 1));
  EXPECT_FALSE(qoStrHashInsert(*table, std::string(256, 'x').c_str(), 1));
}

}  // namespace
