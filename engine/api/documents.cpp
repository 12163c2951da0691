// Adding, replacing and removing documents.
#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "documents/components/fyncontainer.h"
#include "documents/framework/fynrecordclass.h"
#include "engine/api/transaction.h"
#include "platform/fynhost.h"
#include "platform/qopath.h"

namespace {

constexpr int unknownFormatLine = 121, formatLine = 141, noReaderLine = 142, cannotCutLine = 145;

// A file that an application names, as it was when it was looked at.
struct File {
  VykString path;
  std::uint32_t length = 0;
};

// False, with a message, when there is no such file, or when storage keys can't hold its length. Readers find
// it open.
bool findFile(sTRANStag& transaction, iDB& database, std::string_view name, std::int32_t failure,
              File& found) {
  found.path = FynContainer::resolve(database, name);
  FynContainer file;
  if (VykMsg* cause = file.open(database, name)) {
    const bool isTooLarge = cause->previous() && cause->previous()->errorCode() == VYK_CANNOT_SEEK;
    VykReportWarning(cause);
    if (isTooLarge) return false;
    database.handler().internal(failure, found.path);
    transaction.code = transactionNoFile;
    return false;
  }
  found.length = file.length();
  return true;
}

// Adds a file to the end of another, which stays as it was after a failure.
VykMsg* appendFile(const File& source, const File& target) {
  std::unique_ptr<VykAbsBinaryFile> from, to;
  if (VykMsg* cause = VykBinaryFileOpenReadWrite(target.path.c_str(), to)) return cause;
  if (VykMsg* cause = VykBinaryFileOpenRead(source.path.c_str(), from)) return cause;
  VykMsg* cause = std::uint64_t{source.length} + target.length > 0xffffffff
                      ? VykError(VYK_CANNOT_SEEK, std::uint64_t{source.length} + target.length, target.path)
                      : VykCopyBytes(*from, *to, target.length);
  if (cause) VykReportWarning(to->setLength(target.length));
  return cause;
}

void cutBack(const iDB& database, const File& file) {
  std::unique_ptr<VykAbsBinaryFile> open;
  VykMsg* cause = VykBinaryFileOpenReadWrite(file.path.c_str(), open);
  if (!cause) cause = open->setLength(file.length);
  if (!cause) return;
  VykReportTrouble(cause);
  database.handler().warning(FynSystemString(cannotCutLine).view(), file.path, file.length);
}

// Storage keys count the zero byte behind the name.
bool setFile(FynRecordKeys& keys, std::string_view name, std::uint32_t start, std::uint32_t length) {
  keys.setRecNumbers({start, length});
  return keys.setCntnr(std::string(name) + '\0');
}

// Adds the documents that stand one behind the other in a part of a file. 0 and -1 as `iDB::indexRecord`
// does.
int addRecords(iDB& database, std::string_view name, std::int32_t docid, std::uint32_t start,
               std::uint32_t end) {
  const FynRecordClass::Look look;
  FynRecordKeys keys(&database.handler());
  if (!setFile(keys, name, start, 0) || !FynRecordClass::FindRecordClass(&database, keys)) {
    database.handler().warning(FynSystemString(noReaderLine).view(), name);
    database.handler().internal(4093, name, start);
    return 0;
  }
  database.handler().information(FynSystemString(formatLine).view(), FynRecordKeys::nameIn(keys.app()), name);

  for (std::uint32_t at = start; at < end;) {
    const int failure = at == start ? 0 : -1;
    const FynView reader = database.openReader(keys, docid);
    if (!reader.as<FynRecordMixin>()) {
      database.handler().internal(4093, name, at);
      return failure;
    }
    const std::int32_t id = database.indexRecord(reader, docid);
    if (id < 1) {
      database.handler().internal(4094, name, at);
      return id < 0 ? id : failure;
    }
    if (docid != 0) docid = id + 1;
    const std::uint32_t length = reader.as<FynRecordMixin>()->getStorageKeys(keys) ? keys.recNumber(1) : 0;
    if (length == 0) break;
    at += length;
    keys.setRecNumbers({at, 0});
  }
  return 1;
}

// The reader of a stored document; null when it can't be read any more.
FynView storedReader(FynClientDatabase& database, std::int32_t docid) {
  FynView reader = database.openDocView(docid, FynRecordMixin::PROTOCOL, "FYN_ASCII_POL");
  return reader.as<FynRecordMixin>() ? reader : FynView();
}

int replaceDocument(FynClientDatabase& database, std::int32_t docid, const FynRecordKeys& keys) {
  const auto fail = [&](std::int32_t number) {
    database.handler().internal(number, docid, FynRecordKeys::nameIn(keys.app()),
                                FynRecordKeys::nameIn(keys.cntnr()));
    return 0;
  };
  const FynView after = database.openReader(keys, docid);
  if (!after.as<FynRecordMixin>()) return fail(4087);
  const FynView before = storedReader(database, docid);
  if (!before) return fail(4088);
  const int result = database.reindexRecord(before, after, docid);
  if (result < 1) fail(4089);
  return result;
}

int removeDocument(FynClientDatabase& database, std::int32_t docid, std::int32_t unreadable) {
  const FynView reader = storedReader(database, docid);
  if (!reader) database.handler().internal(unreadable, docid);
  return database.deindexRecord(reader, docid);
}

// Names are compared as they are; only when no container has that one, without regard to case.
std::vector<std::uint32_t> containersNamed(FynContnrListFile& names, std::string_view name) {
  for (const bool ignoresCase : {false, true}) {
    std::vector<std::uint32_t> found;
    for (std::int32_t n = 1; n <= names.lastNumber(); ++n) {
      std::string_view stored;
      if (!names.getName(static_cast<std::uint32_t>(n), stored)) continue;
      const VykString text(FynRecordKeys::nameIn(stored));
      if (text.compareTo(name, ignoresCase) == 0) found.push_back(static_cast<std::uint32_t>(n));
    }
    if (!found.empty()) return found;
  }
  return {};
}

}  // namespace

int sAddFileDB(sTRANStag* transaction, const char* file) {
  return sAddFileAtDB(transaction, file, 0);
}

int sAddFileAtDB(sTRANStag* transaction, const char* file, int docid) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    File found;
    if (!file || !findFile(*transaction, database, file, 4303, found)) return 0;
    return addRecords(database, file, docid, 0, found.length);
  });
}

int sAddIntoFileDB(sTRANStag* transaction, const char* container, const char* source) {
  return sAddIntoFileAtDB(transaction, container, source, 0);
}

int sAddIntoFileAtDB(sTRANStag* transaction, const char* container, const char* source, int docid) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    File target, added;
    if (!container || !source || !findFile(*transaction, database, container, 4304, target) ||
        !findFile(*transaction, database, source, 4305, added)) {
      return 0;
    }
    if (!FynSucceeds([&] { return appendFile(added, target); })) {
      database.handler().internal(4096, source, container);
      return 0;
    }
    const int result = addRecords(database, container, docid, target.length, target.length + added.length);
    if (result < 1) cutBack(database, target);
    return result;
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
    return replaceDocument(database, docid, keys);
  });
}

int sUpdRecordFromDB(sTRANStag* transaction, int docid, const char* file, int appends) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    File added, target;
    FynRecordKeys keys(&database.handler());
    if (!file || !findFile(*transaction, database, file, appends ? 4307 : 4308, added)) return 0;
    VykString container = file;
    if (appends) {
      // Its class stays: the part that is added has the same format.
      if (!database.locations().find(docid, keys)) {
        database.handler().internal(4099, docid);
        return 0;
      }
      container = FynRecordKeys::nameIn(keys.cntnr());
      if (!findFile(*transaction, database, container, 4306, target)) return 0;
      if (!FynSucceeds([&] { return appendFile(added, target); })) {
        database.handler().internal(4100, added.path, target.path);
        return 0;
      }
    }
    if (!setFile(keys, container, target.length, added.length)) return 0;
    if (!FynRecordClass::FindRecordClass(&database, keys)) {
      database.handler().warning(FynSystemString(noReaderLine).view(), file);
      database.handler().internal(4093, added.path, target.length);
      return 0;
    }
    return replaceDocument(database, docid, keys);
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
    const std::vector<std::uint32_t> numbers = containersNamed(locations.containers(), container);
    bool hasDeleted = false;
    for (std::int32_t docid = numbers.empty() ? 0 : locations.first(), next = 0; docid > 0; docid = next) {
      next = docid < locations.last() ? locations.step(docid, 1) : 0;
      if (std::ranges::find(numbers, locations.containerOf(docid)) == numbers.end()) continue;
      const int result = removeDocument(database, docid, 84);
      if (result != 1) {
        database.handler().internal(85, docid);
        return hasDeleted ? -1 : result;
      }
      hasDeleted = true;
    }
    return 1;
  });
}
