// Results that the application keeps.
#include <algorithm>

#include "engine/api/boundary.h"
#include "engine/fynsearchresult.h"
#include "resources/oli.h"

// Keeps search results for the application after the search: a result is made from a query,
// iterators are made from the result, and an iterator hands out the hits one at a time. Result and
// iterators share ownership of the hits, so their handles may be freed in any order. Success is 0
// throughout.
struct sSearchResult {
  std::shared_ptr<FynSearchResult> result;
};
struct sHitIterator {
  std::shared_ptr<FynSearchResult> result;
  // The next hit to hand out, from 0 up to the count, which is the end.
  std::int32_t position = 0;
};

int sDbCreateSearchResult(sDatabase* handle, const char* query, int ranked, sSearchResult** result) {
  return FynWithReading(handle, -1, [&](FynClientDatabase& database) {
    if (!query || !result) return -1;
    std::shared_ptr<FynSearchResult> found;
    VykMsg* cause = FynSearchResult::create(database.searcher(), query, ranked != 0, found);
    if (cause) return VykResultCode(VykError(cause, OLI_SR_DBSEARCH, query));
    *result = new sSearchResult{std::move(found)};
    return 0;
  });
}

int sSrFree(sSearchResult* handle) {
  delete handle;
  return 0;
}

int sSrNum(sSearchResult* handle, int* count) {
  if (!handle || !count) return -1;
  *count = handle->result->count();
  return 0;
}

int sSrCreateIter(sSearchResult* handle, sHitIterator** iterator) {
  return FynCall(-1, [&] {
    if (!handle || !iterator) return -1;
    *iterator = new sHitIterator{handle->result};
    return 0;
  });
}

int sHliGetItem(sHitIterator* iterator, sHLITEMtag* item) {
  return FynCall(-1, [&] {
    if (!iterator || !item) return -1;
    FynHit hit{};
    if (iterator->position >= iterator->result->count()) return int{OLI_ITERATOR_ATEND};
    if (!iterator->result->hit(iterator->position, hit)) {
      // The position stays on the hit that failed, so calling again tries the same one.
      return VykResultCode(VykError(VykError(OLI_SR_GET, iterator->position), OLI_V_ITEM_GET));
    }
    ++iterator->position;
    *item = {iterator->result->database().get(), static_cast<int>(hit.document), hit.score};
    return 0;
  });
}

int sHliSeekItem(sHitIterator* iterator, int whence, int offset) {
  if (!iterator) return -1;
  const std::int64_t count = iterator->result->count();
  const std::int64_t from = whence == QOSEEK_SET ? 0 : whence == QOSEEK_END ? count : iterator->position;
  // The sum is made in 64 bits, so a large offset cannot overflow before the clamp. With 10 hits,
  // -3 from the end gives 7, and 20 from position 4 gives 10.
  iterator->position = static_cast<std::int32_t>(std::clamp<std::int64_t>(from + offset, 0, count));
  return 0;
}

int sHliTellItem(sHitIterator* iterator, int* position) {
  if (!iterator || !position) return -1;
  *position = iterator->position;
  return 0;
}

int sHliNum(sHitIterator* iterator, int* count) {
  if (!iterator || !count) return -1;
  *count = iterator->result->count();
  return 0;
}

int sHliFree(sHitIterator* iterator) {
  delete iterator;
  return 0;
}

int sDbLatestTimeStamp(sDatabase* handle, unsigned* time) {
  // Cleared before the handle is looked at, so failure leaves 0 here. Failure gives 1, not -1 as
  // above.
  if (time) *time = 0;
  return FynWithReading(handle, 1, [time](FynClientDatabase& database) {
    if (!time) return 1;
    *time = database.files().commitTime();
    return 0;
  });
}
