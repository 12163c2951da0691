// FynPageId: the address of a page in a storage file. Stored as an offset5 and a u32 size, 9 bytes.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/fynpackedbuffer.h"
#include "platform/vykfileoffset.h"

struct FynPageId {
  static constexpr std::size_t storedSize = 9;

  VykFileOffset offset;  // 0 names no page
  std::uint32_t size = 0;

  bool isNull() const { return offset == VykFileOffset(); }
  VykFileOffset end() const { return offset + size; }
  friend bool operator==(const FynPageId&, const FynPageId&) = default;
};

inline FynPackedBuffer& qoPackPutPageId(FynPackedBuffer& buffer, const FynPageId& page) {
  return qoPackPutU32(qoPackPutOffset5(buffer, page.offset), page.size);
}

inline FynPackedBuffer& qoPackGetPageId(FynPackedBuffer& buffer, FynPageId& page) {
  return qoPackGetU32(qoPackGetOffset5(buffer, page.offset), page.size);
}

// "4096:512", as every message names a page.
inline VykString qoPageIdText(const FynPageId& page) {
  return decimal(page.offset) + ":" + decimal(page.size);
}
