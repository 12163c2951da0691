#include "query/results/fynsearchdomain.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "query/results/fynhitlist.h"

bool FynSearchDomain::filter(FynDynArrayPointer& hits) const {
  if (ranges_.empty() || !hits) return true;
  // In their order, and each as long as the longest before it: then the last one that begins in front of a
  // document tells whether any has it.
  std::vector<Range> ranges = ranges_;
  std::ranges::sort(ranges, {}, &Range::first);
  for (std::size_t i = 1; i < ranges.size(); ++i)
    ranges[i].last = std::max(ranges[i].last, ranges[i - 1].last);
  const auto contains = [&ranges](std::int32_t document) {
    const auto behind = std::ranges::upper_bound(ranges, document, {}, &Range::first);
    return behind != ranges.begin() && document <= std::prev(behind)->last;
  };
  FynDynArrayWriter inside(sizeof(FynHit), std::max(1, qoDynArrayCount(*hits)), hits->blockElements);
  FynDynArrayReader reader(*hits);
  for (std::int32_t left = qoDynArrayCount(*hits); left > 0; --left) {
    const auto* hit = static_cast<const FynHit*>(reader.next());
    if (!hit) return false;
    if (contains(static_cast<std::int32_t>(hit->document)) && !inside.append(hit)) return false;
  }
  hits = inside.detach();
  return static_cast<bool>(hits);
}
