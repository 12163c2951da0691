// Copies of an index, as databases of their own.
#include <optional>

#include "engine/api/transaction.h"

namespace {

// The internal messages for the two steps that can fail.
struct Failures {
  std::int32_t create, copy;
};

// An empty noPageSets keeps the setting of the source, while a given false still overrides it,
// since value_or looks at whether there is a value.
int copyIndex(sTRANStag* handle, const char* path, const Failures& failures,
              std::optional<bool> noPageSets = {}) {
  return FynWithTransaction(handle, [&](FynClientDatabase& database) {
    const FynErrorHandler& handler = database.handler();
    const VykString name(path ? path : "");
    iDB copy(database.client(), name, name, "");
    // A null path has become an empty name, which stops here before anything is created.
    if (name.empty() || !copy.createFor(database, noPageSets.value_or(database.noPageSets()))) {
      handler.internal(failures.create, name);
      return 0;
    }
    // From here the target exists. A copy that fails while its transaction is open is aborted
    // before the message, which names the source and not the target.
    if (database.copyIndex(copy)) return 1;
    if (copy.inTransaction()) copy.abort();
    handler.internal(failures.copy, database.name());
    return -1;
  });
}

}  // namespace

int sCopyIndexDB(sTRANStag* transaction, const char* path) {
  return copyIndex(transaction, path, {1440, 1442});
}

int sUnArchiveCopyIndexDB(sTRANStag* transaction, const char* path) {
  return copyIndex(transaction, path, {1443, 1445}, false);
}

int sArchiveCopyIndexDB(sTRANStag* transaction, const char* path) {
  return copyIndex(transaction, path, {1446, 1448}, true);
}
