// The engine's variable-length integers: an unsigned number in 1 to 10 bytes, the value big-endian, the
// length told by the leading one bits of the first byte.
//
//   0xxxxxxx                 7 bits        111110xx + 5 bytes   42 bits
//   10xxxxxx + 1 byte       14 bits        1111110x + 6 bytes   49 bits
//   110xxxxx + 2 bytes      21 bits        11111110 + 7 bytes   56 bits
//   1110xxxx + 3 bytes      28 bits        11111111 + 8 bytes   63 bits
//   11110xxx + 4 bytes      35 bits        11111111 10000000 + 8 bytes   64 bits
//
// The writers choose the shortest form that the table gives (a number of 29 to 32 bits takes 5 bytes), so the
// forms of two numbers compare bytewise in the order of the numbers.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

constexpr std::size_t qoVarintMaxSize = 10;

// Of a number as it lies in memory, and back.
constexpr std::uint64_t qoBigEndian(std::uint64_t value) {
  return std::endian::native == std::endian::big ? value : __builtin_bswap64(value);
}

// A byte for each 7 bits, as a product: this is in the innermost loops.
constexpr std::size_t qoVarintSize(std::uint64_t value) {
  return (9 * static_cast<std::size_t>(std::bit_width(value)) + 64) / 64;
}

// Writes the shortest form and moves the cursor past it; there must be room for it.
constexpr void qoVarintPut(unsigned char*& cursor, std::uint64_t value) {
  const std::size_t size = qoVarintSize(value);
  if (size >= 9) {
    *cursor++ = 0xFF;
    if (size == 10) *cursor++ = 0x80;
    for (int shift = 56; shift >= 0; shift -= 8) *cursor++ = static_cast<unsigned char>(value >> shift);
    return;
  }
  const auto leadingOnes = static_cast<unsigned char>(0xFF00U >> (size - 1));
  for (std::size_t left = size; left-- > 0;) *cursor++ = static_cast<unsigned char>(value >> 8 * left);
  cursor[-static_cast<std::ptrdiff_t>(size)] |= leadingOnes;
}

// The same for a value below 2^56 where there is room for 8 bytes, of which those behind the form become 0:
// without a branch, so the lengths of mixed numbers cost nothing.
inline void qoVarintPutWide(unsigned char*& cursor, std::uint64_t value) {
  const std::size_t size = qoVarintSize(value);
  const std::uint64_t leadingOnes = ~std::uint64_t{1} << (64 - size);
  const std::uint64_t form = qoBigEndian(value << (64 - 8 * size) | leadingOnes);
  std::memcpy(cursor, &form, sizeof form);
  cursor += size;
}

// The length of the form that starts at `cursor`; 0 when it does not end before `end`.
constexpr std::size_t qoVarintSizeAt(const unsigned char* cursor, const unsigned char* end) {
  const auto room = static_cast<std::size_t>(end - cursor);
  if (room == 0) return 0;
  std::size_t size = 1 + static_cast<std::size_t>(std::countl_one(*cursor));
  if (size == 9 && room > 1 && cursor[1] == 0x80) size = 10;
  return size <= room ? size : 0;
}

// Reads one number and moves the cursor past it; false, with nothing changed, when it does not end before
// `end`.
inline bool qoVarintGet(const unsigned char*& cursor, const unsigned char* end, std::uint64_t& value) {
  if (end - cursor >= 8 && *cursor < 0xFF) {
    // All lengths alike, without a branch.
    std::uint64_t form;
    std::memcpy(&form, cursor, sizeof form);
    const int ones = std::countl_one(*cursor);
    value = qoBigEndian(form) << (ones + 1) >> (ones + 1) >> (56 - 8 * ones);
    cursor += ones + 1;
    return true;
  }
  const std::size_t size = qoVarintSizeAt(cursor, end);
  if (size == 0) return false;
  std::uint64_t result = size < 9 ? *cursor & 0xFFU >> size : 0;
  for (std::size_t i = size == 10 ? 2 : 1; i < size; ++i) result = result << 8 | cursor[i];
  value = result;
  cursor += size;
  return true;
}
