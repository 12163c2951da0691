// FynNotedPosting: how the indexer notes postings in memory and in its runs: each as what changed since the
// one before, which is 1 to 3 bytes for most.
//
// The last two bits of the first number say what it is and what follows:
//
//   0   position
//   1   position; segment
//   2   document; place
//   3   field x 2, and 1 for a removal; document; place
//
//   place: position x 2, and 1 where the segment follows, as it is not 1
//
// All but fields and places are differences.
#pragma once

#include <cstddef>
#include <cstdint>

#include "index/postings/fynposting.h"
#include "platform/varint.h"

class FynNotedPosting {
 public:
  // Room that `put` needs, of which it leaves most as it was or filled with anything.
  static constexpr std::size_t room = 24;

  // Notes the next posting, whose document should have a higher number than this one's, or the same. The same
  // posting once more leaves nothing.
  void put(unsigned char*& cursor, const posting& next) {
    const auto doc = unsignedOf(next.doc), segment = unsignedOf(next.segment);
    const auto position = unsignedOf(next.position);
    const bool isRemoval = next.score < 0;
    const bool isInField = field_ == next.field && isRemoval_ == isRemoval;
    if (isInField && doc_ == doc && position_ <= position) {
      if (position_ == position) return;
      const bool isInSegment = segment_ == segment;
      qoVarintPutWide(cursor,
                      std::uint64_t{position - position_} << 2 | (isInSegment ? toPosition : toSegment));
      if (!isInSegment) qoVarintPutWide(cursor, segment - segment_);
    } else {
      if (isInField) {
        qoVarintPutWide(cursor, std::uint64_t{doc - doc_} << 2 | toDocument);
      } else {
        field_ = static_cast<std::uint8_t>(next.field);
        isRemoval_ = isRemoval;
        qoVarintPutWide(cursor, std::uint64_t{field_} << 3 | (isRemoval ? 4 : 0) | toField);
        qoVarintPutWide(cursor, doc - doc_);
      }
      qoVarintPutWide(cursor, std::uint64_t{position} << 1 | (segment != 1));
      if (segment != 1) qoVarintPutWide(cursor, segment);
    }
    doc_ = doc;
    segment_ = segment;
    position_ = position;
  }

  // Reads the next posting into `next`, which must hold the one before; false when it does not end before
  // `end`.
  static bool get(const unsigned char*& cursor, const unsigned char* end, posting& next) {
    std::uint64_t first = 0, segment = 1, place = 0, doc = 0;
    if (!qoVarintGet(cursor, end, first)) return false;
    switch (first & 3) {
      case toSegment:
        if (!qoVarintGet(cursor, end, segment)) return false;
        next.segment = sum(next.segment, segment);
        [[fallthrough]];
      case toPosition:
        next.position = sum(next.position, first >> 2);
        return true;
      case toField:
        if (!qoVarintGet(cursor, end, doc)) return false;
        next.field = static_cast<std::int32_t>(first >> 3);
        next.score = first & 4 ? -1 : 1;
        break;
      case toDocument:
        doc = first >> 2;
        break;
    }
    if (!qoVarintGet(cursor, end, place) || (place & 1 && !qoVarintGet(cursor, end, segment))) return false;
    next.doc = sum(next.doc, doc);
    next.segment = static_cast<std::int32_t>(segment);
    next.position = static_cast<std::int32_t>(place >> 1);
    return true;
  }

 private:
  enum Change : unsigned { toPosition, toSegment, toDocument, toField };

  static constexpr std::uint32_t unsignedOf(std::int32_t value) { return static_cast<std::uint32_t>(value); }
  static constexpr std::int32_t sum(std::int32_t value, std::uint64_t difference) {
    return static_cast<std::int32_t>(unsignedOf(value) + static_cast<std::uint32_t>(difference));
  }
  std::uint32_t doc_ = 0, segment_ = 0, position_ = 0;
  std::uint8_t field_ = 0;  // no posting has this one
  bool isRemoval_ = false;
};
