// FynFreePageTable: a list of free pages of one page set, by their offsets.
//
// The pages added last are in memory. The others are on a chain of table pages, each written once and never
// changed while the committed state uses it:
//
//   0  u32           n
//   4  offset5       the table page below, 0 for none
//   9  n x offset5   free pages
//
// A directory page has 14 bytes for each page set: offset5 top of the chain, offset5 its last page, u32 free
// pages in all.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/fynpackedbuffer.h"
#include "platform/vykfileoffset.h"

struct FynFreePageTable {
  static constexpr std::uint32_t directoryEntrySize = 14;
  static constexpr std::size_t linkOffset = 4;
  static constexpr std::size_t linkSize = 5;
  // The bytes that a table page of `capacity` offsets needs.
  static constexpr std::uint64_t storedSize(std::uint64_t capacity) { return 4 + linkSize + 5 * capacity; }

  std::vector<VykFileOffset> offsets;  // in memory; the last one is taken first
  VykFileOffset next;                  // the top of the chain, 0 for none
  VykFileOffset last;                  // its last page
  std::uint32_t below = 0;             // free pages on the chain
  bool changed = false;                // since the transaction started

  std::uint32_t total() const { return below + static_cast<std::uint32_t>(offsets.size()); }

  void storeEntryOn(FynPackedBuffer& directory) const {
    qoPackPutU32(qoPackPutOffset5(qoPackPutOffset5(directory, next), last), below);
  }
  void restoreEntryFrom(FynPackedBuffer& directory) {
    *this = FynFreePageTable();
    qoPackGetU32(qoPackGetOffset5(qoPackGetOffset5(directory, next), last), below);
    if (next == VykFileOffset() || below == 0) *this = FynFreePageTable();
  }
};
