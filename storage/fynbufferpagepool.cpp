/*
 * Moves the bytes of pages between callers and a file by way of whole blocks, held in a map by
 * their place in the file. A small page has its block loaded first; for a large one the file is
 * read and the held blocks are laid over the result. When the limit is reached, `add` flushes and
 * forgets everything before it takes another block, so a Block pointer must not be used beyond the
 * next `add` or `load`.
 */
#include "storage/fynbufferpagepool.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "resources/iss.h"

VykMsg* FynBufferPagePool::get(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset,
                               void* target, std::uint32_t length, std::size_t& got) {
  const std::uint64_t from = page.offset.magnitude() + offset, to = from + length;
  auto* const bytes = static_cast<unsigned char*>(target);
  if (sharesBlock(page)) {
    Block* block = nullptr;
    if (from % blockSize_ + length > blockSize_) return VykError(ISS_ENDOF_PAGE);
    if (VykMsg* cause = load(file, from - from % blockSize_, block)) return VykError(cause, ISS_POOL_FULL);
    std::memcpy(bytes, block->data.get() + from % blockSize_, length);
    got = length;
    return nullptr;
  }
  if (VykMsg* cause = file.read(from, target, length, got)) return cause;
  // Some of it may not have been written yet.
  for (auto next = blocks_.lower_bound(from - std::min<std::uint64_t>(from, blockSize_));
       next != blocks_.end() && next->first < to; ++next) {
    // The search began up to a block early, as a block that starts before `from` may reach into
    // the range: with blocks of 4096 and from = 6000, the one at 4096 supplies bytes 6000 to 8191.
    // One that merely touches the range gives a length of 0.
    const std::uint64_t start = std::max(from, next->first), end = std::min(to, next->first + blockSize_);
    std::memcpy(bytes + (start - from), next->second.data.get() + (start - next->first), end - start);
  }
  return nullptr;
}

VykMsg* FynBufferPagePool::put(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset,
                               const void* source, std::uint32_t length, std::size_t& done) {
  const std::uint64_t from = page.offset.magnitude() + offset;
  const auto* const bytes = static_cast<const unsigned char*>(source);
  if (blockSize_ == 0) return file.write(from, source, length, done);
  // Each pass handles what lies in one block: 10000 bytes at 6000 with blocks of 4096 go as 2192,
  // 4096 and 3712.
  for (done = 0; done < length;) {
    const std::uint64_t inBlock = (from + done) % blockSize_, place = from + done - inBlock;
    const std::size_t count = std::min<std::size_t>(length - done, blockSize_ - inBlock);
    const auto found = blocks_.find(place);
    Block* block = found == blocks_.end() ? nullptr : &found->second;
    VykMsg* cause = nullptr;
    // A block that is overwritten as a whole need not be read first.
    if (!block && count == blockSize_) {
      cause = add(file, place, std::make_unique_for_overwrite<unsigned char[]>(blockSize_), block);
    } else if (!block && sharesBlock(page)) {
      cause = load(file, place, block);
    }
    if (cause) return VykError(cause, ISS_POOL_FULL);
    // A held block has to take the bytes even for a large page; written past it, they would be
    // hidden from `get` and overwritten by a flush of the block.
    if (block) {
      std::memcpy(block->data.get() + inBlock, bytes + done, count);
      block->changed = true;
    } else if (VykMsg* failure = file.write(from + done, bytes + done, count)) {
      return failure;
    }
    done += count;
  }
  return nullptr;
}

VykMsg* FynBufferPagePool::flush(VykAbsBinaryFile& file) {
  constexpr std::size_t most = 256 * 1024;
  std::vector<unsigned char> together;
  for (auto next = blocks_.begin(); next != blocks_.end();) {
    const std::uint64_t start = next->first;
    together.clear();
    // A run ends at a block that is unchanged or not adjacent, or when 256 KB are reached. That is
    // tested before a block is appended, so a run can exceed it by less than one block.
    while (next != blocks_.end() && next->second.changed && next->first == start + together.size() &&
           together.size() < most) {
      const unsigned char* const data = next->second.data.get();
      together.insert(together.end(), data, data + blockSize_);
      ++next;
    }
    if (together.empty()) {
      ++next;
    } else if (VykMsg* cause = file.write(start, together.data(), together.size())) {
      return cause;
    }
  }
  // A failed write returns before this, so the blocks stay marked and a later flush writes them
  // again.
  reset();
  return nullptr;
}

VykMsg* FynBufferPagePool::add(VykAbsBinaryFile& file, std::uint64_t place, Bytes data, Block*& block) {
  if (blocks_.size() >= limit_) {
    if (VykMsg* cause = flush(file)) return cause;
  }
  block = &blocks_[place];
  block->data = std::move(data);
  return nullptr;
}

VykMsg* FynBufferPagePool::load(VykAbsBinaryFile& file, std::uint64_t place, Block*& block) {
  if (const auto found = blocks_.find(place); found != blocks_.end()) {
    block = &found->second;
    return nullptr;
  }
  Bytes data = std::make_unique_for_overwrite<unsigned char[]>(blockSize_);
  std::size_t got = 0;
  if (VykMsg* cause = file.readUpTo(place, data.get(), blockSize_, got)) return cause;
  if (got == 0) return VykError(VYK_EOF, file.name());
  // The last block of a file may be cut short.
  std::fill(data.get() + got, data.get() + blockSize_, static_cast<unsigned char>(0));
  return add(file, place, std::move(data), block);
}
