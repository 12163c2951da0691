/*
 * Gives each reader its own container over files that all of them share. Opening resolves the
 * path, takes the file from a cache and notes its length, and later reads keep within that length.
 * The cache sits in a resource slot from the first opening until endSharing; since close hands
 * files back to it, the containers have to be closed before that.
 */
#include "documents/components/fyncontainer.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "documents/components/fyndatabaseinfo.h"
#include "documents/framework/fynrecordclass.h"
#include "platform/fynhost.h"
#include "platform/fynresourcedictionary.h"
#include "platform/fyntextfilecache.h"
#include "platform/qopath.h"

namespace {

// The sizes for VykFileBuffer: two numbers.
void readBufferSizes(std::size_t& size, std::size_t& lookBehind) {
  // "8192 512" gives a size of 8192 and 512 to look behind; a text without numbers gives 65536 and
  // 0. `rest` points into `text`, which must live until both are read.
  const VykString text = FynSystemString(readBufferLine);
  char* rest = nullptr;
  size = std::strtoul(text.c_str(), &rest, 10);
  lookBehind = std::strtoul(rest, nullptr, 10);
  if (size == 0) size = 65536;
}

struct SharedFiles {
  // A negative number becomes 0 here; the cast alone would make it enormous.
  FynTextFileCache cache{static_cast<std::size_t>(std::max(FynSystemNumber(openFilesLine, 20), 0))};
  // What was opened last, and in which look.
  VykString path;
  std::uint32_t look = 0;
};

SharedFiles* sharedFiles() {
  return static_cast<SharedFiles*>(qoResourceLookup(fynStandardFormatSlot));
}

// The file is looked at anew each time, but only once in a look.
VykMsg* openShared(const VykString& path, VykPointer<VykTextFile>& file) {
  if (!sharedFiles()) qoResourceRegister(fynStandardFormatSlot, new SharedFiles);
  SharedFiles& shared = *sharedFiles();
  const std::uint32_t look = FynRecordClass::currentLook();
  // A look of 0 matches nothing, so the file is then opened through the cache each time. The same
  // happens when the cache no longer has it.
  if (look != 0 && look == shared.look && path == shared.path) {
    file = VykPointer(shared.cache.find(path));
    if (file) return nullptr;
  }
  shared.path = path;
  shared.look = look;
  if (VykMsg* cause = shared.cache.open(path, file, 1, 0)) return cause;
  // Most files are small: they get no more memory than they need.
  constexpr std::uint64_t page = 4096;
  std::size_t bufferSize, lookBehind;
  readBufferSizes(bufferSize, lookBehind);
  // 10000 bytes need 3 pages, so the buffer gets 12288 instead of 65536; an empty file still gets
  // one page.
  const std::uint64_t needed = (file->knownLength().magnitude() / page + 1) * page;
  return file->bufferSize(std::min<std::uint64_t>(bufferSize, needed), lookBehind);
}

}  // namespace

VykString FynContainer::resolve(const FynDatabaseInfo& database, std::string_view name) {
  return qoResolvePath(database.path(), FynRecordKeys::nameIn(name));
}

VykMsg* FynContainer::open(const FynDatabaseInfo& database, std::string_view name) {
  // Lets a container be used again, and leaves it empty with length 0 if the opening fails.
  close();
  const VykString path = resolve(database, name);
  if (VykMsg* cause = openShared(path, file_)) return cause;
  const VykFileOffset length = file_->knownLength();
  if (length.magnitude() > std::numeric_limits<std::uint32_t>::max()) {
    close();
    return VykError(VykError(VYK_CANNOT_SEEK, length, path), VYK_CANNOT_OPEN_INPUT, path);
  }
  length_ = static_cast<std::uint32_t>(length.magnitude());
  return nullptr;
}

void FynContainer::close(bool now) {
  // An open file came from the cache, so the cache must exist here.
  if (file_) sharedFiles()->cache.release(file_, now);
  length_ = 0;
}

VykMsg* FynContainer::read(std::uint64_t at, void* buffer, std::size_t count, std::size_t& got) {
  got = 0;
  if (at >= length_) return nullptr;
  // Other readers move the same file, so the position is set before each read.
  file_->seekSet(static_cast<std::int64_t>(at));
  VykMsg* cause = file_->read(buffer, std::min<std::uint64_t>(count, length_ - at), got);
  return cause && cause->errorCode() == VYK_EOF ? nullptr : cause;  // the file has become shorter
}

void FynContainer::closeIdle() {
  if (SharedFiles* shared = sharedFiles()) shared->cache.closeIdle();
}

void FynContainer::endSharing() {
  // Deleted before the slot is cleared, because the slot is the way to find it. A later opening
  // makes a new cache.
  delete sharedFiles();
  qoResourceUnregister(fynStandardFormatSlot);
}
