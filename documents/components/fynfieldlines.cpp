/*
 * Two views that let through a part of the lines of a lower view. FynDisplayView passes the lines
 * of fields with a certain mark, and rewind works out which those are. FynSummaryView also drops
 * blank lines and stops at its limits. As these depend on what was read before, it returns to a
 * place by reading from the start, while the other just seeks the line.
 */
#include "documents/components/fynfieldlines.h"

#include <algorithm>

#include "platform/fynerrorhandler.h"

FynDisplayView::FynDisplayView(FynErrorHandler* handler, const char* pairs, const FynView& lower,
                               bool FynField::*mark)
    : FynLinesView(handler, pairs, lower), lines_(lower.as<FynTextLinesMixin>()), mark_(mark) {
  if (!lines_) handler->internal(4445);
  created(lines_ && FynDisplayView::rewind());
}

bool FynDisplayView::rewind() {
  // Cleared first, so without a database no field is marked as shown.
  shown_ = {};
  if (FynDatabaseInfo* database = dbhandle()) {
    const std::span<const FynField> fields = database->fields();
    for (std::size_t i = 0; i < std::min(fields.size(), shown_.size()); ++i) shown_[i] = fields[i].*mark_;
  } else {
    errHandler()->internal(4439);
  }
  return beginAnew();
}

bool FynDisplayView::seekField(std::int32_t field) {
  if (isShown(field)) return FynLinesView::seekField(field);
  errHandler()->internal(4426);
  return false;
}

std::int32_t FynDisplayView::countFieldLines(std::int32_t field) {
  return isShown(field) ? lines_->countFieldLines(field) : 0;
}

std::int32_t FynDisplayView::readLine(FynTextBuffer& line, Place& place) {
  std::int32_t field;
  do {
    // The loop also ends at 0 or below, which goes to the caller as it is.
    field = lines_->nextLine(line);
  } while (field > 0 && !isShown(field));
  place.lowerPosition = static_cast<std::uint32_t>(lines_->tellLine());
  place.byte = static_cast<std::uint32_t>(lines_->tellByte());
  return field;
}

bool FynDisplayView::goTo(const Place& place) {
  return lines_->seekLine(0, static_cast<std::int32_t>(place.lowerPosition)) >= 0;
}

std::int32_t FynSummaryView::readLine(FynTextBuffer& line, Place& place) {
  // `scanned` limits the lines taken from below, hidden and blank ones included; `lines` limits
  // those delivered, which the caller counts in `place`.
  while (scanned_ < limits_.scanned && place.line < limits_.lines) {
    const std::int32_t before = lines().tellField();
    const std::int32_t field = lines().nextLine(line);
    if (field <= 0) return field;
    ++scanned_;
    // A new field starts a new run. With a run of 3, the fourth line of a field that isn't blank
    // is passed over, and so are those after it until the field changes.
    if (field != before) run_ = 0;
    if (!isShown(field) || run_ >= limits_.run) continue;
    line.strip(VykString::leading, " \t\n\v\r\f");
    if (line.length() == 0) continue;
    line.data()[line.length()] = '\0';
    ++run_;
    return field;
  }
  // The last line passed over may still be in the buffer.
  line.clear();
  return 0;
}

// What was read before counts against the limits, so it is read again.
bool FynSummaryView::goTo(const Place& place) {
  scanned_ = run_ = 0;
  if (!FynDisplayView::goTo({})) return false;
  FynTextBuffer skipped(std::max(width(), 256));
  for (Place passed; passed.line < place.line; ++passed.line) {
    if (readLine(skipped, passed) <= 0) return false;
  }
  return true;
}
