// VykSegBinaryFile: a temporary stream of bytes, written once from start to end and then read once.
//
// It lies on the disk as a series of files of bounded size in the temporary directory. Each goes as soon as
// the reader has moved past it, so the room on the disk shrinks while the stream is read; what is left goes
// with the object.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/export.h"
#include "platform/w32file.h"

class VykSegBinaryFile {
 public:
  // A write is never split: one that is larger than a segment gets a segment of its own. A size of 0 sets no
  // limit: there is one segment.
  explicit VykSegBinaryFile(std::uint64_t segmentSize) : segmentSize_(segmentSize) {}
  ~VykSegBinaryFile();

  VykMsg* write(const void* buffer, std::size_t count);
  // Ends the writing; the first read does so too.
  void startReading();
  // `got` is less than `count` only at the end of the stream.
  VykMsg* read(void* buffer, std::size_t count, std::size_t& got);

 private:
  VykMsg* newSegment();
  void removeSegment();

  std::uint64_t segmentSize_;
  std::vector<VykString> names_;            // of all segments so far
  std::size_t reading_ = 0;                 // the first segment that is still there
  std::unique_ptr<VykAbsBinaryFile> file_;  // the last segment while writing, the first while reading
  std::uint64_t position_ = 0;              // in that file
  bool writing_ = true;
};
