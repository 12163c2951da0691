/*
 * Cuts the text of a record into lines of limited width. The record hands out pieces, and a line
 * is put together from what is left of the current one, with the next read when it runs out. A
 * place is the record's position behind the piece less the bytes still unread. Returning to a
 * place within the piece only moves inside it; any other place drops the piece and reads on from
 * there.
 */
#include "documents/components/fynrecordlines.h"

#include <algorithm>
#include <string_view>

#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"

namespace {

constexpr std::int32_t pieceSize = 4096;

}  // namespace

FynRecordLines::FynRecordLines(FynErrorHandler* handler, const char* pairs, const FynView& lower)
    : FynLinesView(handler, pairs, lower), record_(lower.as<FynVykRecordMixin>()), piece_(pieceSize) {
  if (!record_) {
    handler->internal(4234);
  } else if (piece_.capacity() < pieceSize) {
    handler->internal(4236);
    handler->warning("%s", FynSystemString(noMemoryLine));
  } else {
    // One byte of the width is for the closing zero, so a width of 1 would leave no room for text.
    if (record_->hardCr() && record_->width() > 1) width_ = record_->width();
    return;
  }
  created(false);
}

std::int32_t FynRecordLines::nextField() {
  errHandler()->internal(4519);
  return -1;
}

std::int32_t FynRecordLines::countLines() {
  if (knownLines() >= 0) return knownLines();
  // An estimate until the end has been seen: 1000 bytes at 60 to a line give 1000 / 61 = 16. The
  // limits keep the divisor at 1 or more and an unknown size from counting below 0.
  const std::int32_t lineLength = std::max(FynSystemNumber(lineLengthLine, 60), 0) + 1;
  return std::max(record_->size(), 0) / lineLength;
}

bool FynRecordLines::setWidth(std::int32_t width) {
  if (record_->hardCr() || width < 2) return false;
  width_ = width;
  return beginAnew();
}

// Field and position move only when text came, so a failed read can be repeated from the same
// place.
std::int32_t FynRecordLines::readPiece() {
  std::int32_t field = field_;
  std::uint32_t position = position_;
  const std::int32_t count = record_->read(piece_, field, position);
  piece_.position(0);
  if (count <= 0) {
    piece_.clear();
  } else {
    field_ = field;
    position_ = position;
  }
  return count;
}

std::int32_t FynRecordLines::readLine(FynTextBuffer& line, Place& place) try {
  const std::int32_t most = width_ - 1;
  std::int32_t length = 0, lineField = 0;
  for (bool ended = false; !ended && length < most;) {
    if (piece_.position() == piece_.length()) {
      const std::int32_t count = readPiece();
      // A line already begun is handed out first; the failure comes with the next call.
      if (count < 0 && length == 0) return -1;
      if (count <= 0) break;
    }
    if (length > 0 && field_ != lineField) break;
    lineField = field_;

    std::string_view text = piece_.view().substr(static_cast<std::size_t>(piece_.position()),
                                                 static_cast<std::size_t>(most - length));
    // Without a line end, `end` is the whole text. For "Ish", a zero byte and "mael", `zero` is 3:
    // "Ish" is copied and the position moves by 4, past the zero.
    const std::size_t end = std::min(text.find('\n'), text.size() - 1) + 1;
    const std::size_t zero = std::min(text.substr(0, end).find('\0'), end);
    ended = text[end - 1] == '\n' || zero < end;
    text = text.substr(0, zero);
    std::copy(text.begin(), text.end(), line.data() + length);
    length += static_cast<std::int32_t>(text.size());
    piece_.position(piece_.position() + static_cast<std::int32_t>(std::min(zero + 1, end)));
  }
  line.length(length);
  line.data()[length] = '\0';
  place.lowerField = field_;
  place.lowerPosition = position_ - static_cast<std::uint32_t>(piece_.length() - piece_.position());
  place.byte += static_cast<std::uint32_t>(length);
  return length > 0 ? lineField : 0;
} catch (...) {
  // Without memory. The next call begins the line once more.
  piece_.clear();
  goTo(place);
  throw;
}

bool FynRecordLines::goTo(const Place& place) {
  // A place ahead of the position wraps to a huge number and so fails the comparison below.
  const std::uint32_t behind = position_ - place.lowerPosition;
  if (place.lowerField == field_ && behind <= static_cast<std::uint32_t>(piece_.length())) {
    piece_.position(piece_.length() - static_cast<std::int32_t>(behind));
    return true;
  }
  piece_.clear();
  field_ = place.lowerField;
  position_ = place.lowerPosition;
  return true;
}
