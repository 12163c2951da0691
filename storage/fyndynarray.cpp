/*
 * Keeps one block of an array in memory and pages the others through the overflow file. Element
 * access, sorting and saving reach a block through loadBlock, which first has writeBack store the
 * resident block if it was changed, then reads the wanted one or clears its places. The map of
 * copies says which blocks have an extent and how many elements it holds. Sorting several blocks
 * holds the first one apart while the others pass; loading a saved array fills the resident block
 * straight from the stream.
 */
#include "storage/fyndynarray.h"

#include <bit>
#include <new>

#include "platform/fynerrorhandler.h"
#include "platform/qosort.h"
#include "platform/vykerror.h"
#include "storage/fyndiskcache.h"

namespace {

std::size_t bytesOf(const FynDynArray& array, std::int32_t elements) {
  return static_cast<std::size_t>(elements) * static_cast<std::size_t>(array.elementSize);
}

FynDynArray::Memory allocate(std::size_t bytes) {
  FynDynArray::Memory memory(static_cast<unsigned char*>(std::calloc(bytes, 1)));
  if (!memory) VykReportWarning(VykError(VYK_MEMORY));
  return memory;
}

std::int32_t blocksOf(const FynDynArray& array) {
  return array.count / array.blockElements + (array.count % array.blockElements != 0);
}

// How many of the first `total` elements lie in the block that begins at `first`.
std::int32_t elementsIn(const FynDynArray& array, std::int32_t first, std::int32_t total) {
  return std::min(array.blockElements, total - first);
}

void sortElements(const FynDynArray& array, unsigned char* elements, std::int32_t count,
                  FynDynArrayCompare compare, std::int32_t limit) {
  // The limit is passed on less one, so it must be at least 1; as unsigned, 0 would become
  // 4294967295.
  quickSortRecords(elements, static_cast<unsigned>(count), static_cast<unsigned>(array.elementSize), compare,
                   static_cast<unsigned>(limit - 1));
}

// Discards without storing, so whoever needs the changes calls writeBack first. With no slots,
// every index looks as if it lay in another block and goes through loadBlock.
void dropResident(FynDynArray& array) {
  array.memory.reset();
  array.residentSlots = 0;
  array.modified = false;
}

// Stores the resident block in the overflow file, as far as it holds elements.
bool writeBack(FynDynArray& array) {
  if (!array.modified) return true;
  const std::int32_t elements = elementsIn(array, array.residentFirst, array.count);
  const std::size_t bytes = bytesOf(array, elements);
  const auto copy = array.copies.find(array.residentFirst);
  // An extent cannot grow, so it is used again only for the same number of elements. A last block
  // stored with 40 and now holding 60 gives its extent back and gets a new one.
  if (copy != array.copies.end() && copy->second.elements == elements) {
    if (!FynDiskCache::rewrite(copy->second.extent, array.memory.get(), bytes)) {
      sMessage(fynInternal, 1263);
      return false;
    }
  } else {
    if (copy != array.copies.end()) {
      FynDiskCache::free(copy->second.extent);
      array.copies.erase(copy);
    }
    const std::int64_t extent = FynDiskCache::write(array.memory.get(), bytes);
    if (extent < 0) {
      sMessage(fynInternal, 1264);
      return false;
    }
    array.copies.emplace(array.residentFirst, FynDynArray::Copy{extent, elements});
  }
  array.modified = false;
  return true;
}

// Makes the block of this element resident. When that fails, a changed block stays where it is.
bool loadBlock(FynDynArray& array, std::int32_t index) {
  const std::int32_t first = index - index % array.blockElements;
  if (array.residentSlots > 0 && array.residentFirst == first) return true;
  // Comes before anything is given up, so that a full disk costs no data.
  if (!writeBack(array)) {
    sMessage(fynInternal, 1256);
    return false;
  }
  // The index counts too, as a place may be wanted behind the count. With blocks of 1000 and 300
  // expected, an empty array gets 300 places for index 0 and, for index 2500, 501 in the block at
  // 2000.
  const std::int32_t slots = elementsIn(array, first, std::max({array.expected, array.count, index + 1}));
  const auto copy = array.copies.find(first);
  const std::size_t stored = copy == array.copies.end() ? 0 : bytesOf(array, copy->second.elements);

  FynDynArray::Memory memory;
  // Memory of the right size serves again; what the copy does not fill is cleared, or elements of
  // the previous block would show through.
  if (array.residentSlots == static_cast<std::uint32_t>(slots)) {
    memory = std::move(array.memory);
    std::memset(memory.get() + stored, 0, bytesOf(array, slots) - stored);
  }
  // The old block is stored by now, and its memory goes before new memory is asked for. From here
  // on a failure leaves no block resident, never one read in part.
  dropResident(array);
  if (!memory && !(memory = allocate(bytesOf(array, slots)))) {
    sMessage(fynInternal, 1260);
    return false;
  }
  if (stored > 0 && FynDiskCache::read(copy->second.extent, memory.get(), stored) < stored) {
    sMessage(fynInternal, 1257);
    return false;
  }
  array.memory = std::move(memory);
  array.residentFirst = first;
  array.residentSlots = static_cast<std::uint32_t>(slots);
  return true;
}

// Changes the elements of the resident block that belong among the `limit` best for the last of those.
// `spare` has room for the best.
void exchangeBetter(FynDynArray& array, unsigned char* best, std::int32_t limit, FynDynArrayCompare compare,
                    unsigned char* spare) {
  // Expects `best` in order. With best 2 5 9 and a block 7 1 12 4, the block becomes 7 1 4 12,
  // then 1 4 7 12; the merge makes best 1 2 4, and the 5 and 9 left over go where 1 and 4 were,
  // giving 5 9 7 12.
  const auto size = static_cast<std::size_t>(array.elementSize);
  unsigned char* const block = array.memory.get();
  const unsigned char* const end =
      block + bytesOf(array, elementsIn(array, array.residentFirst, array.count));
  unsigned char* const last = best + bytesOf(array, limit - 1);

  // Those that are better than the last of the best go to the front of the block, in order.
  unsigned char* better = block;
  for (unsigned char* element = block; element < end; element += size) {
    if (compare(element, last) >= 0) continue;
    if (element != better) std::swap_ranges(element, element + size, better);
    better += size;
  }
  if (better == block) return;
  sortElements(array, block, static_cast<std::int32_t>(static_cast<std::size_t>(better - block) / size),
               compare, limit);

  std::memcpy(spare, best, bytesOf(array, limit));
  const unsigned char *old = spare, *taken = block;
  for (unsigned char* place = best; place <= last; place += size) {
    // Refers to whichever pointer is used, so that the increment moves that one on. Of equal
    // elements the old one goes first. The old ones cannot run out, as there are as many as
    // places.
    const unsigned char*& next = taken < better && compare(taken, old) < 0 ? taken : old;
    std::memcpy(place, next, size);
    next += size;
  }
  // As many old ones are left as were taken, so they fill just the places of those.
  std::memcpy(block, old, static_cast<std::size_t>(taken - block));
  array.modified = true;
}

// The best elements gather in the first block, while each of the others is read once.
bool sortBlocks(FynDynArray& array, FynDynArrayCompare compare, std::int32_t limit) {
  const FynDynArray::Memory spare = allocate(bytesOf(array, limit));
  if (!spare || !loadBlock(array, 0)) return false;
  // Stored whole before anything moves, the first block is sure of its place in the overflow file.
  array.modified = true;
  if (!writeBack(array)) return false;
  // Taken out of the array, so that loading other blocks does not push it out; its copy is out of
  // date until the rewrite at the end.
  const FynDynArray::Memory best = std::move(array.memory);
  dropResident(array);

  bool loaded = true;
  try {
    sortElements(array, best.get(), array.blockElements, compare, limit);
    for (std::int32_t block = 1; block < blocksOf(array) && loaded; ++block) {
      loaded = loadBlock(array, block * array.blockElements);
      if (loaded) exchangeBetter(array, best.get(), limit, compare, spare.get());
    }
  } catch (const std::bad_alloc&) {
    loaded = false;  // what has come from other blocks must be stored all the same
  }
  const std::size_t bytes = bytesOf(array, array.blockElements);
  // The rewrite stands first so that it also runs when a block failed to load; without it,
  // elements exchanged into the first block would be lost. The extent fits because the first of
  // several blocks is full.
  return FynDiskCache::rewrite(array.copies.at(0).extent, best.get(), bytes) && loaded;
}

bool sortBlock(FynDynArray& array, FynDynArrayCompare compare, std::int32_t limit) {
  if (!loadBlock(array, 0)) return false;
  sortElements(array, array.memory.get(), array.count, compare, limit);
  return array.modified = true;
}

// Saved numbers lie in the order of this machine.
static_assert(std::endian::native == std::endian::little);
constexpr char savedHeader[64] = "FYN_DYNARRAY 1";

// Everything between the banner and the blocks.
struct SavedNumbers {
  std::int32_t count, expected, blockElements, elementSize, blocks;
};
// The struct goes to the stream as it lies in memory, so the order of its fields is the format and
// padding would break it.
static_assert(sizeof(SavedNumbers) == 20);

bool writeAll(std::FILE* stream, const void* data, std::size_t bytes) {
  if (std::fwrite(data, 1, bytes, stream) == bytes) return true;
  sMessage(fynInternal, 1534);
  return false;
}

bool readAll(std::FILE* stream, void* data, std::size_t bytes) {
  if (std::fread(data, 1, bytes, stream) == bytes) return true;
  sMessage(fynInternal, 1532);
  return false;
}

// The bytes written, or 0.
std::int64_t saveTo(FynDynArray& array, std::FILE* stream) {
  const SavedNumbers numbers = {array.count, std::max(array.expected, array.count), array.blockElements,
                                array.elementSize, blocksOf(array)};
  if (!writeAll(stream, savedHeader, sizeof savedHeader) || !writeAll(stream, &numbers, sizeof numbers))
    return 0;

  // 250 elements of 8 bytes in blocks of 100 give 84 + 3 * 4 + 2000 = 2096.
  std::size_t written = sizeof savedHeader + sizeof numbers;
  for (std::int32_t block = 0; block < numbers.blocks; ++block) {
    const std::int32_t first = block * array.blockElements;
    if (!loadBlock(array, first)) {
      sMessage(fynInternal, 1540);
      return 0;
    }
    const std::int32_t elements = elementsIn(array, first, array.count);
    const std::size_t bytes = bytesOf(array, elements);
    if (!writeAll(stream, &elements, sizeof elements) || !writeAll(stream, array.memory.get(), bytes))
      return 0;
    written += sizeof elements + bytes;
  }
  return std::fflush(stream) == 0 ? static_cast<std::int64_t>(written) : 0;
}

// From the present position to the end of the stream.
std::size_t bytesLeft(std::FILE* stream) {
  const off_t position = ::ftello(stream);
  if (position < 0 || ::fseeko(stream, 0, SEEK_END) != 0) return 0;
  const off_t end = ::ftello(stream);
  return ::fseeko(stream, position, SEEK_SET) == 0 && end > position
             ? static_cast<std::size_t>(end - position)
             : 0;
}

// Reads the next block of a saved array; what lies behind the saved count is passed over.
bool loadNextBlock(FynDynArray& array, const SavedNumbers& saved, bool last, std::FILE* stream) {
  std::int32_t elements;
  if (!readAll(stream, &elements, sizeof elements)) return false;
  // Keeps bytesOf within the block size that qoDynArrayCreate accepted. Only the last block may be
  // short, or later indexes would not match their blocks.
  if (elements < 1 || elements > saved.blockElements || (!last && elements < saved.blockElements)) {
    sMessage(fynInternal, 1533);
    return false;
  }
  const std::size_t bytes = bytesOf(array, elements);
  // Checked before the allocation, so a damaged number does not ask for memory that the stream
  // cannot fill.
  if (bytes > bytesLeft(stream)) {
    sMessage(fynInternal, 1532);
    return false;
  }
  if (array.count == saved.count) return ::fseeko(stream, static_cast<off_t>(bytes), SEEK_CUR) == 0;

  FynDynArray::Memory memory = allocate(bytes);
  if (!memory) {
    sMessage(fynInternal, 1537);
    return false;
  }
  if (!readAll(stream, memory.get(), bytes)) return false;
  // Stores the block read before, while count and residentFirst still describe it.
  if (!writeBack(array)) {
    sMessage(fynInternal, 1538);
    return false;
  }
  array.memory = std::move(memory);
  array.residentFirst = array.count;
  array.residentSlots = static_cast<std::uint32_t>(elements);
  array.modified = true;
  // With a saved count of 250 and blocks of 100, a last block of 80 adds 50.
  array.count += std::min(elements, saved.count - array.count);
  return true;
}

}  // namespace

FynDynArray::~FynDynArray() {
  qoDynArrayClear(*this);
}

FynDynArrayPointer qoDynArrayCreate(std::int32_t elementSize, std::int32_t expected,
                                    std::int32_t blockElements) {
  std::int32_t blockBytes;
  // The product is only tested for its fit: 65536 times 32768 is one more than 2,147,483,647 and
  // is refused.
  if (elementSize > 0 && blockElements > 0 &&
      !__builtin_mul_overflow(elementSize, blockElements, &blockBytes)) {
    return FynDynArrayPointer(new FynDynArray(elementSize, expected, blockElements));
  }
  sMessage(fynInternal, 1238);
  return {};
}

void qoDynArrayClear(FynDynArray& array) {
  for (const auto& [first, copy] : array.copies) FynDiskCache::free(copy.extent);
  array.copies.clear();
  dropResident(array);
  array.count = 0;
}

bool qoDynArrayFlush(FynDynArray& array) {
  if (!writeBack(array)) {
    sMessage(fynInternal, 1253);
    return false;
  }
  dropResident(array);
  return true;
}

void* qoDynArrayLoadElement(FynDynArray& array, std::int32_t index) {
  if (loadBlock(array, index)) return array.at(array.placeOf(index));
  sMessage(fynInternal, 1242);
  return nullptr;
}

bool qoDynArrayMakePlace(FynDynArray& array, std::int32_t index) {
  // The last index is refused because the count would have to be one more, which does not fit.
  if (index < 0 || index == fynDynArrayMaxCount) return false;
  if (!loadBlock(array, index)) {
    sMessage(fynInternal, 1244);
    return false;
  }
  if (array.placeOf(index) < array.residentSlots) return true;
  // The resident block was made for fewer elements, as with 300 of 1000 places. It gets all its
  // places at once, so it is copied once and not for each new element.
  const std::int32_t slots = elementsIn(array, array.residentFirst, fynDynArrayMaxCount);
  FynDynArray::Memory memory = allocate(bytesOf(array, slots));
  if (!memory) {
    sMessage(fynInternal, 1246);
    return false;
  }
  std::memcpy(memory.get(), array.memory.get(),
              array.residentSlots * static_cast<std::size_t>(array.elementSize));
  array.memory = std::move(memory);
  array.residentSlots = static_cast<std::uint32_t>(slots);
  return true;
}

std::int32_t qoDynArraySort(FynDynArray& array, FynDynArrayCompare compare, std::int32_t limit) {
  if (array.count <= 1) return array.count;
  if (limit <= 0 || limit > array.count) limit = array.count;
  const bool oneBlock = array.count <= array.blockElements;
  // In blocks of 1000, 5000 elements with limit 0 are sorted up to 999, while a limit of 1000
  // stays. The best must fit in the one block that sortBlocks holds.
  if (!oneBlock && limit > array.blockElements) limit = std::max(1, array.blockElements - 1);
  if (oneBlock ? sortBlock(array, compare, limit) : sortBlocks(array, compare, limit)) return limit;
  sMessage(fynInternal, 1254);
  return -1;
}

std::int32_t qoDynArrayBSearch(FynDynArray& array, const void* key, FynDynArrayCompare compare) {
  // The answer is the first element that does not stand before the key; it lies from `low` to `high`.
  std::int32_t low = 0, high = array.count;
  // Every look at another block loads it, so the one in memory is asked first.
  if (array.residentSlots > 0) {
    const std::int32_t first = array.residentFirst, last = first + elementsIn(array, first, array.count) - 1;
    // At most two comparisons, without a load, tell whether the answer lies up to the block's
    // first element, inside it or behind. With 100 to 199 of 250 resident, a key behind them
    // leaves 200 to 250.
    if (compare(key, array.at(0)) <= 0) {
      high = first;
    } else if (compare(key, array.at(array.placeOf(last))) <= 0) {
      low = first + 1;
      high = last;
    } else {
      low = last + 1;
    }
  }
  while (low < high) {
    const std::int32_t middle = low + (high - low) / 2;
    const void* element = qoDynArrayElement(array, middle);
    if (!element) {
      sMessage(fynInternal, 1291);
      return -1;
    }
    if (compare(key, element) > 0) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  // When every element stands before the key, `low` is the count and the element is null, which
  // gives -1.
  const void* element = qoDynArrayElement(array, low);
  return element && compare(key, element) == 0 ? low : -1;
}

std::int32_t qoDynArrayFindFirst(FynDynArray& array, const void* key, FynDynArrayCompare compare,
                                 std::int32_t from, std::int32_t to) {
  for (std::int32_t i = from; i < to; ++i) {
    const void* element = qoDynArrayElement(array, i);
    if (!element) break;
    if (compare(key, element) <= 0) return i;
  }
  return -1;
}

std::int32_t qoDynArrayFindLast(FynDynArray& array, const void* key, FynDynArrayCompare compare,
                                std::int32_t from, std::int32_t to) {
  for (std::int32_t i = from; i < to; ++i) {
    const void* element = qoDynArrayElement(array, i);
    if (!element) break;
    const int order = compare(key, element);
    // Among 10 20 30, the key 25 gives 1, and 5 gives -1, since nothing stands in front of the
    // first.
    if (order <= 0) return order == 0 ? i : i - 1;
  }
  return -1;
}

std::int64_t qoDynArraySave(FynDynArray& array, std::FILE* stream) {
  const off_t start = ::ftello(stream);
  const std::int64_t written = saveTo(array, stream);
  if (written == 0) ::fseeko(stream, start, SEEK_SET);
  return written;
}

FynDynArrayPointer qoDynArrayLoad(std::FILE* stream) {
  char header[sizeof savedHeader];
  SavedNumbers saved;
  if (!readAll(stream, header, sizeof header) || !readAll(stream, &saved, sizeof saved)) return {};
  if (std::strncmp(header, savedHeader, sizeof header) != 0 || std::min(saved.count, saved.blocks) < 0 ||
      std::min(saved.blockElements, saved.elementSize) < 1) {
    sMessage(fynInternal, 1533);
    return {};
  }
  FynDynArrayPointer array = qoDynArrayCreate(saved.elementSize, saved.expected, saved.blockElements);
  if (!array) {
    sMessage(fynInternal, 1536);
    return {};
  }
  for (std::int32_t block = 1; block <= saved.blocks; ++block) {
    // Returning null lets go of the array, whose destructor gives back the extents stored so far.
    if (!loadNextBlock(*array, saved, block == saved.blocks, stream)) return {};
  }
  return array;
}
