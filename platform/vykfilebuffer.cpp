/*
 * Serves reads and writes from one block of memory that mirrors a stretch of the file, and moves
 * it when a request falls outside. Reads ask `held` first and call `fill` when that is not enough;
 * writes change the block and mark it dirty. Before the window moves, changes its size or is
 * bypassed, `flush` must succeed, because changed bytes exist nowhere but in the block.
 */
#include "platform/vykfilebuffer.h"

#include <algorithm>
#include <cstring>

VykFileBuffer::VykFileBuffer(VykAbsBinaryFile& file, std::size_t size, std::size_t lookBehind) : file_(file) {
  this->size(size, lookBehind);
}

std::string_view VykFileBuffer::held(const VykFileOffset& at) const {
  const std::uint64_t place = at.magnitude() - start_;  // far too large for a position before the window
  if (place >= filled_) return {block_.get(), 0};
  return {block_.get() + place, filled_ - place};
}

VykMsg* VykFileBuffer::fill(const VykFileOffset& at, std::size_t count) {
  if (VykMsg* cause = flush()) return cause;
  // An empty window gets no look-behind, and the bytes asked for come before it: with a size of
  // 1024 and a look-behind of 512, 900 bytes at 1020 leave room for 124, so the window starts at
  // 896.
  const std::size_t room = filled_ == 0 ? 0 : std::min(size_ - std::min(count, size_), lookBehind_);
  start_ = at.magnitude() - std::min<std::uint64_t>(room, at.magnitude());
  filled_ = 0;
  return file_.readUpTo(start_, block_.get(), size_, filled_);
}

VykMsg* VykFileBuffer::view(const VykFileOffset& at, std::size_t count, std::string_view& bytes) {
  bytes = held(at);
  if (!bytes.empty()) return nullptr;
  VykMsg* cause = fill(at, count);
  bytes = held(at);
  return bytes.empty() ? cause : nullptr;
}

VykMsg* VykFileBuffer::read(const VykFileOffset& at, void* buffer, std::size_t count, std::size_t& got) {
  got = 0;
  VykMsg* cause = nullptr;
  std::string_view bytes = held(at);
  if (bytes.size() < count) {
    if (count > size_ || (count == size_ && filled_ > 0)) {
      // The file is read directly and the window stays, so pending changes have to be in the file
      // first.
      cause = flush();
      return cause ? cause : file_.read(at, buffer, count, got);
    }
    cause = fill(at, count);
    bytes = held(at);
  }
  got = std::min(count, bytes.size());
  std::memcpy(buffer, bytes.data(), got);
  // A failure behind the bytes asked for does not count.
  if (got == count) return nullptr;
  return cause ? cause : VykError(VYK_EOF, file_.name());
}

VykMsg* VykFileBuffer::write(const VykFileOffset& at, const void* buffer, std::size_t count,
                             std::size_t& done) {
  done = 0;
  std::uint64_t place = at.magnitude() - start_;
  const bool inside = place <= filled_ && count <= filled_ - place;
  const bool appends = place == filled_ && count <= size_ - filled_;
  // The window has no gaps: a write lies within it or begins exactly at its end, else a new window
  // starts.
  if (!inside && !appends) {
    if (VykMsg* cause = flush()) return cause;
    discard();
    if (count > size_) return file_.write(at, buffer, count, done);
    start_ = at.magnitude();
    place = 0;
  }
  std::memcpy(block_.get() + place, buffer, count);
  filled_ = std::max(filled_, static_cast<std::size_t>(place) + count);
  dirty_ = true;
  done = count;
  return nullptr;
}

VykMsg* VykFileBuffer::flush() {
  if (!dirty_) return nullptr;
  if (VykMsg* cause = file_.write(start_, block_.get(), filled_)) return cause;
  dirty_ = false;
  return nullptr;
}

VykMsg* VykFileBuffer::size(std::size_t size, std::size_t lookBehind) {
  if (VykMsg* cause = flush()) return cause;
  lookBehind_ = lookBehind;
  size = std::max<std::size_t>(size, 1);
  if (size != size_) {
    block_ = std::make_unique_for_overwrite<char[]>(size);
    size_ = size;
    discard();
  }
  return nullptr;
}
