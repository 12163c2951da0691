// FynNotedPosting: how the indexer notes postings in memory and in its runs: each as what changed since the
// one before, which is 1 to 3 bytes for most.
//
// The last two bits of the first number say what follows:
//
//   0   position                              differences
//   1   position, then segment                differences
//   2   document, then segment and position   the document as a difference
//   3   field x 2 + 1 for a removal, then document, segment and position
#pragma once

#include <cstddef>
#include <cstdint>

#include "index/postings/fynposting.h"
#include "platform/varint.h"

class FynNotedPosting {
 public:
  // Room that `put` needs, of which it leaves most as it was or filled with anything.
  static constexpr std::size_t room = 24;

  // Whether it goes on behind this one in the same text, and whether it is the same one again.
  bool leadsTo(const posting& next) const {
    return isInField(next) && doc_ == unsignedOf(next.doc) && position_ <= unsignedOf(next.position);
  }
  bool is(const posting& other) const { return leadsTo(other) && position_ == unsignedOf(other.position); }

  // Notes the next posting, whose document should have a higher number than this one's, or the same.
  void put(unsigned char*& cursor, const posting& next) {
    const auto doc = unsignedOf(next.doc), segment = unsignedOf(next.segment);
    const auto position = unsignedOf(next.position);
    if (leadsTo(next)) {
      const bool sameSegment = segment_ == segment;
      qoVarintPutWide(cursor,
                      std::uint64_t{position - position_} << 2 | (sameSegment ? toPosition : toSegment));
      if (!sameSegment) qoVarintPutWide(cursor, segment - segment_);
    } else {
      if (isInField(next)) {
        qoVarintPutWide(cursor, std::uint64_t{doc - doc_} << 2 | toDocument);
      } else {
        field_ = static_cast<std::uint8_t>(next.field);
        isRemoval_ = next.score < 0;
        qoVarintPutWide(cursor, std::uint64_t{field_} << 3 | (isRemoval_ ? 4 : 0) | toField);
        qoVarintPutWide(cursor, doc - doc_);
      }
      qoVarintPutWide(cursor, segment);
      qoVarintPutWide(cursor, position);
    }
    doc_ = doc;
    segment_ = segment;
    position_ = position;
  }

  // Reads the next posting into `next`, which must hold the one before; false when it does not end before
  // `end`.
  static bool get(const unsigned char*& cursor, const unsigned char* end, posting& next) {
    std::uint64_t first = 0, segment = 0, position = 0, doc = 0;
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
    if (!qoVarintGet(cursor, end, segment) || !qoVarintGet(cursor, end, position)) return false;
    next.doc = sum(next.doc, doc);
    next.segment = static_cast<std::int32_t>(segment);
    next.position = static_cast<std::int32_t>(position);
    return true;
  }

 private:
  enum Change : unsigned { toPosition, toSegment, toDocument, toField };

  static constexpr std::uint32_t unsignedOf(std::int32_t value) { return static_cast<std::uint32_t>(value); }
  static constexpr std::int32_t sum(std::int32_t value, std::uint64_t difference) {
    return static_cast<std::int32_t>(unsignedOf(value) + static_cast<std::uint32_t>(difference));
  }
  bool isInField(const posting& next) const { return field_ == next.field && isRemoval_ == (next.score < 0); }

  std::uint32_t doc_ = 0, segment_ = 0, position_ = 0;
  std::uint8_t field_ = 0;  // no posting has this one
  bool isRemoval_ = false;
};
