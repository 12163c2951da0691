/*
 * Keeps the hits of one search and sorts them only as far as they are asked for. An unranked
 * result counts as ordered from the start and is never sorted.
 */
#include "engine/fynsearchresult.h"

#include <algorithm>

namespace {

// Higher scores come first, and equal ones go by rising document number, which keeps the order
// definite however far the sorting goes.
int byScore(const void* one, const void* other) {
  const auto& a = *static_cast<const FynHit*>(one);
  const auto& b = *static_cast<const FynHit*>(other);
  if (a.score != b.score) return a.score > b.score ? -1 : 1;
  return a.document == b.document ? 0 : a.document < b.document ? -1 : 1;
}

}  // namespace

VykMsg* FynSearchResult::create(FynSearcher& searcher, std::string_view query, bool ranked,
                                std::shared_ptr<FynSearchResult>& result) {
  FynDynArrayPointer hits;
  if (VykMsg* cause = searcher.findHits(query, hits)) return cause;
  result.reset(new FynSearchResult(searcher.opening(), std::move(hits), ranked));
  return nullptr;
}

bool FynSearchResult::hit(std::int32_t n, FynHit& hit) {
  if (n < 0 || n >= count()) return false;
  if (n >= ordered_) {
    constexpr std::int32_t page = 64;
    // The ordered part at least doubles, so that walking through the hits sorts seldom. Of 1000
    // hits, asking for 0 orders 64, then asking for 64 orders 128; asking for 500 next orders 501.
    const std::int32_t limit = std::min(count(), std::max({n + 1, page, 2 * ordered_}));
    const std::int32_t done = qoDynArraySort(*hits_, byScore, limit);
    if (done < 0) return false;
    ordered_ = done < limit ? count() : limit;
  }
  return qoDynArrayGetElement(*hits_, &hit, n);
}
