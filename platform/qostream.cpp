/*
 * Reads texts through C streams, forwards and backwards, and handles whole files through
 * VykAbsBinaryFile. qoNextNumber and qoNextWord share findNext, which calls qoReadLine when the
 * current line is used up; the caller keeps line and offset between the calls. The whole-file
 * functions get a VykMsg* from the calls beneath, null for success, and hand it on or turn it into
 * false or -1.
 */
#include "platform/qostream.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <filesystem>
#include <limits>
#include <memory>
#include <system_error>

#include "platform/fynerrorhandler.h"
#include "platform/qopath.h"

char* qoReadLine(char* buffer, std::size_t size, std::FILE* stream) {
  std::size_t length = 0;
  // This start value is no line end, so the loop reads at least one character where there is room.
  int c = '\0';
  while (length + 1 < size && c != '\n' && (c = ::getc_unlocked(stream)) != EOF) {
    if (c == '\r') {
      const int next = ::getc_unlocked(stream);
      // At the end of the stream `next` is EOF, which ungetc ignores, so a text that ends in CR
      // still gets its LF.
      if (next != '\n') std::ungetc(next, stream);
      c = '\n';
    }
    buffer[length++] = c == '\0' ? ' ' : static_cast<char>(c);
  }
  // Also done when nothing was read: findNext then leaves its caller an empty line and offset 0,
  // ready for another stream.
  buffer[length] = '\0';
  return length > 0 ? buffer : nullptr;
}

namespace {

// Moves on to a character that `skipped` does not count, reading lines until there is one.
template <typename Skipped>
bool findNext(std::FILE* stream, char* line, std::size_t size, std::size_t& offset, Skipped skipped) {
  for (;;) {
    offset += skipped(line + offset);
    if (line[offset] != '\0') return true;
    offset = 0;
    if (!qoReadLine(line, size, stream)) return false;
  }
}

constexpr const char* whiteSpace = " \t\n\v\f\r";

}  // namespace

bool qoNextNumber(std::FILE* stream, char* line, std::size_t size, std::size_t& offset, std::int32_t& value) {
  const auto toDigit = [](const char* text) { return std::strcspn(text, "0123456789"); };
  if (!findNext(stream, line, size, offset, toDigit)) return false;
  value = std::numeric_limits<std::int32_t>::max();  // stays when the number is larger
  const char* digits = line + offset;
  // from_chars passes over all the digits even when the number does not fit, so the next call
  // starts behind them.
  offset = static_cast<std::size_t>(std::from_chars(digits, digits + std::strlen(digits), value).ptr - line);
  return true;
}

bool qoNextWord(std::FILE* stream, char* line, std::size_t size, std::size_t& offset, char* word,
                std::size_t longest) {
  const auto toWord = [](const char* text) { return std::strspn(text, whiteSpace); };
  if (!findNext(stream, line, size, offset, toWord)) return false;
  // The offset stops at the cut, so the next call gives out the rest: with `longest` 3, "alpha"
  // comes as "alp" and "ha".
  const std::size_t length = std::min(std::strcspn(line + offset, whiteSpace), longest);
  std::memcpy(word, line + offset, length);
  word[length] = '\0';
  offset += length;
  return true;
}

// What stands before `index` is text already read but not yet given out. For "one\ntwo\n" and a
// large buffer, the first call reads all 8 bytes, finds the LF at 3 and sets `index` to 4; the
// second starts with `end` 4 and gives out "one\n" at 0.
bool qoReadLineBackward(std::FILE* stream, char* buffer, std::size_t size, std::size_t limit,
                        std::size_t& index) {
  const std::size_t longest = std::min(size - 1, limit - 1);  // without a limit, 0 - 1 is none
  std::size_t end = index;  // the text before the current line is [0, end) of the buffer
  for (index = 0;;) {
    // The last character is in the line, also when it is the line end.
    const std::size_t lineEnd = std::string_view(buffer, end == 0 ? 0 : end - 1).rfind('\n');
    if (lineEnd != std::string_view::npos) index = lineEnd + 1;
    if (index > 0 || end >= longest) break;

    const off_t position = ::ftello(stream);
    if (position < 0) return false;
    if (position == 0) break;
    // `end` is below `longest` here, so at least one byte is read, and the zero byte keeps its
    // place.
    const std::size_t count = std::min(static_cast<std::size_t>(position), size - 1 - end);
    const off_t back = -static_cast<off_t>(count);
    std::memmove(buffer + count, buffer, end);
    if (::fseeko(stream, back, SEEK_CUR) != 0 || std::fread(buffer, 1, count, stream) != count) return false;
    // Reading moved the stream forward again. It has to stand at buffer[0], or the next round
    // would take its bytes from the wrong place.
    if (::fseeko(stream, back, SEEK_CUR) != 0) {
      sMessage(fynInternal, 1132);
      return false;
    }
    end += count;
  }
  buffer[end] = '\0';
  // Of a line that is too long only the last `longest` bytes go out; the rest stays in front of
  // `index` for the next call.
  index = std::max(index, end - std::min(end, longest));
  return index < end;
}

int qoFSeek(std::FILE* stream, std::int64_t offset, int whence) {
  // A seek from the end is always carried out, as its goal is not compared with the present place.
  const bool there = whence == SEEK_CUR ? offset == 0 : whence == SEEK_SET && offset == ::ftello(stream);
  return there ? 0 : ::fseeko(stream, offset, whence);
}

std::int64_t qoFileSize(const char* name) {
  std::unique_ptr<VykAbsBinaryFile> file;
  VykFileOffset length;
  return VykBinaryFileOpenRead(name, file) || file->getLength(length) ? -1 : length.value();
}

int qoSetFileLength(const char* name, std::int64_t length) {
  std::unique_ptr<VykAbsBinaryFile> file;
  return VykBinaryFileOpenReadWrite(name, file) || file->setLength(length) ? -1 : 0;
}

bool qoCopyFile(const char* source, const char* target) {
  std::unique_ptr<VykAbsBinaryFile> from, to;
  // The source comes first, so that a missing one does not leave an empty target behind.
  if (VykMsg* cause = VykBinaryFileOpenRead(source, from)) {
    VykReportTrouble(cause);
    sMessage(fynInternal, 4103, source);
    return false;
  }
  // Creating fails when there is a target.
  VykMsg* cause = VykBinaryFileCreate(target, to, 0, VykFileSystem::Access::userOnly)
                      ? VykBinaryFileOpenReadWrite(target, to)
                      : nullptr;
  // The old length serves twice: the copy begins there, and a failed copy is cut back to it.
  VykFileOffset length;
  if (!cause) cause = to->getLength(length);
  if (cause) {
    VykReportTrouble(cause);
    sMessage(fynInternal, 4102, target);
    return false;
  }

  cause = VykCopyBytes(*from, *to, length);
  if (!cause) return true;
  VykReportTrouble(cause);
  sMessage(fynInternal, 4104, source, target);
  if (VykMsg* uncut = to->setLength(length)) {
    VykReportTrouble(uncut);
    sMessage(fynInternal, 4105, target, length.value());
  }
  return false;
}

VykMsg* qoReadFile(const char* name, std::string& bytes) {
  std::unique_ptr<VykAbsBinaryFile> file;
  VykFileOffset length;
  if (VykMsg* message = VykBinaryFileOpenRead(name, file)) return message;
  if (VykMsg* message = file->getLength(length)) return message;
  bytes.resize(length.magnitude());
  std::size_t got = 0;
  VykMsg* message = file->readUpTo(0, bytes.data(), bytes.size(), got);
  // Keeps only what was really read, should the file have become shorter since its length was
  // taken.
  bytes.resize(got);
  return message;
}

namespace {

// Where a name leads when somebody writes to it; the file needn't be there.
VykString followLinks(std::filesystem::path path) {
  // Bounds the loop for links that lead in a circle.
  constexpr int mostLinks = 40;
  std::error_code none;
  for (int i = 0; i < mostLinks && std::filesystem::is_symlink(path, none); ++i) {
    // A relative link counts from the directory it lies in; an absolute one replaces the whole
    // path, as operator/ does.
    path = path.parent_path() / std::filesystem::read_symlink(path, none);
  }
  return VykString(path.string());
}

}  // namespace

VykMsg* qoReplaceFile(const char* name, std::string_view bytes, VykFileSystem::Access access) {
  // The new file is made in the target's own directory, so the rename stays within it. Links are
  // resolved before, since a rename onto a link would replace the link itself.
  const VykString target = followLinks(name), aside = qoMakeTemp(qoSplitPath(target), "fynXXXXXX");
  std::unique_ptr<VykAbsBinaryFile> file;
  if (VykMsg* message = VykBinaryFileCreate(aside.c_str(), file, 0, access)) return message;
  if (access == VykFileSystem::Access::shared) file->takeRightsOf(target);
  VykMsg* message = file->write(0, bytes.data(), bytes.size());
  file.reset();
  if (!message) message = VykFileRename(aside.c_str(), target.c_str());
  if (message) VykFileRemove(aside.c_str());
  return message;
}

void qoPrintHit(std::span<const unsigned char, 7> hit) {
  std::uint32_t document;
  std::uint16_t score;
  std::memcpy(&document, &hit[0], sizeof document);
  // The score begins at the odd offset 5, so it is copied out instead of being read through a
  // pointer.
  std::memcpy(&score, &hit[5], sizeof score);
  sMessage(fynInformation, "%7ld\t%3d\t%5d\n", document, hit[4], score);
}
