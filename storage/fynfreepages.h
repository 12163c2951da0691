// FynFreePages: the room in a storage file that nobody uses, as pages of its page sets.
//
// A request takes the lowest page of its size; where there is none, the smallest larger page is cut. `join`
// brings neighbours together again, so that what was given up in small pages serves large ones.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "storage/fynpageid.h"

class FynFreePages {
 public:
  FynFreePages() = default;
  // As the file's headers have them: the sizes ascending, the alignment 0 for none.
  FynFreePages(const std::vector<std::uint32_t>& pageSets, std::uint32_t alignment)
      : sizes_(pageSets), alignment_(alignment), lists_(pageSets.size()) {}

  // A page, or other room on whole blocks or within one.
  void add(const FynPageId& room);
  // Gives a page of that size, which a page set has, its place. False when there is none, nor any that can be
  // cut without a rest of no use.
  bool take(FynPageId& page);
  // Sorts all pages, and makes larger ones of those that lie side by side. It costs n log n, for n pages.
  // When two pages overlap, which only damage can bring about, the answer is the second.
  [[nodiscard]] std::optional<FynPageId> join();

  // The offsets of the free pages of a set; the last one is taken first.
  std::span<const std::uint64_t> pages(std::size_t set) const { return lists_[set]; }
  std::uint64_t bytes() const;

 private:
  // A page by its place and its set.
  struct Page {
    std::uint64_t offset;
    std::size_t set;
  };
  std::uint64_t endOf(const Page& page) const { return page.offset + sizes_[page.set]; }
  bool divide(std::uint64_t from, std::uint64_t to, std::vector<Page>& pages) const;

  std::vector<std::uint32_t> sizes_;
  std::uint32_t alignment_ = 0;
  std::vector<std::vector<std::uint64_t>> lists_;
  std::vector<Page> rest_;  // of a page that is being cut
};
