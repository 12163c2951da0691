#include "storage/fynfreepages.h"

#include <algorithm>

// Divides room into pages, each as large as can be. Pages smaller than the alignment lie within one block,
// others on whole ones. False when some of the room fits no page.
bool FynFreePages::divide(std::uint64_t from, std::uint64_t to, std::vector<Page>& pages) const {
  while (from < to) {
    const std::uint64_t place = alignment_ == 0 ? 0 : from % alignment_;
    const std::uint64_t room = place == 0 ? to - from : std::min(to - from, alignment_ - place);
    const auto larger = std::ranges::upper_bound(sizes_, room);
    if (larger == sizes_.begin()) return false;
    pages.push_back({from, static_cast<std::size_t>(larger - sizes_.begin()) - 1});
    from = endOf(pages.back());
  }
  return true;
}

void FynFreePages::add(const FynPageId& room) {
  rest_.clear();
  divide(room.offset.magnitude(), room.end().magnitude(), rest_);
  for (const Page& page : rest_) lists_[page.set].push_back(page.offset);
}

bool FynFreePages::take(FynPageId& page) {
  const auto smallest = std::ranges::lower_bound(sizes_, page.size) - sizes_.begin();
  for (auto set = static_cast<std::size_t>(smallest); set < lists_.size(); ++set) {
    if (lists_[set].empty()) continue;
    const Page found{lists_[set].back(), set};
    rest_.clear();
    if (!divide(found.offset + page.size, endOf(found), rest_)) continue;
    lists_[set].pop_back();
    // The lowest one is taken next.
    for (auto part = rest_.rbegin(); part != rest_.rend(); ++part) lists_[part->set].push_back(part->offset);
    page.offset = found.offset;
    return true;
  }
  return false;
}

std::optional<FynPageId> FynFreePages::join() {
  std::vector<Page> pages;
  for (std::size_t set = 0; set < lists_.size(); ++set) {
    for (const std::uint64_t offset : lists_[set]) pages.push_back({offset, set});
    lists_[set].clear();
  }
  std::ranges::sort(pages, {}, &Page::offset);

  std::vector<Page> joined;
  for (auto end = pages.begin(); end != pages.end();) {
    // Pages that lie side by side; they stay as they are where that takes no more of them.
    const auto begin = end;
    std::uint64_t to = begin->offset;
    for (; end != pages.end() && end->offset == to; ++end) to = endOf(*end);
    if (end != pages.end() && end->offset < to) return FynPageId{end->offset, sizes_[end->set]};
    const std::span<const Page> apart(begin, end);
    joined.clear();
    const bool isBetter =
        apart.size() > 1 && divide(begin->offset, to, joined) && joined.size() < apart.size();
    for (const Page& page : isBetter ? joined : apart) lists_[page.set].push_back(page.offset);
  }
  for (std::vector<std::uint64_t>& list : lists_) std::ranges::reverse(list);
  return {};
}

std::uint64_t FynFreePages::bytes() const {
  std::uint64_t result = 0;
  for (std::size_t set = 0; set < lists_.size(); ++set)
    result += std::uint64_t{sizes_[set]} * lists_[set].size();
  return result;
}
