#include "storage/fynstoragefiles.h"

#include <algorithm>
#include <exception>
#include <ranges>
#include <unistd.h>

#include "resources/iss.h"

namespace {

// Whether nothing was ever written to a file, or no more than its first header: it was only being made.
bool isBlank(const VykString& name) {
  constexpr std::uint64_t longest = 16 * 1024 * 1024;
  std::unique_ptr<VykAbsBinaryFile> file;
  VykFileOffset length;
  if (VykBinaryFileOpenRead(name.c_str(), file) || file->getLength(length) || length > longest) return false;
  std::vector<unsigned char> content(length.magnitude());
  if (file->read(0, content.data(), content.size())) return false;
  constexpr std::size_t headerSize = FynPageManagerHeader::storedSize;
  std::span<const unsigned char> rest(content);
  if (rest.size() >= headerSize &&
      FynPageManagerHeader::banner(rest.first<headerSize>()) == FynPageManagerHeader::currentBanner) {
    rest = rest.subspan(headerSize);
  }
  return std::ranges::all_of(rest, [](unsigned char byte) { return byte == 0; });
}

}  // namespace

FynStorageFiles::FynStorageFiles(const FynErrorHandler& handler, const VykString& name, const VykString& path,
                                 std::uint32_t extendKB, bool recoversAlone)
    : handler_(handler),
      name_(name),
      path_(path),
      lockName_(path + ".lck"),
      extendKB_(extendKB),
      recoversAlone_(recoversAlone) {}

FynStorageFiles::~FynStorageFiles() {
  static_cast<void>(abort());
}

VykMsg* FynStorageFiles::open(const VykString& name, FynMode mode, FynPageManager*& file) {
  if (inTransaction()) return VykError(ISS_PGMNGR_HAS_TRANS_FAILURE, name_);
  auto opened = std::make_unique<FynPageManager>(name, mode, extendKB_);
  if (VykMsg* cause = opened->ctError()) return cause;
  isWritable_ = mode == fynWrite && (files_.empty() || isWritable_);
  if (files_.empty()) creationTime_ = opened->creationTime();
  file = files_.emplace_back(std::move(opened)).get();
  return nullptr;
}

VykMsg* FynStorageFiles::create(const VykString& name, const FynPageManagerLayout& layout,
                                FynPageManager*& file) {
  if (files_.empty()) {
    process_ = FynCurrentProcess();
    bool leftOver = false;
    if (lock(leftOver) != qoTransSuccess) {
      handler_.internal(1360, lockName_);
      return VykError(ISS_PGMNGR_HAS_TRANS_FAILURE, lockName_);
    }
    mode_ = fynWrite;
    isNew_ = isWritable_ = true;
  } else if (!isNew_) {
    return VykError(ISS_PGMNGR_FILE_EXISTS, files_.front()->fileName());
  }
  if (VykMsg* cause = removeUnfinished(name)) return cause;
  auto created = std::make_unique<FynPageManager>(name, layout, extendKB_);
  if (VykMsg* cause = created->ctError()) return cause;
  if (files_.empty()) creationTime_ = created->creationTime();
  file = files_.emplace_back(std::move(created)).get();
  return file->start(fynWrite) == qoTransSuccess ? nullptr : VykError(ISS_PGMNGR_HAS_TRANS_FAILURE, name);
}

// A creation that was cut off leaves files in which nothing was ever committed. When that was in the middle
// of its commit, some bear the time of it already.
VykMsg* FynStorageFiles::removeUnfinished(const VykString& name) {
  if (VykFileExists(name.c_str())) return nullptr;
  if (!isBlank(name)) {
    FynPageManager file(name, fynWrite, 0);
    VykString key;
    std::vector<unsigned char> data;
    std::uint32_t time = 0;
    bool isUnfinished = false;
    if (!file.ctError()) {
      const bool isReady = file.transState(&time) == qoTransReadyCommitExist;
      isUnfinished = VykResultCode(file.getKeyAt(0, key, data)) == ISS_PGMNGR_NO_KEY;
      if (isUnfinished && isReady && files_.empty()) unfinishedTime_ = time;
      isUnfinished |= unfinishedTime_ != 0 && file.seenCommit().time == unfinishedTime_;
    }
    // Nobody is at work on it.
    if (!isUnfinished || file.restore()) return VykError(ISS_PGMNGR_FILE_EXISTS, name);
  }
  return VykFileRemove(name.c_str());
}

VykMsg* FynStorageFiles::remove() {
  bool leftOver = false;
  if (inTransaction() || lock(leftOver) != qoTransSuccess) {
    return VykError(ISS_PGMNGR_HAS_TRANS_FAILURE, lockName_);
  }
  // The lock file tells of it by its length.
  VykMsg* cause = lock_->setLength(1);
  if (!cause) cause = lock_->flush();
  for (const auto& file : files_ | std::views::reverse) {
    if (!cause) cause = VykFileRemove(file->fileName().c_str());
  }
  unlock(cause != nullptr);
  return cause;
}

bool FynStorageFiles::isRemovalBegun() const {
  std::unique_ptr<VykAbsBinaryFile> lock;
  VykFileOffset length;
  return !VykBinaryFileOpenRead(lockName_.c_str(), lock) && !lock->getLength(length) && length != 0;
}

// Who gets the lock right after another has removed the file has locked nothing: then there is a new one.
FynTransResult FynStorageFiles::lock(bool& leftOver) {
  VykMsg* cause = nullptr;
  for (int attempt = 0; attempt < 100; ++attempt) {
    std::unique_ptr<VykAbsBinaryFile> file;
    leftOver = !VykBinaryFileOpenReadWrite(lockName_.c_str(), file);
    cause = leftOver ? nullptr : VykBinaryFileCreate(lockName_.c_str(), file);
    if (cause) continue;
    // Should this writer die, the next one may be another user.
    if (!leftOver && !files_.empty()) file->takeRightsOf(files_.front()->fileName());
    if (!file->tryLock()) return qoTransExternalWriteExist;
    if (!file->isNamed()) continue;
    lock_ = std::move(file);
    return qoTransSuccess;
  }
  return cause ? refuse(cause, 1306, lockName_) : qoTransExternalWriteExist;
}

void FynStorageFiles::unlock(bool keepFile) {
  if (lock_ && !keepFile) VykFileRemove(lockName_.c_str());  // or it stays, as that of a dead writer
  lock_.reset();
}

FynTransResult FynStorageFiles::refuse(VykMsg* cause, std::int32_t number, const VykString& name) const {
  VykReportTrouble(cause);
  handler_.internal(number, name);
  return qoTransError;
}

FynTransResult FynStorageFiles::start(FynMode mode) {
  if (process_ != FynCurrentProcess()) leaveToParent();
  if (inTransaction()) return qoTransThisProcessExist;
  recovery_ = FynRecovery::none;
  FynTransResult result = qoTransError;
  try {
    result = mode == fynWrite ? startWrite() : startRead();
  } catch (...) {
    // Without memory. The next start settles what has begun to be written.
    for (const auto& file : files_) {
      file->leave();
      static_cast<void>(file->abort());
    }
    unlock();
    throw;
  }
  if (result != qoTransSuccess) return result;
  mode_ = mode;
  changed_ = seenCommit() != knownCommit_;
  knownCommit_ = seenCommit();
  return qoTransSuccess;
}

// A child has the parent's objects, but not his transaction.
void FynStorageFiles::leaveToParent() {
  for (const auto& file : files_) file->abort();
  lock_.reset();
  process_ = FynCurrentProcess();
  mode_ = fynNoMode;
  isNew_ = isReady_ = commitHasBegun_ = false;
  knownCommit_ = {};
}

FynTransResult FynStorageFiles::startAll(FynMode mode) {
  for (const auto& file : files_) {
    const FynTransResult result = file->start(mode);
    if (result == qoTransSuccess) continue;
    static_cast<void>(abortAll());
    handler_.internal(mode == fynWrite ? 1307 : 1222, name_);
    return result;
  }
  return qoTransSuccess;
}

bool FynStorageFiles::agree() const {
  return std::ranges::all_of(files_, [&](const auto& file) { return file->seenCommit() == seenCommit(); });
}

bool FynStorageFiles::areInPlace() const {
  return files_.front()->creationTime() == creationTime_ &&
         std::ranges::all_of(files_, [](const auto& file) { return file->isNamed(); });
}

FynTransResult FynStorageFiles::startWrite() {
  bool leftOver = false;
  FynTransResult result = lock(leftOver);
  if (result != qoTransSuccess) return result;
  result = settle(leftOver);
  if (result != qoTransSuccess) {
    unlock(leftOver);
    return result;
  }
  result = startAll(fynWrite);
  if (result == qoTransSuccess && !agree()) {
    static_cast<void>(abortAll());
    result = refuse(VykError(ISS_FILES_DISAGREE, name_), 1307, name_);
  }
  if (result != qoTransSuccess) unlock();
  return result;
}

// While a commit goes from file to file, they disagree for a moment. When they go on doing so and nobody
// holds the lock, the writer has died, or the files come from different copies of the database.
FynTransResult FynStorageFiles::startRead() {
  constexpr int patience = 20, longestCommit = 2000;  // milliseconds
  for (int waited = 0; waited < longestCommit; ++waited) {
    const FynTransResult result = startAll(fynRead);
    if (result != qoTransSuccess || agree()) return result;
    static_cast<void>(abortAll());
    if (!areInPlace()) return qoTransError;
    if (waited == patience && !isWritable_ && !isIdle()) settleAsWriter();
    bool leftOver = false;
    if (waited >= patience && isWritable_ && lock(leftOver) == qoTransSuccess) {
      const FynTransResult settled = settle(leftOver);
      if (settled != qoTransSuccess) {
        unlock(leftOver);
        return settled;
      }
      const FynTransResult started = startAll(fynRead);
      unlock();
      if (started != qoTransSuccess || agree()) return started;
      static_cast<void>(abortAll());
      break;
    }
    ::usleep(1000);
  }
  if (!isIdle()) return qoTransExternalWriteExist;
  return refuse(VykError(ISS_FILES_DISAGREE, name_), 1222, name_);
}

// Who only reads, but may write to the files, finishes a dead writer's commit all the same.
void FynStorageFiles::settleAsWriter() const {
  FynStorageFiles writer(handler_, name_, path_, extendKB_, recoversAlone_);
  FynPageManager* opened = nullptr;
  for (const auto& file : files_) {
    if (writer.open(file->fileName(), fynWrite, opened)) return;
  }
  if (writer.start(fynRead) == qoTransSuccess) static_cast<void>(writer.commit());
}

bool FynStorageFiles::isIdle() const {
  return std::ranges::all_of(files_, [](const auto& file) { return file->transState() == qoTransSuccess; });
}

// Whether a writer has begun to commit: then there is only forward.
bool FynStorageFiles::isCommittedInPart() const {
  return files_.front()->transState() == qoTransReadyCommitExist &&
         std::ranges::any_of(files_, [](const auto& file) { return file->transState() == qoTransSuccess; });
}

// Finishes or undoes the transaction of a dead writer, with the lock in hand.
FynTransResult FynStorageFiles::settle(bool leftOver) {
  if (isIdle()) return qoTransSuccess;
  if (leftOver && !recoversAlone_ && !isCommittedInPart()) return qoTransExternalWriteExist;
  if (leftOver) handler_.internal(1293, lockName_);
  const bool forward = files_.front()->transState() == qoTransReadyCommitExist;
  if (VykMsg* cause = forward ? goForward() : goBack()) return refuse(cause, 1304, name_);
  recovery_ = forward ? FynRecovery::committed : FynRecovery::aborted;
  return qoTransSuccess;
}

VykMsg* FynStorageFiles::goForward() {
  knownCommit_ = {};
  // After a power cut only that tells that the others have to go forward.
  if (VykMsg* cause = files_.front()->recover(true)) return cause;
  for (const auto& file : files_ | std::views::reverse) {
    // One that was committed before its writer died may not be on the disk yet.
    const bool isCommitted = file->transState() == qoTransSuccess;
    if (VykMsg* cause = isCommitted ? file->restore() : file->recover()) return cause;
  }
  return nullptr;
}

VykMsg* FynStorageFiles::goBack() {
  knownCommit_ = {};
  if (isIdle()) return nullptr;
  // What one has given up already may not be so on the disk yet.
  for (const auto& file : files_) {
    if (VykMsg* cause = file->restore()) return cause;
  }
  return nullptr;
}

FynTransResult FynStorageFiles::rollForward() {
  return recover(true);
}

FynTransResult FynStorageFiles::rollBack() {
  return recover(false);
}

FynTransResult FynStorageFiles::recover(bool forward) {
  if (process_ != FynCurrentProcess()) leaveToParent();
  if (inTransaction()) return qoTransThisProcessExist;
  bool leftOver = false;
  FynTransResult result = lock(leftOver);
  if (result != qoTransSuccess) {
    handler_.internal(1524, lockName_);
    return result;
  }
  try {
    const bool isReady = files_.front()->transState() == qoTransReadyCommitExist;
    if (forward && !isReady) {
      result = qoTransMustRollback;
    } else if (!forward && isCommittedInPart()) {
      result = qoTransMustCommit;
    } else if (VykMsg* cause = forward ? goForward() : goBack()) {
      result = refuse(cause, 1304, name_);
    }
  } catch (...) {
    static_cast<void>(abortAll());
    unlock(leftOver);
    throw;
  }
  unlock(leftOver && result != qoTransSuccess);
  return result;
}

VykMsg* FynStorageFiles::readyCommit() {
  if (mode_ != fynWrite || isReady_) return nullptr;
  if (VykMsg* cause = leaveReplaced()) return cause;
  FynCommit commit;
  for (const auto& file : files_) commit = std::max(commit, file->nextCommit());
  for (const auto& file : files_ | std::views::reverse) {
    if (VykMsg* cause = file->readyCommit(commit)) return cause;
  }
  isReady_ = true;
  return nullptr;
}

VykMsg* FynStorageFiles::commit() {
  if (mode_ == fynRead) return abort();
  if (!isReady_) return VykError(ISS_PGMNGR_INVALID_TRANS_STATE, std::uint32_t{mode_}, name_);
  isReady_ = false;
  if (VykMsg* cause = leaveReplaced()) return cause;
  for (const auto& file : files_ | std::views::reverse) {
    commitHasBegun_ = files_.size() > 1;
    if (VykMsg* cause = file->commit()) return cause;
  }
  knownCommit_ = seenCommit();
  endTransaction();
  return nullptr;
}

VykMsg* FynStorageFiles::leaveReplaced() {
  if (mode_ != fynWrite || isNew_) return nullptr;
  bool isReplaced = false;
  for (const auto& file : files_) {
    if (file->isInPlace()) continue;
    file->leave();
    isReplaced = true;
  }
  return isReplaced ? VykError(ISS_FILES_REPLACED, name_) : nullptr;
}

VykMsg* FynStorageFiles::abort() {
  if (process_ != FynCurrentProcess()) leaveToParent();
  VykMsg* cause = nullptr;
  if (mode_ == fynWrite && isNew_) {
    // Whatever was committed belongs to files that go.
    for (const auto& file : files_) {
      file->leave();
      VykFileRemove(file->fileName().c_str());
    }
  } else if (mode_ == fynWrite && commitHasBegun_) {
    for (const auto& file : files_) file->leave();
    cause = VykError(ISS_COMMIT_HAS_BEGUN, name_);
  } else {
    cause = abortAll();
  }
  if (mode_ == fynWrite) knownCommit_ = {};
  endTransaction();
  return cause;
}

// The main file gives up first. When one can't, it and those behind it stay on the disk as they are, and the
// next start settles them all alike.
VykMsg* FynStorageFiles::abortAll() {
  VykMsg* failure = nullptr;
  for (const auto& file : files_) {
    try {
      if (!failure) failure = file->abort();
    } catch (const std::exception&) {
      failure = VykError(VYK_MEMORY);
    }
    file->leave();
  }
  return failure;
}

void FynStorageFiles::endTransaction() {
  unlock();
  mode_ = fynNoMode;
  isNew_ = isReady_ = commitHasBegun_ = false;
}
