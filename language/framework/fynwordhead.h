// FynWordHead: the first 16 bytes of a word, zeros where it is shorter. With it short words compare and hash
// as numbers, without a call and without a branch on their length.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "platform/fyntextbuffer.h"

struct FynWordHead {
  static constexpr std::int32_t size = 16;

  std::uint64_t first = 0, second = 0;

  bool operator==(const FynWordHead&) const = default;
  std::size_t hash() const { return (first ^ std::rotl(second, 29)) * 0x9E3779B97F4A7C15U >> 32; }

  static FynWordHead of(const FynTextBuffer& word) {
    static constexpr auto mask = [] {
      std::array<unsigned char, 2 * size> bytes{};
      std::fill_n(bytes.begin(), size, static_cast<unsigned char>(0xFF));
      return bytes;
    }();
    FynWordHead bytes, kept;
    std::memcpy(&kept, mask.data() + size - std::min(word.length(), size), size);
    if (word.capacity() >= size) {
      std::memcpy(&bytes, word.data(), size);
    } else if (word.length() > 0) {
      std::memcpy(&bytes, word.data(), static_cast<std::size_t>(word.length()));
    }
    return {bytes.first & kept.first, bytes.second & kept.second};
  }

  // Makes the word one of up to 16 bytes, of which this is the head.
  VykMsg* putInto(FynTextBuffer& word, std::int32_t length) const {
    return word.assignRange({reinterpret_cast<const char*>(this), size}, 0, static_cast<std::size_t>(length));
  }
};
