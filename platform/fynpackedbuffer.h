// FynPackedBuffer: the cursor through which every stored header and record is written and read.
//
//   u8, u16, u32, i32   big-endian
//   offset5             u8 with the sign (bit 7) and bits 32 to 38 of the magnitude; u32 with the others
//   string              u32 count, then the bytes
//
// The memory is the caller's. An access that does not fit clears `ok`, and from then on every access is
// refused: a whole record is read or written without tests and tested once at the end. A refused read leaves
// its target alone.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <span>
#include <string>
#include <string_view>

#include "platform/vykfileoffset.h"
#include "platform/vykstring.h"

class FynPackedBuffer {
 public:
  FynPackedBuffer() = default;
  FynPackedBuffer(void* memory, std::size_t size) : base_(static_cast<unsigned char*>(memory)), size_(size) {}
  // Over a vector, an array or a span of bytes; over constant ones for reading only.
  template <typename Bytes>
  requires std::convertible_to<Bytes&, std::span<const unsigned char>>
  explicit FynPackedBuffer(Bytes& bytes)
      : FynPackedBuffer(const_cast<unsigned char*>(std::data(bytes)), std::size(bytes)) {}

  bool ok() const { return ok_; }
  // For a reader that finds a stored value which cannot be.
  void fail() { ok_ = false; }
  std::size_t cursor() const { return cursor_; }
  std::size_t left() const { return size_ - cursor_; }
  void seek(std::size_t target) { cursor_ = std::min(target, size_); }

  // The next `count` bytes, with the cursor moved past them; null when they are refused.
  unsigned char* take(std::size_t count) {
    if (count > size_ - cursor_) ok_ = false;
    if (!ok_ || !base_) return nullptr;
    unsigned char* bytes = base_ + cursor_;
    cursor_ += count;
    return bytes;
  }

 private:
  unsigned char* base_ = nullptr;
  std::size_t size_ = 0;
  std::size_t cursor_ = 0;
  bool ok_ = true;
};

template <typename Number>
FynPackedBuffer& qoPackPutNumber(FynPackedBuffer& buffer, Number value) {
  if (unsigned char* bytes = buffer.take(sizeof value)) {
    for (std::size_t i = sizeof value; i-- > 0; value = static_cast<Number>(value >> 4 >> 4)) {
      bytes[i] = static_cast<unsigned char>(value);
    }
  }
  return buffer;
}

template <typename Number>
FynPackedBuffer& qoPackGetNumber(FynPackedBuffer& buffer, Number& value) {
  if (const unsigned char* bytes = buffer.take(sizeof value)) {
    std::uint32_t result = 0;
    for (std::size_t i = 0; i < sizeof value; ++i) result = result << 8 | bytes[i];
    value = static_cast<Number>(result);
  }
  return buffer;
}

inline constexpr auto& qoPackPutU8 = qoPackPutNumber<std::uint8_t>;
inline constexpr auto& qoPackPutU16 = qoPackPutNumber<std::uint16_t>;
inline constexpr auto& qoPackPutU32 = qoPackPutNumber<std::uint32_t>;
inline constexpr auto& qoPackGetU8 = qoPackGetNumber<std::uint8_t>;
inline constexpr auto& qoPackGetU16 = qoPackGetNumber<std::uint16_t>;
inline constexpr auto& qoPackGetU32 = qoPackGetNumber<std::uint32_t>;
inline constexpr auto& qoPackGetI32 = qoPackGetNumber<std::int32_t>;

inline FynPackedBuffer& qoPackPutBytes(FynPackedBuffer& buffer, const void* source, std::size_t count) {
  unsigned char* bytes = buffer.take(count);
  if (bytes && count > 0) std::memcpy(bytes, source, count);
  return buffer;
}

inline FynPackedBuffer& qoPackGetBytes(FynPackedBuffer& buffer, void* target, std::size_t count) {
  const unsigned char* bytes = buffer.take(count);
  if (bytes && count > 0) std::memcpy(target, bytes, count);
  return buffer;
}

// The form holds magnitudes below 2^39; a larger one is refused.
inline FynPackedBuffer& qoPackPutOffset5(FynPackedBuffer& buffer, const VykFileOffset& offset) {
  if (offset.highWord() > 0x7F) buffer.fail();
  qoPackPutU8(buffer, static_cast<std::uint8_t>(offset.highWord() | (offset.negative() ? 0x80 : 0)));
  return qoPackPutU32(buffer, offset.lowWord());
}

inline FynPackedBuffer& qoPackGetOffset5(FynPackedBuffer& buffer, VykFileOffset& offset) {
  std::uint8_t high = 0;
  std::uint32_t low = 0;
  if (!qoPackGetU32(qoPackGetU8(buffer, high), low).ok()) return buffer;
  offset = VykFileOffset(static_cast<std::uint64_t>(high & 0x7F) << 32 | low);
  if (high & 0x80) offset.sign(-1);
  return buffer;
}

inline FynPackedBuffer& qoPackPutString(FynPackedBuffer& buffer, std::string_view text) {
  qoPackPutU32(buffer, static_cast<std::uint32_t>(text.size()));
  return qoPackPutBytes(buffer, text.data(), text.size());
}

// A count above the bytes that are left gives the empty string and clears `ok`; nothing is allocated for it.
inline FynPackedBuffer& qoPackGetString(FynPackedBuffer& buffer, VykString& text) {
  std::uint32_t count = 0;
  qoPackGetU32(buffer, count);
  const unsigned char* bytes = buffer.take(count);
  text = bytes ? VykString(reinterpret_cast<const char*>(bytes), count) : VykString();
  return buffer;
}

inline std::size_t qoPackStringSize(std::string_view text) {
  return 4 + text.size();
}

// A number as the four bytes of a key or a value; and back, false when there are fewer.
inline std::string qoPackedU32(std::uint32_t value) {
  std::string bytes(sizeof value, '\0');
  FynPackedBuffer buffer(bytes.data(), bytes.size());
  qoPackPutU32(buffer, value);
  return bytes;
}

inline bool qoUnpackU32(std::string_view bytes, std::uint32_t& value) {
  FynPackedBuffer buffer(const_cast<char*>(bytes.data()), bytes.size());
  return qoPackGetU32(buffer, value).ok();
}
