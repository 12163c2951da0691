// Lines that stand for a document: headers for a list of hits, and its references to others.
#include "engine/api/boundary.h"
#include "engine/fyndocheadersource.h"
#include "platform/fynhost.h"

namespace {

// Runs a function on the header lines of a database.
template <typename Function>
int withHeaders(sDatabase* handle, int failure, FynSystemLine missing, Function&& function) noexcept {
  // The failure is what each caller means by it: 0 for seeks, -1 for reads.
  return FynWithReading(handle, failure, [&](FynClientDatabase& database) {
    if (FynDocHeaderSource* headers = database.headers()) return static_cast<int>(function(*headers));
    database.handler().warning("%s", FynSystemString(missing));
    return failure;
  });
}

}  // namespace

int sSeekToDocHdrDB(sDatabase* handle, int docid) {
  return withHeaders(handle, 0, noHeadersLine,
                     [docid](FynDocHeaderSource& headers) { return headers.seekDoc(docid); });
}

int sGetDocHdrLineDB(sDatabase* handle, int, char* line, int size) {
  return withHeaders(handle, -1, noHeaderLineLine, [&](FynDocHeaderSource& headers) {
    // A size of 1 is allowed and leaves room for the terminator alone.
    if (!line || size < 1) return -1;
    FynTextBuffer buffer;
    buffer.borrow(line, size);
    return headers.getLine(buffer);
  });
}

int sCloseDocHdrDB(sDatabase* handle) {
  // The comma drops what seekDoc gives, so the answer is 1 whenever there are headers.
  return withHeaders(handle, 0, noHeaderLineLine,
                     [](FynDocHeaderSource& headers) { return headers.seekDoc(0), 1; });
}

int sSeekDocRefLstDB(sDatabase* handle, int docid, int whence, int offset) {
  return FynWithReading(handle, 0, [&](FynClientDatabase& database) {
    // Cleared first, so that after a failure the lines of an earlier document can't be taken for
    // this one's.
    database.session.references = {};
    const FynView references =
        database.openDocView(docid, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL/FYN_HYPER_POL");
    auto* lines = references.as<FynTextLinesMixin>();
    if (!lines) {
      database.handler().internal(2501, docid);
      return 0;
    }
    // The list is kept even if the seek then fails, so a caller who gets 0 may still have one
    // open.
    database.session.references = references;
    return int{lines->seekLine(whence, offset) >= 0};
  });
}

int sGetRawRefDB(sDatabase* handle, int, char* reference, int size) {
  return FynWithDatabase(handle, -1, [&](FynClientDatabase& database) {
    auto* lines = database.session.references.as<FynTextLinesMixin>();
    if (!lines || !reference || size < 2) return -1;
    FynTextBuffer buffer;
    buffer.borrow(reference, size);
    // nextLine answers with the field of the line, so the length has to come from the buffer.
    return lines->nextLine(buffer) > 0 ? buffer.length() : -1;
  });
}

int sGetDocRefTypesDB(sDatabase* handle, int, int* types, int most) {
  return FynWithDatabase(handle, 0, [&](FynClientDatabase& database) {
    auto* lines = database.session.references.as<FynTextLinesMixin>();
    if (!lines || !types) return 0;
    // The types are read on the same view as the references, so the place is noted and restored;
    // otherwise the next sGetRawRefDB would go on elsewhere.
    const std::int32_t current = lines->tellLine();
    FynTextBuffer line(256);
    int count = 0;
    lines->seekLine(QOSEEK_SET, 0);
    // The count is tested first, so a full array reads no further line: fields 2, 2, 3 with room
    // for 2 give 2.
    for (std::int32_t field; count < most && (field = lines->nextLine(line)) > 0; ++count)
      types[count] = field;
    lines->seekLine(QOSEEK_SET, current);
    return count;
  });
}

int sCloseDocRefDB(sDatabase* handle) {
  return FynWithDatabase(handle, 0,
                         [](FynClientDatabase& database) { return database.session.references = {}, 1; });
}
