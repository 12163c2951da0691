/*
 * Spreads a stream over temporary files and deletes them in the order they were written. `names_`
 * lists the files, `reading_` divides the deleted from the remaining ones, and `file_` with
 * `position_` serves first the writer and then the reader. Once reading has begun, no more may be
 * written.
 */
#include "platform/vyksegbinaryfile.h"

#include "platform/qopath.h"
#include "resources/fyn.h"

VykSegBinaryFile::~VykSegBinaryFile() {
  while (reading_ < names_.size()) removeSegment();
}

VykMsg* VykSegBinaryFile::write(const void* buffer, std::size_t count) {
  // With a limit of 100, writes of 60 and 30 share a segment, and 20 more would make 110 and start
  // the next. Testing `position_ > 0` lets an oversized write use a fresh segment.
  if (!file_ || (segmentSize_ > 0 && position_ > 0 && position_ + count > segmentSize_)) {
    if (VykMsg* cause = newSegment()) return VykError(cause, FYN_SEGFILE_WRITE);
  }
  std::size_t done = 0;
  VykMsg* cause = file_->write(position_, buffer, count, done);
  position_ += done;
  return cause ? VykError(cause, FYN_SEGFILE_WRITE) : nullptr;
}

VykMsg* VykSegBinaryFile::newSegment() {
  std::unique_ptr<VykAbsBinaryFile> file;
  if (VykMsg* cause = qoCreateTemp(qoTempDir(), "idXXXXXX", file)) {
    const bool named = cause->errorCode() == VYK_FAILED_FILE_CREATE;
    return named ? VykError(cause, FYN_SEGFILE_CREATE, cause->parameter(1))
                 : VykError(cause, FYN_SEGFILE_MKTEMP, names_.size());
  }
  names_.push_back(file->name());
  file_ = std::move(file);
  position_ = 0;
  return nullptr;
}

void VykSegBinaryFile::startReading() {
  writing_ = false;
  file_.reset();
  position_ = 0;
}

VykMsg* VykSegBinaryFile::read(void* buffer, std::size_t count, std::size_t& got) {
  got = 0;
  if (writing_) startReading();
  while (got < count && reading_ < names_.size()) {
    if (!file_) {
      VykMsg* cause = VykBinaryFileOpenRead(names_[reading_].c_str(), file_);
      if (cause) return VykError(cause, FYN_SEGFILE_READ);
    }
    std::size_t part = 0;
    VykMsg* cause = file_->readUpTo(position_, static_cast<char*>(buffer) + got, count - got, part);
    got += part;
    position_ += part;
    if (cause) return VykError(cause, FYN_SEGFILE_READ);
    // A short read means this segment is used up. A request that ends exactly at its end leaves
    // the file until the next read.
    if (got < count) removeSegment();
  }
  return nullptr;
}

void VykSegBinaryFile::removeSegment() {
  file_.reset();
  position_ = 0;
  if (VykMsg* cause = VykFileRemove(names_[reading_].c_str())) {
    VykReportTrouble(VykError(cause, FYN_SEGFILE_DELETE_USED, reading_));
  }
  // Moves on even when the deletion failed; otherwise the loops in `read` and the destructor would
  // not end.
  ++reading_;
}
