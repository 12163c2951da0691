// Where pages come from and go to.
//
// Pages smaller than the alignment are cut from aligned blocks, the rest of which is free for the next ones.
#include <algorithm>

#include "resources/iss.h"
#include "storage/fynpagemanager.h"

namespace {

// The stored form of an offset holds no more.
constexpr VykFileOffset longestFile((std::uint64_t{1} << 39) - 1);

}  // namespace

// Rounds a size up to the smallest page set that holds it; the search needs the sets in ascending
// order. With sets of 512 and 4096, 300 gives 512, 513 gives 4096 and 5000 fails. Without page
// sets the size stays as it is.
VykMsg* FynPageManager::pageSetSize(std::uint32_t size, std::uint32_t& pageSize) const {
  pageSize = size;
  if (noPageSets()) return nullptr;
  const std::vector<std::uint32_t>& sets = interop_.pageSets;
  const auto found = std::ranges::lower_bound(sets, size);
  if (found == sets.end()) {
    return sets.empty() ? VykError(ISS_PGMNGR_NO_PAGE_SET, name_)
                        : VykError(ISS_PGMNGR_NOT_IN_PAGESET, size, name_);
  }
  pageSize = *found;
  return nullptr;
}

// Free pages are tried before the file grows. `page` is set only on success, so a caller's old
// page survives a failure.
VykMsg* FynPageManager::allocate(std::uint32_t size, FynPageId& page) {
  if (VykMsg* cause = checkWritable()) return cause;
  FynPageId taken;
  if (VykMsg* cause = pageSetSize(size, taken.size)) return cause;
  if (noPageSets() || !nextUnused_.free.take(taken)) {
    if (VykMsg* cause = allocateAtEnd(taken)) return cause;
  }
  page = taken;
  return nullptr;
}

// Expects the size in `page` and fills in the offset. With an alignment of 4096 and the end at
// 8192, a page of 512 becomes 8192:512, the rest 8704:3584 is free, and the end moves to 12288.
// The rest is added only once the file has grown.
VykMsg* FynPageManager::allocateAtEnd(FynPageId& page) {
  page.offset = logicalEnd_;
  const bool sharesBlock = !noPageSets() && page.size < header_.alignment;
  const FynPageId rest = {page.end(), sharesBlock ? header_.alignment - page.size : 0};
  if (VykMsg* cause = extendFile(rest.end())) return cause;
  if (sharesBlock) nextUnused_.free.add(rest);
  return nullptr;
}

VykMsg* FynPageManager::extendFile(const VykFileOffset& end) {
  if (end > physicalLength_) {
    // Grows by at least the extension, so that not every new page has to lengthen the file.
    const VykFileOffset target = std::max(end, physicalLength_ + extension_);
    VykMsg* cause =
        end > longestFile ? VykError(VYK_FAILED_FILE_TRUNCATE, name_, end) : file_->setLength(target);
    if (cause) return VykError(cause, ISS_PGMNGR_FILE_EXTEND_FAILURE, name_, target);
    physicalLength_ = target;
  }
  logicalEnd_ = end;
  return nullptr;
}

VykMsg* FynPageManager::deallocate(const FynPageId& page) {
  if (VykMsg* cause = checkWritable()) return cause;
  if (VykMsg* cause = checkPage(page)) return cause;
  if (noPageSets()) {
    loseBytes(page.size);
    return nullptr;
  }
  // Goes back with the size of its page set, which is what allocate() took for it.
  FynPageId whole = page;
  if (VykMsg* cause = pageSetSize(page.size, whole.size)) return cause;
  if (VykMsg* cause = checkFreePage(whole)) return cause;
  if (page.offset >= interop_.committedLength) {
    nextUnused_.free.add(whole);  // no state knows it
  } else {
    // The committed state may still use this page, so it is kept apart from the free ones. The
    // next commit is later than the last, hence at least one second more.
    nextUnused_.givenUp.push_back({whole, header_.lastCommit.time + 1});
  }
  return nullptr;
}

void FynPageManager::loseBytes(std::uint64_t count) {
  // Stops at the largest value that the stored offset can hold instead of wrapping.
  interop_.lostBytes = std::min(interop_.lostBytes + count, longestFile);
}

// In a shared block only the page that ends the block can be last: with the end at 12288, 8192:512
// is not.
bool FynPageManager::isLastPage(const FynPageId& page, std::uint32_t& size) const {
  size = page.size;
  return page.end() >= logicalEnd_;
}

VykMsg* FynPageManager::resizeLastPage(FynPageId& page, std::uint32_t size) {
  if (VykMsg* cause = checkWritable()) return cause;
  if (VykMsg* cause = checkPage(page)) return cause;
  FynPageId resized;
  if (VykMsg* cause = pageSetSize(size, resized.size)) return cause;
  // A page that shares its block cannot outgrow it.
  const bool sharesBlock = !noPageSets() && page.size < header_.alignment;
  if (page.end() < logicalEnd_ || (sharesBlock && resized.size > page.size)) {
    return VykError(ISS_PGMNGR_NOT_LAST_PAGE, qoPageIdText(page));
  }
  // The committed state needs all of its page.
  if (resized.size <= page.size && (sharesBlock || page.offset < interop_.committedLength)) return nullptr;

  // Moving the end back to the page's start makes allocateAtEnd() put the new size at the same
  // offset. A failure must restore the end, or the page would lie beyond it.
  const VykFileOffset end = logicalEnd_;
  logicalEnd_ = page.offset;
  if (VykMsg* cause = allocateAtEnd(resized)) {
    logicalEnd_ = end;
    return cause;
  }
  page = resized;
  return nullptr;
}

std::uint32_t FynPageManager::freeBytes() const {
  if (transactionMode() != fynWrite || noPageSets()) return interop_.freeBytes;
  // Counts only pages that can be taken now, not those given up in this transaction.
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(nextUnused_.free.bytes(), UINT32_MAX));
}
