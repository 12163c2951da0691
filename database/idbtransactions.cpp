// Transactions of a database: the files, and with them all that memory holds of what they store.
#include <utility>

#include "database/idb.h"
#include "platform/fynhost.h"
#include "platform/qostream.h"

// Runs a transaction over the files of a database and over the structures that mirror them in
// memory. A beginning starts the files first, then the index, the locations and the settings; when
// one of them fails, what has begun is aborted. A writer calls readyCommit before commit, since
// that is where his structures end; for a reader commit ends them itself. Between transactions
// `mustReload` remembers that memory can't be relied on and has to be read anew.
FynTransResult iDB::beginTransaction(FynMode mode) {
  if (mode == fynWrite && !isWritable()) {
    handler().internal(1814, path_);
    return qoTransError;
  }
  if (inTransaction()) {
    handler().internal(1859, name_);
    handler().warning(FynSystemString(inTransactionLine).view(), name_);
    return qoTransThisProcessExist;
  }
  // Nobody would know of one that has begun only in part.
  struct Attempt {
    iDB& database;
    bool isWhole = false;
    // Runs at each return below. Asking inTransaction() first keeps abort from reporting 1889 when
    // the files never started.
    ~Attempt() {
      if (!isWhole && database.inTransaction()) database.abort();
    }
  } attempt{*this};
  const FynTransResult result = startFiles(mode);
  if (result != qoTransSuccess) {
    handler().internal(
        105, path_, result == qoTransExternalWriteExist ? "another process writes" : "they cannot be used");
    handler().internal(1905, path_);
    return result;
  }
  if (open_->files.recovery() != FynRecovery::none) {
    const bool isCommitted = open_->files.recovery() == FynRecovery::committed;
    handler().information(FynSystemString(settledLine).view(), name_,
                          isCommitted ? "committed\n" : "aborted\n");
  }
  // The count moves on here, in flushIndexer and in abort: at each of them the index may differ
  // from what was seen before.
  if (open_->mustReload) ++indexState_;
  // The flag is up while the structures start and comes down only when all have. If one fails, the
  // next transaction reloads them all, even when this one had no need to.
  if (!startStructures(mode, std::exchange(open_->mustReload, true))) return qoTransError;
  open_->mustReload = false;
  attempt.isWhole = true;
  return qoTransSuccess;
}

// What others have put in the place of the open files, or taken away, holds nothing that is written here.
// When they do it once more, the new ones are good to read all the same, and a writer learns of it before he
// commits.
FynTransResult iDB::startFiles(FynMode mode) {
  // Two rounds at most. If the files aren't in place after the first, they are aborted and opened
  // anew, and the second result counts whatever areInPlace would say.
  for (bool isNew = false;; isNew = true) {
    const FynTransResult result = open_->files.start(mode);
    open_->mustReload |= open_->files.changed();
    if (isNew || open_->files.areInPlace()) return result;
    static_cast<void>(open_->files.abort());
    if (!openAnew(open_->mode, nullptr, open_->user)) return qoTransError;
  }
}

bool iDB::startStructures(FynMode mode, bool reload) {
  if (VykMsg* cause = index().start(mode, reload)) {
    VykReportTrouble(cause);
    handler().internal(1817, path_);
    return false;
  }
  if (!locations().start(mode, reload)) return false;
  const std::uint32_t fieldChanges = settings().fieldChanges();
  VykMsg* cause = settings().beginTransaction(mode);
  VykReportWarning(cause);
  // An admission that is still owed stays owed. A new one is due when the start of the settings
  // has changed the fields, and only for a database opened with a user.
  open_->mustAdmit |= !open_->user.empty() && settings().fieldChanges() != fieldChanges;
  return !cause && (!open_->mustAdmit || admit(nullptr, open_->user));
}

// Each part ends only if those before it did, with the settings last. locations() can fail without
// a message, so the result needs both `isDone` and `cause`.
bool iDB::endStructures() {
  VykMsg* cause = index().inTransaction() ? index().commit() : nullptr;
  const bool isDone = !cause && locations().commit();
  if (isDone && transactionMode() == fynWrite && settings().isOldStyle()) {
    cause = FynLanguageSystemPageMgrIO(*open_->main, searchPath(), open_->languageSystem).commit();
  }
  if (isDone && !cause) cause = settings().commit();
  VykReportTrouble(cause);
  return isDone && !cause;
}

bool iDB::flushIndexer() {
  ++indexState_;
  // If this fails the indexer isn't flushed, and its postings stay where they are.
  VykMsg* cause = open_->files.leaveReplaced();
  if (!cause && open_->indexer) cause = open_->indexer->flush();
  VykReportTrouble(cause);
  return !cause;
}

bool iDB::readyCommit() {
  VykMsg* cause = nullptr;
  // `cause` stays null when the structures fail, for endStructures has reported that already.
  const bool isReady = endStructures() && !(cause = open_->files.readyCommit());
  VykReportTrouble(cause);
  if (!isReady) handler().internal(63, path_);
  return isReady;
}

bool iDB::commit() {
  // A writer's structures have ended in readyCommit, so only a reader ends them here.
  const bool isDone = transactionMode() != fynRead || endStructures();
  VykMsg* cause = nullptr;
  // New access rights go to their file before the files commit. If that fails, nothing is
  // committed and the rights are kept.
  if (!open_->accessRights.empty()) {
    cause = qoReplaceFile(accessFile().c_str(), open_->accessRights, VykFileSystem::Access::userOnly);
    if (!cause) open_->accessRights.clear();
  }
  if (!cause) cause = open_->files.commit();
  if (!cause && isDone) {
    settings().endTransaction();
    open_->indexer.reset();
    knownDocuments_ = locations().count();
    return true;
  }
  VykReportTrouble(cause);
  handler().internal(64, path_);
  return false;
}

// The next transaction reads anew what memory holds.
bool iDB::abort() {
  if (!inTransaction()) {
    handler().internal(1889, path_);
    return true;
  }
  // Only a writer makes the reload necessary; after a reader the flag stays as it was.
  open_->mustReload |= transactionMode() == fynWrite;
  VykMsg* cause = open_->files.abort();
  open_->indexer.reset();
  ++indexState_;
  settings().abort();
  VykReportTrouble(cause);
  if (cause) handler().internal(1819, path_);
  return !cause;
}

bool iDB::recover(bool forward) {
  const FynTransResult result = forward ? open_->files.rollForward() : open_->files.rollBack();
  // Both answers refuse the direction that was asked for: they get a warning, and false like the
  // other failures.
  if (result == qoTransMustCommit || result == qoTransMustRollback) {
    handler().warning(FynSystemString(noRecoveryLine).view(), name_);
  }
  return result == qoTransSuccess;
}
