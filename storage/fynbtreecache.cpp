/*
 * Finds, loads and evicts B-tree pages in sets of eight slots, and writes changed ones back.
 * Requests end in use, which stamps the slot with a rising counter; makeRoom gives up the slot
 * with the lowest stamp. A page's place in the file decides its set, so add and change allocate
 * the place before they look for a slot. The dirty flag tells both that a page must be written and
 * that it has already moved.
 */
#include "storage/fynbtreecache.h"

#include <utility>

#include "resources/iss.h"

void FynBTreeCache::limit(std::size_t bytes, std::uint32_t pageSize) {
  // An odd number spreads pages of any size evenly.
  const std::size_t sets = bytes / (heldPages * std::size_t{std::max(pageSize, 1u)});
  // Rounds down to an odd number: 16 MiB with pages of 4096 bytes gives 512 sets, and (512 - 1) |
  // 1 = 511. Replacing the vector drops changed pages unwritten.
  sets_ = std::vector<std::unique_ptr<Set>>(sets < 3 ? 1 : (sets - 1) | 1);
  lastSet_ = nullptr;
}

VykMsg* FynBTreeCache::get(const FynPageId& id, std::uint32_t size, FynBTreePage*& page) {
  // The id is compared anew, so a remembered slot that was forgotten meanwhile does not match.
  const bool isLast = lastSet_ && lastSet_->ids[lastSlot_] == id;
  Set& set = isLast ? *lastSet_ : setOf(id);
  std::size_t slot = isLast ? lastSlot_ : set.find(id);
  if (slot == heldPages) {
    if (VykMsg* cause = makeRoom(set, slot)) return cause;
    FynBTreePage& loaded = set.pages[slot];
    VykMsg* cause = pageManager_.get(id, 0, loaded.room(size), size);
    // makeRoom has cleared the slot's id, so a page that failed to load is not found later.
    if (cause || !loaded.restore()) return VykError(cause, ISS_DICT_PAGE_LOAD_FAILURE, qoPageIdText(id));
  }
  page = use(set, slot, id);
  // In a damaged file a leaf and a node may claim the same place, or none.
  return page->size() == size && !id.isNull() ? nullptr
                                              : VykError(ISS_DICT_PAGE_LOAD_FAILURE, qoPageIdText(id));
}

VykMsg* FynBTreeCache::add(FynBTreePage&& page, FynPageId& id) {
  if (VykMsg* cause = allocate(page.size(), id)) return cause;
  Set& set = setOf(id);
  std::size_t slot;
  if (VykMsg* cause = makeRoom(set, slot)) return cause;
  set.pages[slot] = std::move(page);
  use(set, slot, id)->dirty(true);
  return nullptr;
}

VykMsg* FynBTreeCache::change(FynPageId& id, std::uint32_t size, FynBTreePage*& page) {
  if (VykMsg* cause = get(id, size, page)) return cause;
  // A dirty page already has its new place; once written, it must move again before the next
  // change.
  if (page->dirty()) return nullptr;
  FynPageId moved;
  if (VykMsg* cause = allocate(size, moved)) return cause;
  if (VykMsg* cause = pageManager_.deallocate(id)) {
    return VykError(cause, ISS_DICT_PAGE_DEALLOC_FAILURE, qoPageIdText(id));
  }
  Set& set = setOf(moved);
  std::size_t slot;
  // This can't evict the page being moved, even in the same set: get has just given it the newest
  // stamp.
  if (VykMsg* cause = makeRoom(set, slot)) return cause;
  std::swap(set.pages[slot], *page);
  Set& old = setOf(id);
  old.forget(old.find(id));
  id = moved;
  page = use(set, slot, id);
  page->dirty(true);
  return nullptr;
}

VykMsg* FynBTreeCache::remove(const FynPageId& id) {
  Set& set = setOf(id);
  if (const std::size_t slot = set.find(id); slot != heldPages) set.forget(slot);
  VykMsg* cause = pageManager_.deallocate(id);
  return cause ? VykError(cause, ISS_DICT_PAGE_DEALLOC_FAILURE, qoPageIdText(id)) : nullptr;
}

VykMsg* FynBTreeCache::save() {
  for (const std::unique_ptr<Set>& set : sets_) {
    // A set that was not needed yet is null and has nothing to write.
    for (std::size_t slot = 0; set && slot < heldPages; ++slot) {
      if (VykMsg* cause = write(set->ids[slot], set->pages[slot])) return cause;
    }
  }
  return nullptr;
}

void FynBTreeCache::clear() {
  for (const std::unique_ptr<Set>& set : sets_) {
    for (std::size_t slot = 0; set && slot < heldPages; ++slot) set->forget(slot);
  }
}

VykMsg* FynBTreeCache::makeRoom(Set& set, std::size_t& slot) {
  // Forgotten slots have stamp 0 and used ones start at 1, so free slots are taken before a page
  // is evicted.
  const auto oldest = std::min_element(set.lastUse.begin(), set.lastUse.end());
  slot = static_cast<std::size_t>(oldest - set.lastUse.begin());
  // Writing comes before forgetting, so after a failure the page is still held and still dirty.
  if (VykMsg* cause = write(set.ids[slot], set.pages[slot])) return cause;
  set.forget(slot);
  return nullptr;
}

FynBTreePage* FynBTreeCache::use(Set& set, std::size_t slot, const FynPageId& id) {
  set.ids[slot] = id;
  set.lastUse[slot] = ++uses_;
  lastSet_ = &set;
  lastSlot_ = slot;
  return &set.pages[slot];
}

VykMsg* FynBTreeCache::allocate(std::uint32_t size, FynPageId& id) {
  VykMsg* cause = pageManager_.allocate(size, id);
  return cause ? VykError(cause, ISS_DICT_PAGE_ALLOC_FAILURE, size) : nullptr;
}

VykMsg* FynBTreeCache::write(const FynPageId& id, FynBTreePage& page) {
  if (!page.dirty()) return nullptr;
  if (VykMsg* cause = pageManager_.put(id, 0, page.image().data(), page.size())) {
    return VykError(cause, ISS_DICT_PAGE_SAVE_FAILURE, qoPageIdText(id));
  }
  page.dirty(false);
  return nullptr;
}
