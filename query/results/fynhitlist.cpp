#include "query/results/fynhitlist.h"

#include <algorithm>
#include <utility>

namespace {

// A page of hits: no use in ordering fewer at a time.
constexpr std::int32_t fewestOrdered = 64;

bool isBetter(const FynHit& a, const FynHit& b) {
  return a.score != b.score ? a.score > b.score : a.document > b.document;
}

int byRelevance(const void* one, const void* other) {
  const auto& a = *static_cast<const FynHit*>(one);
  const auto& b = *static_cast<const FynHit*>(other);
  return isBetter(a, b) ? -1 : isBetter(b, a) ? 1 : 0;
}

// Puts the best in order, where so many are in it already, and gives how many are now.
std::int32_t orderBest(FynDynArray& hits, std::int32_t ordered, std::int32_t limit) {
  const std::int32_t count = qoDynArrayCount(hits);
  if (hits.residentFirst != 0 || hits.residentSlots < static_cast<std::uint32_t>(count)) {
    return qoDynArraySort(hits, byRelevance, limit);
  }
  // All lie in memory.
  auto* const first = static_cast<FynHit*>(qoDynArrayElement(hits, 0));
  qoDynArrayMarkDirty(hits);
  if (limit < count / 4) {
    std::partial_sort(first + ordered, first + limit, first + count, isBetter);
    return limit;
  }
  std::sort(first + ordered, first + count, isBetter);
  return count;
}

}  // namespace

VykMsg* FynHitList::setQuery(std::string_view text) {
  std::int64_t at = 0;
  if (VykMsg* message = queries_->append(text, at)) return message;
  queryAt_ = at;
  queryLength_ = text.size();
  return nullptr;
}

void FynHitList::setHits(FynDynArrayPointer hits) {
  hits_ = std::move(hits);
  hitCount_ = size();
  ranks_.clear();
  ordered_ = 0;
}

void FynHitList::releaseHits() {
  hits_ = {};
  ordered_ = 0;
  saved = false;
}

std::int32_t FynHitList::orderUpTo(std::int32_t n) {
  if (!ranked_) return size();
  n = std::min(n, size());
  if (n <= ordered_) return ordered_;
  // Each time four times as many, as every time costs a look at all hits.
  const std::int32_t limit = std::min(size(), std::max({n, 4 * ordered_, fewestOrdered}));
  const std::int32_t done = orderBest(*hits_, std::max(ordered_, 0), limit);
  if (done < 0) return ordered_ = -1;
  // Of an array that lies partly on the disk only so many can be put in order; the others stay behind them.
  ordered_ = done < limit ? size() : done;
  return ordered_;
}

bool FynHitList::hit(std::int32_t n, FynHit& hit) {
  if (n < 0 || n >= size()) return false;
  return orderUpTo(n + 1) > n && qoDynArrayGetElement(*hits_, &hit, n);
}

bool FynHitList::isBefore(FynHitList& other) {
  FynHit own, its;
  if (!hit(cursor, own)) return false;
  if (!other.hit(other.cursor, its)) return true;
  if (!ranks_.empty() && !other.ranks_.empty()) {
    return ranks_[static_cast<std::size_t>(cursor)] < other.ranks_[static_cast<std::size_t>(other.cursor)];
  }
  return ranked_ && own.score > its.score;
}

bool FynHitList::swap(std::int32_t n, std::int32_t other) {
  FynHit one, two;
  // Once all are in order, no later sort undoes it.
  if (orderUpTo(size()) < size()) return false;
  ordered_ = size();
  return hit(n, one) && hit(other, two) && qoDynArrayPut(*hits_, &one, other) &&
         qoDynArrayPut(*hits_, &two, n);
}

VykMsg* FynHitList::save(std::string& bytes) const {
  std::string query;
  if (VykMsg* message = getQuery(query)) return message;
  bytes.resize(4 + qoPackStringSize(query) + 4 + 2);
  FynPackedBuffer buffer(bytes.data(), bytes.size());
  qoPackPutU32(buffer, static_cast<std::uint32_t>(value));
  qoPackPutString(buffer, query);
  qoPackPutU32(buffer, static_cast<std::uint32_t>(hitCount_));
  qoPackPutBytes(buffer, "NN", 2);
  return nullptr;
}

VykMsg* FynHitList::restore(FynPackedBuffer& buffer) {
  VykString query;
  char end[2];
  qoPackGetI32(buffer, value);
  qoPackGetString(buffer, query);
  qoPackGetI32(buffer, hitCount_);
  qoPackGetBytes(buffer, end, sizeof end);
  return buffer.ok() ? setQuery(query) : nullptr;
}
