/*
 * Keeps one temporary file, registered under a resource slot, and hands out its space as extents
 * named by their offsets. Reads, writes and frees look the object up through own(), so that a
 * forked child moves to a copy before it touches the file. A write takes space first and gives it
 * back if the disk refuses. Moving to another file keeps all offsets, so the numbers that callers
 * hold stay valid. Nothing can be stored or read before a create.
 */
#include "storage/fyndiskcache.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/fynerrorhandler.h"
#include "platform/fynprocess.h"
#include "platform/fynresourcedictionary.h"

FynDiskCache::FynDiskCache(std::unique_ptr<VykAbsBinaryFile> file)
    : file_(std::move(file)), process_(FynCurrentProcess()) {}

FynDiskCache* FynDiskCache::current() {
  return static_cast<FynDiskCache*>(qoResourceLookup(fynOverflowFileSlot));
}

// A child that was forked goes on in a file of its own: the parent uses the space of the old one.
FynDiskCache* FynDiskCache::own() {
  FynDiskCache* cache = current();
  const pid_t process = FynCurrentProcess();
  // The fork copies the object with process_ still naming the parent, which tells the child apart.
  // Process 4711 goes on in the old name with .4711 behind it; if the move fails, it gets null and
  // not the parent's file.
  if (!cache || cache->process_ == process) return cache;
  return cache->moveTo(cache->file_->name() + "." + decimal(process)) ? cache : nullptr;
}

bool FynDiskCache::create(const VykString& name) {
  if (FynDiskCache* cache = current()) {
    ++cache->users_;
    return true;
  }
  std::unique_ptr<VykAbsBinaryFile> file;
  if (VykMsg* message = VykBinaryFileCreate(name.c_str(), file, 0, VykFileSystem::Access::userOnly)) {
    VykReportTrouble(message);
    sMessage(fynInternal, 1225, name);
    return false;
  }
  return qoResourceRegister(fynOverflowFileSlot, new FynDiskCache(std::move(file)));
}

void FynDiskCache::release() {
  FynDiskCache* cache = current();
  // Asks current() and not own(), so a child that never used the file does not copy it just to
  // remove it.
  if (!cache || --cache->users_ > 0) return;
  qoResourceUnregister(fynOverflowFileSlot);
  cache->removeFile();
  delete cache;
}

bool FynDiskCache::reopen(const VykString& name) {
  FynDiskCache* cache = current();
  if (!cache) {
    sMessage(fynInternal, 1266);
    return false;
  }
  return cache->moveTo(name);
}

void FynDiskCache::removeFile() const {
  // A child that still has the parent's object must leave the parent's file alone.
  if (process_ == FynCurrentProcess()) VykFileRemove(file_->name().c_str());
}

bool FynDiskCache::moveTo(const VykString& name) {
  std::unique_ptr<VykAbsBinaryFile> file;
  if (VykMsg* message = VykBinaryFileCreate(name.c_str(), file, 0, VykFileSystem::Access::userOnly)) {
    VykReportTrouble(message);
    sMessage(fynInternal, 4527, name);
    return false;
  }
  if (VykMsg* message = copyTo(*file)) {
    VykReportTrouble(message);
    sMessage(fynInternal, 4526, file_->name(), name);
    VykFileRemove(name.c_str());
    return false;
  }
  // Must come before the two assignments, as it goes by the old name and the old owner. Up to here
  // a failure leaves the object as it was.
  removeFile();
  file_ = std::move(file);
  process_ = FynCurrentProcess();
  return true;
}

VykMsg* FynDiskCache::copyTo(VykAbsBinaryFile& target) const {
  // Copies in pieces of 1 MiB: 2,500,000 bytes go as 1,048,576 twice and 402,848. Free extents are
  // left out, and each piece keeps its offset.
  std::vector<char> data(1 << 20);
  for (const auto& [offset, length] : used_) {
    for (std::size_t done = 0; done < length; done += data.size()) {
      const std::size_t part = std::min(data.size(), length - done);
      const VykFileOffset at = offset + static_cast<std::int64_t>(done);
      if (VykMsg* message = file_->read(at, data.data(), part)) return message;
      if (VykMsg* message = target.write(at, data.data(), part)) return message;
    }
  }
  return nullptr;
}

std::int64_t FynDiskCache::take(std::size_t length) {
  std::int64_t offset = end_;
  const auto extent =
      std::find_if(free_.begin(), free_.end(), [=](const auto& e) { return e.second >= length; });
  if (extent == free_.end()) {
    end_ += static_cast<std::int64_t>(length);
  } else {
    offset = extent->first;
    // Ten bytes from a free extent of twelve at 0 leave two at 10. The rest cannot touch another
    // free extent, since the whole one did not.
    const std::size_t rest = extent->second - length;
    const auto next = free_.erase(extent);
    if (rest > 0) free_.emplace_hint(next, offset + static_cast<std::int64_t>(length), rest);
  }
  used_.emplace(offset, length);
  return offset;
}

void FynDiskCache::giveBack(Extents::iterator extent) {
  const auto endOf = [](const auto& e) { return e.first + static_cast<std::int64_t>(e.second); };
  // The node changes maps without an allocation. With 0 to 4 and 8 to 12 free, giving back 4 to 8
  // makes first 4 to 12, then 0 to 12. The follower is joined first because `added` itself goes
  // when its predecessor takes it in.
  const auto added = free_.insert(used_.extract(extent)).position;
  if (const auto next = std::next(added); next != free_.end() && endOf(*added) == next->first) {
    added->second += next->second;
    free_.erase(next);
  }
  if (added == free_.begin()) return;
  if (const auto previous = std::prev(added); endOf(*previous) == added->first) {
    previous->second += added->second;
    free_.erase(added);
  }
}

std::int64_t FynDiskCache::write(const void* data, std::size_t length) {
  FynDiskCache* cache = own();
  if (!cache || length == 0) return -1;
  const std::int64_t offset = cache->take(length);
  if (VykMsg* message = cache->file_->write(offset, data, length)) {
    VykReportTrouble(message);
    sMessage(fynInternal, 1229, length);
    cache->giveBack(cache->used_.find(offset));
    return -1;
  }
  return offset;
}

std::size_t FynDiskCache::read(std::int64_t offset, void* buffer, std::size_t length) {
  FynDiskCache* cache = own();
  if (!cache) {
    sMessage(fynInternal, 1266);
    return 0;
  }
  const auto extent = cache->used_.find(offset);
  if (extent == cache->used_.end()) return 0;
  if (VykMsg* message = cache->file_->read(offset, buffer, std::min(length, extent->second))) {
    VykReportTrouble(message);
    sMessage(fynInternal, 1231, offset);
    sMessage(fynInternal, 1232, extent->second);
    return 0;
  }
  // The length of the extent, also when the buffer was shorter: two bytes asked of an extent of
  // six give 6.
  return extent->second;
}

bool FynDiskCache::rewrite(std::int64_t offset, const void* data, std::size_t length) {
  FynDiskCache* cache = own();
  if (!cache) return false;
  const auto extent = cache->used_.find(offset);
  if (extent == cache->used_.end() || extent->second < length) return false;
  if (VykMsg* message = cache->file_->write(offset, data, length)) {
    VykReportTrouble(message);
    sMessage(fynInternal, 1235, length);
    sMessage(fynInternal, 1234, offset);
    return false;
  }
  return true;
}

bool FynDiskCache::free(std::int64_t offset) {
  FynDiskCache* cache = own();
  if (!cache) return false;
  const auto extent = cache->used_.find(offset);
  if (extent == cache->used_.end()) return false;
  cache->giveBack(extent);
  return true;
}
