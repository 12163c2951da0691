// FynTextBuffer: the growable buffer that carries text between the parts of the engine and to the
// application.
//
// It holds bytes, of which `length` are the text, and a position at which reading, writing and searching
// begin: 0 <= position <= length <= capacity, whatever is set. It knows no encoding and keeps no zero byte at
// the end. It owns its memory, which comes from the library's allocator, or borrows a caller's, which it
// never frees and leaves when it grows.
//
// Sets of bytes, such as delimiters, are texts; a null set stands for the blanks. The zero byte belongs to
// every set.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <utility>

#include "platform/export.h"
#include "platform/vykerror.h"
#include "platform/vykstring.h"

class FYN_EXPORT FynTextBuffer {
 public:
  static constexpr std::int32_t unlimited = 0x7fffffff;

  // Without memory the buffer stays empty.
  explicit FynTextBuffer(std::int32_t capacity = 0, std::int32_t maxLength = unlimited);
  FynTextBuffer(const void* bytes, std::int32_t count, std::int32_t maxLength = unlimited);
  explicit FynTextBuffer(std::string_view text);
  FynTextBuffer(const FynTextBuffer& other);
  FynTextBuffer(FynTextBuffer&& other) noexcept;
  FynTextBuffer& operator=(FynTextBuffer other) noexcept;
  ~FynTextBuffer();
  void swap(FynTextBuffer& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(capacity_, other.capacity_);
    std::swap(length_, other.length_);
    std::swap(position_, other.position_);
    std::swap(maxLength_, other.maxLength_);
    std::swap(room_, other.room_);
  }

  const char* data() const { return data_; }
  char* data() { return data_; }
  std::int32_t length() const { return length_; }
  std::int32_t capacity() const { return capacity_; }
  std::int32_t maxLength() const { return maxLength_; }
  std::int32_t position() const { return position_; }
  std::string_view view() const { return {data_, static_cast<std::size_t>(length_)}; }
  // These keep within bounds.
  void position(std::int32_t position);
  void length(std::int32_t length);
  void clear() { length_ = position_ = 0; }

  // Makes the capacity n, rounded up to a multiple of 16, also when that is less; the text keeps its room.
  VykMsg* reserve(std::int32_t n);
  VykMsg* assign(std::string_view text);
  VykMsg* assign(const void* bytes, std::int32_t count) { return assign(piece(bytes, count)); }
  // Takes the bytes from `from` to before `to` of a longer text. A short piece costs no call.
  VykMsg* assignRange(std::string_view text, std::size_t from, std::size_t to) {
    constexpr std::size_t piece = 16;
    if (to - from > piece || text.size() - from < piece || capacity_ < static_cast<std::int32_t>(piece)) {
      return assign(text.substr(from, to - from));
    }
    std::memmove(data_, text.data() + from, piece);
    length_ = static_cast<std::int32_t>(to - from);
    position_ = 0;
    return nullptr;
  }
  // Uses the caller's memory, with `count` bytes of text.
  void borrow(char* data, std::int32_t count);
  // Gives the block to the caller, who frees it with qoFree, and is empty afterwards.
  char* release();

  // Writing overwrites from the position on and moves it. On a failure nothing changes. The bytes may be the
  // buffer's own.
  VykMsg* put(std::string_view text);
  VykMsg* put(const void* bytes, std::int32_t count) { return put(piece(bytes, count)); }
  FynTextBuffer& putByte(char byte) {
    if (length_ == capacity_ && grow(std::int64_t{length_} + 1)) return *this;
    data_[position_++] = byte;
    length_ = std::max(length_, position_);
    return *this;
  }
  FynTextBuffer& putWord(std::uint16_t word);  // low byte first
  FynTextBuffer& putString(std::string_view text);
  // Copies of a byte from the position on, which stays.
  VykMsg* fill(std::int32_t count, char byte);
  // `with` must not stand in this buffer.
  VykMsg* replace(std::int32_t at, std::int32_t count, std::string_view with);
  VykMsg* erase(std::int32_t at, std::int32_t count) { return replace(at, count, {}); }
  // Drops the bytes of the set at the ends and says how many.
  std::int32_t strip(VykString::StripType type, const char* set = nullptr);
  // Fills up to the width with the pad in front; with `trim` a longer text loses pads at its front, but
  // nothing else.
  VykMsg* justify(std::int32_t width, char pad, bool trim);

  // Reading moves the position. At the end `read` gives 0, and the others false.
  std::int32_t read(void* target, std::int32_t most);
  bool getByte(char& byte) {
    if (position_ == length_) return false;
    byte = data_[position_++];
    return true;
  }
  bool getWord(std::uint16_t& word);
  // Up to a zero byte, on which the position stays.
  VykString getCString();

  // Searching moves the position to what was found, or to the end, and gives the index or -1.
  std::int32_t findByte(char byte);
  std::int32_t findBytes(std::string_view bytes);
  // The next such byte that no escape byte precedes.
  std::int32_t findUnescaped(char byte, char escape);

  std::int32_t skip(const char* set = nullptr);
  // Behind blanks: passes the text when it is there.
  bool match(std::string_view text);
  // The next run of bytes outside the set, or what stands between two quotes; escapes stay in it. Gives its
  // length: 0 when nothing is left, and for a quote that is not closed.
  std::int32_t nextToken(VykString& token, const char* delimiters, char quote, char escape);

 private:
  // A count below 0 is none.
  static std::string_view piece(const void* bytes, std::int32_t count) {
    return {static_cast<const char*>(bytes), static_cast<std::size_t>(std::max(count, 0))};
  }
  bool owns() const { return maxLength_ >= 1; }
  VykMsg* move(std::int32_t room);
  VykMsg* grow(std::int64_t length);

  char* data_ = nullptr;
  std::int32_t capacity_ = 0, length_ = 0, position_ = 0, maxLength_;
  // Of the block: it grows by half again, and `capacity` tells no more than was asked for.
  std::int32_t room_ = 0;
};
