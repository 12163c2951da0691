#include "platform/qosort.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <utility>

namespace {

// Moves records of any size.
struct AnyRecord {
  static void copy(char* to, const char* from, std::size_t size) { std::memcpy(to, from, size); }
  static void swap(char* a, char* b, std::size_t size) { std::swap_ranges(a, a + size, b); }
};

// Moves records of one to two words: the words overlap in the middle, and no size is tested.
template <std::size_t wordSize>
class SmallRecord {
 public:
  static void copy(char* to, const char* from, std::size_t size) { SmallRecord(from, size).store(to, size); }
  static void swap(char* a, char* b, std::size_t size) {
    const SmallRecord first(a, size), second(b, size);
    first.store(b, size);
    second.store(a, size);
  }

 private:
  SmallRecord(const char* from, std::size_t size) {
    std::memcpy(head_, from, wordSize);
    std::memcpy(tail_, from + size - wordSize, wordSize);
  }
  void store(char* to, std::size_t size) const {
    std::memcpy(to, head_, wordSize);
    std::memcpy(to + size - wordSize, tail_, wordSize);
  }
  char head_[wordSize], tail_[wordSize];
};

// Merge sort, since it needs the fewest comparisons; these, and guessing their outcomes, are what takes the
// time. Where only the first records are wanted, partitions of the whole bring them to the front before.
template <typename Record>
class RecordSorter {
 public:
  RecordSorter(std::size_t size, int (*compare)(const void*, const void*)) : size_(size), compare_(compare) {}

  void sort(char* first, std::size_t count, std::size_t wanted) {
    if (eachPair(first, count, [](int order) { return order <= 0; })) return;
    if (eachPair(first, count, [](int order) { return order > 0; })) return reverse(first, count);
    pivot_ = std::make_unique_for_overwrite<char[]>(size_);
    // Bad pivots, one after the other, end in sorting all.
    for (int splits = 64; count / 2 > wanted && splits > 0; --splits) {
      Record::copy(pivot_.get(), choosePivot(first, count), size_);
      std::size_t front = partition(first, count, 0);
      if (front >= wanted) {
        count = front;
        continue;
      }
      if (front > 0) {
        sortAll(first, front);
      } else {
        // The pivot is the least record: those equal to it are in order as soon as they stand in front.
        front = partition(first, count, 1);
        if (front >= wanted) return;
      }
      first += front * size_;
      count -= front;
      wanted -= front;
    }
    sortAll(first, count);
  }

 private:
  // Whether the comparison of every record with its follower gives what is expected.
  template <typename Expected>
  bool eachPair(const char* first, std::size_t count, Expected expected) const {
    for (; count > 1; --count, first += size_) {
      if (!expected(compare_(first, first + size_))) return false;
    }
    return true;
  }

  void reverse(char* first, std::size_t count) const {
    for (char* last = first + (count - 1) * size_; first < last; first += size_, last -= size_)
      Record::swap(first, last, size_);
  }

  const char* median(const char* a, const char* b, const char* c) const {
    if (compare_(b, a) < 0) std::swap(a, b);
    if (compare_(c, b) >= 0) return b;
    return compare_(c, a) < 0 ? a : c;
  }

  const char* choosePivot(const char* first, std::size_t count) const {
    const std::size_t step = count / 9 * size_;
    const auto medianFrom = [&](const char* a) { return median(a, a + step, a + 2 * step); };
    return median(medianFrom(first), medianFrom(first + 3 * step), medianFrom(first + 6 * step));
  }

  // Moves the records that compare below `bound` with the pivot to the front and returns how many they are.
  std::size_t partition(char* const first, std::size_t count, int bound) const {
    // First the places of these records in a stretch are noted, then the records move: the processor never
    // has to guess the outcome of a comparison.
    constexpr std::size_t stretch = 256;
    std::uint8_t places[stretch];
    char* front = first;
    for (char* next = first; count > 0;) {
      const std::size_t length = std::min(stretch, count);
      std::size_t found = 0;
      for (std::size_t i = 0; i < length; ++i) {
        places[found] = static_cast<std::uint8_t>(i);
        found += compare_(next + i * size_, pivot_.get()) < bound;
      }
      for (std::size_t i = 0; i < found; ++i, front += size_)
        Record::swap(front, next + places[i] * size_, size_);
      next += length * size_;
      count -= length;
    }
    return static_cast<std::size_t>(front - first) / size_;
  }

  void sortAll(char* first, std::size_t count) {
    spare_ = std::make_unique_for_overwrite<char[]>((count / 2 + 1) * size_);
    mergeSort(first, count);
  }

  void mergeSort(char* first, std::size_t count) {
    if (count <= 8) return insertionSort(first, first + count * size_);
    char* const middle = first + count / 2 * size_;
    mergeSort(first, count / 2);
    mergeSort(middle, count - count / 2);
    if (compare_(middle, middle - size_) < 0) merge(first, middle, first + count * size_);
  }

  void merge(char* out, const char* right, const char* end) {
    const char* left = spare_.get();
    const char* const leftEnd = left + (right - out);
    std::memcpy(spare_.get(), out, static_cast<std::size_t>(right - out));
    while (left < leftEnd && right < end) {
      if (compare_(right, left) < 0) {
        Record::copy(out, right, size_);
        right += size_;
      } else {
        Record::copy(out, left, size_);
        left += size_;
      }
      out += size_;
    }
    std::memcpy(out, left, static_cast<std::size_t>(leftEnd - left));
  }

  void insertionSort(char* first, char* end) {
    for (char* next = first + size_; next < end; next += size_) {
      if (compare_(next, next - size_) >= 0) continue;
      Record::copy(spare_.get(), next, size_);
      char* gap = next;
      do {
        Record::copy(gap, gap - size_, size_);
        gap -= size_;
      } while (gap > first && compare_(spare_.get(), gap - size_) < 0);
      Record::copy(gap, spare_.get(), size_);
    }
  }

  std::size_t size_;
  int (*compare_)(const void*, const void*);
  std::unique_ptr<char[]> pivot_;
  std::unique_ptr<char[]> spare_;  // half the records that are sorted
};

}  // namespace

void quickSortRecords(void* base, unsigned count, unsigned size, int (*compare)(const void*, const void*),
                      unsigned limit) {
  if (count < 2 || size == 0) return;
  const auto sortWith = [&]<typename Record>() {
    RecordSorter<Record>(size, compare).sort(static_cast<char*>(base), count, std::size_t{limit} + 1);
  };
  if (size < 4 || size > 64) {
    sortWith.template operator()<AnyRecord>();
  } else if (size <= 8) {
    sortWith.template operator()<SmallRecord<4>>();
  } else if (size <= 16) {
    sortWith.template operator()<SmallRecord<8>>();
  } else if (size <= 32) {
    sortWith.template operator()<SmallRecord<16>>();
  } else {
    sortWith.template operator()<SmallRecord<32>>();
  }
}
