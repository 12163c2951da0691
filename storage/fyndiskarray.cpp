/*
 * Reads and writes numbered records at places reckoned from three numbers: the offset of record 1,
 * the record size and the count. They come from the header or, for a new file, from the
 * constructor, and must be known before get or put can find anything. put raises the count in
 * memory only, so the header lags behind until writeHeader runs. A transaction is no more than a
 * mode that tells commit whether to store the header.
 */
#include "storage/fyndiskarray.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <string>
#include <string_view>

#include "platform/fynerrorhandler.h"

namespace {

constexpr std::string_view banner = "FynDiskArray Class Version 1.00/June, 1991";
constexpr std::size_t bannerRoom = 60;
constexpr std::size_t numberRoom = 10;
constexpr std::size_t headerSize = bannerRoom + 3 * numberRoom;

}  // namespace

// The new file stays open for writing, so put works at once and open is refused until close.
FynDiskArray::FynDiskArray(FynErrorHandler* handler, const VykString& name, std::uint16_t recordSize)
    : FynFixedRecordCollection(handler, nullptr, name, recordSize), dataOffset_(headerSize) {
  if (!VykFileExists(name.c_str())) {
    handler->warning("%s exists\n", name);
    created(false);
  } else if (VykBinaryFileCreate(name.c_str(), file_)) {
    handler->internal(148, name);
    created(false);
  } else {
    openMode_ = fynWrite;
    created(writeHeader());
  }
}

FynDiskArray::FynDiskArray(FynErrorHandler* handler, const VykString& name)
    : FynFixedRecordCollection(handler, nullptr, name), dataOffset_(headerSize) {
  if (VykBinaryFileOpenRead(name.c_str(), file_)) {
    handler->internal(149, name);
    created(false);
    return;
  }
  created(readHeader());
  // The numbers remain known without the file. openMode_ is still fynNoMode, so the destructor
  // writes no header.
  file_.reset();
}

bool FynDiskArray::open(FynMode mode) {
  if (file_) return false;
  VykMsg* message = mode == fynRead ? VykBinaryFileOpenRead(name().c_str(), file_)
                                    : VykBinaryFileOpenReadWrite(name().c_str(), file_);
  if (message) {
    errHandler()->internal(3124, name());
    return false;
  }
  if (!readHeader()) {
    file_.reset();
    return false;
  }
  openMode_ = mode;
  return true;
}

bool FynDiskArray::close() {
  // When the header cannot be stored, file and mode stay as they are, so close can be called
  // again.
  if (openMode_ == fynWrite && !writeHeader()) {
    errHandler()->internal(150, name());
    return false;
  }
  file_.reset();
  openMode_ = fynNoMode;
  return true;
}

bool FynDiskArray::start(FynMode mode, bool reload) {
  transactionMode_ = mode;
  // Reloading replaces the count by the stored one, which forgets records that put has added since
  // the header was last written.
  return !reload || readHeader();
}

bool FynDiskArray::commit() {
  if (transactionMode_ == fynWrite && !writeHeader()) return false;
  return abort();
}

bool FynDiskArray::abort() {
  transactionMode_ = fynNoMode;
  return true;
}

bool FynDiskArray::copyInto(FynCollection&) {
  errHandler()->internal(3123);
  return false;
}

bool FynDiskArray::remove(std::uint32_t) {
  errHandler()->internal(3128);
  return false;
}

bool FynDiskArray::get(std::uint32_t n, void* record, std::uint16_t& length) {
  // A number out of range gives false without a message, unlike the failures below. On entry
  // length is the room in the buffer, which must hold a whole record.
  if (n < 1 || n > count_) return false;
  if (!file_ || length < recordSize() || file_->read(offsetOf(n), record, recordSize())) {
    errHandler()->internal(3125, n);
    return false;
  }
  length = recordSize();
  return true;
}

bool FynDiskArray::put(std::uint32_t n, const void* record, std::uint16_t length) {
  if (n < 1) return false;
  std::string stored(static_cast<const char*>(record), length);
  stored.resize(recordSize());
  if (!file_ || file_->write(offsetOf(n), stored.data(), stored.size())) {
    errHandler()->internal(3126, n);
    return false;
  }
  // Writing past the end makes the numbers before it count as well: put(3) in an empty array gives
  // a count of 3. A failed write leaves the count alone.
  count_ = std::max(count_, n);
  return true;
}

bool FynDiskArray::readHeader() {
  // The extra zero byte ends the text for string_view and atoll even when the whole header is
  // read.
  char header[headerSize + 1] = {};
  std::size_t got = 0;
  if (!file_ || file_->readUpTo(0, header, headerSize, got) ||
      !std::string_view(header).starts_with(banner)) {
    errHandler()->internal(145, header, name(), banner);
    return false;
  }
  const auto number = [&](std::size_t i) { return std::atoll(header + bannerRoom + i * numberRoom); };
  const std::int64_t offset = number(0), size = number(1), records = number(2);
  // The room for records is rounded up: 98 bytes with offset 90 and size 3 leave 8, and (8 + 3 -
  // 1) / 3 = 3 admits a third record of two bytes.
  VykFileOffset length;
  // The last record may be cut short, and only that one cannot be read.
  if (got < headerSize || file_->getLength(length) || offset < std::int64_t{headerSize} || size < 1 ||
      size > std::numeric_limits<std::uint16_t>::max() || records < 0 ||
      records > (length.value() - offset + size - 1) / size) {
    errHandler()->internal(146, name());
    return false;
  }
  // Set only after every check, so a header that is refused leaves the former numbers in place.
  dataOffset_ = offset;
  setRecordSize(static_cast<std::uint16_t>(size));
  count_ = static_cast<std::uint32_t>(records);
  return true;
}

bool FynDiskArray::writeHeader() {
  std::string header(banner);
  header.resize(bannerRoom);
  // Nine is the least width, not the greatest. A count of ten digits makes 91 bytes, which would
  // run into a record 1 at offset 90, and is refused below.
  header += FynFormat("%9ld\n%9ld\n%9ld\n", dataOffset_, recordSize(), count_);
  if (header.size() > headerSize) {
    errHandler()->internal(3136);
    return false;
  }
  if (!file_ || file_->write(0, header.data(), header.size())) {
    errHandler()->internal(147, name());
    return false;
  }
  return true;
}
