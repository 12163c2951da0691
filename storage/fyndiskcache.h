// FynDiskCache: the overflow file, where paged arrays keep the blocks that are not in memory.
//
// There is one temporary file per process, shared by all clients of the library. Its space is handed out in
// extents, each named by its offset: the first free extent that is long enough, or else new space at the end.
// Extents that are given back join their free neighbours; the file never shrinks. Nothing in it outlives the
// process, so nobody waits for the disk. A child that was forked copies the file when it first needs it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <sys/types.h>

#include "platform/vykstring.h"
#include "platform/w32file.h"

class FynDiskCache {
 public:
  // Each client calls `create` before its first array and `release` at its end. The first one makes the file,
  // which must not exist, for this user alone; for the others the name does not matter. The last one removes
  // it.
  static bool create(const VykString& name);
  static void release();
  // Moves what is stored to a new file; the old one is removed.
  static bool reopen(const VykString& name);

  // Stores at least one byte; gives the offset of its extent, or -1.
  static std::int64_t write(const void* data, std::size_t length);
  // Reads no more than what the extent holds; gives the extent's length, or 0.
  static std::size_t read(std::int64_t offset, void* buffer, std::size_t length);
  // Stores other data in an extent, no more than it was made for.
  static bool rewrite(std::int64_t offset, const void* data, std::size_t length);
  static bool free(std::int64_t offset);

 private:
  using Extents = std::map<std::int64_t, std::size_t>;  // lengths by offset

  explicit FynDiskCache(std::unique_ptr<VykAbsBinaryFile> file);

  static FynDiskCache* current();
  // The same for whoever reads or writes.
  static FynDiskCache* own();
  bool moveTo(const VykString& name);
  void removeFile() const;
  std::int64_t take(std::size_t length);
  void giveBack(Extents::iterator extent);
  VykMsg* copyTo(VykAbsBinaryFile& target) const;

  std::unique_ptr<VykAbsBinaryFile> file_;
  pid_t process_;  // whose file it is
  std::int32_t users_ = 1;
  // Together they cover the file from its start to `end_`; no two free extents touch.
  Extents used_, free_;
  std::int64_t end_ = 0;
};
