// The page manager's lists of free pages: from the directory at the start of a write transaction, back to the
// disk when it is ready.
//
// A page is free for the running transaction when the committed state does not use it. Pages that the
// transaction gives up are kept apart (`freed`) and join the free ones for the next transaction.
#include "storage/fynfreepagetable.h"

#include <algorithm>
#include <array>
#include <utility>

#include "resources/iss.h"
#include "storage/fynpagemanager.h"

VykMsg* FynPageManager::readDirectory(std::vector<FynFreePageTable>& tables) {
  tables.assign(interop_.pageSets.size(), {});
  if (interop_.directoryPage.isNull()) return nullptr;
  std::vector<unsigned char> directory(FynFreePageTable::directoryEntrySize * tables.size());
  if (VykMsg* cause =
          get(interop_.directoryPage, 0, directory.data(), static_cast<std::uint32_t>(directory.size()))) {
    return cause;
  }
  FynPackedBuffer buffer(directory);
  for (FynFreePageTable& table : tables) table.restoreEntryFrom(buffer);
  return nullptr;
}

VykMsg* FynPageManager::tablePageAt(const VykFileOffset& offset, FynPageId& page) const {
  page.offset = offset;
  return pageSetSize(header_.freeTablePageSize, page.size);
}

// A page of the set can begin here: it lies in the file and, as all pages do, in one block or on whole ones.
VykMsg* FynPageManager::checkFreePage(std::size_t set, const VykFileOffset& offset) const {
  const FynPageId page{offset, interop_.pageSets[set]};
  const std::uint32_t alignment = header_.alignment;
  const std::uint64_t place = alignment == 0 ? 0 : offset.magnitude() % alignment;
  if (place == 0 || place + page.size <= alignment) return checkPage(page);
  return VykError(ISS_PGMNGR_INVALID_PAGEID, qoPageIdText(page));
}

// Takes the top page of a chain into memory, where there are no offsets left.
VykMsg* FynPageManager::loadFreePages(std::size_t set) {
  FynFreePageTable& table = free_[set];
  const std::uint32_t capacity = header_.freeTableCapacity;
  FynPageId page;
  if (VykMsg* cause = tablePageAt(table.next, page)) return cause;
  buffer_.resize(FynFreePageTable::storedSize(capacity));
  if (VykMsg* cause = get(page, 0, buffer_.data(), static_cast<std::uint32_t>(buffer_.size()))) return cause;

  FynPackedBuffer buffer(buffer_);
  std::uint32_t count = 0;
  VykFileOffset next;
  qoPackGetOffset5(qoPackGetU32(buffer, count), next);
  if (count > capacity) return VykError(ISS_IOP_FAILURE, set);
  std::vector<VykFileOffset> offsets(count);
  for (VykFileOffset& offset : offsets) {
    qoPackGetOffset5(buffer, offset);
    if (VykMsg* cause = checkFreePage(set, offset)) return cause;
  }
  table.offsets = std::move(offsets);
  // Every page brings some of those that are left, so a chain that leads back into itself ends too.
  if (count > 0 && count < table.below && next != VykFileOffset()) {
    table.next = next;
    table.below -= count;
  } else {
    table.next = table.last = VykFileOffset();
    table.below = 0;
  }
  return deallocate(page);
}

bool FynPageManager::takeFreePage(std::size_t set, FynPageId& page) {
  if (!mayUseFreePages_) return false;
  FynFreePageTable& table = free_[set];
  if (table.offsets.empty() && table.below > 0) {
    // A chain that cannot be read is no reason to stop here. It will stop the commit.
    table.changed = true;
    if (loadFreePages(set)) return false;
  }
  if (table.offsets.empty()) return false;
  page.offset = table.offsets.back();
  table.offsets.pop_back();
  table.changed = true;
  return true;
}

VykMsg* FynPageManager::addFreedPage(std::size_t set, const VykFileOffset& offset) {
  FynFreePageTable& table = freed_[set];
  if (table.offsets.size() >= header_.freeTableCapacity) {
    // The list is emptied first: to take a page for it may free another of the same size.
    const std::vector<VykFileOffset> full = std::exchange(table.offsets, {});
    FynPageId page;
    VykMsg* cause = allocate(header_.freeTablePageSize, page);
    if (!cause) cause = writeTablePage(page, full, table);
    if (cause) {
      interop_.state = FynInteropState::committed;
      return cause;
    }
  }
  table.offsets.push_back(offset);
  return nullptr;
}

// Puts the offsets on a new page on top of the table's chain.
VykMsg* FynPageManager::writeTablePage(const FynPageId& page, std::span<const VykFileOffset> offsets,
                                       FynFreePageTable& table) {
  buffer_.assign(header_.freeTablePageSize, 0);
  FynPackedBuffer buffer(buffer_);
  const auto count = static_cast<std::uint32_t>(offsets.size());
  qoPackPutOffset5(qoPackPutU32(buffer, count), table.next);
  for (const VykFileOffset& offset : offsets) qoPackPutOffset5(buffer, offset);
  if (VykMsg* cause = put(page, 0, buffer_.data(), header_.freeTablePageSize)) return cause;
  if (table.below == 0) table.last = page.offset;
  table.next = page.offset;
  table.below += count;
  return nullptr;
}

VykMsg* FynPageManager::saveFreePageTables() {
  // There are files whose first header page has the size of no page set; what follows it begins too soon for
  // the next larger one.
  if (!std::ranges::binary_search(interop_.pageSets, header_.interopPage.size)) {
    losePage(header_.interopPage);
  } else if (VykMsg* cause = deallocate(header_.interopPage)) {
    return cause;
  }
  std::vector<unsigned char> directory(FynFreePageTable::directoryEntrySize * free_.size());
  const auto size = static_cast<std::uint32_t>(directory.size());
  FynPageId page;
  VykMsg* cause = allocate(size, page);
  if (!cause && !interop_.directoryPage.isNull()) cause = deallocate(interop_.directoryPage);
  if (cause) return VykError(cause, ISS_PGMNGR_PAGE_ALLOC_FAILURE, size, name_);
  interop_.directoryPage = page;
  if (VykMsg* failure = freePieces()) return failure;

  // To save one list takes and frees table pages, so the list that those are on comes last.
  std::size_t tableSet = 0;
  if (VykMsg* failure = pageSetIndex(header_.freeTablePageSize, tableSet)) return failure;
  for (std::size_t set = 0; set < free_.size(); ++set) {
    if (set == tableSet) continue;
    if (VykMsg* failure = saveFreePages(set, false)) return failure;
  }
  if (VykMsg* failure = saveFreePages(tableSet, true)) return failure;

  FynPackedBuffer buffer(directory);
  for (const FynFreePageTable& table : free_) table.storeEntryOn(buffer);
  interop_.freeBytes = freeBytes();
  return put(page, 0, directory.data(), size);
}

// Joins the pages that the transaction gave up to the free ones and puts the list on the disk.
VykMsg* FynPageManager::saveFreePages(std::size_t set, bool holdsTablePages) {
  FynFreePageTable& free = free_[set];
  FynFreePageTable& freed = freed_[set];
  if (!free.changed && freed.total() == 0) return nullptr;
  // With its top page in memory a chain gets no page for every commit.
  if (free.offsets.empty() && free.below > 0) {
    if (VykMsg* cause = loadFreePages(set)) return cause;
  }

  // Two pages hold what is in memory. Where they come from the very list that they hold, both are taken
  // before it is written, and one that is not needed goes on it.
  const std::size_t capacity = header_.freeTableCapacity;
  const std::size_t inMemory = free.offsets.size() + freed.offsets.size();
  std::vector<FynPageId> pages(holdsTablePages ? 2 : (inMemory + capacity - 1) / capacity);
  for (FynPageId& page : pages) {
    if (VykMsg* cause = allocate(header_.freeTablePageSize, page)) return cause;
  }
  std::vector<VykFileOffset> offsets = std::exchange(free.offsets, {});
  offsets.insert(offsets.end(), freed.offsets.begin(), freed.offsets.end());
  if (holdsTablePages && offsets.size() < capacity) {
    offsets.push_back(pages.back().offset);
    pages.pop_back();
  }

  if (freed.below > 0) {
    // The chain that this transaction wrote goes on top of the committed one, which cannot change.
    FynPageId page;
    if (VykMsg* cause = tablePageAt(freed.last, page)) return cause;
    std::array<unsigned char, FynFreePageTable::linkSize> link;
    FynPackedBuffer buffer(link);
    qoPackPutOffset5(buffer, free.next);
    if (VykMsg* cause = put(page, FynFreePageTable::linkOffset, link.data(), link.size())) return cause;
    if (free.below == 0) free.last = freed.last;
    free.next = freed.next;
    free.below += freed.below;
  }
  for (std::size_t left = pages.size(); left > 0; --left) {
    const std::size_t count = (offsets.size() + left - 1) / left;
    if (VykMsg* cause = writeTablePage(pages[left - 1], std::span(offsets).last(count), free)) return cause;
    offsets.resize(offsets.size() - count);
  }
  return nullptr;
}

VykMsg* FynPageManager::pageSetStats(std::vector<FynPageStats>& stats) {
  stats.clear();
  for (std::uint32_t size : interop_.pageSets) stats.push_back({size, 0, 0});
  std::vector<FynFreePageTable> tables;
  if (VykMsg* cause = readDirectory(tables)) return cause;

  VykMsg* failure = nullptr;
  for (std::size_t set = 0; set < tables.size(); ++set) {
    stats[set].free = tables[set].below;
    FynPageId page;
    VykMsg* cause = tablePageAt(tables[set].next, page);
    // A chain cannot be longer than the file.
    for (auto left = logicalEnd_.magnitude(); !cause && !page.isNull() && left >= page.size;
         left -= page.size) {
      stats[set].overhead += page.size;
      std::array<unsigned char, FynFreePageTable::linkSize> link;
      cause = get(page, FynFreePageTable::linkOffset, link.data(), link.size());
      if (cause) break;
      FynPackedBuffer buffer(link);
      qoPackGetOffset5(buffer, page.offset);
    }
    if (!failure) failure = cause;
  }
  return failure;
}
