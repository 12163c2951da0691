// FynPostingPiece: the postings of one piece of a list, with a table of the documents in which they stand.
//
// The table takes one look at all of them, a few nanoseconds each. From then on documents are found by
// stepping through the table, and their places are decoded only when somebody asks for them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

#include "index/postings/fynoccurrences.h"
#include "index/postings/fynpostingsvalue.h"

class FynPostingPiece {
 public:
  struct Document {
    std::int32_t count;                     // of its postings in this piece
    std::int32_t field, position, segment;  // of the first one
    std::uint32_t others;                   // where these begin
    std::uint64_t bits;                     // as `FynOccurrences::bits` gives them
  };

  // `inner` holds the postings between the first and the last.
  VykMsg* locate(const FynPostingsValue& piece, std::string_view inner);

  std::size_t size() const { return documents_.size(); }
  std::int32_t id(std::size_t n) const { return ids_[n]; }
  const Document& operator[](std::size_t n) const { return documents_[n]; }
  // The first document from number n on whose id is no higher than `most`; `size()` when there is none.
  std::size_t seek(std::size_t n, std::int32_t most) const;

  // Calls the function with field, position and segment of each posting of document n. False for damage.
  template <typename Found>
  bool forEachPlace(std::size_t n, Found&& found) const;

  std::size_t memory() const {
    return bytes_.view().size() + documents_.capacity() * (sizeof(std::int32_t) + sizeof(Document));
  }

 private:
  static constexpr std::int32_t end = std::numeric_limits<std::int32_t>::min();

  void add(const posting& first, const unsigned char* others);
  bool pass(const unsigned char*& cursor, posting& at, std::int32_t postings);

  FynPaddedBytes bytes_;           // all postings behind the first
  std::vector<std::int32_t> ids_;  // and an end that is lower than any
  std::vector<Document> documents_;
};

template <typename Found>
bool FynPostingPiece::forEachPlace(std::size_t n, Found&& found) const {
  const Document& document = documents_[n];
  const unsigned char* cursor = bytes_.begin() + document.others;
  auto field = static_cast<std::uint32_t>(document.field);
  auto position = static_cast<std::uint32_t>(document.position);
  auto segment = static_cast<std::uint32_t>(document.segment);
  std::uint32_t signs = 0;  // of all places and the steps between them
  found(document.field, document.position, document.segment);
  for (std::int32_t left = document.count - 1; left > 0; --left) {
    if (*cursor >= 0xC0) {
      signs |= qoPostingStep(cursor, position, segment);
    } else {
      const std::uint32_t tag = *cursor++;
      field += tag & 0x1F ? tag & 0x1F : qoVarintGet32(cursor);
      if (tag < 0xA0) segment = qoVarintGet32(cursor);
      position = qoVarintGet32(cursor);
    }
    signs |= position | segment;
    found(static_cast<std::int32_t>(field), static_cast<std::int32_t>(position),
          static_cast<std::int32_t>(segment));
  }
  return signs >> 31 == 0;
}
