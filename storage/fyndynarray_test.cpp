/*
 * Exercises the array of fixed-size elements that spills into an overflow file, mostly by doing
 * the same work on a std::vector and comparing. The fixture fills an array from a vector and reads
 * it back through a reader, and nearly every check runs over that pair. The cases go from single
 * changes, a full disk, sorting and searching to the stored form. The latter use a second fixture
 * with a temporary stream, on which bytes are laid out by hand.
 */
#include "storage/fyndynarray.h"

#include <numeric>
#include <random>
#include <vector>

#include "storage/testing/overflowfile.h"

namespace {

using Numbers = std::vector<std::int32_t>;

// Elements are copied out, so the pointers need no alignment. Comparing instead of subtracting
// keeps far-apart numbers from overflowing; 5 against -5 gives 1.
int compareNumbers(const void* left, const void* right) {
  std::int32_t a, b;
  std::memcpy(&a, left, sizeof a);
  std::memcpy(&b, right, sizeof b);
  return a < b ? -1 : a > b;
}

class DynArray : public OverflowTest {
 protected:
  // Each put goes to the place equal to the current count, so it appends. A refused put fails the
  // calling test but does not stop the filling.
  static FynDynArrayPointer arrayOf(const Numbers& numbers, std::int32_t blockElements,
                                    std::int32_t expected = 1) {
    FynDynArrayPointer array = qoDynArrayCreate(sizeof(std::int32_t), expected, blockElements);
    for (std::size_t i = 0; i < numbers.size(); ++i) {
      EXPECT_TRUE(qoDynArrayPut(*array, &numbers[i], static_cast<std::int32_t>(i)));
    }
    return array;
  }
  // Reads through the reader and not by index, then holds the number of elements met against the
  // array's own count. A reader that stops early or runs on is noticed here, before contents are
  // compared.
  static Numbers numbersOf(FynDynArray& array) {
    Numbers result;
    FynDynArrayReader reader(array);
    while (const void* element = reader.next())
      std::memcpy(&result.emplace_back(), element, sizeof(std::int32_t));
    EXPECT_EQ(result.size(), static_cast<std::size_t>(qoDynArrayCount(array)));
    return result;
  }
  static Numbers ascending(std::int32_t count) {
    Numbers result(static_cast<std::size_t>(count));
    std::iota(result.begin(), result.end(), 0);
    return result;
  }
};

// Every way to change an array, in random order, beside a vector.
TEST_F(DynArray, HoldsWhatAVectorWouldHold) {
  // The seed is fixed, so a failure comes back on the next run.
  std::mt19937 random(1);
  for (std::int32_t blockElements : {1, 2, 7, 64}) {
    // The expected count must not show in the results: the same steps have to work when it is 0,
    // too small or ample.
    for (std::int32_t expected : {0, 25, 1000}) {
      FynDynArrayPointer array = qoDynArrayCreate(sizeof(std::int32_t), expected, blockElements);
      Numbers model;
      for (std::int32_t step = 0; step < 2000; ++step) {
        const auto size = static_cast<std::int32_t>(model.size());
        // Runs from 0 to size inclusive, where size itself means append. The added 1 also keeps
        // the divisor from being 0 while the model is empty.
        const auto index = static_cast<std::int32_t>(random() % static_cast<unsigned>(size + 1));
        switch (random() % 100) {
          case 0:
            qoDynArrayClear(*array);
            model.clear();
            break;
          case 1:
            ASSERT_TRUE(qoDynArrayFlush(*array));
            break;
          case 2: {  // leaves a hole
            // With size 10 and a draw of 4 the put goes to place 14, and 10 to 13 are never
            // stored. A draw of 0 leaves no hole and just appends.
            const std::int32_t far = size + static_cast<std::int32_t>(random() % 100);
            ASSERT_TRUE(qoDynArrayPut(*array, &step, far));
            // The resize fills the skipped places with 0, which is what the array must return for
            // them.
            model.resize(static_cast<std::size_t>(far) + 1);
            model.back() = step;
            break;
          }
          default:
            // An append has to go through put, since there is no element to point at yet. Existing
            // places are changed by put or through a pointer, about half each.
            if (index == size || random() % 2) {
              ASSERT_TRUE(qoDynArrayPut(*array, &step, index));
              if (index == size) model.emplace_back();
            } else {
              void* element = qoDynArrayElement(*array, index);
              ASSERT_TRUE(element);
              std::memcpy(element, &step, sizeof step);
              // The array cannot see a write through the pointer. The mark names no element, so it
              // is set before any other place is touched.
              qoDynArrayMarkDirty(*array);
            }
            // Serves both branches; for an append the model was lengthened just above, so the
            // index is valid.
            model[static_cast<std::size_t>(index)] = step;
        }
      }
      ASSERT_EQ(numbersOf(*array), model) << blockElements << " " << expected;
    }
  }
  // They have given back all the room that they took in the overflow file.
  const std::string whole(std::filesystem::file_size(file), 'x');
  // Each array ended with its pass of the loop. A write as long as the whole file can only land at
  // place 0 if none of that room is still taken.
  EXPECT_EQ(FynDiskCache::write(whole.data(), whole.size()), 0);
}

TEST_F(DynArray, RefusesPlacesAndSizesThatCannotBe) {
  const FynDynArrayPointer array = arrayOf({1, 2, 3}, 10, 10);
  std::int32_t number = 5;
  EXPECT_FALSE(qoDynArrayElement(*array, -1));
  // Place 3 is one past the end: a put would append there, but there is no element to hand out.
  EXPECT_FALSE(qoDynArrayElement(*array, 3));
  EXPECT_FALSE(qoDynArrayGetElement(*array, &number, 3));
  EXPECT_FALSE(qoDynArrayPut(*array, &number, -1));
  // The greatest count is itself the first place refused, as places start at 0.
  EXPECT_FALSE(qoDynArrayPut(*array, &number, fynDynArrayMaxCount));
  EXPECT_EQ(numbersOf(*array), (Numbers{1, 2, 3}));
  EXPECT_FALSE(qoDynArrayCreate(0, 1, 1));
  EXPECT_FALSE(qoDynArrayCreate(1, 1, 0));
  // Each factor is acceptable alone, but the block would have 2^16 * 2^16 = 2^32 bytes, which 32
  // bits cannot hold.
  EXPECT_FALSE(qoDynArrayCreate(1 << 16, 1, 1 << 16));
}

TEST_F(DynArray, KeepsItsElementsWhenTheDiskIsFull) {
  const std::int32_t blockElements = 1000;
  Numbers numbers = ascending(10 * blockElements);
  std::shuffle(numbers.begin(), numbers.end(), std::mt19937(1));
  const FynDynArrayPointer array = arrayOf({}, blockElements);
  std::int32_t stored = 0;
  {
    FullDisk disk(5 * blockElements * sizeof(std::int32_t));
    while (qoDynArrayPut(*array, &numbers[static_cast<std::size_t>(stored)], stored)) ++stored;
    // The disk takes 5 blocks of 4000 bytes and the sixth stays in memory. The put to place 6000
    // needs a seventh, for which the sixth would have to be written, and fails.
    EXPECT_EQ(stored, 6 * blockElements);
    EXPECT_FALSE(qoDynArrayFlush(*array));
    EXPECT_EQ(qoDynArraySort(*array, compareNumbers, 10), -1);
  }
  numbers.resize(static_cast<std::size_t>(stored));
  // Neither the refused put nor the failed flush and sort may lose anything, including the block
  // that never reached the file.
  EXPECT_EQ(numbersOf(*array), numbers);

  // Once every block has its place in the file, a sort needs no more.
  FullDisk disk(6 * blockElements * sizeof(std::int32_t));
  EXPECT_EQ(qoDynArraySort(*array, compareNumbers, 10), 10);
  Numbers sorted = numbersOf(*array);
  std::sort(numbers.begin(), numbers.end());
  // Only the first 10 places are promised to be in order. The rest is compared after sorting both
  // sides, which shows that no element was lost or doubled.
  EXPECT_TRUE(std::equal(sorted.begin(), sorted.begin() + 10, numbers.begin()));
  std::sort(sorted.begin(), sorted.end());
  EXPECT_EQ(sorted, numbers);
}

TEST_F(DynArray, SortsAsManyPlacesAsItSays) {
  const struct {
    // The last field is the expected answer. A limit from 1 to the block size is met, up to the
    // count: 95 elements in blocks of 10 with limit 10 give 10. With limit 0 or 11 they give 9,
    // one less than a block, though never less than 1, as blocks of 1 show. An array within one
    // block is sorted entirely when the limit is 0 or too large.
    std::int32_t count, blockElements, limit, ordered;
  } cases[] = {
      {0, 10, 0, 0},    {1, 10, 5, 1},  {10, 10, 0, 10},  {10, 10, 3, 3},
      {10, 10, 99, 10}, {95, 10, 0, 9}, {95, 10, 10, 10}, {95, 10, 11, 9},
      {95, 10, 1, 1},   {95, 1, 7, 1},  {95, 95, 50, 50}, {1000, 64, 40, 40},
  };
  std::mt19937 random(1);
  for (const auto& [count, blockElements, limit, ordered] : cases) {
    Numbers up = ascending(count), down(up.rbegin(), up.rend()), mixed = up, equal = up;
    std::shuffle(mixed.begin(), mixed.end(), random);
    // Leaves only 0, 1 and 2, so long runs of equal elements cross the block borders.
    for (std::int32_t& number : equal) number %= 3;
    for (Numbers& numbers : std::vector{up, down, mixed, equal}) {
      const FynDynArrayPointer array = arrayOf(numbers, blockElements);
      ASSERT_EQ(qoDynArraySort(*array, compareNumbers, limit), ordered)
          << count << " " << blockElements << " " << limit;
      Numbers result = numbersOf(*array);
      std::sort(numbers.begin(), numbers.end());
      EXPECT_TRUE(std::equal(result.begin(), result.begin() + ordered, numbers.begin()));
      std::sort(result.begin(), result.end());
      EXPECT_EQ(result, numbers);
    }
  }
}

TEST_F(DynArray, SortsPlacesThatWereNeverStoredAsZeros) {
  const FynDynArrayPointer array = arrayOf({5, -5}, 10);
  const std::int32_t number = -1;
  // The array now has 36 places of which 3 were stored, hence the 33 zeros counted below. They
  // sort between -1 and 5 like any other element.
  qoDynArrayPut(*array, &number, 35);
  EXPECT_EQ(qoDynArraySort(*array, compareNumbers, 4), 4);
  Numbers sorted = numbersOf(*array);
  EXPECT_EQ(Numbers(sorted.begin(), sorted.begin() + 4), (Numbers{-5, -1, 0, 0}));
  EXPECT_EQ(std::count(sorted.begin(), sorted.end(), 0), 33);
}

TEST_F(DynArray, FindsTheFirstOfEqualElementsFromAnyBlock) {
  const Numbers numbers = {1, 3, 3, 5, 5, 5, 5, 5, 7, 9, 9, 11};
  const FynDynArrayPointer array = arrayOf(numbers, 3);
  // Steps through the first place of each block of 3. The fives fill places 3 to 8, two whole
  // blocks less one place, so a search that starts in the later block must still go back to 3.
  for (std::int32_t resident = 0; resident < qoDynArrayCount(*array); resident += 3) {
    for (std::int32_t key = 0; key <= 12; ++key) {
      // Repeated for each key, because the search before may have left another block in memory.
      qoDynArrayElement(*array, resident);
      const auto found = std::lower_bound(numbers.begin(), numbers.end(), key);
      const auto expected = found != numbers.end() && *found == key ? found - numbers.begin() : -1;
      EXPECT_EQ(qoDynArrayBSearch(*array, &key, compareNumbers), expected) << key << " from " << resident;
    }
  }
  const std::int32_t key = 1;
  EXPECT_EQ(qoDynArrayBSearch(*arrayOf({}, 3), &key, compareNumbers), -1);
}

TEST_F(DynArray, LooksForTheNeighboursOfAKey) {
  const FynDynArrayPointer array = arrayOf({1, 3, 5}, 2);
  // Key 4 lies between two elements: the first not below it is 5 at place 2, the last not above it
  // is 3 at place 1. Key 5 is present, so both answers are its own place.
  const struct {
    std::int32_t key, first, last;
  } cases[] = {{0, 0, -1}, {1, 0, 0}, {4, 2, 1}, {5, 2, 2}, {9, -1, -1}};
  for (const auto& [key, first, last] : cases) {
    EXPECT_EQ(qoDynArrayFindFirst(*array, &key, compareNumbers), first) << key;
    EXPECT_EQ(qoDynArrayFindLast(*array, &key, compareNumbers), last) << key;
  }
  const std::int32_t key = 5;
  // The range leaves only places 0 and 1, so the 5 at place 2 is out of reach.
  EXPECT_EQ(qoDynArrayFindFirst(*array, &key, compareNumbers, 0, 2), -1);
}

TEST_F(DynArray, KeepsWhatAVisitChanges) {
  const FynDynArrayPointer array = arrayOf(ascending(10), 3);
  const auto increment = [](void* element) {
    std::int32_t number;
    std::memcpy(&number, element, sizeof number);
    std::memcpy(element, &++number, sizeof number);
    // False ends the visit. The 7 at place 7 becomes 8 and stops it, so 8 and 9 stay as they were,
    // while the change made by that last call must be kept.
    return number < 8;
  };
  EXPECT_FALSE(qoDynArrayForEach(*array, increment));
  EXPECT_EQ(numbersOf(*array), (Numbers{1, 2, 3, 4, 5, 6, 7, 8, 8, 9}));
}

class SavedDynArray : public DynArray {
 protected:
  ~SavedDynArray() override { std::fclose(stream); }

  // Replaces everything in the stream. The first rewind writes out what is still buffered, so that
  // it cannot appear after the cut; the second leaves the position at the start for a load.
  void put(const std::string& bytes) {
    std::rewind(stream);
    ASSERT_EQ(ftruncate(fileno(stream), 0), 0);
    std::fwrite(bytes.data(), 1, bytes.size(), stream);
    std::rewind(stream);
  }
  // Returns at most 65536 bytes and moves the position, so a caller that goes on reading has to
  // seek first.
  std::string content() {
    std::string bytes(1 << 16, '\0');
    std::rewind(stream);
    bytes.resize(std::fread(bytes.data(), 1, bytes.size(), stream));
    return bytes;
  }
  // Header and numbers as they are stored.
  static std::string stored(const Numbers& numbers) {
    std::string bytes = "FYN_DYNARRAY 1";
    bytes.resize(64);
    for (std::int32_t number : numbers) {
      // Lowest byte first whatever the machine's order: 258 becomes 02 01 00 00.
      for (int shift = 0; shift < 32; shift += 8) bytes += static_cast<char>(number >> shift);
    }
    return bytes;
  }

  std::FILE* stream = std::tmpfile();
};

TEST_F(SavedDynArray, HasThisForm) {
  // Five elements, 2 to a block, 4 bytes each, in 3 blocks. Each block starts with the number it
  // holds, so the last is 1, 14. That makes 64 + 13 * 4 = 116 bytes.
  const std::string bytes = stored({5, 5, 2, 4, 3, 2, 10, 11, 2, 12, 13, 1, 14});
  const FynDynArrayPointer array = arrayOf({10, 11, 12, 13, 14}, 2);
  ASSERT_EQ(std::fputs("ahead", stream), 1);
  EXPECT_EQ(qoDynArraySave(*array, stream), static_cast<std::int64_t>(bytes.size()));
  std::fputs("behind", stream);
  EXPECT_EQ(content(), "ahead" + bytes + "behind");

  std::fseek(stream, 5, SEEK_SET);
  const FynDynArrayPointer loaded = qoDynArrayLoad(stream);
  ASSERT_TRUE(loaded);
  // The load must stop right behind its own 116 bytes, at 121, so that other data can follow in
  // the same stream.
  EXPECT_EQ(std::ftell(stream), static_cast<long>(5 + bytes.size()));
  EXPECT_EQ(numbersOf(*loaded), numbersOf(*array));
}

TEST_F(SavedDynArray, MayHaveMorePlacesThanElements) {
  const struct {
    // The smaller of the stored count and the elements in the blocks decides: a count of 9 with
    // one block of 2 loads 2, and a count of 1 with two full blocks loads only the 10.
    Numbers saved, loaded;
  } cases[] = {
      {{0, 0, 2, 4, 0}, {}},
      {{9, 9, 2, 4, 1, 2, 10, 11}, {10, 11}},
      {{1, 4, 2, 4, 2, 2, 10, 0, 2, 0, 0}, {10}},
  };
  for (const auto& [saved, loaded] : cases) {
    put(stored(saved) + "behind");
    const FynDynArrayPointer array = qoDynArrayLoad(stream);
    ASSERT_TRUE(array);
    // Blocks beyond the count are read past as well, or the next byte would not be the first of
    // "behind".
    EXPECT_EQ(std::fgetc(stream), 'b');
    ASSERT_TRUE(qoDynArrayFlush(*array));
    EXPECT_EQ(numbersOf(*array), loaded);
  }
}

TEST_F(SavedDynArray, IsRefusedWhenDamaged) {
  const std::int32_t big = 0x7FFFFFFF;
  const Numbers damaged[] = {
      {-1, 5, 2, 4, 1, 1, 10},                  // count
      {1, 5, 0, 4, 1, 1, 10},                   // elements per block
      {1, 5, 2, -4, 1, 1, 10},                  // element size
      {1, 5, big, big, 1, 1, 10},               // a block of 2^62 bytes
      {1, 5, 2, 4, -1},                         // blocks
      {1, 5, 2, 4, 1, 0},                       // an empty block
      {1, 5, 2, 4, 1, 3, 10, 11, 12},           // an overfull one
      {3, 5, 2, 4, 2, 1, 10, 2, 11, 12},        // one in the middle that is not full
      {big, 5, big / 4, 4, 1, big / 4, 10},     // more than the file holds
      {1, 5, 2, 4, big, 2, 10, 11, 2, 12, 13},  // more blocks than the file holds
  };
  for (const Numbers& numbers : damaged) {
    put(stored(numbers));
    EXPECT_FALSE(qoDynArrayLoad(stream)) << testing::PrintToString(numbers);
  }
  const std::string whole = stored({3, 3, 2, 4, 2, 2, 10, 11, 1, 12});
  // Each beginning of a valid array is tried, from nothing to one byte short of its 104.
  for (std::size_t length = 0; length < whole.size(); ++length) {
    put(whole.substr(0, length));
    EXPECT_FALSE(qoDynArrayLoad(stream)) << length;
  }
  // These places lie in the text that opens the header: its first letter, its last letter and the
  // digit.
  for (std::size_t place : {0, 11, 13}) {
    std::string other = whole;
    ++other[place];
    put(other);
    EXPECT_FALSE(qoDynArrayLoad(stream)) << place;
  }
}

TEST_F(SavedDynArray, SaysWhenTheDiskIsFull) {
  for (std::int32_t count : {10, 5000}) {  // within the stream's buffer, and beyond it
    const FynDynArrayPointer array = arrayOf(ascending(count), count);
    // Set up after the array is filled, so only the save meets the limit. Even 10 elements need 64
    // + 24 + 40 = 128 bytes, more than the 100 allowed.
    FullDisk disk(100);
    EXPECT_EQ(qoDynArraySave(*array, stream), 0) << count;
    // A failed save also has to put the stream back where it began.
    EXPECT_EQ(std::ftell(stream), 0) << count;
  }
}

}  // namespace
