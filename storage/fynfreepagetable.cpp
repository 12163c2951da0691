// The page manager's lists of free pages: read at the start of a write transaction, unless this object wrote
// them itself, and written anew when it is ready.
#include "storage/fynfreepagetable.h"

#include <algorithm>
#include <array>
#include <unistd.h>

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

// It lies in the file and, as all pages do, in one block or on whole ones.
VykMsg* FynPageManager::checkFreePage(const FynPageId& page) const {
  const std::uint32_t alignment = header_.alignment;
  const std::uint64_t place = alignment == 0 ? 0 : page.offset.magnitude() % alignment;
  if (place == 0 || place + page.size <= alignment) return checkPage(page);
  return VykError(ISS_PGMNGR_INVALID_PAGEID, qoPageIdText(page));
}

VykMsg* FynPageManager::findFreePages() {
  if (noPageSets()) return nullptr;
  if (unused_.commit != header_.lastCommit) {
    if (VykMsg* cause = readFreePages()) return cause;
  }
  // Readers of older states get a little time to end.
  bool isOlderRead = true;
  for (int milliseconds = 0; isOlderRead && milliseconds < 50; ++milliseconds) {
    isOlderRead = file_->isMarkedBefore(header_.lastCommit.time);
    if (isOlderRead) ::usleep(1000);
  }
  nextUnused_ = {};
  FynFreePages& free = nextUnused_.free;
  if (!isOlderRead) {
    free = unused_.all;
    return nullptr;
  }
  free = unused_.free;
  const std::vector<GivenUpPage>& givenUp = unused_.givenUp;
  const auto kept = std::ranges::partition_point(
      givenUp, [&](const GivenUpPage& old) { return !file_->isMarkedBefore(old.time); });
  for (auto old = givenUp.begin(); old != kept; ++old) free.add(old->page);
  if (kept != givenUp.begin()) static_cast<void>(free.join());
  nextUnused_.givenUp.assign(kept, givenUp.end());
  return nullptr;
}

// Lists that are damaged are dropped: their room is lost, and everything else goes on.
VykMsg* FynPageManager::readFreePages() {
  const FynFreePages none(interop_.pageSets, header_.alignment);
  unused_ = {{}, none, {}, none, {}};
  std::vector<FynFreePageTable> tables;
  if (VykMsg* cause = readDirectory(tables)) return cause;
  for (std::size_t set = 0; set < tables.size(); ++set) {
    if (VykMsg* cause = readTable(set, tables[set])) {
      VykReportTrouble(cause);
      loseBytes(std::uint64_t{tables[set].total} * interop_.pageSets[set]);
    }
  }
  // No page may have two uses, as far as that can be seen here.
  FynFreePages uses = unused_.all;
  for (const FynPageId& page : unused_.tablePages) uses.add(page);
  for (const FynPageId& page : {header_.interopPage, interop_.directoryPage, interop_.keyPage}) {
    if (page.end() <= logicalEnd_) uses.add(page);
  }
  if (const auto page = uses.join()) {
    VykReportTrouble(VykError(ISS_PGMNGR_INVALID_PAGEID, qoPageIdText(*page)));
    loseBytes(unused_.all.bytes());
    unused_ = {{}, none, {}, none, {}};
  }
  unused_.commit = header_.lastCommit;
  return nullptr;
}

VykMsg* FynPageManager::readTable(std::size_t set, const FynFreePageTable& table) {
  const std::uint32_t capacity = header_.freeTableCapacity;
  std::vector<GivenUpPage> listed;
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
    if (count == 0 || count > capacity || count > table.total - listed.size()) {
      return VykError(ISS_IOP_FAILURE, set);
    }
    for (; count > 0; --count) {
      listed.push_back({{{}, interop_.pageSets[set]}, header_.lastCommit.time});
      qoPackGetOffset5(buffer, listed.back().page.offset);
      if (VykMsg* cause = checkFreePage(listed.back().page)) return cause;
    }
    pages.push_back(page);
  }
  if (listed.size() != table.total) return VykError(ISS_IOP_FAILURE, set);
  for (const GivenUpPage& old : listed) unused_.all.add(old.page);
  unused_.givenUp.insert(unused_.givenUp.end(), listed.begin(), listed.end());
  unused_.tablePages.insert(unused_.tablePages.end(), pages.begin(), pages.end());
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
  for (const FynPageId& old : unused_.tablePages) {
    if (VykMsg* failure = deallocate(old)) return failure;
  }

  if (VykMsg* failure = takeTablePages()) return failure;
  const FynFreePages& all = nextUnused_.all;
  std::vector<FynPageId> pages = nextUnused_.tablePages;
  FynPackedBuffer buffer(directory);
  for (std::size_t set = 0; set < interop_.pageSets.size(); ++set) {
    FynFreePageTable table;
    if (VykMsg* failure = writeTable(all.pages(set), pages, table)) return failure;
    table.storeEntryOn(buffer);
  }
  interop_.freeBytes = static_cast<std::uint32_t>(std::min<std::uint64_t>(all.bytes(), UINT32_MAX));
  return put(page, 0, directory.data(), size);
}

// Brings all free pages together and takes exactly as many pages as their lists need. Those come from the
// very room that is listed, so each may change what is needed; one that is too much is listed itself.
VykMsg* FynPageManager::takeTablePages() {
  auto& [commit, free, givenUp, all, pages] = nextUnused_;
  const auto tablesFor = [&](const FynFreePages& listed) {
    std::size_t count = 0;
    for (std::size_t set = 0; set < interop_.pageSets.size(); ++set)
      count += (listed.pages(set).size() + header_.freeTableCapacity - 1) / header_.freeTableCapacity;
    return count;
  };
  // Most transactions need as many as there were.
  std::size_t needed =
      std::min(unused_.tablePages.size(), tablesFor(free) + givenUp.size() / header_.freeTableCapacity + 1);
  do {
    while (pages.size() < needed) {
      if (VykMsg* cause = allocate(header_.freeTablePageSize, pages.emplace_back())) return cause;
    }
    all = free;
    for (const GivenUpPage& old : givenUp) all.add(old.page);
    if (const auto twice = all.join()) return VykError(ISS_PGMNGR_INVALID_PAGEID, qoPageIdText(*twice));
    needed = tablesFor(all);
  } while (needed > pages.size());
  for (; needed < pages.size(); needed = tablesFor(all)) {
    all.add(pages.back());
    free.add(pages.back());
    pages.pop_back();
  }
  if (needed == pages.size()) return nullptr;
  // The last one was too much, and once it is listed it is missing: then one comes that no list had.
  if (VykMsg* cause = tablePageAt({}, pages.emplace_back())) return cause;
  return allocateAtEnd(pages.back());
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
