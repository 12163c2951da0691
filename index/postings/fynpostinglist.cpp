/*
 * Reads a stored list piece by piece and checks on the way that the pieces fit together. A list
 * that isn't large is its own single piece; a large one has a directory page with the values of
 * its pieces. Both ways of reading go through takePiece: next decodes one posting after the other,
 * while find steps to a document in the table of a piece, from which count and places then answer.
 * These two need a find that has come to a document.
 */
#include "index/postings/fynpostinglist.h"

#include "resources/qe2.h"

VykMsg* FynPostingList::open(std::string_view value, std::uint32_t form, FynPageManager& pages,
                             FynInterrupt* interrupt, std::unique_ptr<FynPostingList>& list) {
  list.reset(new FynPostingList(qoPostingsCount(value, form), pages, form, interrupt));
  list->pieces_.assign(value);
  VykMsg* message = list->value_.parse(list->pieces_.view(), form);
  list->piecesEnd_ = list->value_.size;
  return message;
}

VykMsg* FynPostingList::readPage(const FynPageId& page, std::uint32_t from, FynPaddedBytes& bytes) {
  if (isInterrupted()) return VykError(VYK_INTERRUPT);
  if (page.end() > pages_.length()) return VykError(QE2_BAD_DATA);
  bytes.resize(page.size - from);
  return pages_.get(page, from, bytes.data(), page.size - from);
}

VykMsg* FynPostingList::readDirectory() {
  if (VykMsg* message = readPage(value_.page, 0, pieces_)) return message;
  const unsigned char* cursor = pieces_.begin();
  std::uint64_t length = 0, number = 0;
  // The length must be above zero and fit into what is left of the page; bytes behind it are not
  // taken for pieces.
  if (!qoVarintGet(cursor, pieces_.end(), length) || !qoVarintGet(cursor, pieces_.end(), number) ||
      length == 0 || length > static_cast<std::size_t>(pieces_.end() - cursor)) {
    return VykError(QE2_BAD_LARGE_1);
  }
  nextPiece_ = static_cast<std::size_t>(cursor - pieces_.begin());
  piecesEnd_ = nextPiece_ + length;
  return nullptr;
}

VykMsg* FynPostingList::parsePiece(std::size_t at, FynPostingsValue& piece) const {
  if (VykMsg* message = piece.parse(pieces_.view().substr(at, piecesEnd_ - at), form_)) return message;
  return piece.kind == FynPostingsValue::large ? VykError(QE2_BAD_DATA) : nullptr;
}

VykMsg* FynPostingList::pieces(std::vector<FynPostingsValue>& pieces, std::uint32_t& used) {
  if (value_.kind != FynPostingsValue::large) return nullptr;
  // This sets nextPiece_ back to the first piece, so it must not come in the midst of reading:
  // takePiece would then meet a piece out of order.
  if (VykMsg* message = readDirectory()) return message;
  used = static_cast<std::uint32_t>(piecesEnd_);
  for (std::size_t at = nextPiece_; at < piecesEnd_; at += pieces.back().size) {
    if (VykMsg* message = parsePiece(at, pieces.emplace_back())) return message;
  }
  return nullptr;
}

VykMsg* FynPostingList::takePiece() {
  const bool isFirst = counted_ == 0;
  if (isFirst && value_.kind != FynPostingsValue::large) {
    piece_ = value_;
    nextPiece_ = piecesEnd_;
    counted_ = piece_.count;
    return nullptr;
  }
  if (isFirst) {
    if (VykMsg* message = readDirectory()) return message;
  }
  // Kept because parsePiece overwrites piece_, and the next piece must begin behind this posting.
  const posting before = piece_.last;
  // Only when all pieces are through can the last posting and the sum of the counts be compared
  // with what the value of the list says.
  if (nextPiece_ == piecesEnd_) {
    if (before != value_.last) return VykError(QE2_BAD_LAST);
    if (counted_ != value_.count) return VykError(QE2_BAD_COUNT, value_.count, counted_);
    isEnd_ = true;
    return nullptr;
  }
  if (VykMsg* message = parsePiece(nextPiece_, piece_)) return message;
  if (isFirst && piece_.first != value_.first) return VykError(QE2_BAD_FIRST);
  if (!isFirst && !(before < piece_.first)) return VykError(QE2_BAD_DATA);
  nextPiece_ += piece_.size;
  counted_ += piece_.count;
  return nullptr;
}

VykMsg* FynPostingList::readPiece(const FynPostingsValue& piece, std::string_view& inner) {
  if (piece.kind == FynPostingsValue::small) {
    inner = piece.chain.substr(0, piece.innerSize());
    return nullptr;
  }
  // The first `slack` bytes of the page are left out. The rest goes into data_, so `inner` holds
  // only until the next page is read there.
  VykMsg* message = readPage(piece.page, piece.slack, data_);
  inner = data_.view();
  return message;
}

VykMsg* FynPostingList::locate(std::size_t at, const FynPostingsValue& piece,
                               FynPostingCache::Piece& located) {
  const bool isShared = cache_ && piece.kind == FynPostingsValue::medium;
  if (isShared && (located = cache_->find(piece.page))) {
    // A piece from the cache needs no readPage, which otherwise asks for the wish to stop.
    return isInterrupted() ? VykError(VYK_INTERRUPT) : nullptr;
  }
  // When forEachPart has looked ahead into the next piece, find gets it from here without reading
  // it again.
  for (const Read& read : read_) {
    if (read.at == at && read.piece) {
      located = read.piece;
      return nullptr;
    }
  }
  std::string_view inner;
  if (VykMsg* message = readPiece(piece, inner)) return message;
  // The piece at hand must stay whole while a document is followed into the next one, so the new
  // piece takes whichever place doesn't hold it.
  Read& read = read_[located_ && located_ == read_[0].piece ? 1 : 0];
  if (!read.piece) read.piece = cache_ ? cache_->room() : std::make_shared<FynPostingPiece>();
  read.at = at;
  if (VykMsg* message = read.piece->locate(piece, inner)) {
    // Without this, the next call with the same `at` would take the half-made table for a good
    // one.
    read.piece.reset();
    return message;
  }
  if (isShared) cache_->keep(piece.page, *read.piece);
  located = read.piece;
  return nullptr;
}

VykMsg* FynPostingList::find(std::int32_t most) {
  for (;;) {
    if (located_) {
      number_ = located_->seek(number_, most);
      if (number_ < located_->size()) {
        document_ = located_->id(number_);
        return nullptr;
      }
      located_.reset();
    }
    // A piece that ends before such a document is not even read.
    do {
      // Documents fall along the list, so the last one of a piece is its lowest. With `most` at
      // 40, a piece from 90 down to 50 is passed over, and one from 45 down to 30 is located.
      if (VykMsg* message = isEnd_ ? nullptr : takePiece()) return message;
    } while (!isEnd_ && piece_.last.doc > most);
    document_ = 0;
    if (isEnd_) return nullptr;
    if (VykMsg* message = locate(nextPiece_ - piece_.size, piece_, located_)) return message;
    number_ = 0;
  }
}

template <typename Use>
VykMsg* FynPostingList::forEachPart(Use&& use) {
  if (!use(*located_, number_)) return VykError(QE2_BAD_MEDIUM_CONTENTS);
  // Only the last document of a piece can go on in the next. If it fills a whole piece, the table
  // there has one document and the loop goes on; a table with more shows that it has ended. piece_
  // and nextPiece_ stay as they are, so find isn't disturbed by the look ahead.
  if (number_ + 1 < located_->size()) return nullptr;
  FynPostingsValue piece;
  for (std::size_t next = nextPiece_; next < piecesEnd_; next += piece.size) {
    if (VykMsg* message = parsePiece(next, piece)) return message;
    if (piece.first.doc != document_) return nullptr;
    FynPostingCache::Piece located;
    if (VykMsg* message = locate(next, piece, located)) return message;
    if (!use(*located, 0)) return VykError(QE2_BAD_MEDIUM_CONTENTS);
    if (located->size() > 1) return nullptr;
  }
  return nullptr;
}

VykMsg* FynPostingList::count(const FynFieldSet& fields, std::int32_t, std::int32_t& count) {
  count = 0;
  return forEachPart([&, isEveryField = fields.all()](const FynPostingPiece& piece, std::size_t n) {
    if (isEveryField) {
      // The table already has this number, so no place is decoded.
      count += piece[n].count;
      return true;
    }
    return piece.forEachPlace(n, [&](std::int32_t field, std::int32_t, std::int32_t) {
      count += fields[static_cast<std::size_t>(field)];
    });
  });
}

VykMsg* FynPostingList::places(const FynFieldSet& fields, FynPlaces& places) {
  return forEachPart([&](const FynPostingPiece& piece, std::size_t n) {
    const std::size_t end = places.size();
    places.resize(end + static_cast<std::size_t>(piece[n].count));
    FynPlace* next = places.data() + end;
    const bool isGood = piece.forEachPlace(
        n, [&fields, &next](std::int32_t field, std::int32_t position, std::int32_t segment) {
          *next = {field, position, segment};
          next += fields[static_cast<std::size_t>(field)];
        });
    places.resize(static_cast<std::size_t>(next - places.data()));
    return isGood;
  });
}

VykMsg* FynPostingList::next(const posting*& found) {
  found = nullptr;
  if (left_ > 1) {
    // Decoding may run into the padding, so the end is compared afterwards.
    if (!qoPostingGetDelta(cursor_, at_) || cursor_ > end_) return VykError(QE2_BAD_MEDIUM_CONTENTS);
    --left_;
  } else if (left_ == 1) {
    if (cursor_ != end_) return VykError(QE2_BAD_MEDIUM_CONTENTS);
    at_ = piece_.last;
    left_ = 0;
  } else {
    if (VykMsg* message = isEnd_ ? nullptr : takePiece()) return message;
    if (isEnd_) return nullptr;
    at_ = piece_.first;
    left_ = piece_.count - 1;
    // The first and the last posting stand in the value. With a count of 5, left_ starts at 4,
    // three postings are decoded and the last is taken from piece_. With a count of 2 nothing is
    // read, and cursor_ and end_ are still equal from before.
    if (left_ > 1) {
      std::string_view inner;
      if (VykMsg* message = readPiece(piece_, inner)) return message;
      cursor_ = reinterpret_cast<const unsigned char*>(inner.data());
      end_ = cursor_ + inner.size();
    }
  }
  found = &at_;
  return nullptr;
}
