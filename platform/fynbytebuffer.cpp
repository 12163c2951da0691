/*
 * Keeps a growing run of bytes in a block from the library's allocator. What adds bytes goes
 * through grow(), which relies on reserve() to resize the block, and the length stays within the
 * capacity. When memory runs out, reserve() leaves the block and its contents as they were.
 */
#include "platform/fynbytebuffer.h"

#include <algorithm>
#include <cstring>

FynByteBuffer::FynByteBuffer(std::size_t capacity, unsigned char fill) {
  reserve(std::max<std::size_t>(capacity, 1024));
  if (data_) std::memset(data_.get(), fill, capacity_);
}

FynByteBuffer::FynByteBuffer(std::string_view bytes) {
  reserve(bytes.empty() ? 32 : bytes.size());
  append(bytes);
}

FynByteBuffer::FynByteBuffer(const FynByteBuffer& other) {
  reserve(other.capacity_);
  append(other.view());
}

FynByteBuffer& FynByteBuffer::operator=(const FynByteBuffer& other) {
  if (this == &other) return *this;
  length_ = 0;
  append(other.view());
  return *this;
}

void FynByteBuffer::length(std::size_t length) {
  length_ = std::min(length, capacity_);
}

std::size_t FynByteBuffer::reserve(std::size_t n) {
  // A capacity below the length would cut off contents, so it is refused; a smaller one that still
  // holds them is allowed.
  if (n < length_ || n == capacity_) return capacity_;
  if (auto* block = static_cast<unsigned char*>(qoRealloc(data_.get(), n))) {
    // qoRealloc has already dealt with the old block, so its pointer is let go without being freed
    // again.
    static_cast<void>(data_.release());
    data_.reset(block);
    capacity_ = n;
  }
  return capacity_;
}

bool FynByteBuffer::grow(std::size_t length) {
  // Asks for half as much again to keep repeated appends cheap, then for the bare length: from
  // 1000 to 1001 it tries 1500 first.
  return length <= capacity_ || reserve(std::max(length, capacity_ + capacity_ / 2)) >= length ||
         reserve(length) >= length;
}

bool FynByteBuffer::append(std::string_view bytes) {
  if (bytes.empty()) return true;
  if (!grow(length_ + bytes.size())) return false;
  std::memcpy(data_.get() + length_, bytes.data(), bytes.size());
  length_ += bytes.size();
  return true;
}

std::size_t FynByteBuffer::copyOut(void* target, std::size_t most) const {
  return target ? view().copy(static_cast<char*>(target), most) : 0;
}

std::size_t FynByteBuffer::shift(std::ptrdiff_t n) {
  const std::size_t opened = n > 0 ? static_cast<std::size_t>(n) : 0;
  // Negating after the cast also works for the most negative value. On 10 bytes, shift(-3) moves 7
  // to the front and returns 3.
  const std::size_t dropped = n < 0 ? std::min(0 - static_cast<std::size_t>(n), length_) : 0;
  if (opened + dropped == 0 || !grow(length_ + opened)) return 0;
  std::memmove(data_.get() + opened, data_.get() + dropped, length_ - dropped);
  length_ += opened - dropped;
  return opened + dropped;
}

std::size_t FynByteBuffer::strip(VykString::StripType type, const char* set) {
  // A given set includes its closing null, so null bytes are stripped as well.
  const std::string_view members = set ? std::string_view(set, std::strlen(set) + 1) : " \t\n\v\f\r";
  const std::size_t before = length_;
  // When nothing else is left, npos + 1 wraps to 0 and empties the buffer.
  if (type & VykString::trailing) length_ = view().find_last_not_of(members) + 1;
  if (type & VykString::leading) {
    shift(-static_cast<std::ptrdiff_t>(std::min(view().find_first_not_of(members), length_)));
  }
  return before - length_;
}

std::size_t FynByteBuffer::readFrom(std::FILE* stream, std::size_t most) {
  length_ = 0;
  while (stream && length_ < most) {
    if (length_ == capacity_ && !grow(length_ + 1024)) break;
    const std::size_t got = std::fread(data_.get() + length_, 1, std::min(capacity_, most) - length_, stream);
    if (got == 0) break;
    length_ += got;
  }
  return length_;
}

std::size_t FynByteBuffer::readLine(std::FILE* stream) {
  VykString line;
  line.fileReadLine(stream);
  length_ = 0;
  append(line);
  return length_;
}

std::size_t FynByteBuffer::writeTo(std::FILE* stream) const {
  if (!stream) return 0;
  const std::size_t written = std::fwrite(data_.get(), 1, length_, stream);
  std::fflush(stream);
  return written;
}
