/*
 * Reads and writes a file through a VykFileBuffer at a position kept here. Reads and writes go to
 * the buffer at position_ and then advance it; getLine looks at the buffer's bytes through views
 * and copies them up to a line end. length_ is only remembered: getLength learns it anew after
 * handing pending writes to the file, and getLine asks for it again before it reports the end.
 * Opening and creating both go through openTextFile.
 */
#include "platform/vyktextfile.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <emmintrin.h>

namespace {

// The place of the first LF, CR or zero byte; the size when there is none.
std::size_t findLineEnd(std::string_view text) {
  const __m128i lineFeed = _mm_set1_epi8('\n'), carriageReturn = _mm_set1_epi8('\r'),
                zero = _mm_setzero_si128();
  std::size_t i = 0;
  // Only whole blocks of 16 are loaded, so nothing beyond the view is touched; of 20 bytes the
  // last four are looked at one by one.
  for (; i + 16 <= text.size(); i += 16) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + i));
    const __m128i found =
        _mm_or_si128(_mm_cmpeq_epi8(bytes, lineFeed),
                     _mm_or_si128(_mm_cmpeq_epi8(bytes, carriageReturn), _mm_cmpeq_epi8(bytes, zero)));
    const auto places = static_cast<unsigned>(_mm_movemask_epi8(found));
    // Bit k stands for byte k of the block, so the lowest set bit is the first hit: line ends at 3
    // and 7 give 0x88, and 3 is added to i.
    if (places != 0) return i + static_cast<std::size_t>(std::countr_zero(places));
  }
  while (i < text.size() && text[i] != '\n' && text[i] != '\r' && text[i] != '\0') ++i;
  return i;
}

VykMsg* openTextFile(const char* name, bool writable, VykPointer<VykTextFile>& file, std::size_t bufferSize,
                     std::size_t lookBehind) {
  file = {};
  std::unique_ptr<VykAbsBinaryFile> binary;
  VykMsg* cause = VykFileSystem::current().open(name, writable, binary);
  if (!cause) file = VykPointer(new VykTextFile(std::move(binary), writable, bufferSize, lookBehind));
  return file ? nullptr : VykError(cause, VYK_FAILED_FILE_CTOR, name);
}

}  // namespace

// The buffer is built on *file_, so file_ must stay declared before buffer_: members are built in
// that order and destroyed in reverse.
VykTextFile::VykTextFile(std::unique_ptr<VykAbsBinaryFile> file, bool writable, std::size_t bufferSize,
                         std::size_t lookBehind)
    : file_(std::move(file)),
      buffer_(*file_, bufferSize, lookBehind),
      length_(file_->openedLength().value()),
      writable_(writable) {}

void VykTextFile::seek(int whence, const VykFileOffset& offset) {
  VykFileOffset length;
  if (whence == 2) getLength(length);
  if (whence >= 0 && whence <= 2) {
    const std::int64_t from = whence == 0 ? 0 : whence == 1 ? position_ : length_;
    position_ = std::max<std::int64_t>(from + offset.value(), 0);
  }
  // A file that is only read may have grown: with 10 remembered and 14 there now, a seek to 12
  // stays at 12 instead of falling back to 10.
  if (!writable_ && atEOF()) {
    getLength(length);
    position_ = std::min(position_, length_);
  }
}

VykMsg* VykTextFile::read(void* buffer, std::size_t count, std::size_t& got) {
  VykMsg* result = buffer_.read(position_, buffer, count, got);
  position_ += static_cast<std::int64_t>(got);
  return result;
}

VykMsg* VykTextFile::write(const void* buffer, std::size_t count, std::size_t& done) {
  VykMsg* result = buffer_.write(position_, buffer, count, done);
  position_ += static_cast<std::int64_t>(done);
  length_ = std::max(length_, position_);
  return result;
}

VykMsg* VykTextFile::getLine(char* buffer, std::size_t size, std::size_t& length) {
  length = 0;
  if (size == 0) return nullptr;
  if (atEOF()) {
    VykFileOffset learned;
    if (VykMsg* cause = getLength(learned)) return cause;
    if (atEOF()) return VykError(VYK_EOF, name());
  }

  VykMsg* cause = nullptr;
  char end = '\0';
  while (end == '\0' && length < size - 1) {
    std::string_view text;
    cause = buffer_.view(position_, size - length, text);
    if (text.empty()) break;
    // One byte stays free for the closing zero. With size 5, "abcd\r\n" gives "abcd" now and its
    // line end on the next call.
    text = text.substr(0, size - 1 - length);
    const std::size_t count = findLineEnd(text);
    std::memcpy(buffer + length, text.data(), count);
    length += count;
    position_ += static_cast<std::int64_t>(count);
    if (count < text.size()) {
      end = text[count];
      // A zero byte leaves `end` at zero, so the loop goes on after the blank.
      buffer[length++] = end == '\0' ? ' ' : '\n';
      ++position_;
    }
  }
  buffer[length] = '\0';
  // The LF of a CR LF is skipped even when the buffer is full, or the next call would give it as
  // an empty line.
  if (end == '\r') {
    std::string_view next;
    cause = buffer_.view(position_, size, next);
    if (next.starts_with('\n')) ++position_;
  }
  if (cause) return cause;
  // With size 1 only the closing zero fits, so a length of 0 doesn't mean the end there.
  return length > 0 || size == 1 ? nullptr : VykError(VYK_EOF, name());
}

VykMsg* VykTextFile::putLine(const char* line, std::size_t size, std::size_t& done) {
  const std::size_t count = size == 0 ? 0 : ::strnlen(line, size - 1);
  VykMsg* result = write(line, count, done);
  // An LF anywhere in the text counts: "ab\ncd" goes out without one at its end.
  if (result || std::memchr(line, '\n', count)) return result;
  std::size_t ended = 0;
  result = write("\n", 1, ended);
  done += ended;
  return result;
}

VykMsg* VykTextFile::getLength(VykFileOffset& length) {
  if (VykMsg* cause = buffer_.flush()) return cause;
  if (VykMsg* cause = file_->getLength(length)) return cause;
  length_ = length.value();
  return nullptr;
}

VykMsg* VykTextFile::setLength(const VykFileOffset& length) {
  if (!writable_) return VykError(VYK_FAILED_FILE_TRUNCATE, name(), length);
  if (VykMsg* cause = buffer_.flush()) return cause;
  buffer_.discard();
  if (VykMsg* cause = file_->setLength(length)) return cause;
  // position_ is left alone and may now lie past the end.
  length_ = static_cast<std::int64_t>(length.magnitude());
  return nullptr;
}

VykMsg* VykTextFileOpenRead(const char* name, VykPointer<VykTextFile>& file, std::size_t bufferSize,
                            std::size_t lookBehind) {
  return openTextFile(name, false, file, bufferSize, lookBehind);
}

VykMsg* VykTextFileOpenReadWrite(const char* name, VykPointer<VykTextFile>& file, std::size_t bufferSize,
                                 std::size_t lookBehind) {
  return openTextFile(name, true, file, bufferSize, lookBehind);
}

VykMsg* VykTextFileCreate(const char* name, VykPointer<VykTextFile>& file, std::size_t bufferSize,
                          std::size_t lookBehind, std::int32_t initialKB) {
  std::unique_ptr<VykAbsBinaryFile> created;
  VykBinaryFileCreate(name, created);  // fails when it exists
  if (VykMsg* cause = openTextFile(name, true, file, bufferSize, lookBehind)) {
    return VykError(cause, VYK_FAILED_FILE_CREATE, name);
  }
  VykMsg* cause = file->setLength(0);
  // Widened before multiplying: from 2097152 KB on, a signed 32-bit product would overflow.
  if (!cause && initialKB != 0) cause = file->setLength(std::int64_t{initialKB} * 1024);
  if (cause) file = {};
  return cause;
}
