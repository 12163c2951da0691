// Results that the application keeps, and the list of all documents.
#include <algorithm>
#include <limits>

#include "engine/api/boundary.h"
#include "engine/fynsearchresult.h"
#include "resources/oli.h"

struct sSearchResult {
  std::shared_ptr<FynSearchResult> result;
};
struct sHitIterator {
  std::shared_ptr<FynSearchResult> result;
  std::int32_t position = 0;
};

int sDbCreateSearchResult(sDatabase* handle, const char* query, int ranked, sSearchResult** result) {
  return FynWithDatabase(handle, -1, [&](FynClientDatabase& database) {
    if (!query || !result) return -1;
    const FynReading reading(database);
    if (!reading) return -1;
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
  if (time) *time = 0;
  return FynWithDatabase(handle, 1, [time](FynClientDatabase& database) {
    const FynReading reading(database);
    if (!reading || !time) return 1;
    *time = database.files().commitTime();
    return 0;
  });
}

namespace {

constexpr std::int32_t pastTheEnd = std::numeric_limits<std::int32_t>::max();

// Runs a function on the ids of a database and its cursor, which is the next document that `sGetDLDB` gives:
// 0 before the first one is known. It may have gone since.
template <typename Function>
int withDocuments(sDatabase* handle, Function&& function) noexcept {
  return FynWithDatabase(handle, 0, [&](FynClientDatabase& database) {
    const FynReading reading(database);
    if (!reading || database.locations().count() == 0) return 0;
    return function(database.locations(), database.session.document);
  });
}

bool give(std::int32_t docid, int* target) {
  if (target) *target = docid;
  return target != nullptr;
}

}  // namespace

int sNumDLDB(sDatabase* handle) {
  return FynCall(0, [handle] {
    if (!handle) {
      sMessage(fynInternal, 2739);
      return 0;
    }
    return FynMembers(handle).sum(
        [](FynClientDatabase& member) { return static_cast<std::int32_t>(member.numDocuments()); });
  });
}

int sSeekDLDB(sDatabase* handle, int whence, int offset) {
  return withDocuments(handle, [&](FynLocations& documents, std::int32_t& cursor) {
    if (whence < QOSEEK_SET || whence > QOSEEK_END) return 0;
    const bool isFromStart = whence == QOSEEK_SET, isFromEnd = whence == QOSEEK_END;
    const std::int32_t from = isFromStart                         ? documents.first()
                              : isFromEnd || cursor == pastTheEnd ? documents.last()
                                                                  : documents.atOrBehind(cursor);
    const std::int32_t found = documents.step(from, isFromEnd && offset > 0 ? -offset : offset);
    if (found > 0) {
      cursor = found;
    } else if (isFromStart) {
      cursor = pastTheEnd;
    } else if (isFromEnd) {
      cursor = 0;
    } else {
      cursor = offset < 0 ? documents.first() : documents.last();
    }
    return int{found > 0};
  });
}

int sFetchDLDB(sDatabase* handle, int* docid) {
  return withDocuments(handle, [docid](FynLocations& documents, std::int32_t& cursor) {
    const std::int32_t found = documents.atOrBehind(cursor);
    if (found == 0) return 0;
    cursor = found;
    return int{give(found, docid)};
  });
}

int sGetDLDB(sDatabase* handle, int* docid) {
  return withDocuments(handle, [docid](FynLocations& documents, std::int32_t& cursor) {
    const std::int32_t found = documents.atOrBehind(cursor);
    if (found == 0) return 0;
    cursor = found < documents.last() ? documents.atOrBehind(found + 1) : pastTheEnd;
    return int{give(found, docid)};
  });
}

int sSetDLDB(sDatabase* handle, int docid) {
  return withDocuments(handle, [docid](FynLocations& documents, std::int32_t& cursor) {
    if (docid < documents.first() || docid > documents.last()) return 0;
    cursor = docid;
    return 1;
  });
}

int sNextDLDB(sDatabase* handle, int* docid) {
  return withDocuments(handle, [docid](FynLocations& documents, std::int32_t& cursor) {
    // The first call gives the first document.
    const std::int32_t found = cursor == pastTheEnd ? 0 : documents.atOrBehind(cursor == 0 ? 0 : cursor + 1);
    if (found == 0) return 0;
    cursor = found;
    return int{give(found, docid)};
  });
}

int sPrevDLDB(sDatabase* handle, int* docid) {
  return withDocuments(handle, [docid](FynLocations& documents, std::int32_t& cursor) {
    if (cursor <= documents.first()) return 0;
    std::int32_t found = documents.last();
    if (cursor <= found) found = documents.step(documents.atOrBehind(cursor), -1);
    if (found == 0) return 0;
    cursor = found;
    return int{give(found, docid)};
  });
}
