// Transactions of a storage file.
//
// A write transaction changes nothing that the committed state uses. Its own interop header goes to a new
// page, the shadow page, and one write of the file header makes that page the current one. Four times it
// waits until everything written so far is on the disk:
//
//   start        shadow page := committed interop header, state running      wait
//                file header names the shadow page: other writers see it
//   readyCommit  pages, free tables; shadow page := new interop header       wait
//                state in the shadow page := committed                       wait
//   commit       file header: interop header page := shadow page             wait
//
// From the start on the shadow page bears a commit that no other has. By it the writer knows his file from a
// backup that was copied over it.
//
// When the last commit was another writer's, the start writes the file header again and waits once more: that
// writer may have been killed before its commit was on the disk, and the pages that it gave up are not free
// until then. Nor is a wait that failed made good by the next one: the system forgets what it could not
// write, so that whoever goes on from there writes it himself.
//
// The state is one byte that changes, so the shadow page is never half ready. A file whose header names a
// shadow page without a living writer was left by a crash: the state says whether the transaction may be
// rolled forward.
//
// The writer holds a lock on the file to the end of its transaction, and so does a recovery: neither can
// start while another is at work. The lock goes with the process.
//
// A reader marks the state that it begins with: by the marks a writer knows what is still read.
#include <algorithm>
#include <array>
#include <chrono>
#include <unistd.h>
#include <utility>

#include "platform/fynprocess.h"
#include "resources/iss.h"
#include "storage/fynpagemanager.h"

FynTransResult FynPageManager::start(FynMode mode) {
  if (inTransaction() && process_ != FynCurrentProcess()) forgetTransaction();  // the parent's
  if (inTransaction()) return qoTransThisProcessExist;
  process_ = FynCurrentProcess();
  if (mode == fynRead) {
    if (VykMsg* cause = startRead()) {
      VykReportTrouble(VykError(cause, ISS_PGMNGR_READ_HEADER_FAILURE, name_));
      return qoTransError;
    }
    state_ = State::reading;
    return qoTransSuccess;
  }
  if (!lockFile()) {
    const FynTransResult state = transState();
    return state == qoTransSuccess ? qoTransExternalWriteExist : state;
  }
  if (VykMsg* cause = refreshHeaders()) {
    VykReportTrouble(VykError(cause, ISS_PGMNGR_READ_HEADER_FAILURE, name_));
    endTransaction();
    return qoTransError;
  }
  if (!header_.shadowPage.isNull()) {
    const FynTransResult state = transState();
    endTransaction();
    return state;
  }
  state_ = State::writing;
  if (VykMsg* cause = startWrite()) {
    VykReportTrouble(cause);
    if (abort()) forgetTransaction();
    return qoTransError;
  }
  return qoTransSuccess;
}

bool FynPageManager::isInPlace() {
  FynPageManagerHeader now;
  FynPageManagerInteropHeader shadow;
  return isNamed() && !readFileHeader(now) && now == header_ &&
         !readInteropHeader(now, now.shadowPage, shadow) && shadow.commit == shadowCommit_;
}

void FynPageManager::endTransaction() {
  state_ = State::idle;
  if (openMode_ == fynWrite) file_->unlock();
}

// What is in memory is neither the committed state nor the next one.
void FynPageManager::forgetTransaction() {
  pool_.reset();
  interop_.commit = {};
  endTransaction();
}

// A writer that starts behind the mark sees it. One that started before it can be told by the header, which
// then has changed.
VykMsg* FynPageManager::startRead() {
  for (std::uint32_t time = header_.lastCommit.time;;) {
    mark_ = time;
    if (!file_->setMark(time)) return VykError(ISS_PGMNGR_HAS_TRANS_FAILURE, name_);
    FynPageManagerHeader now;
    VykMsg* cause = readFileHeader(now);
    const bool isKnown = interop_.commit == now.lastCommit && now.interopPage == header_.interopPage &&
                         logicalEnd_ == interop_.committedLength;
    if (!cause && now.lastCommit.time == time && isKnown) return nullptr;
    if (!cause) cause = refreshHeaders();
    if (!cause && header_.lastCommit.time == time) return nullptr;
    endRead();
    if (cause) return cause;
    time = header_.lastCommit.time;
  }
}

void FynPageManager::endRead() {
  file_->removeMark(mark_);
}

VykMsg* FynPageManager::checkWritable() const {
  return state_ == State::writing && process_ == FynCurrentProcess() ? nullptr : invalidState();
}

VykMsg* FynPageManager::invalidState() const {
  return VykError(ISS_PGMNGR_INVALID_TRANS_STATE, static_cast<std::uint32_t>(state_), name_);
}

VykMsg* FynPageManager::startWrite() {
  keyPageMoved_ = false;
  if (VykMsg* cause = findFreePages()) return cause;
  VykMsg* cause = startShadow();
  // A block in the pool may hold what was in the shadow page before, and must not be written over it.
  pool_.reset();
  return cause ? VykError(cause, ISS_PGMNGR_SAVE_SHADOW_HEADER, name_) : nullptr;
}

VykMsg* FynPageManager::startShadow() {
  if (header_.lastCommit != syncedCommit_) {
    if (VykMsg* cause = saveFileHeader(header_)) return cause;
  }
  FynPageManagerHeader header = header_;
  if (VykMsg* cause = allocate(header_.interopLength, header.shadowPage)) {
    return VykError(cause, ISS_PGMNGR_PAGE_ALLOC_FAILURE, header_.interopLength, name_);
  }
  if (VykMsg* cause = writeShadow(header.shadowPage, nextCommit())) return cause;
  if (VykMsg* cause = file_->flush()) return cause;
  header_ = header;
  return writeFileHeader(header_);
}

VykMsg* FynPageManager::readyCommit(const FynCommit& commit) {
  if (transactionMode() != fynWrite || state_ == State::ready) return nullptr;
  if (VykMsg* cause = checkWritable()) return cause;
  // After a failure, or without memory, the lists of free pages are half written: there is no second try.
  VykMsg* cause = nullptr;
  try {
    cause = prepareCommit(commit);
  } catch (...) {
    state_ = State::failed;
    throw;
  }
  state_ = cause ? State::failed : State::ready;
  return cause;
}

// The time may have to run ahead of the clock. The number is the clock's own, so that no other commit has
// both.
FynCommit FynPageManager::nextCommit() const {
  using namespace std::chrono;
  const auto now = system_clock::now().time_since_epoch();
  const auto time = static_cast<std::uint32_t>(duration_cast<seconds>(now).count());
  return {std::max({time, interop_.commit.time + 1, header_.lastCommit.time + 1}),
          static_cast<std::uint32_t>(duration_cast<nanoseconds>(now).count())};
}

VykMsg* FynPageManager::prepareCommit(const FynCommit& commit) {
  if (!noPageSets()) {
    if (VykMsg* cause = saveFreePages()) return cause;
  }
  if (VykMsg* cause = pool_.flush(*file_)) return cause;

  interop_.commit = commit == FynCommit() ? nextCommit() : commit;
  interop_.committedLength = logicalEnd_;
  VykMsg* cause = writeShadow(header_.shadowPage, interop_.commit);
  if (!cause) cause = file_->flush();
  if (!cause) cause = markReady(header_.shadowPage);
  if (!cause) cause = file_->flush();
  return cause ? VykError(cause, ISS_PGMNGR_SAVE_SHADOWHEADER_FAILURE, name_) : nullptr;
}

VykMsg* FynPageManager::commit() {
  if (state_ == State::reading) return abort();
  if (state_ != State::ready || process_ != FynCurrentProcess()) return invalidState();
  state_ = State::failed;
  // The room that the last growth left. Once the transaction has ended the next writer may already use it.
  static_cast<void>(cutFile(logicalEnd_));
  if (VykMsg* cause = promoteShadow(header_, interop_.commit)) {
    return VykError(cause, ISS_PGMNGR_SAVE_SHADOW_HEADER, name_);
  }
  unused_ = std::move(nextUnused_);
  unused_.commit = header_.lastCommit;
  endTransaction();
  return nullptr;
}

VykMsg* FynPageManager::promoteShadow(const FynPageManagerHeader& header, const FynCommit& commit) {
  FynPageManagerHeader next = header;
  next.interopPage = header.shadowPage;
  next.shadowPage = FynPageId();
  next.lastCommit = commit;
  return saveFileHeader(next);
}

VykMsg* FynPageManager::dropShadow() {
  FynPageManagerHeader next = header_;
  next.shadowPage = FynPageId();
  return saveFileHeader(next);
}

VykMsg* FynPageManager::cutFile(const VykFileOffset& length) {
  // What the file was made with stays.
  if (length <= header_.initialLength || length == physicalLength_) return nullptr;
  if (VykMsg* cause = file_->setLength(length)) {
    return VykError(cause, ISS_PGMNGR_SET_LENGTH_FAILURE, length, name_);
  }
  physicalLength_ = length;
  return nullptr;
}

void FynPageManager::leave() {
  if (transactionMode() == fynWrite) forgetTransaction();
}

VykMsg* FynPageManager::abort() {
  if (state_ == State::idle) {
    // Where memory ran out over a start, its mark or its lock is still there.
    endRead();
    endTransaction();
    return nullptr;
  }
  if (process_ != FynCurrentProcess()) {  // the parent's goes on
    forgetTransaction();
    return nullptr;
  }
  if (state_ == State::reading) {
    endRead();
    state_ = State::idle;
    return nullptr;
  }
  pool_.reset();
  FynPageManagerHeader now;
  if (VykMsg* cause = readFileHeader(now)) return VykError(cause, ISS_PGMNGR_RECOVER_FAILURE, name_);
  if (now.lastCommit != header_.lastCommit) {
    if (now.lastCommit != interop_.commit) {  // a backup that others have copied over the file is theirs
      forgetTransaction();
      return nullptr;
    }
    // Others may have seen the commit that failed: what this goes back to must look like another one.
    header_.lastCommit = {interop_.commit.time + 1, interop_.commit.number};
  }
  if (VykMsg* cause = dropShadow()) return VykError(cause, ISS_PGMNGR_RECOVER_FAILURE, name_);
  if (VykMsg* cause = refreshHeaders()) return VykError(cause, ISS_PGMNGR_READ_HEADER_FAILURE, name_);
  VykMsg* cause = cutFile(interop_.committedLength);
  endTransaction();
  return cause ? VykError(cause, ISS_PGMNGR_INIT_ALLOC, interop_.committedLength, name_) : nullptr;
}

FynTransResult FynPageManager::transState(std::uint32_t* commitTime) {
  if (inTransaction()) return qoTransThisProcessExist;
  FynPageManagerHeader header;
  FynPageManagerInteropHeader interop;
  const FynTransResult state = fileState(header, interop);
  if (commitTime) *commitTime = interop.commit.time;
  return state;
}

// `interop` is the shadow page's, when there is one.
FynTransResult FynPageManager::fileState(FynPageManagerHeader& header, FynPageManagerInteropHeader& interop) {
  const VykMsg* failure = readHeaders(true, header, interop);
  const bool complete = !failure && interop.state == FynInteropState::committed;
  if (!header.shadowPage.isNull()) return complete ? qoTransReadyCommitExist : qoTransExternalWriteExist;
  if (failure) return qoTransError;
  return complete ? qoTransSuccess : qoTransExternalWriteExist;
}

// The system takes the locks of a dead process back one after another: the lock file may be free before this
// one.
bool FynPageManager::lockLeftFile() {
  for (int milliseconds = 0; milliseconds < 200; ++milliseconds) {
    if (lockFile()) return true;
    ::usleep(1000);
  }
  return false;
}

VykMsg* FynPageManager::restore() {
  if (inTransaction() || !lockLeftFile()) {
    return VykError(VykError(ISS_PGMNGR_HAS_TRANS_FAILURE, name_), ISS_PGMNGR_RESTORE_FAILURE, name_);
  }
  VykMsg* cause = refreshHeaders();
  if (!cause) cause = dropShadow();
  cause = cause ? VykError(cause, ISS_PGMNGR_RESTORE_FAILURE, name_) : cutFile(interop_.committedLength);
  endTransaction();
  return cause;
}

VykMsg* FynPageManager::recover(bool staysReady) {
  if (inTransaction() || !lockLeftFile()) {
    return VykError(VykError(ISS_PGMNGR_HAS_TRANS_FAILURE, name_), ISS_PGMNGR_GET_TRANSSTATE_FAILURE, name_);
  }
  FynPageManagerHeader header;
  FynPageManagerInteropHeader shadow;
  VykMsg* cause = nullptr;
  if (fileState(header, shadow) != qoTransReadyCommitExist) {
    cause = VykError(ISS_PGMNGR_GET_TRANSSTATE_FAILURE, name_);
  } else {
    // The writer may have been killed, or may have failed, before its mark was on the disk.
    cause = markReady(header.shadowPage);
    if (!cause) cause = file_->flush();
    if (!cause && !staysReady) cause = promoteShadow(header, shadow.commit);
    if (!cause) cause = refreshHeaders();
    if (cause) cause = VykError(cause, ISS_PGMNGR_RECOVER_FAILURE, name_);
  }
  endTransaction();
  return cause;
}

VykMsg* FynPageManager::markReady(const FynPageId& shadowPage) {
  std::array<unsigned char, 4> state;
  FynPackedBuffer buffer(state);
  qoPackPutU32(buffer, static_cast<std::uint32_t>(FynInteropState::committed));
  VykMsg* cause =
      file_->write(shadowPage.offset + FynPageManagerInteropHeader::stateOffset, state.data(), state.size());
  return cause ? VykError(cause, ISS_PGMNGR_FILE_WRITE_FAILURE, name_) : nullptr;
}
