/*
 * Hands out memory from pools laid over the C heap and puts a header naming the pool in front of
 * each block, so that freeing, resizing and measuring need only the block's address. currentState
 * finds the shared state in the resource dictionary and makes it, with a default pool, on first
 * use. qoAlloc chooses a pool there, while qoFree goes straight from the header to the pool. Pools
 * count their blocks in use and can outlive the state: qoAllocStop abandons them, and each is
 * deleted once its count is zero.
 */
#include "platform/fynallocator.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <limits>
#include <new>
#include <sanitizer/asan_interface.h>
#include <string>
#include <utility>

#include "platform/fynerrorhandler.h"
#include "platform/fynobject.h"
#include "platform/fynresourcedictionary.h"
#include "platform/qostring.h"
#include "platform/vykreference.h"

namespace {

// The headers Block, Page and Entry are padded to a multiple of this, so what follows them is
// aligned whenever the memory from the C heap is.
constexpr std::size_t alignment = 16;

class FynMemoryPool;

// Stands in front of the memory that is handed out.
struct alignas(alignment) Block {
  // qoFree, qoRealloc and qoMemSize find the pool through this pointer alone, so it must stay
  // intact while the block is out.
  FynMemoryPool* pool;
  Block* next;  // in a pool of one size: the next free block, or the block itself while it is in use

  void* memory() { return this + 1; }
  static Block* of(void* memory) { return static_cast<Block*>(memory) - 1; }
  static const Block* of(const void* memory) { return static_cast<const Block*>(memory) - 1; }
};

using BlockVisitor = std::function<void(const Block*)>;

class FynMemoryPool {
 public:
  FynMemoryPool() = default;
  FynMemoryPool(const FynMemoryPool&) = delete;
  FynMemoryPool& operator=(const FynMemoryPool&) = delete;
  virtual ~FynMemoryPool() = default;

  // May delete the pool itself when it was abandoned, so a caller must not touch the pool
  // afterwards.
  virtual void giveBack(Block* block) = 0;
  // The memory of the block with another size; null when this pool has none.
  virtual void* resize(Block* block, std::size_t size) = 0;
  virtual std::size_t sizeOf(const Block* block) const = 0;
  virtual std::size_t bytesInUse() const = 0;
  // What the pool holds of the C heap.
  virtual std::size_t poolSize() const = 0;
  virtual void eachInUse(const BlockVisitor& visit) const = 0;

  std::size_t blocksInUse() const { return blocksInUse_; }

  // Nobody else knows the pool any more: it goes now, or with its last block.
  void abandon() {
    // With blocks still out only the flag is set, and givenBack() deletes the pool when the last
    // of them returns. Both ways end in `delete this`, so a pool must have been made with new.
    abandoned_ = true;
    if (blocksInUse_ == 0) delete this;
  }

 protected:
  void taken() { ++blocksInUse_; }
  // The pool may be gone afterwards.
  void givenBack() {
    if (--blocksInUse_ == 0 && abandoned_) delete this;
  }

 private:
  std::size_t blocksInUse_ = 0;
  bool abandoned_ = false;
};

// Blocks of one size, cut from pages.
class FixedPool final : public FynMemoryPool {
 public:
  // The larger the blocks, the fewer share a page: size 100 gives 200 of them, 2000 gives 10. cut_
  // starts as if a page were used up, so the first take() fetches one without a special case. Its
  // initializer reads blocksPerPage_, which must therefore be declared before it.
  explicit FixedPool(std::uint16_t blockSize)
      : blockSize_(blockSize),
        blocksPerPage_(blockSize <= 64     ? 400
                       : blockSize <= 256  ? 200
                       : blockSize <= 1024 ? 20
                                           : 10),
        cut_(blocksPerPage_) {}
  ~FixedPool() override {
    while (pages_) std::free(std::exchange(pages_, pages_->next));
  }

  std::uint16_t blockSize() const { return blockSize_; }

  // Prefers the block that was given back last and cuts a new one only when the free list is
  // empty.
  void* take() {
    Block* block = free_;
    if (block) {
      free_ = block->next;
    } else if (!(block = cut())) {
      return nullptr;
    }
    // Pointing at itself marks the block as in use; giveBack() and eachInUse() depend on this.
    block->next = block;
    taken();
    // The full block size is opened, not just what was requested, because qoMemSize reports all of
    // it as usable.
    ASAN_UNPOISON_MEMORY_REGION(block->memory(), blockSize_);
    return block->memory();
  }

  void giveBack(Block* block) override {
    // A free block points to another block or to null, so this catches one that is given back
    // twice. Listing it again would make the free list circular and hand the same memory to two
    // owners.
    if (block->next != block) {
      constexpr int notInUse = 1;
      sMessage(fynInternalText, "Smartheap returned <%d> errorCode in <%ld> Pool\n", notInUse,
               reinterpret_cast<std::intptr_t>(this));
      return;
    }
    // Only the memory behind the header is poisoned; the header stays readable for the free list
    // and the walk.
    ASAN_POISON_MEMORY_REGION(block->memory(), blockSize_);
    block->next = free_;
    free_ = block;
    // Must come last, since it may delete the pool together with the page that holds this block.
    givenBack();
  }

  void* resize(Block* block, std::size_t size) override {
    return size <= blockSize_ ? block->memory() : nullptr;
  }

  std::size_t sizeOf(const Block*) const override { return blockSize_; }
  std::size_t bytesInUse() const override { return blocksInUse() * blockSize_; }
  std::size_t poolSize() const override {
    std::size_t pages = 0;
    for (const Page* page = pages_; page; page = page->next) ++pages;
    return pages * pageSize();
  }
  void eachInUse(const BlockVisitor& visit) const override {
    // Only the newest page can be partly cut; behind its first cut_ blocks the headers were not
    // written yet. The older pages are full, so the count changes to blocksPerPage_ after the
    // first round.
    std::size_t count = cut_;
    for (Page* page = pages_; page; page = page->next, count = blocksPerPage_) {
      for (std::size_t i = 0; i < count; ++i) {
        if (const Block* block = blockAt(page, i); block->next == block) visit(block);
      }
    }
  }

 private:
  struct alignas(alignment) Page {
    Page* next;
  };

  // Distance between two headers. With a 16-byte header, a block size of 24 is rounded up to 32
  // and gives 48.
  std::size_t stride() const { return sizeof(Block) + (blockSize_ + alignment - 1) / alignment * alignment; }
  std::size_t pageSize() const { return sizeof(Page) + blocksPerPage_ * stride(); }
  Block* blockAt(Page* page, std::size_t index) const {
    return reinterpret_cast<Block*>(reinterpret_cast<char*>(page + 1) + index * stride());
  }

  // The next block that was never used, from a new page when there is none.
  Block* cut() {
    if (cut_ == blocksPerPage_) {
      void* page = std::malloc(pageSize());
      if (!page) return nullptr;
      pages_ = new (page) Page{pages_};
      cut_ = 0;
    }
    return new (blockAt(pages_, cut_++)) Block{this, nullptr};
  }

  const std::uint16_t blockSize_, blocksPerPage_;
  std::uint16_t cut_;  // blocks of the newest page that were used at least once
  Page* pages_ = nullptr;
  Block* free_ = nullptr;
};

// Blocks of any size, each from the C heap on its own, in a list.
class VariablePool final : public FynMemoryPool {
 public:
  void* take(std::size_t size) {
    // Also keeps the sum in the next line from wrapping round to a small number.
    if (size > largest) return nullptr;
    void* memory = std::malloc(sizeof(Entry) + size);
    if (!memory) return nullptr;
    // A new entry goes to the front: it has no previous one, the old first one follows it, and
    // link() then updates both sides.
    auto* entry = new (memory) Entry{size, {}, first_, {this, nullptr}};
    link(entry);
    bytesInUse_ += size;
    taken();
    return entry->block.memory();
  }

  void giveBack(Block* block) override {
    Entry* entry = Entry::of(block);
    Entry *previous = entry->previous, *next = entry->next;
    (previous ? previous->next : first_) = next;
    if (next) next->previous = previous;
    bytesInUse_ -= entry->size;
    std::free(entry);
    // The entry is already unlinked and freed here, because this call may delete the pool.
    givenBack();
  }

  // realloc may move the entry, header and links included, so the neighbours are told its address
  // again. When it fails, the old entry and the list are as before. The block stays in this pool
  // even if it shrinks to a size that a fixed pool would serve.
  void* resize(Block* block, std::size_t size) override {
    auto* entry =
        size > largest ? nullptr : static_cast<Entry*>(std::realloc(Entry::of(block), sizeof(Entry) + size));
    if (!entry) return nullptr;
    link(entry);
    // The difference wraps when the block shrinks, but the sum comes out right: from 300 to 100 it
    // takes 200 off the total.
    bytesInUse_ += size - entry->size;
    entry->size = size;
    return entry->block.memory();
  }

  std::size_t sizeOf(const Block* block) const override { return Entry::of(const_cast<Block*>(block))->size; }
  std::size_t bytesInUse() const override { return bytesInUse_; }
  std::size_t poolSize() const override { return bytesInUse_ + blocksInUse() * sizeof(Entry); }
  void eachInUse(const BlockVisitor& visit) const override {
    for (const Entry* entry = first_; entry; entry = entry->next) visit(&entry->block);
  }

 private:
  struct Entry;
  // A link that a leak checker does not see: that a block is listed here must not count as use.
  class Link {
   public:
    // Stores the complement of the address, so a scan of memory for pointers finds none here; the
    // conversion below turns it back.
    Link(Entry* entry = nullptr) : hidden_(~reinterpret_cast<std::uintptr_t>(entry)) {}
    operator Entry*() const { return reinterpret_cast<Entry*>(~hidden_); }

   private:
    std::uintptr_t hidden_;
  };
  struct Entry {
    std::size_t size;
    Link previous, next;
    Block block;
    static Entry* of(Block* block) {
      return reinterpret_cast<Entry*>(reinterpret_cast<char*>(block) - offsetof(Entry, block));
    }
  };

  // Leaves room for the entry in front, so that adding its size stays within the range of
  // ptrdiff_t.
  static constexpr std::size_t largest = std::numeric_limits<std::ptrdiff_t>::max() - sizeof(Entry);

  // Tells the neighbours where the entry is.
  void link(Entry* entry) {
    Entry *previous = entry->previous, *next = entry->next;
    (previous ? previous->next : first_) = entry;
    if (next) next->previous = entry;
  }

  Link first_;
  std::size_t bytesInUse_ = 0;
};

constexpr std::size_t maxPools = 20;

struct AllocatorState {
  // Goes up in qoAllocStart and down in qoAllocStop. A state that was made by a mere allocation
  // has no users.
  int users = 0;
  int liveHandles = 0;
  // The fixed pools in the order in which they are asked, and the sizes of their blocks.
  std::array<std::uint16_t, maxPools> limits{};
  std::array<FixedPool*, maxPools> fixed{};
  VariablePool* variable = nullptr;
  VariablePool* standard = nullptr;  // serves until there is a variable pool
};

AllocatorState* makeState() {
  auto* state = new (std::nothrow) AllocatorState;
  // A state without a default pool is of no use to qoAlloc, which falls back on it, so both exist
  // or neither.
  if (state && !(state->standard = new (std::nothrow) VariablePool)) delete std::exchange(state, nullptr);
  if (state) qoResourceRegister(fynAllocatorSlot, state);
  return state;
}

AllocatorState* currentState() {
  void* state = qoResourceLookup(fynAllocatorSlot);
  return state ? static_cast<AllocatorState*>(state) : makeState();
}

// Every pool in the order of the reports, with its names in the table and in the walk.
template <typename Visit>
void eachPool(Visit visit) {
  const AllocatorState* state = currentState();
  if (!state) return;
  for (const FixedPool* pool : state->fixed) {
    if (pool) visit(*pool, std::to_string(pool->blockSize()), std::to_string(pool->blockSize()));
  }
  if (state->variable) visit(*state->variable, "variable", " VARIABLE");
  visit(*state->standard, "default", " DEFAULT");
}

}  // namespace

void* qoAlloc(std::size_t size) noexcept {
  AllocatorState* state = currentState();
  if (!state) return nullptr;
  for (std::size_t i = 0; i < maxPools; ++i) {
    // The comparison is strict: with pools of 16 and 32, a request for 16 bytes goes to the pool
    // of 32. Unused places hold the limit 0, which is larger than no request, so their null pools
    // are not reached. If the chosen pool has no memory, the others are not tried.
    if (state->limits[i] > size) return state->fixed[i]->take();
  }
  return (state->variable ? state->variable : state->standard)->take(size);
}

void* qoCalloc(std::size_t count, std::size_t size) noexcept {
  std::size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* block = qoAlloc(bytes);
  // Clearing is needed because a pool hands out used blocks with their old contents.
  return block ? std::memset(block, 0, bytes) : nullptr;
}

void* qoRealloc(void* memory, std::size_t size) noexcept {
  if (!memory) return qoAlloc(size);
  Block* block = Block::of(memory);
  // Null means that the pool cannot do it, for example a block of 16 that is to hold 1000 bytes.
  // Then the contents move to a new block, and the old one is freed only after that one was
  // obtained.
  if (void* resized = block->pool->resize(block, size)) return resized;
  void* moved = qoAlloc(size);
  if (moved) {
    // The size that was first requested is not kept, so the whole room is copied, here 16 bytes,
    // but no more than the new block holds.
    std::memcpy(moved, memory, std::min(size, qoMemSize(memory)));
    qoFree(memory);
  }
  return moved;
}

void qoFree(void* memory) noexcept {
  if (!memory) return;
  Block* block = Block::of(memory);
  block->pool->giveBack(block);
}

bool qoAllocStart() {
  AllocatorState* state = currentState();
  if (state) ++state->users;
  return state;
}

void qoAllocStop(bool release) {
  // Uses the lookup and not currentState(), which would make a state only to release it.
  auto* state = static_cast<AllocatorState*>(qoResourceLookup(fynAllocatorSlot));
  // The count drops even if nothing is released. A later call with release set finds it at 0,
  // takes it to -1 and still releases the pools.
  if (!state || --state->users > 0 || !release) return;
  // The slot is emptied first, so that the next allocation starts with a fresh state.
  qoResourceUnregister(fynAllocatorSlot);
  for (FixedPool* pool : state->fixed) {
    if (pool) pool->abandon();
  }
  if (state->variable) state->variable->abandon();
  state->standard->abandon();
  delete state;
}

bool qoAllocSetPools(std::string_view sizes) {
  AllocatorState* state = currentState();
  if (!state) return false;
  // Blocks that are out refer to these pools, so a later call leaves them alone and still reports
  // success.
  if (state->fixed[0] || state->variable) return true;
  std::string_view size;
  for (std::size_t pools = 0; pools < maxPools && qoNextToken(sizes, " \t\n\r,", size);) {
    std::uint16_t blockSize = 0;
    // Leaves the 0 in place for a word that is no number and for one above 65535. Such a word is
    // skipped without using up a place.
    std::from_chars(size.data(), size.data() + size.size(), blockSize);
    if (blockSize == 0) continue;
    if (!(state->fixed[pools] = new (std::nothrow) FixedPool(blockSize))) return false;
    // Set only once the pool exists, since qoAlloc uses the pool of a matching limit without a
    // check.
    state->limits[pools++] = blockSize;
  }
  state->variable = new (std::nothrow) VariablePool;
  return state->variable;
}

void* qoHandleAlloc(std::size_t size) noexcept {
  void* handle = qoAlloc(size);
  // A successful qoAlloc implies a state, so the pointer needs no check. What is taken here must
  // go back through qoHandleFree, or the count stays too high.
  if (handle) ++currentState()->liveHandles;
  return handle;
}

void qoHandleFree(void* handle) noexcept {
  if (!handle) return;
  if (AllocatorState* state = currentState()) --state->liveHandles;
  qoFree(handle);
}

std::size_t qoMemSize(const void* memory) {
  const Block* block = Block::of(memory);
  return block->pool->sizeOf(block);
}

bool qoMemCheck(const void* memory) {
  bool found = false;
  eachPool([&](const FynMemoryPool& pool, const auto&...) {
    // Compares addresses without reading the header of the memory in question, which may therefore
    // be foreign. The walk covers every block in use, so the cost grows with their number.
    pool.eachInUse([&](const Block* block) { found |= block == Block::of(memory); });
  });
  return found;
}

void qoHeapTotals(std::size_t& bytesInUse, std::size_t& blocksInUse) {
  bytesInUse = blocksInUse = 0;
  eachPool([&](const FynMemoryPool& pool, const auto&...) {
    bytesInUse += pool.bytesInUse();
    blocksInUse += pool.blocksInUse();
  });
}

void qoHeapWalkReport(void (*callback)(char*)) {
  const auto print = [&](std::string line) {
    // The callback gets a buffer that ends with this call and has to copy what it wants to keep.
    if (callback) {
      callback(line.data());
    } else {
      sMessage(fynInternalText, "%s", line);
    }
  };
  print("\n****Memory Reports Begins ****\n");
  eachPool([&](const FynMemoryPool& pool, const std::string&, const std::string& name) {
    if (pool.blocksInUse() > 0) print(FynFormat("\n****Pool Size is : %s ****\n", name));
    pool.eachInUse([&](const Block* block) {
      print(FynFormat("%-5ld  %-08x  %-080x\n", pool.sizeOf(block),
                      reinterpret_cast<std::uintptr_t>(block + 1), reinterpret_cast<std::uintptr_t>(&pool)));
    });
  });
  print("\n****Memory Reports Ends ****\n");
}

void qoReportMessage2800() {
  sMessage(fynInternal, 2800);
}

void sHeapCommand(std::FILE*, const char* command, std::int32_t, std::int32_t) {
  if (!command || std::string_view(command) != "report" || !currentState()) return;
  constexpr const char* columns = "%-20s %-20ld %-20ld %-20ld";
  std::size_t allBlocks = 0, allBytes = 0, allSizes = 0;
  sMessage(fynInternalText, "%-20s %-20s %-20s %-20s\n", "size", "alloc_count", "inUse", "poolSize");
  eachPool([&](const FynMemoryPool& pool, const std::string& name, const auto&) {
    // The bytes in use of a fixed pool count whole blocks: two requests of 1 and 2 bytes in the
    // pool of 16 show as 32.
    sMessage(fynInternalText, columns, name, pool.blocksInUse(), pool.bytesInUse(), pool.poolSize());
    allBlocks += pool.blocksInUse();
    allBytes += pool.bytesInUse();
    allSizes += pool.poolSize();
  });
  sMessage(fynInternalText, columns, "Total", allBlocks, allBytes, allSizes);
  sMessage(fynInternalText, "myallocBuffer's current number of allocations are: %ld",
           currentState()->liveHandles);
}

void sHeapReport() {
  sHeapCommand(stderr, "report", 0, 0);
}
void sHeapCheck() {
  sHeapCommand(stderr, "check", 0, 0);
}

void* qoNew(std::size_t size) {
  if (void* block = qoAlloc(size)) return block;
  throw std::bad_alloc();
}

void* FynObject::operator new(std::size_t size) {
  return qoNew(size);
}
void FynObject::operator delete(void* object) noexcept {
  qoFree(object);
}
void* VykReference::operator new(std::size_t size) {
  return qoNew(size);
}
void VykReference::operator delete(void* object) noexcept {
  qoFree(object);
}
