// The page manager's lists of free pages: read at the start of a write transaction, unless this object wrote
// them itself, and written anew when it is ready.
//
// A page is free for the running transaction when no state uses it that is committed or still read. Pages
// that the transaction gives up are kept apart (`freed_`) and join the free ones for the next transaction, or
// while there are readers, for one that starts when they have gone.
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

VykMsg* FynPageManager::findFreePages() {
  const FynFreePages none(interop_.pageSets, header_.alignment);
  const bool areApart = std::exchange(apartCommit_, {}) == header_.lastCommit;
  free_ = freed_ = none;
  if (noPageSets()) return nullptr;
  if (listedCommit_ != header_.lastCommit) {
    if (VykMsg* cause = readFreePages()) return cause;
  }
  if (haveOldReadersLeft()) {
    unread_ = listed_;
    late_ = kept_ = none;
  } else if (!areApart) {
    unread_ = late_ = none;
    kept_ = listed_;
    keptTime_ = header_.lastCommit.time;
  } else if (!file_->isMarkedBefore(keptTime_)) {
    unread_.add(kept_);
    static_cast<void>(unread_.join());
    kept_ = std::exchange(late_, none);
    keptTime_ = header_.lastCommit.time;
  }
  free_ = unread_;
  freed_ = late_;
  apartCommit_ = header_.lastCommit;
  return nullptr;
}

// Lists that are damaged are dropped: their room is lost, and everything else goes on.
VykMsg* FynPageManager::readFreePages() {
  listedCommit_ = {};
  listed_ = free_;
  tablePages_.clear();
  std::vector<FynFreePageTable> tables;
  if (VykMsg* cause = readDirectory(tables)) return cause;
  for (std::size_t set = 0; set < tables.size(); ++set) {
    if (VykMsg* cause = readTable(set, tables[set])) {
      VykReportTrouble(cause);
      loseBytes(std::uint64_t{tables[set].total} * interop_.pageSets[set]);
    }
  }
  // No page may have two uses, as far as that can be seen here.
  FynFreePages uses = listed_;
  for (const FynPageId& page : tablePages_) uses.add(page);
  for (const FynPageId& page : {header_.interopPage, interop_.directoryPage, interop_.keyPage}) {
    if (page.end() <= logicalEnd_) uses.add(page);
  }
  if (const auto page = uses.join()) {
    VykReportTrouble(VykError(ISS_PGMNGR_INVALID_PAGEID, qoPageIdText(*page)));
    loseBytes(listed_.bytes());
    listed_ = free_;
    tablePages_.clear();
  }
  listedCommit_ = header_.lastCommit;
  return nullptr;
}

VykMsg* FynPageManager::readTable(std::size_t set, const FynFreePageTable& table) {
  const std::uint32_t capacity = header_.freeTableCapacity;
  std::vector<VykFileOffset> offsets;
  std::vector<FynPageId> pages;
  FynPageId page;
  for (VykFileOffset next = table.first; next != VykFileOffset();) {
    if (VykMsg* cause = tablePageAt(next, page)) return cause;
    buffer_.resize(FynFreePageTable::storedSize(capacity));
    if (VykMsg* cause = get(page, 0, buffer_.data(), static_cast<std::uint32_t>(buffer_.size())))
      return cause;
    FynPackedBuffer buffer(buffer_);
    std::uint32_t count = 0;
    qoPackGetOffset5(qoPackGetU32(buffer, count), next);
    // Every page brings some of those that are left, so a chain that leads back into itself ends too.
    if (count == 0 || count > capacity || count > table.total - offsets.size()) {
      return VykError(ISS_IOP_FAILURE, set);
    }
    for (; count > 0; --count) {
      qoPackGetOffset5(buffer, offsets.emplace_back());
      if (VykMsg* cause = checkFreePage(set, offsets.back())) return cause;
    }
    pages.push_back(page);
  }
  if (offsets.size() != table.total) return VykError(ISS_IOP_FAILURE, set);
  for (const VykFileOffset& offset : offsets) listed_.add(set, offset);
  tablePages_.insert(tablePages_.end(), pages.begin(), pages.end());
  return nullptr;
}

VykMsg* FynPageManager::saveFreePages() {
  // There are files whose first header page has the size of no page set; what follows it begins too soon for
  // the next larger one.
  if (!std::ranges::binary_search(interop_.pageSets, header_.interopPage.size)) {
    loseBytes(header_.interopPage.size);
  } else if (VykMsg* cause = deallocate(header_.interopPage)) {
    return cause;
  }
  std::vector<unsigned char> directory(FynFreePageTable::directoryEntrySize * interop_.pageSets.size());
  const auto size = static_cast<std::uint32_t>(directory.size());
  FynPageId page;
  VykMsg* cause = allocate(size, page);
  if (!cause && !interop_.directoryPage.isNull()) cause = deallocate(interop_.directoryPage);
  if (cause) return VykError(cause, ISS_PGMNGR_PAGE_ALLOC_FAILURE, size, name_);
  interop_.directoryPage = page;
  for (const FynPageId& old : tablePages_) {
    if (VykMsg* failure = deallocate(old)) return failure;
  }

  listedCommit_ = {};  // until it is committed
  if (VykMsg* failure = takeTablePages()) return failure;
  std::vector<FynPageId> pages = tablePages_;
  FynPackedBuffer buffer(directory);
  for (std::size_t set = 0; set < interop_.pageSets.size(); ++set) {
    FynFreePageTable table;
    if (VykMsg* failure = writeTable(listed_.pages(set), pages, table)) return failure;
    table.storeEntryOn(buffer);
  }
  interop_.freeBytes = static_cast<std::uint32_t>(std::min<std::uint64_t>(listed_.bytes(), UINT32_MAX));
  return put(page, 0, directory.data(), size);
}

// Brings all free pages together and takes exactly as many pages as their lists need. Those come from the
// very room that is listed, so each may change what is needed; one that is too much is listed itself.
VykMsg* FynPageManager::takeTablePages() {
  std::size_t tableSet = 0;
  if (VykMsg* cause = pageSetIndex(header_.freeTablePageSize, tableSet)) return cause;
  const auto gather = [&] {
    listed_ = free_;
    listed_.add(freed_);
    listed_.add(kept_);
  };
  const auto missing = [&] {
    std::size_t needed = 0;
    for (std::size_t set = 0; set < interop_.pageSets.size(); ++set)
      needed += tableLength(listed_.pages(set).size());
    return static_cast<std::ptrdiff_t>(needed) - std::ssize(tablePages_);
  };
  // Most transactions need as many as there were.
  gather();
  std::ptrdiff_t count = std::ssize(tablePages_) + std::min<std::ptrdiff_t>(missing(), 0);
  tablePages_.clear();
  for (;; count = missing()) {
    for (; count > 0; --count) {
      if (VykMsg* cause = allocate(header_.freeTablePageSize, tablePages_.emplace_back())) return cause;
    }
    gather();
    if (const auto twice = listed_.join()) return VykError(ISS_PGMNGR_INVALID_PAGEID, qoPageIdText(*twice));
    if (missing() > 0) continue;
    for (; missing() < 0; tablePages_.pop_back()) {
      listed_.add(tableSet, tablePages_.back().offset);
      free_.add(tableSet, tablePages_.back().offset);
    }
    if (missing() == 0) return nullptr;
    // The last one is too much, and once it is listed it is missing: then one comes that no list had.
    return allocateAtEnd(tablePages_.emplace_back(FynPageId{{}, interop_.pageSets[tableSet]}));
  }
}

std::size_t FynPageManager::tableLength(std::size_t freePages) const {
  return (freePages + header_.freeTableCapacity - 1) / header_.freeTableCapacity;
}

// Puts the offsets on the last of `pages`, which it takes out.
VykMsg* FynPageManager::writeTable(std::span<const std::uint64_t> offsets, std::vector<FynPageId>& pages,
                                   FynFreePageTable& table) {
  table.total = static_cast<std::uint32_t>(offsets.size());
  while (!offsets.empty()) {
    const std::size_t count = (offsets.size() - 1) % header_.freeTableCapacity + 1;
    buffer_.assign(header_.freeTablePageSize, 0);
    FynPackedBuffer buffer(buffer_);
    qoPackPutOffset5(qoPackPutU32(buffer, static_cast<std::uint32_t>(count)), table.first);
    for (const std::uint64_t offset : offsets.last(count)) qoPackPutOffset5(buffer, offset);
    if (VykMsg* cause = put(pages.back(), 0, buffer_.data(), header_.freeTablePageSize)) return cause;
    table.first = pages.back().offset;
    if (table.last == VykFileOffset()) table.last = table.first;
    pages.pop_back();
    offsets = offsets.first(offsets.size() - count);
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
    stats[set].free = tables[set].total;
    FynPageId page;
    VykMsg* cause = tablePageAt(tables[set].first, page);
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
