// Copies of an index, as databases of their own.
#include <optional>

#include "engine/api/transaction.h"

namespace {

// The internal messages for the three steps that can fail.
struct Failures {
  std::int32_t create, commitNew, copy;
};

bool discard(iDB& copy) {
  return (!copy.inTransaction() || copy.abort()) && copy.close() && copy.deleteFiles();
}

int copyIndex(sTRANStag* handle, const char* path, const Failures& failures,
              std::optional<bool> noPageSets = {}) {
  return FynWithTransaction(handle, [&](FynClientDatabase& database) {
    const FynErrorHandler& handler = database.handler();
    const VykString name(path ? path : "");
    iDB copy(database.client(), name, name, "");
    if (name.empty() || !copy.createFor(database, noPageSets.value_or(database.noPageSets()))) {
      handler.internal(failures.create, name);
      return 0;
    }
    if (!copy.readyCommit() || !copy.commit()) {
      handler.internal(failures.commitNew, database.name());
      copy.abort();
      return 0;
    }
    if (database.copyIndex(copy) && copy.close()) return 1;
    discard(copy);
    handler.internal(failures.copy, database.name());
    return -1;
  });
}

}  // namespace

int sCopyIndexDB(sTRANStag* transaction, const char* path) {
  return copyIndex(transaction, path, {1440, 1441, 1442});
}

int sUnArchiveCopyIndexDB(sTRANStag* transaction, const char* path) {
  return copyIndex(transaction, path, {1443, 1444, 1445}, false);
}

int sArchiveCopyIndexDB(sTRANStag* transaction, const char* path) {
  return copyIndex(transaction, path, {1446, 1447, 1448}, true);
}
