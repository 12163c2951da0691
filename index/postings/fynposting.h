// posting: one place of a word: document, field, paragraph ("segment") and position. And the form in which
// lists of them are stored.
//
// A list runs from the newest document to the oldest, and within a document by field and position. Its first
// posting is written whole, each other one as what changed since the one before:
//
//   whole       document, field, segment, position
//   otherwise   a tag: 3 bits that say what changed, 5 with a small number, 0 when it follows instead
//
//   tag    changed                       number              then
//   000    document, field, segment      field               document less, segment, position
//   001    document, field               field               document less, position
//   010    document, segment             document less       segment, position
//   011    document                      document less       position
//   100    field, segment                field more          segment, position
//   101    field                         field more          position
//   110    segment                       segment more        position more
//   111    position                      position more
//
// All numbers are varints of 32 bits. Segments rise with positions, but for postings that an older text left
// in a document: then "more" goes once round. The tags 0x56 to 0x5F are never used.
#pragma once

#include <bitset>
#include <compare>
#include <cstdint>

#include "platform/varint.h"

// The fields in which a term of a query may stand, by their numbers from 1 to 255.
using FynFieldSet = std::bitset<256>;

struct posting {
  std::int32_t doc = 0;
  std::int32_t score =
      1;  // while documents are indexed: 1 for one that is added, -1 for one that is taken out
  std::int32_t field = 0;
  std::int32_t position = 0;
  std::int32_t segment = 0;

  // In the order of lists. The segment has no say: it is that of the position.
  std::strong_ordering operator<=>(const posting& other) const {
    if (doc != other.doc) return other.doc <=> doc;
    return field != other.field ? field <=> other.field : position <=> other.position;
  }
  bool operator==(const posting& other) const { return (*this <=> other) == 0; }
};

inline bool qoPostingIsBad(const posting& p) {
  return p.doc < 0 || p.field < 1 || p.field > 255 || p.position < 0 || p.segment < 1;
}

// The most bytes that one takes.
constexpr std::size_t qoPostingMaxSize = 18;
// The room that writing one needs: zeros may be left behind it.
constexpr std::size_t qoPostingRoom = qoPostingMaxSize + 8;
// A reader may look that far behind the end of its bytes before it sees that they have ended.
constexpr std::size_t qoPostingPadding = 32;

// Both move the cursor, at which there must be room.
void qoPostingPut(unsigned char*& cursor, const posting& p);
// `p` stands behind `previous`.
void qoPostingPutDelta(unsigned char*& cursor, const posting& previous, const posting& p);

// Reads a number of up to 32 bits without asking where the bytes end.
inline std::uint32_t qoVarintGet32(const unsigned char*& cursor) {
  const std::uint32_t first = *cursor++;
  if (first < 0x80) return first;
  const auto next = [&cursor] { return std::uint32_t{*cursor++}; };
  std::uint32_t value = 0;
  if (first < 0xC0) {
    value = first & 0x3F;
  } else if (first < 0xE0) {
    value = (first & 0x1F) << 8 | next();
  } else if (first < 0xF0) {
    value = (first & 0x0F) << 16 | next() << 8;
    value |= next();
  } else {
    value = next() << 16;
    value |= next() << 8;
    value |= next();
  }
  return value << 8 | next();
}

bool qoPostingGet(const unsigned char*& cursor, posting& p);

// Steps to the next place in the same field, as the tag at the cursor must say, and tells how far that is.
inline std::uint32_t qoPostingStep(const unsigned char*& cursor, std::uint32_t& position,
                                   std::uint32_t& segment) {
  const std::uint32_t tag = *cursor++;
  std::uint32_t step = tag & 0x1F ? tag & 0x1F : qoVarintGet32(cursor);
  if (tag < 0xE0) {
    segment += step;
    step = qoVarintGet32(cursor);
  }
  position += step;
  return step;
}

// Turns a posting into the next one; false for what can't be one. The padding must be there.
inline bool qoPostingGetDelta(const unsigned char*& cursor, posting& p) {
  const std::uint32_t tag = *cursor++;
  std::uint32_t number = tag & 0x1F;
  if (number == 0) number = qoVarintGet32(cursor);
  const auto value = static_cast<std::int32_t>(number);
  const auto next = [&cursor] { return static_cast<std::int32_t>(qoVarintGet32(cursor)); };
  const posting before = p;
  const auto older = [&p](std::int32_t by) {
    p.doc = static_cast<std::int32_t>(static_cast<std::uint32_t>(p.doc) - static_cast<std::uint32_t>(by));
  };
  const auto more = [](std::int32_t& what, std::int32_t by) {
    what = static_cast<std::int32_t>(static_cast<std::uint32_t>(what) + static_cast<std::uint32_t>(by));
  };
  switch (tag >> 5) {
    case 7:
      more(p.position, value);
      return p.position > before.position;
    case 6:
      more(p.segment, value);
      more(p.position, next());
      return p.segment > 0 && p.position > before.position;
    case 5:
      more(p.field, value);
      p.position = next();
      return p.field > before.field && p.field < 256 && p.position >= 0;
    case 4:
      more(p.field, value);
      p.segment = next();
      p.position = next();
      break;
    case 3:
      older(value);
      p.position = next();
      return p.doc < before.doc && p.doc >= 0 && p.position >= 0;
    case 2:
      if (tag >= 0x56) return false;
      older(value);
      p.segment = next();
      p.position = next();
      break;
    default:
      p.field = value;
      older(next());
      if (tag < 0x20) p.segment = next();
      p.position = next();
      break;
  }
  return !qoPostingIsBad(p) && before < p;
}
