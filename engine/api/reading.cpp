// Reading documents.
#include <algorithm>
#include <string_view>

#include "engine/api/boundary.h"

namespace {

template <std::size_t size>
void put(char (&target)[size], std::string_view key) {
  std::fill(std::copy(key.begin(), key.end(), target), target + size, '\0');
}

// Runs a function on the lines of the current document.
template <typename Function>
int withLines(sDatabase* handle, int failure, Function&& function) noexcept {
  return FynWithDatabase(handle, failure, [&](FynClientDatabase& database) {
    FynTextLinesMixin* lines = database.lines();
    return lines ? function(*lines) : failure;
  });
}

}  // namespace

int sSeekToDocDB(sDatabase* handle, int docid, sDOCtag* document) {
  return FynWithDatabase(handle, 0, [&](FynClientDatabase& database) {
    FynRecordMixin* record = database.seekDocument(docid);
    if (!record || !document) return int{record != nullptr};
    document->docid = docid;
    document->db = handle;
    document->size = database.lines()->recordSize();
    document->cntnrNumber = static_cast<int>(database.locations().containerOf(docid));
    document->reserved = 0;
    FynRecordKeys keys(&database.handler());
    if (!record->getStorageKeys(keys)) {
      database.handler().internal(4278, docid);
      return 1;
    }
    put(document->className, keys.recordClass());
    put(document->app, keys.app());
    put(document->cntnr, keys.cntnr());
    put(document->rec, keys.rec());
    return 1;
  });
}

int sGetDocLineDB(sDatabase* handle, int, char* line, int size) {
  if (!line || size < 2) return -1;
  return withLines(handle, -1, [&](FynTextLinesMixin& lines) {
    FynTextBuffer buffer;
    buffer.borrow(line, size - 1);
    buffer.length(0);
    const std::int32_t field = lines.nextLine(buffer);
    line[std::max(buffer.length(), 0)] = '\0';
    return field > 0 ? field : -1;
  });
}
