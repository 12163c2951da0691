/*
 * Keeps count_ in step with the bits, so that count() on a run needs no scan: single changes
 * adjust it, changes to the whole run set or recompute it. In the virtual set, test, set and unset
 * reach a number's chunk through locate, which remembers its last hit in current_. That pointer
 * leads into chunks_, so whatever erases a chunk must reset it. unset drops a chunk with its last
 * bit, while clearAll and andWith leave empty chunks in place.
 */
#include "storage/fynbitstring.h"

#include <algorithm>
#include <bit>

#include "platform/fynerrorhandler.h"

void FynBitString::set(std::uint32_t n) {
  // The test must come before the write, or a new bit would look set already and go uncounted.
  count_ += !test(n);
  bytes_[(n - first_) / 8] |= mask(n);
}

void FynBitString::clear(std::uint32_t n) {
  count_ -= test(n);
  bytes_[(n - first_) / 8] &= static_cast<unsigned char>(~mask(n));
}

void FynBitString::setAll() {
  std::fill(bytes_.begin(), bytes_.end(), 0xFF);
  count_ = bits();
}

void FynBitString::clearAll() {
  std::fill(bytes_.begin(), bytes_.end(), 0);
  count_ = 0;
}

void FynBitString::orWith(const FynBitString& other) {
  for (std::size_t i = 0; i < bytes_.size(); ++i) bytes_[i] |= other.bytes_[i];
  // Shared bits rule out adding the two counts: 0x03 or 0x06 gives 0x07, which is three bits and
  // not four.
  countBits();
}

void FynBitString::andWith(const FynBitString& other) {
  for (std::size_t i = 0; i < bytes_.size(); ++i) bytes_[i] &= other.bytes_[i];
  countBits();
}

void FynBitString::countBits() {
  count_ = 0;
  for (unsigned char byte : bytes_) count_ += static_cast<std::uint32_t>(std::popcount(byte));
}

// current_ stays null in the copy, since the other's pointer leads into the other's map.
FynVirtualBitStrings::FynVirtualBitStrings(const FynVirtualBitStrings& other)
    : FynObject(other), chunkBytes_(other.chunkBytes_), chunks_(other.chunks_) {}

// With chunks of 4 bytes, number 70 belongs to the chunk at 64, as 70 - 70 % 32 = 64. Map nodes
// stay put when others are inserted, so current_ outlives that.
FynBitString* FynVirtualBitStrings::locate(std::uint32_t n) const {
  const std::uint32_t start = chunkStart(n);
  if (current_ && current_->first() == start) return current_;
  const auto found = chunks_.find(start);
  if (found == chunks_.end()) return nullptr;
  return current_ = const_cast<FynBitString*>(&found->second);
}

bool FynVirtualBitStrings::test(std::uint32_t n) const {
  const FynBitString* chunk = locate(n);
  return chunk && chunk->test(n);
}

bool FynVirtualBitStrings::set(std::uint32_t n) {
  FynBitString* chunk = locate(n);
  if (!chunk) {
    const std::uint32_t start = chunkStart(n);
    chunk = current_ = &chunks_.try_emplace(start, errHandler(), chunkBytes_, start).first->second;
  }
  if (chunk->test(n)) {
    errHandler()->internal(3142, n);
    return false;
  }
  chunk->set(n);
  return true;
}

bool FynVirtualBitStrings::unset(std::uint32_t n) {
  FynBitString* chunk = locate(n);
  if (!chunk) {
    errHandler()->internal(3143, n);
    return false;
  }
  chunk->clear(n);
  if (chunk->count() == 0) {
    chunks_.erase(chunk->first());
    // locate left current_ pointing at the chunk that was just erased.
    current_ = nullptr;
  }
  return true;
}

std::uint32_t FynVirtualBitStrings::count() const {
  std::uint32_t sum = 0;
  for (const auto& [start, chunk] : chunks_) sum += chunk.count();
  return sum;
}

void FynVirtualBitStrings::setAll() {
  for (auto& [start, chunk] : chunks_) chunk.setAll();
}

void FynVirtualBitStrings::clearAll() {
  for (auto& [start, chunk] : chunks_) chunk.clearAll();
}

void FynVirtualBitStrings::orWith(const FynVirtualBitStrings& other) {
  for (const auto& [start, theirs] : other.chunks_) {
    // Both sides need the same chunk size, or the starts and byte counts would not match.
    const auto [ours, added] = chunks_.try_emplace(start, theirs);
    if (!added) ours->second.orWith(theirs);
  }
}

void FynVirtualBitStrings::andWith(const FynVirtualBitStrings& other) {
  for (auto& [start, chunk] : chunks_) {
    const auto theirs = other.chunks_.find(start);
    if (theirs != other.chunks_.end()) {
      chunk.andWith(theirs->second);
    } else {
      chunk.clearAll();
    }
  }
}

std::unique_ptr<FynVirtualBitStrings> FynVirtualBitStrings::orBits(const FynVirtualBitStrings& other) const {
  if (chunks_.empty() || other.chunks_.empty()) return nullptr;
  auto result = std::make_unique<FynVirtualBitStrings>(*this);
  if (result) result->orWith(other);
  return result;
}

std::unique_ptr<FynVirtualBitStrings> FynVirtualBitStrings::andBits(const FynVirtualBitStrings& other) const {
  if (chunks_.empty() || other.chunks_.empty()) return nullptr;
  auto result = std::make_unique<FynVirtualBitStrings>(errHandler(), chunkBytes_);
  if (!result) return nullptr;
  for (const auto& [start, chunk] : chunks_) {
    // A chunk that one side lacks could contribute nothing. With 4-byte chunks, {1, 40} and {2,
    // 100} share the chunk at 0, where 0x02 and 0x04 give 0: the result has no bits but is not
    // null.
    if (other.chunks_.contains(start)) result->chunks_.emplace(start, chunk);
  }
  result->andWith(other);
  return result;
}
