#include "documents/components/fyncontainer.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "documents/components/fyndatabaseinfo.h"
#include "documents/framework/fynrecordkeys.h"
#include "platform/fynhost.h"
#include "platform/fynresourcedictionary.h"
#include "platform/fyntextfilecache.h"
#include "platform/qopath.h"

namespace {

FynTextFileCache* sharedFiles() {
  return static_cast<FynTextFileCache*>(qoResourceLookup(fynStandardFormatSlot));
}

FynTextFileCache& shareFiles() {
  if (!sharedFiles()) {
    const std::int32_t idleLimit = std::max(FynSystemNumber(6, 20), 0);
    qoResourceRegister(fynStandardFormatSlot, new FynTextFileCache(static_cast<std::size_t>(idleLimit)));
  }
  return *sharedFiles();
}

// The sizes for VykFileBuffer: two numbers.
void readBufferSizes(std::size_t& size, std::size_t& lookBehind) {
  const VykString text = FynSystemString(10);
  char* rest = nullptr;
  size = std::strtoul(text.c_str(), &rest, 10);
  lookBehind = std::strtoul(rest, nullptr, 10);
  if (size == 0) size = 65536;
}

}  // namespace

VykString FynContainer::resolve(const FynDatabaseInfo& database, std::string_view name) {
  return qoResolvePath(database.path(), FynRecordKeys::nameIn(name));
}

VykMsg* FynContainer::open(const FynDatabaseInfo& database, std::string_view name) {
  close();
  std::size_t bufferSize, lookBehind;
  readBufferSizes(bufferSize, lookBehind);
  const VykString path = resolve(database, name);
  if (VykMsg* cause = shareFiles().open(path, file_, bufferSize, lookBehind)) return cause;

  VykFileOffset length;
  VykMsg* cause = file_->getLength(length);
  if (!cause && length.magnitude() > std::numeric_limits<std::uint32_t>::max()) {
    cause = VykError(VYK_CANNOT_SEEK, length, path);
  }
  if (cause) {
    close();
    return VykError(cause, VYK_CANNOT_OPEN_INPUT, path);
  }
  length_ = static_cast<std::uint32_t>(length.magnitude());
  return nullptr;
}

void FynContainer::close(bool now) {
  if (file_) shareFiles().release(file_, now);
  length_ = 0;
}

VykMsg* FynContainer::read(std::uint64_t at, void* buffer, std::size_t count, std::size_t& got) {
  got = 0;
  if (at >= length_) return nullptr;
  file_->seekSet(static_cast<std::int64_t>(at));
  VykMsg* cause = file_->read(buffer, std::min<std::uint64_t>(count, length_ - at), got);
  return cause && cause->errorCode() == VYK_EOF ? nullptr : cause;  // the file has become shorter
}

void FynContainer::closeIdle() {
  if (FynTextFileCache* files = sharedFiles()) files->closeIdle();
}

void FynContainer::endSharing() {
  delete sharedFiles();
  qoResourceUnregister(fynStandardFormatSlot);
}
