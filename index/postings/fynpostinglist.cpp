#include "index/postings/fynpostinglist.h"

#include <type_traits>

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
  if (interrupt_ && interrupt_->isAsked()) return VykError(VYK_INTERRUPT);
  if (page.end() > pages_.length()) return VykError(QE2_BAD_DATA);
  bytes.resize(page.size - from);
  return pages_.get(page, from, bytes.data(), page.size - from);
}

VykMsg* FynPostingList::start() {
  isStarted_ = true;
  if (value_.kind == FynPostingsValue::large) {
    if (VykMsg* message = readPage(value_.page, 0, pieces_)) return message;
    const unsigned char* cursor = pieces_.begin();
    std::uint64_t length = 0, number = 0;
    if (!qoVarintGet(cursor, pieces_.end(), length) || !qoVarintGet(cursor, pieces_.end(), number) ||
        length == 0 || length > static_cast<std::size_t>(pieces_.end() - cursor)) {
      return VykError(QE2_BAD_LARGE_1);
    }
    piecesBegin_ = static_cast<std::size_t>(cursor - pieces_.begin());
    piecesEnd_ = piecesBegin_ + length;
    pieceAt_ = piecesEnd_;  // none yet
  }
  if (VykMsg* message = takePiece(piecesBegin_)) return message;
  if (piece_.first != value_.first) return VykError(QE2_BAD_FIRST);
  place_ = {piece_.first, piecesBegin_, 0, piece_.count - 1, 0};
  return nullptr;
}

VykMsg* FynPostingList::pieces(std::vector<FynPostingsValue>& pieces, std::uint32_t& used) {
  if (value_.kind != FynPostingsValue::large) return nullptr;
  if (VykMsg* message = isStarted_ ? nullptr : start()) return message;
  used = static_cast<std::uint32_t>(piecesEnd_);
  for (std::size_t at = piecesBegin_; at < piecesEnd_; at += pieces.back().size) {
    if (VykMsg* message = pieces.emplace_back().parse(pieces_.view().substr(at, piecesEnd_ - at), form_)) {
      return message;
    }
  }
  return nullptr;
}

VykMsg* FynPostingList::takePiece(std::size_t begin) {
  if (begin == pieceAt_ && piece_.size > 0) return nullptr;
  isLoaded_ = false;
  pieceAt_ = begin;
  piece_.size = 0;
  if (VykMsg* message = piece_.parse(pieces_.view().substr(begin, piecesEnd_ - begin), form_)) return message;
  return piece_.kind == FynPostingsValue::large ? VykError(QE2_BAD_DATA) : nullptr;
}

VykMsg* FynPostingList::loadPiece() {
  if (isLoaded_) return nullptr;
  isLoaded_ = true;
  if (piece_.kind == FynPostingsValue::medium) return readPage(piece_.page, piece_.slack, data_);
  data_.assign(piece_.chain.substr(0, piece_.innerSize()));
  return nullptr;
}

VykMsg* FynPostingList::enterNextPiece(Place& place) {
  if (VykMsg* message = takePiece(place.piece)) return message;
  const std::int64_t counted = place.before + piece_.count;
  const posting last = piece_.last;
  const std::size_t next = place.piece + piece_.size;
  if (next == piecesEnd_) {
    if (last != value_.last) return VykError(QE2_BAD_LAST);
    if (counted != value_.count) return VykError(QE2_BAD_COUNT, value_.count, counted);
    place.isEnd = true;
    return nullptr;
  }
  if (VykMsg* message = takePiece(next)) return message;
  if (!(last < piece_.first)) return VykError(QE2_BAD_DATA);
  place = {piece_.first, next, 0, piece_.count - 1, counted};
  return nullptr;
}

VykMsg* FynPostingList::advance(Place& place) {
  if (place.left == 0) return enterNextPiece(place);
  if (VykMsg* message = takePiece(place.piece)) return message;
  if (--place.left == 0) {
    place.at = piece_.last;
    return nullptr;
  }
  if (VykMsg* message = loadPiece()) return message;
  const unsigned char* cursor = data_.begin() + place.behind;
  if (!qoPostingGetDelta(cursor, place.at) || cursor > data_.end()) return VykError(QE2_BAD_MEDIUM_CONTENTS);
  place.behind = static_cast<std::size_t>(cursor - data_.begin());
  return nullptr;
}

template <typename Found>
VykMsg* FynPostingList::passDocument(Place& place, const FynFieldSet& fields, Found&& found) {
  // Who only counts has the places stepped over.
  constexpr bool wantsPlaces = !std::is_invocable_v<Found>;
  const auto tell = [&found](std::int32_t field, std::int32_t position, std::int32_t segment) {
    if constexpr (wantsPlaces) found(field, position, segment);
    if constexpr (!wantsPlaces) found();
  };
  const std::int32_t document = place.at.doc;
  do {
    bool isInside = fields[static_cast<std::size_t>(place.at.field)];
    if (isInside) tell(place.at.field, place.at.position, place.at.segment);
    if (VykMsg* message = takePiece(place.piece)) return message;
    if (place.left > 1) {
      if (VykMsg* message = loadPiece()) return message;
      // What stays in the document stands side by side.
      const unsigned char *cursor = data_.begin() + place.behind, *const end = data_.end();
      auto field = static_cast<std::uint32_t>(place.at.field);
      auto position = static_cast<std::uint32_t>(place.at.position);
      auto segment = static_cast<std::uint32_t>(place.at.segment);
      std::uint32_t signs = 0;  // of all places and the steps between them
      std::int32_t left = place.left;
      for (; left > 1 && *cursor >= 0x80 && cursor < end; --left) {
        const std::uint32_t tag = *cursor++;
        const std::uint32_t number = tag & 0x1F ? tag & 0x1F : qoVarintGet32(cursor);
        std::uint32_t step = number;
        if (tag >= 0xC0) {
          if (tag < 0xE0) {
            segment += number;
            step = qoVarintGet32(cursor);
          }
          position += step;
        } else {
          if (number > 255 || (field += number) > 255) return VykError(QE2_BAD_MEDIUM_CONTENTS);
          isInside = fields[field];
          if (tag < 0xA0) segment = qoVarintGet32(cursor);
          position = qoVarintGet32(cursor);
        }
        if constexpr (wantsPlaces) signs |= step | position | segment;
        if (isInside) {
          tell(static_cast<std::int32_t>(field), static_cast<std::int32_t>(position),
               static_cast<std::int32_t>(segment));
        }
      }
      if (cursor > end || signs >> 31) return VykError(QE2_BAD_MEDIUM_CONTENTS);
      place.at.field = static_cast<std::int32_t>(field);
      if (wantsPlaces) place.at.position = static_cast<std::int32_t>(position);
      place.at.segment = static_cast<std::int32_t>(segment);
      place.left = left;
      place.behind = static_cast<std::size_t>(cursor - data_.begin());
    }
    if (VykMsg* message = advance(place)) return message;
  } while (!place.isEnd && place.at.doc == document);
  return nullptr;
}

VykMsg* FynPostingList::find(std::int32_t most) {
  const auto pass = [this](Place& place) { return passDocument(place, {}, [] {}); };
  if (!isStarted_) {
    if (VykMsg* message = start()) return message;
  } else if (knowsNext_) {
    place_ = next_;
  } else if (VykMsg* message = pass(place_)) {
    return message;
  }
  knowsNext_ = false;
  while (!place_.isEnd && place_.at.doc > most) {
    if (VykMsg* message = takePiece(place_.piece)) return message;
    // A piece that ends before such a document is not even read.
    if (VykMsg* message = piece_.last.doc > most ? enterNextPiece(place_) : pass(place_)) return message;
  }
  document_ = place_.isEnd ? 0 : place_.at.doc;
  return nullptr;
}

VykMsg* FynPostingList::count(const FynFieldSet& fields, std::int32_t, std::int32_t& count) {
  next_ = place_;
  knowsNext_ = true;
  count = 0;
  return passDocument(next_, fields, [&count] { ++count; });
}

VykMsg* FynPostingList::places(const FynFieldSet& fields, FynPlaces& places) {
  next_ = place_;
  knowsNext_ = true;
  return passDocument(next_, fields,
                      [&places](std::int32_t field, std::int32_t position, std::int32_t segment) {
                        places.push_back({field, position, segment});
                      });
}

VykMsg* FynPostingList::next(const posting*& found) {
  found = nullptr;
  if (place_.isEnd) return nullptr;
  if (VykMsg* message = isStarted_ ? advance(place_) : start()) return message;
  if (!place_.isEnd) found = &place_.at;
  return nullptr;
}
