/*
 * Writes sorted words with their postings through a buffer to the disk, and reads them back the
 * same way. write() comes first and turns the file over to reading. After that nextWord() and
 * next() take their bytes from the buffer, which provide() refills beforehand whenever little is
 * left.
 */
#include "index/fynindexrun.h"

#include <algorithm>

#include "resources/qe2.h"

namespace {

// The start of a word with its first posting.
constexpr std::size_t mostAtOnce = 1 + 255 + FynNotedPosting::room;
// Must be more than mostAtOnce, as provide() has to fit that many bytes into the buffer.
constexpr std::size_t leastBuffer = 4096;

}  // namespace

FynIndexRun::FynIndexRun(std::uint64_t segmentSize, std::size_t bufferSize)
    : file_(segmentSize), bufferSize_(std::max(bufferSize, leastBuffer)) {}

VykMsg* FynIndexRun::write(FynWordSource& words, FynInterrupt* interrupt) {
  constexpr std::size_t postingsBetweenQuestions = 1024;
  buffer_.resize(bufferSize_);
  unsigned char* const start = buffer_.data();
  unsigned char* end = start;
  const auto writeOut = [&] {
    const auto size = static_cast<std::size_t>(end - start);
    end = start;
    return file_.write(start, size);
  };
  std::size_t written = 0;
  while (true) {
    if (VykMsg* cause = words.nextWord()) return cause;
    const std::string_view key = words.key();
    *end++ = static_cast<unsigned char>(key.size());
    if (key.empty()) break;
    end = std::copy(key.begin(), key.end(), end);
    ++wordCount_;
    FynNotedPosting last;
    const posting* found;
    VykMsg* cause = words.next(found);
    for (; !cause && found; cause = words.next(found)) {
      // Documents 9 and 7 are noted as -9 and -7, so falling ids become rising numbers.
      posting noted = *found;
      noted.doc = -noted.doc;
      last.put(end, noted);
      if (end + mostAtOnce > start + bufferSize_ && (cause = writeOut())) break;
      // Counted across words, so that a single long list can be interrupted too.
      if (++written % postingsBetweenQuestions == 0 && interrupt && interrupt->isAsked()) {
        return VykError(VYK_INTERRUPT);
      }
    }
    if (cause) return cause;
    *end++ = 0;
  }
  VykMsg* const cause = writeOut();
  file_.startReading();
  buffer_ = {};
  return cause;
}

VykMsg* FynIndexRun::provide() {
  const auto left = static_cast<std::size_t>(end_ - cursor_);
  if (left >= mostAtOnce) return nullptr;
  // Only the first call changes the size; later ones leave the buffer where it is, and cursor_ and
  // end_ stay valid.
  buffer_.resize(bufferSize_);
  std::copy(cursor_, end_, buffer_.data());
  std::size_t got = 0;
  if (VykMsg* cause = file_.read(buffer_.data() + left, bufferSize_ - left, got)) return cause;
  cursor_ = buffer_.data();
  end_ = cursor_ + left + got;
  // Less than mostAtOnce is normal near the end of the file, but nothing at all is an error. So
  // nextWord() must not be called again after it gave the empty key.
  return cursor_ == end_ ? VykError(QE2_BAD_DATA) : nullptr;
}

VykMsg* FynIndexRun::nextWord() {
  // Postings that the caller left unread are read through, as only the 0 behind them shows where
  // the next word starts.
  for (const posting* found; isInWord_;) {
    if (VykMsg* cause = next(found)) return cause;
  }
  if (VykMsg* cause = provide()) return cause;
  const std::size_t length = *cursor_++;
  if (length > static_cast<std::size_t>(end_ - cursor_)) return VykError(QE2_BAD_DATA);
  word_.assign(cursor_, cursor_ + length);
  key_ = word_;
  cursor_ += length;
  // write() starts each word from a blank posting, so reading must do the same.
  noted_ = {};
  isInWord_ = length > 0;
  return nullptr;
}

VykMsg* FynIndexRun::next(const posting*& found) {
  found = nullptr;
  if (!isInWord_) return nullptr;
  if (VykMsg* cause = provide()) return cause;
  if (*cursor_ == 0) {
    ++cursor_;
    isInWord_ = false;
    return nullptr;
  }
  if (!FynNotedPosting::get(cursor_, end_, noted_)) return VykError(QE2_BAD_DATA);
  // noted_ keeps the negative document, because the next posting is decoded on top of it; the
  // caller gets a copy with the sign turned back.
  found_ = noted_;
  found_.doc = -noted_.doc;
  found = &found_;
  return nullptr;
}
