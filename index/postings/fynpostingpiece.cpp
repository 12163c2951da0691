/*
 * Decodes a piece once to build a table of its documents, with count, first place and bits for
 * each. locate copies the bytes, runs pass over them and appends the last posting, so that
 * forEachPlace can later decode any document from its offset alone. seek then searches the ids,
 * which fall from entry to entry and close with an end mark.
 */
#include "index/postings/fynpostingpiece.h"

#include <algorithm>

#include "resources/qe2.h"

VykMsg* FynPostingPiece::locate(const FynPostingsValue& piece, std::string_view inner) {
  bytes_.resize(inner.size() + qoPostingMaxSize);
  inner.copy(bytes_.data(), inner.size());
  std::fill_n(bytes_.data() + inner.size(), qoPostingMaxSize + qoPostingPadding, '\0');
  ids_.clear();
  documents_.clear();
  const unsigned char *cursor = bytes_.begin(), *const innerEnd = cursor + inner.size();
  posting at = piece.first;
  add(at, cursor);
  // For a count of 1 or 2 there is nothing between, and pass returns at once. The bytes must be
  // used up exactly.
  bool isGood = pass(cursor, at, piece.count - 2) && cursor == innerEnd;
  if (isGood && piece.count > 1) {
    // The last one stands in the value: behind the others it is one of them.
    unsigned char* target = reinterpret_cast<unsigned char*>(bytes_.data()) + (cursor - bytes_.begin());
    qoPostingPutDelta(target, at, piece.last);
    isGood = pass(cursor, at, 1) && at == piece.last;
  }
  ids_.push_back(end);
  return isGood ? nullptr : VykError(QE2_BAD_MEDIUM_CONTENTS);
}

void FynPostingPiece::add(const posting& first, const unsigned char* others) {
  ids_.push_back(first.doc);
  // An offset, not a pointer, so that it also holds in the copy that the cache makes.
  documents_.push_back({1, first.field, first.position, first.segment,
                        static_cast<std::uint32_t>(others - bytes_.begin()),
                        FynOccurrences::bitOf(static_cast<std::uint32_t>(first.position))});
}

// Goes on by so many postings. Behind the bytes stand zeros, which begin a document: there it ends.
bool FynPostingPiece::pass(const unsigned char*& cursor, posting& at, std::int32_t postings) {
  while (postings > 0) {
    const std::int32_t before = postings;
    auto position = static_cast<std::uint32_t>(at.position);
    auto segment = static_cast<std::uint32_t>(at.segment);
    std::uint64_t bits = 0;
    // Tags from 0xC0 on stay in the same document and field, so they need no full decoding. The
    // zeros behind the bytes stop this loop, and qoPostingGetDelta then refuses them for their
    // field of 0.
    for (; postings > 0 && *cursor >= 0xC0; --postings) {
      qoPostingStep(cursor, position, segment);
      bits |= FynOccurrences::bitOf(position);
    }
    at.position = static_cast<std::int32_t>(position);
    at.segment = static_cast<std::int32_t>(segment);
    documents_.back().count += before - postings;
    documents_.back().bits |= bits;
    if (postings == 0) break;

    const std::int32_t document = at.doc;
    if (!qoPostingGetDelta(cursor, at) || cursor > bytes_.end()) return false;
    if (at.doc == document) {
      ++documents_.back().count;
      documents_.back().bits |= FynOccurrences::bitOf(static_cast<std::uint32_t>(at.position));
    } else {
      add(at, cursor);
    }
    --postings;
  }
  return true;
}

std::size_t FynPostingPiece::seek(std::size_t n, std::int32_t most) const {
  // It is mostly near. Else the steps grow until one goes too far.
  for (int i = 0; i < 8; ++i, ++n) {
    if (ids_[n] <= most) return n;
  }
  std::size_t step = 8, high = n;
  // From n = 0, numbers 0 to 7 are tried first, then 8, 16 and 32. If 16 is still too high and 32
  // isn't, the search runs from 17 up to 32.
  while (high < size() && ids_[high] > most) {
    n = high + 1;
    high += step;
    step *= 2;
  }
  const auto begin = ids_.begin();
  return static_cast<std::size_t>(
      std::lower_bound(begin + static_cast<std::ptrdiff_t>(n),
                       begin + static_cast<std::ptrdiff_t>(std::min(high, size())), most, std::greater()) -
      begin);
}
