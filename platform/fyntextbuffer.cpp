/*
 * Holds bytes in one block and routes every growing write through grow, which asks for room before
 * a byte is changed, so a refusal leaves text and position alone. Two sizes are kept apart: the
 * capacity, which is reported and bounds the length, and the room, the real size of the block.
 * maxLength_ also records ownership: below 1 the memory is the caller's, and outgrowing it copies
 * the text to a block that the buffer owns. Reading, searching and taking tokens share one
 * position.
 */
#include "platform/fyntextbuffer.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

#include "platform/fynallocator.h"

namespace {

constexpr std::int32_t borrowed = -1;
// The highest multiple of 16 in a signed 32-bit number, 2147483632. Sizes are compared with it in
// 64 bits, before they are narrowed.
constexpr std::int64_t largest = FynTextBuffer::unlimited & ~15;

std::int64_t roundUp(std::int64_t n) {
  return (n + 15) & ~std::int64_t{15};
}

// strchr counts the terminator as part of its string, which is why a zero byte is found in every
// set.
bool isIn(const char* set, char byte) {
  return std::strchr(set ? set : " \t\n\v\r\f", byte) != nullptr;
}

}  // namespace

FynTextBuffer::FynTextBuffer(std::int32_t capacity, std::int32_t maxLength) : maxLength_(maxLength) {
  if (capacity > 0) reserve(capacity);
}

FynTextBuffer::FynTextBuffer(const void* bytes, std::int32_t count, std::int32_t maxLength)
    : maxLength_(maxLength) {
  assign(bytes, count);
}

FynTextBuffer::FynTextBuffer(std::string_view text) : maxLength_(unlimited) {
  assign(text);
}

// Copies the text alone: the position starts at 0 and the capacity is fitted to the length. The
// copy of a borrowed buffer has its own block, so it must not inherit the mark for borrowed, or
// the block would never be freed.
FynTextBuffer::FynTextBuffer(const FynTextBuffer& other)
    : FynTextBuffer(other.data_, other.length_, other.owns() ? other.maxLength_ : unlimited) {}

FynTextBuffer::FynTextBuffer(FynTextBuffer&& other) noexcept : maxLength_(unlimited) {
  swap(other);
}

FynTextBuffer& FynTextBuffer::operator=(FynTextBuffer other) noexcept {
  swap(other);
  return *this;
}

FynTextBuffer::~FynTextBuffer() {
  if (owns()) qoFree(data_);
}

void FynTextBuffer::position(std::int32_t position) {
  position_ = std::clamp(position, 0, length_);
}

void FynTextBuffer::length(std::int32_t length) {
  length_ = std::clamp(length, 0, capacity_);
  position(position_);
}

// Gives the text a block of its own with that room.
VykMsg* FynTextBuffer::move(std::int32_t room) {
  // Borrowed memory must not reach the allocator, so null asks for a fresh block and the text is
  // copied by hand. On failure no field has changed.
  auto* block = static_cast<char*>(qoRealloc(owns() ? data_ : nullptr, static_cast<std::size_t>(room)));
  if (!block) return VykError(VYK_MEMORY);
  if (!owns()) {
    if (length_ > 0) std::memcpy(block, data_, static_cast<std::size_t>(length_));
    maxLength_ = unlimited;
  }
  data_ = block;
  room_ = room;
  return nullptr;
}

VykMsg* FynTextBuffer::reserve(std::int32_t n) {
  const std::int64_t wanted = roundUp(std::max(n, length_));
  if (wanted == capacity_) return nullptr;
  if (wanted > largest) return VykError(VYK_MEMORY);
  // A block is replaced when it is too small or more than twice what is wanted; in between, only
  // the reported capacity changes. With a room of 1008, asking for 5 wants 16, which is below 504,
  // so the block is replaced.
  if (!owns() || wanted > room_ || wanted < room_ / 2) {
    if (VykMsg* message = move(static_cast<std::int32_t>(wanted))) return message;
  }
  capacity_ = static_cast<std::int32_t>(wanted);
  return nullptr;
}

// Makes room for a text of that length.
VykMsg* FynTextBuffer::grow(std::int64_t length) {
  if (length <= capacity_) return nullptr;
  const std::int64_t wanted = roundUp(length);
  if (wanted > largest) return VykError(VYK_MEMORY);
  if (!owns() || wanted > room_) {
    // Half as much again as the old room, so that many small writes cause few moves. With a room
    // of 48, a length of 49 wants 64, but the block gets 72 rounded up to 80; a later length of 80
    // needs no move.
    const std::int64_t generous =
        std::min(largest, roundUp(std::max(wanted, std::int64_t{room_} + room_ / 2)));
    if (VykMsg* message = move(static_cast<std::int32_t>(generous))) return message;
  }
  capacity_ = static_cast<std::int32_t>(wanted);
  return nullptr;
}

VykMsg* FynTextBuffer::assign(std::string_view text) {
  if (VykMsg* message = grow(static_cast<std::int64_t>(text.size()))) return message;
  // The text may be part of this buffer. Such a part is no longer than the capacity, so grow has
  // left the block in place, and memmove allows the overlap.
  if (!text.empty()) std::memmove(data_, text.data(), text.size());
  length_ = static_cast<std::int32_t>(text.size());
  position_ = 0;
  return nullptr;
}

void FynTextBuffer::borrow(char* data, std::int32_t count) {
  if (owns()) qoFree(data_);
  data_ = data;
  length_ = capacity_ = room_ = count;
  position_ = 0;
  maxLength_ = borrowed;
}

char* FynTextBuffer::release() {
  // Borrowed memory is not the buffer's to give away, so the text first moves to its own block.
  if (!owns() && move(room_)) return nullptr;
  char* block = std::exchange(data_, nullptr);
  capacity_ = length_ = position_ = room_ = 0;
  return block;
}

VykMsg* FynTextBuffer::put(std::string_view text) {
  if (text.empty()) return nullptr;
  const char* source = text.data();
  const std::less<> before;
  // Growing may move the block and leave `source` dangling, so a text from this buffer is
  // remembered as an offset. std::less orders pointers into different blocks too, which a plain <
  // does not promise.
  const bool own = !before(source, data_) && before(source, data_ + length_);
  const std::ptrdiff_t at = own ? source - data_ : 0;
  if (VykMsg* message = grow(length_ + static_cast<std::int64_t>(text.size()))) return message;
  std::memmove(data_ + position_, own ? data_ + at : source, text.size());
  position_ += static_cast<std::int32_t>(text.size());
  length_ = std::max(length_, position_);
  return nullptr;
}

FynTextBuffer& FynTextBuffer::putWord(std::uint16_t word) {
  const char bytes[] = {static_cast<char>(word & 0xFF), static_cast<char>(word >> 8)};
  put(bytes, 2);
  return *this;
}

FynTextBuffer& FynTextBuffer::putString(std::string_view text) {
  put(text);
  return *this;
}

VykMsg* FynTextBuffer::fill(std::int32_t count, char byte) {
  if (count < 1) return nullptr;
  if (VykMsg* message = grow(std::int64_t{position_} + count)) return message;
  std::memset(data_ + position_, byte, static_cast<std::size_t>(count));
  length_ = std::max(length_, position_ + count);
  return nullptr;
}

VykMsg* FynTextBuffer::replace(std::int32_t at, std::int32_t count, std::string_view with) {
  at = std::clamp(at, 0, length_);
  count = std::clamp(count, 0, length_ - at);
  const std::int64_t length = std::int64_t{length_} - count + static_cast<std::int64_t>(with.size());
  if (VykMsg* message = grow(length)) return message;
  if (length > 0) {
    char* const place = data_ + at;
    // The tail moves before `with` is written over its old place. Replacing 2 bytes at 1 of
    // "abcdef" by "xyz" takes "def" from 3 to 4, then fills 1 to 3.
    std::memmove(place + with.size(), place + count, static_cast<std::size_t>(length_ - at - count));
    if (!with.empty()) std::memcpy(place, with.data(), with.size());
  }
  length_ = static_cast<std::int32_t>(length);
  position(position_);
  return nullptr;
}

std::int32_t FynTextBuffer::strip(VykString::StripType type, const char* set) {
  const std::int32_t before = length_;
  while ((type & VykString::trailing) && length_ > 0 && isIn(set, data_[length_ - 1])) --length_;
  std::int32_t leading = 0;
  while ((type & VykString::leading) && leading < length_ && isIn(set, data_[leading])) ++leading;
  if (leading > 0) erase(0, leading);
  position(position_);
  return before - length_;
}

VykMsg* FynTextBuffer::justify(std::int32_t width, char pad, bool trim) {
  if (length_ < width) return replace(0, 0, VykString(pad, static_cast<std::size_t>(width - length_)));
  // Only pads beyond the width may go: "00012" with a width of 3 has a surplus of 2 and becomes
  // "012".
  const std::int32_t surplus = trim ? length_ - width : 0;
  std::int32_t pads = 0;
  while (pads < surplus && data_[pads] == pad) ++pads;
  return erase(0, pads);
}

std::int32_t FynTextBuffer::read(void* target, std::int32_t most) {
  const std::int32_t count = std::clamp(most, 0, length_ - position_);
  if (count > 0) std::memcpy(target, data_ + position_, static_cast<std::size_t>(count));
  position_ += count;
  return count;
}

bool FynTextBuffer::getWord(std::uint16_t& word) {
  unsigned char bytes[2];
  if (length_ - position_ < 2) return false;
  read(bytes, 2);
  word = static_cast<std::uint16_t>(bytes[0] | bytes[1] << 8);
  return true;
}

VykString FynTextBuffer::getCString() {
  const std::string_view rest = view().substr(static_cast<std::size_t>(position_));
  const VykString text(rest.substr(0, rest.find('\0')));
  position_ += static_cast<std::int32_t>(text.length());
  return text;
}

std::int32_t FynTextBuffer::findByte(char byte) {
  return findBytes({&byte, 1});
}

std::int32_t FynTextBuffer::findBytes(std::string_view bytes) {
  const std::size_t found = view().find(bytes, static_cast<std::size_t>(position_));
  const bool none = bytes.empty() || found == std::string_view::npos;
  position_ = none ? length_ : static_cast<std::int32_t>(found);
  return none ? -1 : position_;
}

std::int32_t FynTextBuffer::findUnescaped(char byte, char escape) {
  for (; position_ < length_; ++position_) {
    if (data_[position_] == byte) return position_;
    // Passes the escape here and the byte behind it in the loop's own step. An escape at the end
    // carries the position too far, hence the reset after the loop.
    if (data_[position_] == escape) ++position_;
  }
  position_ = length_;
  return -1;
}

std::int32_t FynTextBuffer::skip(const char* set) {
  const std::int32_t start = position_;
  while (position_ < length_ && isIn(set, data_[position_])) ++position_;
  return position_ - start;
}

bool FynTextBuffer::match(std::string_view text) {
  skip();
  if (!view().substr(static_cast<std::size_t>(position_)).starts_with(text)) return false;
  position_ += static_cast<std::int32_t>(text.size());
  return true;
}

std::int32_t FynTextBuffer::nextToken(VykString& token, const char* delimiters, char quote, char escape) {
  token = {};
  skip(delimiters);
  const bool quoted = position_ < length_ && data_[position_] == quote;
  const std::int32_t start = position_ += quoted;
  for (; position_ < length_; ++position_) {
    if (data_[position_] == escape) {
      ++position_;
    } else if (quoted ? data_[position_] == quote : isIn(delimiters, data_[position_])) {
      break;
    }
  }
  // An escape as the last byte has stepped past the end. The position must be back in the text
  // before the open quote is detected and the token's length is taken.
  position_ = std::min(position_, length_);
  if (quoted && position_ == length_) return 0;
  token = VykString(data_ + start, static_cast<std::size_t>(position_ - start));
  // Passes the closing quote; the delimiter behind an unquoted token is left for the next call.
  position_ += quoted;
  return static_cast<std::int32_t>(token.length());
}
