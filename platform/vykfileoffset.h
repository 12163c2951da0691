// VykFileOffset: a position or length in a file, as a sign and a magnitude of 47 bits.
//
// A value type of one word. It differs from a plain integer where stored files depend on it: zero can carry a
// sign (a negative value shifted down to nothing), sorts below plain zero and survives being stored.
#pragma once

#include <compare>
#include <concepts>
#include <cstdint>

#include "platform/export.h"
#include "platform/varint.h"
#include "platform/vykstring.h"

class FYN_EXPORT VykFileOffset {
 public:
  constexpr VykFileOffset() = default;
  template <std::integral Number>
  constexpr VykFileOffset(Number value) {
    *this = fromParts(value < 0,
                      value < 0 ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value));
  }
  // The low word's sign is the sign of the whole; the high part adds its magnitude x 2^32.
  constexpr VykFileOffset(std::int32_t low, std::int16_t high) {
    const auto lowPart = static_cast<std::uint32_t>(low < 0 ? 0 - static_cast<std::uint32_t>(low)
                                                            : static_cast<std::uint32_t>(low));
    const auto highPart = static_cast<std::uint64_t>(high < 0 ? -high : high);
    *this = fromParts(low < 0, highPart << 32 | lowPart);
  }

  constexpr std::uint32_t lowWord() const { return static_cast<std::uint32_t>(word_); }
  // The magnitude above the low word, without the sign.
  constexpr std::uint16_t highWord() const { return static_cast<std::uint16_t>(magnitude() >> 32); }
  constexpr std::uint64_t magnitude() const { return word_ & magnitudeMask; }
  constexpr bool negative() const { return (word_ & signBit) != 0; }
  constexpr std::int64_t value() const {
    return negative() ? -static_cast<std::int64_t>(magnitude()) : static_cast<std::int64_t>(magnitude());
  }
  // The low word with the sign applied.
  explicit constexpr operator std::int32_t() const {
    return static_cast<std::int32_t>(negative() ? 0 - lowWord() : lowWord());
  }

  constexpr int sign() const { return negative() ? -1 : word_ != 0; }
  constexpr int sign(int newSign) {
    word_ = magnitude() | (newSign == -1 ? signBit : 0);
    return sign();
  }
  // Assigns the integer.
  template <std::integral Number>
  constexpr VykFileOffset& operator()(Number value) {
    return *this = VykFileOffset(value);
  }

  constexpr void operator+=(VykFileOffset other) { *this = VykFileOffset(value() + other.value()); }
  constexpr void operator-=(VykFileOffset other) { *this = VykFileOffset(value() - other.value()); }
  constexpr void operator*=(std::int32_t factor) { *this = VykFileOffset(value() * factor); }
  constexpr void operator/=(std::int32_t divisor) { *this = VykFileOffset(value() / divisor); }
  // Shifts move the magnitude and keep the sign.
  constexpr void operator<<=(int count) {
    word_ = (word_ & signBit) | (magnitude() << count & magnitudeMask);
  }
  constexpr void operator>>=(int count) { word_ = (word_ & signBit) | magnitude() >> count; }
  constexpr void operator&=(VykFileOffset other) { *this = fromBits(magnitude() & other.magnitude()); }
  constexpr void operator|=(VykFileOffset other) { *this = fromBits(magnitude() | other.magnitude()); }

  friend constexpr VykFileOffset operator+(VykFileOffset a, VykFileOffset b) { return a += b, a; }
  friend constexpr VykFileOffset operator-(VykFileOffset a, VykFileOffset b) { return a -= b, a; }
  friend constexpr VykFileOffset operator*(VykFileOffset a, std::int32_t factor) { return a *= factor, a; }
  friend constexpr VykFileOffset operator/(VykFileOffset a, std::int32_t divisor) { return a /= divisor, a; }
  friend constexpr std::int32_t operator%(VykFileOffset a, std::int32_t divisor) {
    return static_cast<std::int32_t>(a.value() % divisor);
  }
  friend constexpr VykFileOffset operator<<(VykFileOffset a, int count) { return a <<= count, a; }
  friend constexpr VykFileOffset operator>>(VykFileOffset a, int count) { return a >>= count, a; }
  friend constexpr VykFileOffset operator&(VykFileOffset a, VykFileOffset b) { return a &= b, a; }
  friend constexpr VykFileOffset operator|(VykFileOffset a, VykFileOffset b) { return a |= b, a; }

  friend constexpr bool operator==(VykFileOffset a, VykFileOffset b) { return a.word_ == b.word_; }
  friend constexpr std::strong_ordering operator<=>(VykFileOffset a, VykFileOffset b) {
    if (a.sign() != b.sign()) return a.sign() <=> b.sign();
    return a.negative() ? b.magnitude() <=> a.magnitude() : a.magnitude() <=> b.magnitude();
  }

  // The stored form of variable length: the 48-bit word, its top bit the sign.
  constexpr void get(unsigned char*& cursor) const { qoVarintPut(cursor, word_); }
  // Takes such a form; false when it does not end before `end`.
  bool put(const unsigned char*& cursor, const unsigned char* end) {
    std::uint64_t word = 0;
    if (!qoVarintGet(cursor, end, word)) return false;
    word_ = word & (signBit | magnitudeMask);
    return true;
  }

 private:
  static constexpr std::uint64_t signBit = std::uint64_t{1} << 47;
  static constexpr std::uint64_t magnitudeMask = signBit - 1;

  static constexpr VykFileOffset fromParts(bool negative, std::uint64_t magnitude) {
    VykFileOffset result;
    result.word_ = (magnitude & magnitudeMask) | (negative && (magnitude & magnitudeMask) != 0 ? signBit : 0);
    return result;
  }
  // The low 32 bits count as a signed number.
  static constexpr VykFileOffset fromBits(std::uint64_t bits) {
    return {static_cast<std::int32_t>(static_cast<std::uint32_t>(bits)),
            static_cast<std::int16_t>(bits >> 32)};
  }

  std::uint64_t word_ = 0;
};

FYN_EXPORT VykString decimal(const VykFileOffset& offset);
// In lower case with "0x" in front; the sign is not shown.
FYN_EXPORT VykString hex(const VykFileOffset& offset);
