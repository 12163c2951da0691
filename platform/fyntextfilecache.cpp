/*
 * Keeps a list of open files and tells from their reference counts which of them nobody else is
 * using.
 */
#include "platform/fyntextfilecache.h"

#include <algorithm>

namespace {

bool isIdle(const VykPointer<VykTextFile>& file) {
  return file->references() == 1;
}

}  // namespace

VykMsg* FynTextFileCache::open(const VykString& name, VykPointer<VykTextFile>& file, std::size_t bufferSize,
                               std::size_t lookBehind) {
  file = VykPointer(find(name));
  if (file && file->unchanged()) return nullptr;
  // The outdated file leaves the list before the new one is opened, so that find can't return it
  // again.
  std::erase_if(files_, [&](const VykPointer<VykTextFile>& old) { return old.get() == file.get(); });
  if (VykMsg* cause = VykTextFileOpenRead(name.c_str(), file, bufferSize, lookBehind)) return cause;
  files_.push_back(file);
  return nullptr;
}

void FynTextFileCache::release(VykPointer<VykTextFile>& file, bool closeNow) {
  // The two references are the list's and `file`'s own, read before `file` lets go, so `file` must
  // not be null. The idle count follows and includes this file: with a limit of 2, the third idle
  // file closes all three.
  const bool becomesIdle = file->references() == 2;
  file = {};
  if (becomesIdle && (closeNow || idleCount() > idleLimit_)) closeIdle();
}

VykTextFile* FynTextFileCache::find(const VykString& name) const {
  const auto place = std::find_if(files_.begin(), files_.end(),
                                  [&](const VykPointer<VykTextFile>& file) { return file->name() == name; });
  return place == files_.end() ? nullptr : place->get();
}

std::size_t FynTextFileCache::idleCount() const {
  return static_cast<std::size_t>(std::count_if(files_.begin(), files_.end(), isIdle));
}

void FynTextFileCache::closeIdle() {
  std::erase_if(files_, isIdle);
}
