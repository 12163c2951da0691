// Transactions, and what their handles tell.
#include <memory>

#include "engine/api/transaction.h"

namespace {

// Without an indexer all counts are 0.
void count(const FynClientDatabase& database, sTRANSSTATtag& counts) {
  const FynIndexerMixin* indexer = database.indexer();
  counts.wordsAdded = indexer ? indexer->wordsAdded() : 0;
  counts.wordsDeleted = indexer ? indexer->wordsDeleted() : 0;
  counts.recordsAdded = indexer ? indexer->recordsAdded() : 0;
  counts.recordsDeleted = indexer ? indexer->recordsDeleted() : 0;
}

}  // namespace

sTRANStag* sStartTransDB(sDatabase* handle, int mode, int* result) {
  if (result) *result = qoTransError;
  return FynWithDatabase<sTRANStag*>(handle, nullptr, [&](FynClientDatabase& database) -> sTRANStag* {
    // A start attempted while a transaction runs must not forget the keys of the running one.
    if (!database.inTransaction()) database.session.newKeys.clear();
    // Allocated before the transaction begins, so running out of memory here can't leave a begun
    // transaction without a handle.
    auto transaction = std::make_unique<sTRANStag>(&database, transactionOk, 0);
    const bool isMode = mode == fynRead || mode == fynWrite;
    const int started = isMode ? database.beginTransaction(static_cast<FynMode>(mode)) : 0;
    if (result) *result = started;
    return started == qoTransSuccess ? transaction.release() : nullptr;
  });
}

int sProcessTransDB(sTRANStag* handle) {
  return FynWithTransaction<FynStep::end>(handle, [](FynClientDatabase& database) {
    // A failure gives -1, so FynWithTransaction sets the state to 2 and refuses further processing
    // or committing.
    return database.flushIndexer() && database.readyCommit() ? 1 : -1;
  });
}

int sCommitTransDB(sTRANStag* handle, sTRANSSTATtag* counts) {
  const int result = FynWithTransaction<FynStep::end>(handle, [&](FynClientDatabase& database) {
    // Counted before the commit, so the caller has the numbers even when it fails.
    if (counts) count(database, *counts);
    return database.commit() ? 1 : -1;
  });
  // Deleted only out here because FynWithTransaction still writes to the handle after the lambda
  // returns. After a failure the caller keeps it and has to pass it to sAbortTransDB.
  if (result == 1) delete handle;
  return result;
}

int sAbortTransDB(sTRANStag* handle) {
  if (!handle) return 0;
  // Goes past FynWithTransaction, whose check of the state would turn away exactly the handles
  // that need the abort.
  return FynWithDatabase(handle->db, 0, [handle](FynClientDatabase& database) {
    const std::unique_ptr<sTRANStag> transaction(handle);
    return int{database.abort()};
  });
}

int sStatTransDB(sTRANStag* handle, sTRANSSTATtag* counts) {
  // With nowhere to put the counts it only tells whether there is a handle.
  if (!handle || !counts) return handle != nullptr;
  const auto tell = [&](FynClientDatabase& database) {
    counts->code = handle->code;
    counts->state = handle->state;
    count(database, *counts);
    return 1;
  };
  return FynWithDatabase(handle->db, 0, tell, FynNeeds::settings);
}

int sRecoverAbortDB(sDatabase* handle) {
  return FynWithDatabase(handle, 0, [](FynClientDatabase& database) { return int{database.recoverAbort()}; });
}

int sRecoverCommitDB(sDatabase* handle) {
  return FynWithDatabase(handle, 0,
                         [](FynClientDatabase& database) { return int{database.recoverCommit()}; });
}
