// VykTextFile: a buffered file with a current position, read and written line by line.
//
// Every line end (LF, CR LF or a lone CR) is delivered as one LF. One open file can be shared: it counts its
// references. The length is remembered from when it was last learned; what others write shows when reading
// comes to the remembered end.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/export.h"
#include "platform/vykfilebuffer.h"
#include "platform/vykreference.h"
#include "platform/w32file.h"

class FYN_EXPORT VykTextFile : public VykReference {
 public:
  // Takes the open file; the sizes are those of VykFileBuffer.
  VykTextFile(std::unique_ptr<VykAbsBinaryFile> file, bool writable, std::size_t bufferSize,
              std::size_t lookBehind);

  VykString name() const { return file_->name(); }
  // As of the file underneath: whether the name still leads to it, unchanged since it was opened.
  bool unchanged() const { return file_->unchanged(); }

  VykFileOffset tell() const { return position_; }
  // From the start (0), from the position (1) or from the end (2). A position before the start becomes the
  // start, and one past the end of a file that is only read the end.
  void seek(int whence, const VykFileOffset& offset);
  void seekSet(const VykFileOffset& offset) {
    if (offset.value() != position_) seek(0, offset);
  }
  // At or past the remembered length.
  bool atEOF() const { return position_ >= length_; }

  // Both advance the position by what was done.
  VykMsg* read(void* buffer, std::size_t count, std::size_t& got);
  VykMsg* write(const void* buffer, std::size_t count, std::size_t& done);

  // Reads one line of up to size - 1 bytes, with its line end where that fits, and a zero byte after it; a
  // longer line comes in pieces. Zero bytes of the file become blanks. VYK_EOF at the end.
  VykMsg* getLine(char* buffer, std::size_t size, std::size_t& length);
  // Writes the text up to its zero byte, at most size - 1 bytes of it, and a line end when it holds none.
  // `done` counts both.
  VykMsg* putLine(const char* line, std::size_t size, std::size_t& done);
  // Hands everything written so far to the file. The last reference does so too, but can't tell of a failure.
  VykMsg* flush() { return buffer_.flush(); }

  // As remembered.
  VykFileOffset knownLength() const { return length_; }
  // With everything written so far.
  VykMsg* getLength(VykFileOffset& length);
  VykMsg* setLength(const VykFileOffset& length);

  std::size_t bufferSize() const { return buffer_.size(); }
  VykMsg* bufferSize(std::size_t size, std::size_t lookBehind) { return buffer_.size(size, lookBehind); }

 private:
  ~VykTextFile() override = default;

  std::unique_ptr<VykAbsBinaryFile> file_;
  VykFileBuffer buffer_;
  std::int64_t position_ = 0;
  std::int64_t length_ = 0;
  bool writable_;
};

// On failure `file` is null.
FYN_EXPORT VykMsg* VykTextFileOpenRead(const char* name, VykPointer<VykTextFile>& file,
                                       std::size_t bufferSize, std::size_t lookBehind);
FYN_EXPORT VykMsg* VykTextFileOpenReadWrite(const char* name, VykPointer<VykTextFile>& file,
                                            std::size_t bufferSize, std::size_t lookBehind);
// Makes the file, or empties the one that there is.
FYN_EXPORT VykMsg* VykTextFileCreate(const char* name, VykPointer<VykTextFile>& file, std::size_t bufferSize,
                                     std::size_t lookBehind, std::int32_t initialKB = 0);
