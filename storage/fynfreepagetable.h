// FynFreePageTable: where a storage file lists the free pages of one page set.
//
// They are on a chain of table pages, each written once and never changed while the committed state uses it:
//
//   0  u32           n
//   4  offset5       the next table page, 0 for none
//   9  n x offset5   free pages
//
// A directory page has 14 bytes for each page set: offset5 first table page, offset5 last one, u32 free pages
// in all.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/fynpackedbuffer.h"
#include "platform/vykfileoffset.h"

struct FynFreePageTable {
  static constexpr std::uint32_t directoryEntrySize = 14;
  static constexpr std::size_t linkOffset = 4;
  static constexpr std::size_t linkSize = 5;
  // The bytes that a table page of `capacity` offsets needs.
  static constexpr std::uint64_t storedSize(std::uint64_t capacity) { return 4 + linkSize + 5 * capacity; }

  VykFileOffset first;  // 0 when no page is free
  VykFileOffset last;
  std::uint32_t total = 0;

  void storeEntryOn(FynPackedBuffer& directory) const {
    qoPackPutU32(qoPackPutOffset5(qoPackPutOffset5(directory, first), last), total);
  }
  void restoreEntryFrom(FynPackedBuffer& directory) {
    qoPackGetU32(qoPackGetOffset5(qoPackGetOffset5(directory, first), last), total);
    if (first == VykFileOffset() || total == 0) *this = FynFreePageTable();
  }
};
