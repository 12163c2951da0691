// Adding, replacing and removing documents.
#include <string_view>

#include "documents/framework/fynrecordclass.h"
#include "engine/api/transaction.h"
#include "platform/fynhost.h"
#include "platform/qopath.h"

namespace {

constexpr int formatLine = 141, noReaderLine = 142;

// The file's path, and its length; false when there is no such file.
bool findFile(sTRANStag& transaction, const iDB& database, std::string_view name, std::int32_t failure,
              VykString& path, std::uint32_t& length) {
  path = qoResolvePath(database.path(), name);
  std::unique_ptr<VykAbsBinaryFile> file;
  VykFileOffset size;
  if (VykMsg* cause = VykBinaryFileOpenRead(path.c_str(), file)) {
    VykReportWarning(cause);
    database.handler().internal(failure, path);
    transaction.code = transactionNoFile;
    return false;
  }
  VykMsg* cause = file->getLength(size);
  // Storage keys hold 32 bits.
  if (!cause && size.magnitude() > 0xffffffff) cause = VykError(VYK_CANNOT_SEEK, size, path);
  VykReportWarning(cause);
  length = static_cast<std::uint32_t>(size.magnitude());
  return !cause;
}

// Adds the documents that stand one behind the other in a part of a file. 0 and -1 as `iDB::indexRecord`
// does.
int addRecords(iDB& database, std::string_view name, std::int32_t docid, std::uint32_t start,
               std::uint32_t end) {
  FynRecordKeys keys(&database.handler());
  const std::string container = std::string(name) + '\0';
  if (!keys.setCntnr(container)) return 0;
  keys.setRecNumbers({start, 0});
  if (!FynRecordClass::FindRecordClass(&database, keys)) {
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

}  // namespace

int sAddFileDB(sTRANStag* transaction, const char* file) {
  return sAddFileAtDB(transaction, file, 0);
}

int sAddFileAtDB(sTRANStag* transaction, const char* file, int docid) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    VykString path;
    std::uint32_t length = 0;
    if (!file || !findFile(*transaction, database, file, 4303, path, length)) return 0;
    return addRecords(database, file, docid, 0, length);
  });
}
