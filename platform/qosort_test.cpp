/*
 * Checks quickSortRecords against the sorts of the standard library: once for the order of equal
 * records at many record sizes, and once for the number of comparisons on inputs of very different
 * order. Both comparison functions add to one counter. sortNumbers sets it to zero before each
 * run, so it has to be read before anything else compares through them.
 */
#include "platform/qosort.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

namespace {

std::size_t comparisons;

// By the first byte only.
int compareKeys(const void* a, const void* b) {
  ++comparisons;
  return *static_cast<const unsigned char*>(a) - *static_cast<const unsigned char*>(b);
}

// The answer is chosen rather than subtracted, since a difference such as 3000000000 - 0 does not
// fit an int.
int compareNumbers(const void* a, const void* b) {
  ++comparisons;
  std::uint32_t left, right;
  std::memcpy(&left, a, sizeof left);
  std::memcpy(&right, b, sizeof right);
  return left < right ? -1 : left > right;
}

void sortNumbers(std::vector<std::uint32_t>& numbers, std::size_t limit) {
  comparisons = 0;
  quickSortRecords(numbers.data(), static_cast<unsigned>(numbers.size()), 4, compareNumbers,
                   static_cast<unsigned>(limit));
}

// Every way of moving records, each with sizes at its ends.
TEST(QuickSortRecords, SortsRecordsOfAnySizeAndKeepsTheOrderOfEqualOnes) {
  std::mt19937 random(1);
  for (const std::size_t size : {1, 3, 4, 7, 8, 9, 16, 17, 28, 32, 33, 64, 65, 300}) {
    std::vector<std::string> records;
    for (std::size_t i = 0; i < 700; ++i) {
      // 700 records share at most 200 keys, so many compare equal. The low byte of the place fills
      // the record and the high byte stands last but one: place 5 gives 5 and 0, place 261 gives 5
      // and 1. From three bytes on, equal records that changed places therefore show.
      std::string record(size, static_cast<char>(i));
      record[0] = static_cast<char>(random() % 200);
      if (size > 2) record[size - 2] = static_cast<char>(i >> 8);
      records.push_back(record);
    }
    std::string bytes;
    for (const std::string& record : records) bytes += record;

    quickSortRecords(bytes.data(), 700, static_cast<unsigned>(size), compareKeys, 699);
    std::stable_sort(records.begin(), records.end(), [](const std::string& a, const std::string& b) {
      return compareKeys(a.data(), b.data()) < 0;
    });
    std::string expected;
    for (const std::string& record : records) expected += record;
    EXPECT_TRUE(bytes == expected) << size;
  }
}

TEST(QuickSortRecords, NeverTakesMuchLongerThanItShould) {
  constexpr std::uint32_t count = 20000;
  std::mt19937 random(2);
  // `number` gives the value at place i. In the last two rows the values climb to 10000 and fall
  // again, and i ^ 1 swaps neighbours: 1, 0, 3, 2.
  const struct {
    const char* order;
    std::uint32_t (*number)(std::uint32_t i, std::mt19937& random);
  } inputs[] = {
      {"random", [](std::uint32_t, std::mt19937& r) { return static_cast<std::uint32_t>(r()); }},
      {"ascending", [](std::uint32_t i, std::mt19937&) { return i; }},
      {"descending", [](std::uint32_t i, std::mt19937&) { return count - i; }},
      {"equal", [](std::uint32_t, std::mt19937&) { return 7u; }},
      {"all equal but one", [](std::uint32_t i, std::mt19937&) { return i == count / 2 ? 6u : 7u; }},
      {"few values", [](std::uint32_t, std::mt19937& r) { return static_cast<std::uint32_t>(r() % 3); }},
      {"up and down", [](std::uint32_t i, std::mt19937&) { return std::min(i, count - i); }},
      {"nearly sorted", [](std::uint32_t i, std::mt19937&) { return i ^ 1; }},
  };
  for (const auto& input : inputs) {
    std::vector<std::uint32_t> numbers(count);
    for (std::uint32_t i = 0; i < count; ++i) numbers[i] = input.number(i, random);
    std::vector<std::uint32_t> expected = numbers;
    std::sort(expected.begin(), expected.end());

    for (const std::size_t limit : {std::size_t{0}, std::size_t{99}, std::size_t{9000}, std::size_t{count}}) {
      std::vector<std::uint32_t> sorted = numbers;
      sortNumbers(sorted, limit);
      // `limit` is an index, so one record more than that is final: 99 gives 100. A limit of 20000
      // lies past the last index and is cut to the count.
      const std::size_t exact = std::min<std::size_t>(limit + 1, count);
      EXPECT_TRUE(
          std::equal(sorted.begin(), sorted.begin() + static_cast<std::ptrdiff_t>(exact), expected.begin()))
          << input.order << " " << limit;
      // 15 x count is what sorting all takes at least.
      EXPECT_LT(comparisons, count * (limit < 100 ? 6u : 20u)) << input.order << " " << limit;
      // Records behind the limit may stand in any order, so the whole is sorted before it is
      // compared. This uses the plain < and leaves the counter alone.
      std::sort(sorted.begin(), sorted.end());
      EXPECT_TRUE(sorted == expected) << input.order << " " << limit << ": records were lost";
    }
  }
}

}  // namespace
