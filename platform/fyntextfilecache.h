// FynTextFileCache: keeps text files open between uses, so that a reader that comes back to the same document
// file again and again doesn't open it each time.
#pragma once

#include <cstddef>
#include <vector>

#include "platform/export.h"
#include "platform/vyktextfile.h"

class FynTextFileCache {
 public:
  // More idle files than the limit are closed, all together.
  explicit FynTextFileCache(std::size_t idleLimit) : idleLimit_(idleLimit) {}

  // Lends the file for reading: the one that is open under exactly this name, with its own buffer sizes and
  // its position where the last user left it, or a new one. A file that has been replaced or changed since it
  // was opened is opened again; whoever still holds the old one keeps it. On failure `file` is null.
  VykMsg* open(const VykString& name, VykPointer<VykTextFile>& file, std::size_t bufferSize,
               std::size_t lookBehind);
  // Takes a lent file back, so that `file` is null. With `closeNow` every idle file is closed when this one
  // is idle.
  void release(VykPointer<VykTextFile>& file, bool closeNow);

  VykTextFile* find(const VykString& name) const;
  // Files that nobody but the cache holds.
  std::size_t idleCount() const;
  void closeIdle();

 private:
  std::vector<VykPointer<VykTextFile>> files_;
  std::size_t idleLimit_;
};
