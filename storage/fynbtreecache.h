// FynBTreeCache: the pages of one B-tree file that are in memory, leaves and second-level nodes alike.
//
// A page may lie in one of eight slots, which its place in the file decides; of these, the one that was
// not asked for longest is given up for a new page, and written to the file first if it was changed. A
// committed page is never written over: a page moves to a new place in the file before its first change,
// and what refers to it is the caller's to update.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "storage/fynbtreepage.h"
#include "storage/fynpagemanager.h"

class FynBTreeCache {
 public:
  // A page stays where it is in memory until at least this many others were asked for.
  static constexpr std::size_t heldPages = 8;

  explicit FynBTreeCache(FynPageManager& pageManager) : pageManager_(pageManager), sets_(1) {}

  // Empties the cache and bounds it to `bytes`, or to the pages that it must hold.
  void limit(std::size_t bytes, std::uint32_t pageSize);

  // The page at `id`, whose image has `size` bytes.
  [[nodiscard]] VykMsg* get(const FynPageId& id, std::uint32_t size, FynBTreePage*& page);
  // Gives a new page its place in the file.
  [[nodiscard]] VykMsg* add(FynBTreePage&& page, FynPageId& id);
  // Fetches a page to change it, which may give it another place in the file.
  [[nodiscard]] VykMsg* change(FynPageId& id, std::uint32_t size, FynBTreePage*& page);
  [[nodiscard]] VykMsg* remove(const FynPageId& id);
  // Writes the changed pages. They count as committed from now on.
  [[nodiscard]] VykMsg* save();
  // Forgets all pages, changed or not.
  void clear();

 private:
  struct Set {
    std::array<FynPageId, heldPages> ids;
    std::array<std::uint64_t, heldPages> lastUse = {};
    std::array<FynBTreePage, heldPages> pages;

    std::size_t find(const FynPageId& id) const {
      return static_cast<std::size_t>(std::find(ids.begin(), ids.end(), id) - ids.begin());
    }
    void forget(std::size_t slot) {
      ids[slot] = {};
      lastUse[slot] = 0;
      pages[slot].dirty(false);
    }
  };

  Set& setOf(const FynPageId& id) {
    std::unique_ptr<Set>& set = sets_[id.offset.magnitude() % sets_.size()];
    if (!set) set = std::make_unique<Set>();
    return *set;
  }
  // Gives up a page, whose memory a new one may take over.
  [[nodiscard]] VykMsg* makeRoom(Set& set, std::size_t& slot);
  FynBTreePage* use(Set& set, std::size_t slot, const FynPageId& id);
  [[nodiscard]] VykMsg* allocate(std::uint32_t size, FynPageId& id);
  [[nodiscard]] VykMsg* write(const FynPageId& id, FynBTreePage& page);

  FynPageManager& pageManager_;
  std::vector<std::unique_ptr<Set>> sets_;  // null until it is needed
  std::uint64_t uses_ = 0;
  Set* lastSet_ = nullptr;  // that of the page that was asked for last, and its slot there
  std::size_t lastSlot_ = 0;
};
