#include "storage/fynbufferpagepool.h"

#include <algorithm>
#include <cstring>

#include "resources/iss.h"

VykMsg* FynBufferPagePool::get(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset,
                               void* target, std::uint32_t length, std::size_t& got) {
  if (!isBuffered(page)) return file.read(page.offset + offset, target, length, got);
  PageBuffer* buffer = nullptr;
  unsigned char* bytes = nullptr;
  if (VykMsg* cause = locate(file, page, offset, length, buffer, bytes)) return cause;
  std::memcpy(target, bytes, length);
  got = length;
  return nullptr;
}

VykMsg* FynBufferPagePool::put(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset,
                               const void* source, std::uint32_t length, std::size_t& done) {
  if (!isBuffered(page)) return file.write(page.offset + offset, source, length, done);
  PageBuffer* buffer = nullptr;
  unsigned char* bytes = nullptr;
  if (VykMsg* cause = locate(file, page, offset, length, buffer, bytes)) return cause;
  std::memcpy(bytes, source, length);
  done = length;
  buffer->changed = true;
  return nullptr;
}

VykMsg* FynBufferPagePool::flush(VykAbsBinaryFile& file) {
  for (PageBuffer& buffer : buffers_) {
    if (VykMsg* cause = buffer.flush(file)) return cause;
    buffer.clear();
  }
  return nullptr;
}

void FynBufferPagePool::reset() {
  for (PageBuffer& buffer : buffers_) buffer.clear();
}

VykMsg* FynBufferPagePool::PageBuffer::flush(VykAbsBinaryFile& file) {
  if (!changed) return nullptr;
  if (VykMsg* cause = file.write(block, data.data(), data.size())) return cause;
  changed = false;
  return nullptr;
}

VykMsg* FynBufferPagePool::locate(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset,
                                  std::uint32_t length, PageBuffer*& buffer, unsigned char*& bytes) {
  const auto place = static_cast<std::uint32_t>(page.offset.magnitude() % blockSize_) + offset;
  if (place + length > blockSize_) return VykError(ISS_ENDOF_PAGE);
  const VykFileOffset block = page.offset + offset - place;
  const auto found = std::ranges::find(buffers_, block, &PageBuffer::block);
  if (found != buffers_.end()) {
    buffer = &*found;
  } else if (VykMsg* cause = load(file, block, buffer)) {
    return VykError(cause, ISS_POOL_FULL);
  }
  ++buffer->uses;
  bytes = buffer->data.data() + place;
  return nullptr;
}

VykMsg* FynBufferPagePool::load(VykAbsBinaryFile& file, const VykFileOffset& block, PageBuffer*& buffer) {
  if (buffers_.size() < limit_) {
    buffer = &buffers_.emplace_back();
    buffer->data.resize(blockSize_);
  } else {
    buffer = &*std::ranges::min_element(buffers_, {}, &PageBuffer::uses);
    if (VykMsg* cause = buffer->flush(file)) return cause;
    buffer->clear();
  }
  std::size_t got = 0;
  if (VykMsg* cause = file.readUpTo(block, buffer->data.data(), blockSize_, got)) return cause;
  if (got == 0) return VykError(VYK_EOF, file.name());
  // The last block of a file may be cut short.
  std::fill(buffer->data.begin() + static_cast<std::ptrdiff_t>(got), buffer->data.end(),
            static_cast<unsigned char>(0));
  buffer->block = block;
  return nullptr;
}
