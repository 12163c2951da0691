// VykFileBuffer: one window of memory in front of a binary file.
//
// Small reads and writes at nearby positions are served from the window; the file is touched only when a
// request leaves it. Changed bytes reach the file when the window moves, and at `flush`. A window that moves
// to serve a read also takes in some bytes before it (the look-behind), so stepping back a little costs
// nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

#include "platform/export.h"
#include "platform/w32file.h"

class FYN_EXPORT VykFileBuffer {
 public:
  // The file stays its owner's and must live longer. `size` bytes, but at least one, are the largest window.
  VykFileBuffer(VykAbsBinaryFile& file, std::size_t size, std::size_t lookBehind);
  // Writes what has changed; whoever must know whether that worked calls `flush` before.
  ~VykFileBuffer() { flush(); }

  // Fewer bytes than asked are a failure: VYK_EOF, or what the file reported. Those that there were are in
  // the buffer.
  VykMsg* read(const VykFileOffset& at, void* buffer, std::size_t count, std::size_t& got);
  // Gives the bytes from `at` on without copying them: those in the window, or, when it has none, what one
  // read from the file brings, with room for `count` of them. None at the end of the file. They stay until
  // the next call.
  VykMsg* view(const VykFileOffset& at, std::size_t count, std::string_view& bytes);
  VykMsg* write(const VykFileOffset& at, const void* buffer, std::size_t count, std::size_t& done);
  // After a failure the window is kept, and the next flush tries again.
  VykMsg* flush();
  // Forgets the window, for who changes the file past it.
  void discard() { filled_ = 0; }

  std::size_t size() const { return size_; }
  VykMsg* size(std::size_t size, std::size_t lookBehind);

 private:
  std::string_view held(const VykFileOffset& at) const;
  VykMsg* fill(const VykFileOffset& at, std::size_t count);

  VykAbsBinaryFile& file_;
  std::size_t size_ = 0;
  std::size_t lookBehind_ = 0;
  std::unique_ptr<char[]> block_;
  std::uint64_t start_ = 0;  // the window is [start_, start_ + filled_) of the file
  std::size_t filled_ = 0;
  bool dirty_ = false;
};
