// The list of all documents of a database.
#include <limits>

#include "engine/api/boundary.h"

namespace {

// Set when the last document has been given or a seek has left the list at its end. Adding 1 to it
// would overflow, so it is compared before any such step.
constexpr std::int32_t pastTheEnd = std::numeric_limits<std::int32_t>::max();

// Runs a function on the ids of a database and its cursor, which is the next document that `sGetDLDB` gives:
// 0 before the first one is known. It may have gone since.
template <typename Function>
int withDocuments(sDatabase* handle, Function&& function) noexcept {
  return FynWithReading(handle, 0, [&](FynClientDatabase& database) {
    // The cursor stays as it is in an empty list, and the functions can rely on there being a
    // first and a last document.
    if (database.locations().count() == 0) return 0;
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
    // A seek from the cursor begins at the last document if the cursor is past the end, and
    // otherwise at the next one still there if its own has gone.
    const std::int32_t from = isFromStart                         ? documents.first()
                              : isFromEnd || cursor == pastTheEnd ? documents.last()
                                                                  : documents.atOrBehind(cursor);
    // From the end, offsets of 2 and -2 mean the same: two documents before the last.
    const std::int32_t found = documents.step(from, isFromEnd && offset > 0 ? -offset : offset);
    if (found > 0) {
      cursor = found;
    } else if (isFromStart) {
      cursor = pastTheEnd;
    } else if (isFromEnd) {
      cursor = 0;
    } else {
      // A step beyond either end gives 0 but still moves the cursor. With documents 3, 5 and 9 and
      // the cursor at 5, an offset of 4 leaves it at 9.
      cursor = offset < 0 ? documents.first() : documents.last();
    }
    return int{found > 0};
  });
}

int sFetchDLDB(sDatabase* handle, int* docid) {
  return withDocuments(handle, [docid](FynLocations& documents, std::int32_t& cursor) {
    const std::int32_t found = documents.atOrBehind(cursor);
    if (found == 0) return 0;
    // Doesn't move on, so a second call gives the same document; the cursor changes just when its
    // document has gone and the next one takes its place.
    cursor = found;
    return int{give(found, docid)};
  });
}

int sGetDLDB(sDatabase* handle, int* docid) {
  return withDocuments(handle, [docid](FynLocations& documents, std::int32_t& cursor) {
    const std::int32_t found = documents.atOrBehind(cursor);
    if (found == 0) return 0;
    // With documents 3, 5 and 9, giving 5 moves the cursor to 9, and giving 9 moves it past the
    // end. Were it 0 there, the next call would begin again at 3.
    cursor = found < documents.last() ? documents.atOrBehind(found + 1) : pastTheEnd;
    return int{give(found, docid)};
  });
}

int sSetDLDB(sDatabase* handle, int docid) {
  return withDocuments(handle, [docid](FynLocations& documents, std::int32_t& cursor) {
    // The id needn't exist as long as it lies in the range: between 3 and 5, a cursor of 4 is
    // taken and later calls find 5.
    if (docid < documents.first() || docid > documents.last()) return 0;
    cursor = docid;
    return 1;
  });
}

// Here the cursor is the document given last, not the one to come as in sGetDLDB. At the end it
// stays on the last document and the call gives 0.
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
    // A cursor past the end gives the last document itself; from any other the step goes to the
    // one before. With 3, 5 and 9 that is 9 and then 5.
    if (cursor <= found) found = documents.step(documents.atOrBehind(cursor), -1);
    if (found == 0) return 0;
    cursor = found;
    return int{give(found, docid)};
  });
}
