// Adding, replacing and removing documents.
#include <string>
#include <string_view>
#include <vector>

#include "documents/framework/fynrecordclass.h"
#include "engine/api/documentfiles.h"
#include "platform/fynhost.h"

namespace {

// Adds the documents of a part of a file under ids from the given one on, or for 0 under new ones.
int addRecords(iDB& database, std::string_view name, std::int32_t docid, std::uint32_t start,
               std::uint32_t end) {
  const FynRecordClass::Look look;
  FynRecordKeys keys(&database.handler());
  if (!FynFindFormat(database, name, start, keys)) return 0;
  return FynAddDocuments(database, name, keys, end, [&](const FynView& reader, std::uint32_t at) {
    const std::int32_t id = database.indexRecord(reader, docid);
    if (id < 1) database.handler().internal(4094, name, at);
    // Given 10, the documents get 10, 11 and 12; 0 stays 0, so that indexRecord is asked for a new
    // id for each. After a failure the number doesn't matter, as FynAddDocuments stops there.
    if (docid != 0) docid = id + 1;
    return id;
  });
}

// The reader of a stored document; null when it can't be read any more.
FynView storedReader(FynClientDatabase& database, std::int32_t docid) {
  FynView reader = database.openDocView(docid, FynRecordMixin::PROTOCOL, "FYN_ASCII_POL");
  // A view that isn't a record is turned into an empty one, so callers need just one test.
  return reader.as<FynRecordMixin>() ? reader : FynView();
}

// `before` reads the document as it is stored and has to be opened by the caller while the old
// keys still apply; the new reader is opened here from `keys`. Nothing is reindexed unless both
// are there.
int replaceDocument(FynClientDatabase& database, std::int32_t docid, const FynView& before,
                    const FynRecordKeys& keys) {
  const auto fail = [&](std::int32_t number) {
    database.handler().internal(number, docid, FynRecordKeys::nameIn(keys.app()),
                                FynRecordKeys::nameIn(keys.cntnr()));
    return 0;
  };
  const FynView after = database.openReader(keys, docid);
  if (!after.as<FynRecordMixin>()) return fail(4087);
  if (!before) return fail(4088);
  const int result = database.reindexRecord(before, after, docid);
  // The 0 of fail() is dropped on purpose: a negative result has to reach the caller as it is.
  if (result < 1) fail(4089);
  return result;
}

// A document whose text can't be read any more is still taken out: deindexRecord is called with an
// empty reader too. The message `unreadable` is given when that worked; other results are left to
// the callers.
int removeDocument(FynClientDatabase& database, std::int32_t docid, std::int32_t unreadable) {
  const FynView reader = storedReader(database, docid);
  const int result = database.deindexRecord(reader, docid);
  if (!reader && result == 1) database.handler().internal(unreadable, docid);
  return result;
}

}  // namespace

int sAddFileDB(sTRANStag* transaction, const char* file) {
  return sAddFileAtDB(transaction, file, 0);
}

int sAddFileAtDB(sTRANStag* transaction, const char* file, int docid) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    const FynRecordClass::Look look;
    FynDocumentFile found;
    // A null name gives 0 without a message; FynFindFile reports a missing file itself and marks
    // the transaction.
    if (!file || !FynFindFile(*transaction, database, file, 4303, found)) return 0;
    // The keys get the name as the application gave it, not the resolved path in found.path; so
    // the limit on names applies to the former.
    return addRecords(database, file, docid, 0, found.length);
  });
}

int sAddIntoFileDB(sTRANStag* transaction, const char* container, const char* source) {
  return sAddIntoFileAtDB(transaction, container, source, 0);
}

int sAddIntoFileAtDB(sTRANStag* transaction, const char* container, const char* source, int docid) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    // The three numbers are the messages for a missing container, a missing source and a failed
    // append, in this order.
    return FynAddAppended(*transaction, database, container, source, {4304, 4305, 4096},
                          [&](std::uint32_t start, std::uint32_t end) {
                            // Indexes just the new part. If this gives less than 1, FynAddAppended
                            // cuts the container back to `start`.
                            return addRecords(database, container, docid, start, end);
                          });
  });
}

int sAddRecordDB(sTRANStag* transaction, sSTORAGEKEYtag* record) {
  return sAddRecordAtDB(transaction, record, 0);
}

int sAddRecordAtDB(sTRANStag* transaction, sSTORAGEKEYtag* record, int docid) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    const FynRecordClass::Look look;
    FynRecordKeys keys(&database.handler());
    if (!record || !keys.set(*record)) return 0;
    if (!FynRecordClass::FindRecordClass(&database, keys)) {
      database.handler().warning(FynSystemString(noReaderLine).view(), FynRecordKeys::nameIn(keys.cntnr()));
      return 0;
    }
    const FynView reader = database.openReader(keys, docid);
    const int id = reader.as<FynRecordMixin>() ? database.indexRecord(reader, docid) : 0;
    if (id < 1) {
      // 4084 means that no reader could be opened, 4085 that there was one but it was no record or
      // couldn't be indexed.
      database.handler().internal(reader ? 4085 : 4084, FynRecordKeys::nameIn(keys.app()),
                                  FynRecordKeys::nameIn(keys.cntnr()));
    }
    return id;
  });
}

int sUpdRecordDB(sTRANStag* transaction, int docid, sSTORAGEKEYtag* record) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    FynRecordKeys keys(&database.handler());
    if (!record || !keys.set(*record)) return 0;
    if (!FynRecordClass::FindRecordClass(&database, keys)) {
      database.handler().warning("%s", FynSystemString(unknownFormatLine));
      return 0;
    }
    // The old reader is opened by document id and the new one, inside the call, from the keys of
    // the application. If the old one can't be read, replaceDocument says so and changes nothing.
    return replaceDocument(database, docid, storedReader(database, docid), keys);
  });
}

// Gives a document new text from a file. Without `appends` the file itself becomes its container,
// read from 0 on. With it, the file is first added to the end of the container in which the
// document stands now. Either way the keys then name the new place, and the document keeps its id.
int sUpdRecordFromDB(sTRANStag* transaction, int docid, const char* file, int appends) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    FynDocumentFile added, target;
    FynRecordKeys keys(&database.handler());
    if (!file || !FynFindFile(*transaction, database, file, appends ? 4307 : 4308, added)) return 0;
    // Before anything is appended, as that stays also after a failure.
    const FynView before = storedReader(database, docid);
    if (!before) {
      database.handler().internal(4098, docid);
      return 0;
    }
    // Without appending, target.length stays 0, so the range below is the whole file.
    VykString container = file;
    if (appends) {
      // Its class stays: the part that is added has the same format.
      if (!database.locations().find(docid, keys)) {
        database.handler().internal(4099, docid);
        return 0;
      }
      // find() has put the document's present place into the keys; its container is the one to
      // grow.
      container = FynRecordKeys::nameIn(keys.cntnr());
      if (!FynFindFile(*transaction, database, container, 4306, target)) return 0;
      if (!FynAppendFile(database, added, target)) {
        database.handler().internal(4100, added.path, target.path);
        return 0;
      }
    }
    // Replaces the old place in the keys. A container of 1000 bytes and a file of 200 give a start
    // of 1000 and a length of 200.
    if (!FynSetFile(keys, container, target.length, added.length)) return 0;
    if (!FynRecordClass::FindRecordClass(&database, keys)) {
      database.handler().warning(FynSystemString(noReaderLine).view(), file);
      database.handler().internal(4093, added.path, target.length);
      return 0;
    }
    return replaceDocument(database, docid, before, keys);
  });
}

int sDelRecordDB(sTRANStag* transaction, int docid) {
  return FynWithTransaction(
      transaction, [&](FynClientDatabase& database) { return removeDocument(database, docid, 4091); });
}

int sDelFileDB(sTRANStag* transaction, const char* container) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    if (!container) return 0;
    FynLocations& locations = database.locations();
    std::vector<std::uint32_t> numbers;
    // A container that the database doesn't know gives 0, the same as a null name.
    if (!locations.containers().lookupPadded(container, numbers)) return 0;
    bool hasDeleted = false;
    for (const std::uint32_t number : numbers) {
      for (const std::int32_t docid : locations.documentsIn(number)) {
        const int result = removeDocument(database, docid, 84);
        // The first failure ends the loop. If the second of three documents fails, the result is
        // -1, as one is already gone; if the first fails, its own result is passed on, since
        // nothing was removed before it.
        if (result != 1) {
          database.handler().internal(85, docid);
          return hasDeleted ? -1 : result;
        }
        hasDeleted = true;
      }
    }
    return 1;
  });
}
