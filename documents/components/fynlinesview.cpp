/*
 * Lets text that can only be read forwards be used as if one could go anywhere in it. `nextWhole`
 * asks a derived class for each line through `readLine`, moves the place on and notes places on
 * its way; `restore` goes back to one of them through `goTo`. The seeking functions are made of
 * these two: they return to a noted place and read on from there. `previous_` lets them undo the
 * reading of the last line.
 */
#include "documents/components/fynlinesview.h"

#include <algorithm>
#include <limits>
#include <string_view>

namespace {

constexpr std::int32_t stretch = 50;

}  // namespace

void* FynLinesView::asProtocol(const char* protocol) {
  return std::string_view(protocol) == PROTOCOL ? static_cast<FynTextLinesMixin*>(this) : nullptr;
}

std::int32_t FynSeekableLines::nextLine(FynTextBuffer& line) {
  if (rest_.empty()) {
    if (line.capacity() >= width()) return nextWhole(line);
    FynTextBuffer whole(width());
    if (whole.capacity() < width()) return -1;         // there is no memory
    rest_.reserve(static_cast<std::size_t>(width()));  // once the line has been read it is too late to fail
    const std::int32_t field = nextWhole(whole);
    if (field <= 0) return field;
    rest_ = whole.view();
  }
  line.clear();
  if (line.capacity() < 2) return -1;
  // One byte is kept for the closing zero: with room for 11, a line of 25 bytes comes as 10, 10
  // and 5.
  line.put(std::string_view(rest_).substr(0, static_cast<std::size_t>(line.capacity()) - 1));
  line.data()[line.length()] = '\0';
  rest_.erase(0, static_cast<std::size_t>(line.length()));
  return place_.field;
}

std::int32_t FynSeekableLines::nextWhole(FynTextBuffer& line) {
  line.clear();
  if (passed_.empty() || place_.line > passed_.back().line + stretch) passed_.push_back(place_);
  previous_ = place_;
  const std::int32_t field = readLine(line, place_);
  if (field > 0) {
    ++place_.line;
    place_.field = field;
  } else if (field == 0 && lineCount_ < 0) {
    lineCount_ = place_.line;
  }
  return field;
}

std::int32_t FynSeekableLines::seekLine(int whence, std::int32_t offset) {
  // If a line has been given only in part, its beginning counts as the current place.
  if (whence < 0 || whence > 2 || (!rest_.empty() && !restore(previous_))) return -1;
  FynTextBuffer skipped(std::max(width(), 256));
  // Until the end has been read, the number of lines is an estimate.
  for (std::int32_t field = 1; whence == 2 && lineCount_ < 0 && field > 0;) {
    field = nextLine(skipped);
    if (field < 0) return -1;
  }
  const std::int64_t target = whence == 0   ? std::int64_t{offset}
                              : whence == 1 ? std::int64_t{place_.line} + offset
                                            : std::int64_t{countLines()} - offset;
  const auto wanted = static_cast<std::int32_t>(
      std::clamp<std::int64_t>(target, 0, std::numeric_limits<std::int32_t>::max()));

  if (wanted < place_.line || wanted > place_.line + stretch) {
    const auto behind =
        std::upper_bound(passed_.begin(), passed_.end(), wanted,
                         [](std::int32_t line, const Place& place) { return line < place.line; });
    const Place nearest = behind == passed_.begin() ? Place() : behind[-1];
    const bool isPrevious = previous_.line == wanted;
    if (wanted < place_.line || nearest.line > place_.line) {
      if (!restore(isPrevious ? previous_ : nearest)) return -1;
    }
  }
  while (place_.line < wanted) {
    const std::int32_t field = nextLine(skipped);
    if (field < 0) return -1;
    if (field == 0) break;
  }
  return place_.line;
}

bool FynSeekableLines::seekField(std::int32_t field) {
  if (seekLine(0, 0) < 0) return false;
  FynTextBuffer skipped(std::max(width(), 256));
  std::int32_t found;
  do {
    found = nextLine(skipped);
  } while (found > 0 && found != field);
  // Without such a field the view is left at its beginning, not at its end.
  if (found != field) {
    seekLine(0, 0);
    return false;
  }
  // The first line of the field has been read already and must be the next one again. Its place
  // still has the field of the line before, hence the assignment.
  if (!restore(previous_)) return false;
  place_.field = field;
  return true;
}

std::int32_t FynSeekableLines::nextField() {
  const std::int32_t current = place_.field;
  FynTextBuffer skipped(std::max(width(), 256));
  std::int32_t found;
  do {
    found = nextLine(skipped);
  } while (found > 0 && found == current);
  if (found <= 0) return found;
  if (!restore(previous_)) return -1;
  return place_.field = found;
}

bool FynSeekableLines::beginAnew() {
  passed_.clear();
  lineCount_ = -1;
  return restore({});
}

bool FynSeekableLines::restore(const Place& place) {
  // Nothing here changes unless the move below has succeeded.
  if (!goTo(place)) return false;
  place_ = previous_ = place;
  rest_.clear();
  return true;
}
