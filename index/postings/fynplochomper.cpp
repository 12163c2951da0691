/*
 * Merges sorted changes into the posting list of a word, touching as few of its pages as it can.
 * chomp walks the old pieces and the changes side by side; an old piece is kept, joined to the
 * postings in hand or merged one by one. New postings gather in chain_ as deltas until writePiece
 * makes a value of them in pieces_, with a page where they are too long. At the end writeDirectory
 * makes one value of it all. An old page is freed only after its bytes have been read.
 */
#include "index/postings/fynplochomper.h"

#include <algorithm>
#include <limits>

#include "platform/fynhost.h"
#include "resources/qe2.h"

namespace {

void append(std::string& bytes, std::uint64_t number) {
  unsigned char form[qoVarintMaxSize], *end = form;
  qoVarintPut(end, number);
  bytes.append(reinterpret_cast<char*>(form), static_cast<std::size_t>(end - form));
}

}  // namespace

VykMsg* FynPloChomper::limitsFor(const FynPageManager& pages, Limits& limits) {
  limits.small = static_cast<std::uint32_t>(std::clamp(FynSystemNumber(smallPostingsLine, 100), 1, 200));
  const auto wanted = static_cast<std::uint32_t>(std::max(FynSystemNumber(pagePostingsLine, 16384), 64));
  if (VykMsg* message = pages.pageSetSize(wanted, limits.medium)) return message;
  // writePiece asks for one byte more than the postings take in forms other than 0, and that must
  // still fit: a page of 16384 bytes gives a limit of 16383.
  --limits.medium;
  return nullptr;
}

VykMsg* FynPloChomper::chomp(std::string_view oldValue, FynPostingSource& changes, std::string& newValue) {
  // lacking_ isn't reset, so it adds up over all lists that go through this object.
  pieces_.clear();
  pieceCount_ = 0;
  total_ = 0;
  list_ = {};
  count_ = 0;
  if (VykMsg* message = takeOver(oldValue)) return message;
  const posting* change = nullptr;
  if (VykMsg* message = changes.next(change)) return message;
  while (change || hasOld_) {
    VykMsg* message = nullptr;
    // Postings run from the highest document down. With old pieces 9 to 7 and 5 to 3 and changes
    // at 10 and 6, 10 is new, the first piece is kept, 6 is new and the second piece is kept; a
    // change at 8 would have the first piece merged.
    if (hasOld_ && (!change || old_.last < *change)) {
      message = keepPiece();
    } else if (!hasOld_ || *change < old_.first) {
      message = addNew(*change);
      if (!message) message = changes.next(change);
    } else {
      message = mergePiece(changes, change);
    }
    if (message) return message;
  }
  if (VykMsg* message = joinPieceBefore()) return message;
  if (VykMsg* message = writePiece()) return message;
  return writeDirectory(newValue);
}

VykMsg* FynPloChomper::takeOver(std::string_view value) {
  oldPieces_.assign(value);
  oldNext_ = 0;
  oldEnd_ = value.size();
  if (VykMsg* message = nextPiece()) return message;
  // A small or medium value is itself the one piece, and an empty one leaves hasOld_ false.
  if (!hasOld_ || old_.kind != FynPostingsValue::large) return nullptr;

  const FynPageId directory = old_.page;
  // A size that reaches beyond the file is refused before memory is taken for it.
  if (directory.end() > pages_.length()) return VykError(QE2_BAD_DATA);
  oldPieces_.resize(directory.size);
  if (VykMsg* message = pages_.get(directory, 0, oldPieces_.data(), directory.size)) return message;
  pages_.deallocate(directory);
  const unsigned char* cursor = oldPieces_.begin();
  std::uint64_t length = 0, number = 0;
  if (!qoVarintGet(cursor, oldPieces_.end(), length) || !qoVarintGet(cursor, oldPieces_.end(), number) ||
      length == 0 || length > static_cast<std::size_t>(oldPieces_.end() - cursor)) {
    return VykError(QE2_BAD_LARGE_1);
  }
  oldNext_ = static_cast<std::size_t>(cursor - oldPieces_.begin());
  // The page can be longer than the directory, so the end comes from the stored length.
  oldEnd_ = oldNext_ + length;
  if (VykMsg* message = nextPiece()) return message;
  return old_.kind == FynPostingsValue::large ? VykError(QE2_BAD_DATA) : nullptr;
}

VykMsg* FynPloChomper::nextPiece() {
  hasOld_ = oldNext_ < oldEnd_;
  if (!hasOld_) return nullptr;
  if (VykMsg* message = old_.parse(oldPieces_.view().substr(oldNext_, oldEnd_ - oldNext_), form_)) {
    return message;
  }
  oldNext_ += old_.size;
  return nullptr;
}

// Tries to write the new postings into the free room of the old page, then to take a short old
// piece in behind them, and else leaves it unread as a piece of its own. With no new postings at
// hand it goes straight to the last.
VykMsg* FynPloChomper::keepPiece() {
  if (count_ > 0 && fitsInPage()) {
    if (VykMsg* message = prependInPage()) return message;
    return nextPiece();
  }
  if (count_ > 0 && fitsWith(old_)) {
    if (VykMsg* message = appendOld()) return message;
    return nextPiece();
  }
  if (VykMsg* message = joinPieceBefore()) return message;
  if (VykMsg* message = writePiece()) return message;
  appendPiece(old_);
  return nextPiece();
}

VykMsg* FynPloChomper::appendOld() {
  // Once the old first posting is last_, the deltas of the old piece start from the same posting
  // as before and can be copied unchanged. add moves chainSize_, so the place for them is taken
  // after it.
  if (VykMsg* message = add(old_.first)) return message;
  unsigned char* const bytes = chain_.data() + chainSize_;
  if (old_.kind == FynPostingsValue::small) {
    std::copy(old_.chain.begin(), old_.chain.end(), bytes);
    chainSize_ += old_.chain.size();
    if (old_.count > 1) lastSize_ = old_.lastSize;
    last_ = old_.last;
    count_ += old_.count - 1;
    return nullptr;
  }
  const std::size_t size = old_.innerSize();
  if (VykMsg* message = pages_.get(old_.page, old_.slack, bytes, static_cast<std::uint32_t>(size))) {
    return message;
  }
  // The last one stands in the value, as a change of the first.
  const unsigned char *cursor = bytes, *const end = bytes + size;
  // Decoding gives last_, from which the delta of the old last posting is made. A count of 5 means
  // 3 deltas here, as the value holds the first and the last.
  for (std::int32_t left = old_.count - 2; left > 0; --left, ++count_) {
    if (!qoPostingGetDelta(cursor, last_) || cursor > end) return VykError(QE2_BAD_MEDIUM_CONTENTS);
  }
  if (cursor != end) return VykError(QE2_BAD_MEDIUM_CONTENTS);
  chainSize_ += size;
  freePage(old_);
  return add(old_.last);
}

bool FynPloChomper::fitsInPage() const {
  // Strictly less, so that even with the delta to the old first posting at least one byte of slack
  // is left.
  return old_.kind == FynPostingsValue::medium && chainSize_ + qoPostingMaxSize < old_.slack;
}

VykMsg* FynPloChomper::prependInPage() {
  // The old first posting loses its place in the value, so it joins the chain. If slack is 60 and
  // the chain then takes 10 bytes, they go to 50 to 59 and slack becomes 50.
  putDelta(old_.first);
  FynPostingsValue piece = old_;
  piece.slack -= static_cast<std::uint32_t>(chainSize_);
  piece.count += count_;
  piece.first = first_;
  if (VykMsg* message =
          pages_.put(piece.page, piece.slack, chain_.data(), static_cast<std::uint32_t>(chainSize_))) {
    return message;
  }
  count_ = 0;
  appendPiece(piece);
  return nullptr;
}

VykMsg* FynPloChomper::addNew(const posting& change) {
  if (change.score > 0) return add(change);
  // Taking out what isn't there is no failure: the document is noted. A score of 0 does nothing.
  if (change.score < 0) ++lacking_[change.doc];
  return nullptr;
}

VykMsg* FynPloChomper::mergePiece(FynPostingSource& changes, const posting*& change) {
  std::unique_ptr<FynPostingList> list;
  if (VykMsg* message = FynPostingList::open(oldBytes(), form_, pages_, nullptr, list)) return message;
  const posting* there = nullptr;
  if (VykMsg* message = list->next(there)) return message;
  while (there) {
    VykMsg* message = nullptr;
    if (change && *change < *there) {
      message = addNew(*change);
      if (!message) message = changes.next(change);
    } else {
      // A score below 0 at the same place adds neither posting, which takes it out; a score of 0
      // leaves the old one.
      const bool isChanged = change && *change == *there;
      // A place that is given again keeps the paragraph that it has now.
      if (!isChanged || change->score >= 0) message = add(isChanged && change->score > 0 ? *change : *there);
      if (!message && isChanged) message = changes.next(change);
      if (!message) message = list->next(there);
    }
    if (message) return message;
  }
  // Not before the list has been read to its end. Changes that lie behind the piece stay in
  // change, and chomp goes on with them.
  freePage(old_);
  return nextPiece();
}

void FynPloChomper::freePage(const FynPostingsValue& piece) {
  if (piece.kind == FynPostingsValue::medium) pages_.deallocate(piece.page);
}

void FynPloChomper::putDelta(const posting& p) {
  unsigned char *const start = chain_.data() + chainSize_, *end = start;
  qoPostingPutDelta(end, last_, p);
  lastSize_ = static_cast<std::size_t>(end - start);
  chainSize_ += lastSize_;
}

VykMsg* FynPloChomper::add(const posting& p) {
  // The last delta doesn't count, as a medium value holds that posting itself. With a limit of 60,
  // a chain of 58 bytes may take 5 more and has 58 inner bytes; the next posting finds 63 and
  // starts a new piece.
  if (count_ > 0 && chainSize_ > limits_.medium) {
    if (VykMsg* message = writePiece()) return message;
  }
  if (count_ == 0) {
    first_ = p;
    chainSize_ = lastSize_ = 0;
  } else {
    putDelta(p);
  }
  last_ = p;
  ++count_;
  return nullptr;
}

// Both without a word about the bytes between them, which are few.
bool FynPloChomper::fitsWith(const FynPostingsValue& piece) const {
  return piece.innerSize() + chainSize_ + 3 * qoPostingMaxSize <= limits_.medium;
}

// So that changes here and there don't leave a list in many small pieces.
VykMsg* FynPloChomper::joinPieceBefore() {
  if (count_ == 0 || pieceCount_ == 0) return nullptr;
  const FynPaddedBytes bytes(std::string_view(pieces_).substr(lastPiece_));
  FynPostingsValue before;
  if (VykMsg* message = before.parse(bytes.view(), form_)) return message;
  if (!fitsWith(before)) return nullptr;

  // What has been made stands behind it.
  std::string made;
  // Copied out before add writes over chain_. Form 0 is used as it sets no limit on the count of a
  // small piece.
  FynPostingsValue{FynPostingsValue::small, count_, first_, last_, {}, 0, chain(), lastSize_}.appendTo(made,
                                                                                                       0);
  std::unique_ptr<FynPostingList> lists[2];
  if (VykMsg* message = FynPostingList::open(bytes.view(), form_, pages_, nullptr, lists[0])) return message;
  if (VykMsg* message = FynPostingList::open(made, 0, pages_, nullptr, lists[1])) return message;
  // Undoes appendPiece; lastPiece_ and list_ follow when the joined piece is written.
  pieces_.resize(lastPiece_);
  --pieceCount_;
  total_ -= before.count;
  count_ = 0;
  for (const auto& list : lists) {
    const posting* p = nullptr;
    VykMsg* message = list->next(p);
    for (; !message && p; message = list->next(p)) {
      if ((message = add(*p))) break;
    }
    if (message) return message;
  }
  freePage(before);
  return nullptr;
}

VykMsg* FynPloChomper::writePiece() {
  if (count_ == 0) return nullptr;
  FynPostingsValue piece{FynPostingsValue::small, count_, first_, last_, {}, 0, chain(), lastSize_};
  const auto inner = static_cast<std::uint32_t>(innerSize());
  // In form 3 up to three postings are small, however many bytes they take; in form 0 the bytes
  // decide.
  const bool isSmall = form_ == 0 ? inner <= limits_.small : static_cast<std::uint32_t>(count_) <= form_;
  if (!isSmall) {
    piece.kind = FynPostingsValue::medium;
    // The extra byte keeps slack above 0 in a medium piece, as a large value has 0 there. Should a
    // page of 256 come for 100 bytes, slack is 156 and the postings fill its end.
    VykMsg* message = pages_.allocate(form_ == 0 ? std::max(inner, 1U) : inner + 1, piece.page);
    piece.slack = piece.page.size - inner;
    if (!message) message = pages_.put(piece.page, piece.slack, chain_.data(), inner);
    if (message) return VykError(message, QE2_POST_BUFF_WRITE, 0, inner);
  }
  appendPiece(piece);
  count_ = 0;
  return nullptr;
}

void FynPloChomper::appendPiece(const FynPostingsValue& piece) {
  lastPiece_ = pieces_.size();
  piece.appendTo(pieces_, form_);
  if (pieceCount_++ == 0) list_.first = piece.first;
  list_.last = piece.last;
  total_ += piece.count;
}

VykMsg* FynPloChomper::writeDirectory(std::string& value) {
  // A single piece is its own value, and with none left the value is empty.
  if (pieceCount_ < 2) {
    value = pieces_;
    return nullptr;
  }
  constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max();
  if (total_ > most) return VykError(QE2_TOO_MANY_POSTINGS, total_, most);
  list_.count = static_cast<std::int32_t>(total_);
  std::string directory;
  append(directory, pieces_.size());
  append(directory, pieceCount_);
  directory += pieces_;
  list_.kind = FynPostingsValue::large;
  const auto size = static_cast<std::uint32_t>(directory.size());
  if (VykMsg* message = pages_.allocate(size, list_.page)) return message;
  if (VykMsg* message = pages_.put(list_.page, 0, directory.data(), size)) return message;
  value.clear();
  list_.appendTo(value, form_);
  return nullptr;
}
