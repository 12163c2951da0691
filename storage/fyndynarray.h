// FynDynArray: an array of elements of one size that may grow far beyond memory: hits, postings, words.
//
// The elements lie in blocks of a fixed number of places. One block is in memory at a time; the others wait
// in the overflow file. Going to another block costs a read, and a write when the block that leaves was
// changed; an access inside the block in memory costs next to nothing. So walk a large array in order.
//
// A pointer to an element holds until the next call that may touch another block. Who changes an element
// through it calls `qoDynArrayMarkDirty` before then, or the change may be lost. Elements below the count
// that were never stored are zero. An array goes with the last of its holders.
//
//   FynDynArrayPointer hits = qoDynArrayCreate(7, 1000, 20000);
//   qoDynArrayPut(*hits, &hit, qoDynArrayCount(*hits));
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <map>
#include <memory>
#include <utility>

#include "platform/vykreference.h"

// Handled through the functions below.
struct FynDynArray final : VykReference {
  struct FreeMemory {
    void operator()(unsigned char* memory) const { std::free(memory); }
  };
  // From the C heap, cleared, so that a block costs only the memory pages that are used.
  using Memory = std::unique_ptr<unsigned char[], FreeMemory>;
  struct Copy {
    std::int64_t extent;    // in the overflow file
    std::int32_t elements;  // from the block's first on
  };

  FynDynArray(std::int32_t elementBytes, std::int32_t expectedCount, std::int32_t elementsPerBlock)
      : elementSize(elementBytes), expected(expectedCount), blockElements(elementsPerBlock) {}
  ~FynDynArray() override;

  unsigned char* at(std::uint32_t place) const {
    return memory.get() + std::size_t{place} * static_cast<std::size_t>(elementSize);
  }
  // The place of an element in the resident block; no less than `residentSlots` when it lies in another.
  std::uint32_t placeOf(std::int32_t index) const {
    return static_cast<std::uint32_t>(index) - static_cast<std::uint32_t>(residentFirst);
  }

  const std::int32_t elementSize;
  // The last block gets no more memory than this count asks for, until it overflows.
  const std::int32_t expected;
  const std::int32_t blockElements;
  std::int32_t count = 0;
  Memory memory;                        // of the resident block
  std::int32_t residentFirst = 0;       // index of its first element
  std::uint32_t residentSlots = 0;      // its places; 0 when no block is resident
  bool modified = false;                // it differs from its copy, or has none
  std::map<std::int32_t, Copy> copies;  // by the index of the block's first element
};

using FynDynArrayPointer = VykPointer<FynDynArray>;

inline constexpr std::int32_t fynDynArrayMaxCount = std::numeric_limits<std::int32_t>::max();

// Below, at or above 0, as the first element, or the key, stands before, with or behind the second.
using FynDynArrayCompare = int (*)(const void*, const void*);

// Null when a size is not positive, or a block would have 2 GB or more.
FynDynArrayPointer qoDynArrayCreate(std::int32_t elementSize, std::int32_t expected,
                                    std::int32_t blockElements);
// Takes every element out.
void qoDynArrayClear(FynDynArray& array);
// Moves everything out of memory, until the next access.
bool qoDynArrayFlush(FynDynArray& array);

inline std::int32_t qoDynArrayCount(const FynDynArray& array) {
  return array.count;
}
inline std::int32_t qoDynArrayElementSize(const FynDynArray& array) {
  return array.elementSize;
}

// The ways to elements of another block.
void* qoDynArrayLoadElement(FynDynArray& array, std::int32_t index);
bool qoDynArrayMakePlace(FynDynArray& array, std::int32_t index);

// Null outside the array, and when the element's block cannot be loaded.
inline void* qoDynArrayElement(FynDynArray& array, std::int32_t index) {
  if (index < 0 || index >= array.count) return nullptr;
  const std::uint32_t place = array.placeOf(index);
  return place < array.residentSlots ? array.at(place) : qoDynArrayLoadElement(array, index);
}

inline bool qoDynArrayGetElement(FynDynArray& array, void* copy, std::int32_t index) {
  const void* element = qoDynArrayElement(array, index);
  if (element) std::memcpy(copy, element, static_cast<std::size_t>(array.elementSize));
  return element != nullptr;
}

// Stores a copy of the element, also behind the end, and gives its place; null when there is no room for it.
// The element does not lie in the array itself.
inline void* qoDynArrayPut(FynDynArray& array, const void* element, std::int32_t index) {
  if (array.placeOf(index) >= array.residentSlots && !qoDynArrayMakePlace(array, index)) return nullptr;
  array.count = std::max(array.count, index + 1);
  array.modified = true;
  return std::memcpy(array.at(array.placeOf(index)), element, static_cast<std::size_t>(array.elementSize));
}

inline void qoDynArrayMarkDirty(FynDynArray& array) {
  array.modified = array.residentSlots > 0;
}

// Puts the first `limit` elements of the ascending order in their places, and the others behind them in no
// order; 0 means all. An array of several blocks sorts no more than one element less than a block. Gives how
// many stand in order, or -1.
std::int32_t qoDynArraySort(FynDynArray& array, FynDynArrayCompare compare, std::int32_t limit);

// In a sorted array: the first element that equals the key, or -1.
std::int32_t qoDynArrayBSearch(FynDynArray& array, const void* key, FynDynArrayCompare compare);
// These two look at one element after the other, from `from` up to but not including `to`: for the first that
// is not before the key, and for the first that equals the key or else the one in front of the first that is
// behind it.
std::int32_t qoDynArrayFindFirst(FynDynArray& array, const void* key, FynDynArrayCompare compare,
                                 std::int32_t from = 0, std::int32_t to = fynDynArrayMaxCount);
std::int32_t qoDynArrayFindLast(FynDynArray& array, const void* key, FynDynArrayCompare compare,
                                std::int32_t from = 0, std::int32_t to = fynDynArrayMaxCount);

// Hands each element to `visit`, which may change it; the first false ends the walk.
template <typename Visit>
bool qoDynArrayForEach(FynDynArray& array, Visit visit) {
  for (std::int32_t i = 0, count = array.count; i < count; ++i) {
    void* element = qoDynArrayElement(array, i);
    if (!element) return false;
    qoDynArrayMarkDirty(array);
    if (!visit(element)) return false;
  }
  return true;
}

// Writes the array to the stream, or reads one, at the present position:
//
//   0 ... 64    "FYN_DYNARRAY 1", zeros
//   64 ... 84   i32 count, expected count, elements per block, element size, number of blocks
//   84 ...      for each block: i32 n, n elements; all blocks but the last are full
//
// Numbers are little-endian. `qoDynArraySave` gives the bytes written; after a failure it gives 0 and has put
// the stream back. `qoDynArrayLoad` gives null for what is not a saved array, or not a whole one.
std::int64_t qoDynArraySave(FynDynArray& array, std::FILE* stream);
FynDynArrayPointer qoDynArrayLoad(std::FILE* stream);

// Walks the elements that the array had when the reader was made.
class FynDynArrayReader {
 public:
  explicit FynDynArrayReader(FynDynArray& array) : array_(array), count_(array.count) {}

  void rewind() { position_ = 0; }
  // Null at the end.
  void* next() { return position_ < count_ ? qoDynArrayElement(array_, position_++) : nullptr; }

 private:
  FynDynArray& array_;
  const std::int32_t count_;
  std::int32_t position_ = 0;
};

// Fills an array of its own.
class FynDynArrayWriter {
 public:
  FynDynArrayWriter(std::int32_t elementSize, std::int32_t expected, std::int32_t blockElements)
      : array_(qoDynArrayCreate(elementSize, expected, blockElements)) {}

  // False when the array could not be made or cannot grow.
  bool append(const void* element) { return array_ && qoDynArrayPut(*array_, element, array_->count); }
  // Room for one more element of the right size, for the caller to fill in; null where `append` gives false.
  template <typename Element>
  Element* extend() {
    if (!array_) return nullptr;
    const std::int32_t index = array_->count;
    if (array_->placeOf(index) >= array_->residentSlots && !qoDynArrayMakePlace(*array_, index))
      return nullptr;
    ++array_->count;
    array_->modified = true;
    return reinterpret_cast<Element*>(array_->at(array_->placeOf(index)));
  }
  std::int32_t count() const { return array_ ? array_->count : 0; }
  FynDynArrayPointer detach() { return std::move(array_); }

 private:
  FynDynArrayPointer array_;
};
