// The library's allocator: pools of blocks of a few sizes, and a pool of blocks of any size, over the C heap.
//
// A request goes to the first pool, in the order of the settings, whose blocks are larger than the request;
// what no pool serves comes from the pool of any size. Taking a block and giving it back cost the same
// however many there are. Blocks are aligned to 16 bytes. Every entry but `qoNew` gives null when there is
// no memory.
//
// The first client of the library makes the pools (`qoAllocSetPools`); until then the default pool serves
// all. They live as long as the process, unless the last client asks for their release. A block that is still
// in use then stays valid: its pool goes with its last block.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string_view>

#include "platform/export.h"

FYN_EXPORT void* qoAlloc(std::size_t size) noexcept;
// For an `operator new`: throws std::bad_alloc when there is no memory.
FYN_EXPORT void* qoNew(std::size_t size);
// Cleared memory for `count` elements; null too when their size overflows.
FYN_EXPORT void* qoCalloc(std::size_t count, std::size_t size) noexcept;
// The block with another size. It stays where it has room, and a large one grows without being copied
// where the system can do that. Null leaves the old block as it is.
FYN_EXPORT void* qoRealloc(void* block, std::size_t size) noexcept;
FYN_EXPORT void qoFree(void* block) noexcept;

// Counts one more client; false when there is no memory to begin with.
bool qoAllocStart();
// One client less; the last one may release the pools.
void qoAllocStop(bool release);
// Makes the pools for up to 20 block sizes, separated by blanks, tabs, line ends or commas. The second call
// of a process changes nothing.
bool qoAllocSetPools(std::string_view sizes);

// Memory that is counted while it is held, for large buffers that must come back. A handle is the block's
// address.
void* qoHandleAlloc(std::size_t size) noexcept;
inline void* qoHandleLock(void* handle) noexcept {
  return handle;
}
inline void qoHandleUnlock(void* /*handle*/) noexcept {}
void qoHandleFree(void* handle) noexcept;

// The memory that one query may use.
inline constexpr std::int32_t qoMemAvail() {
  return 100000000;
}

// The room of a block, which may be more than was asked for.
std::size_t qoMemSize(const void* block);
// Whether this is a block in use of one of the pools.
bool qoMemCheck(const void* block);
void qoHeapTotals(std::size_t& bytesInUse, std::size_t& blocksInUse);
// Prints every block in use, pool by pool, to the callback, or as internal messages when there is none.
void qoHeapWalkReport(void (*callback)(char*));
void qoReportMessage2800();

extern "C" {
// Prints a table of the pools as internal messages when the command is "report"; does nothing for any other.
FYN_EXPORT void sHeapCommand(std::FILE* stream, const char* command, std::int32_t first, std::int32_t second);
FYN_EXPORT void sHeapReport();
FYN_EXPORT void sHeapCheck();
}
