// FynBufferPagePool: keeps a few blocks of a storage file in memory.
//
// Pages smaller than the alignment share aligned blocks of the file. Many small accesses within one block
// cost one read of the block and, at the end of the transaction, one write. Pages of at least the alignment
// go straight to the file. When another block needs room, the buffer with the fewest uses gives up its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/vykerror.h"
#include "platform/w32file.h"
#include "storage/fynpageid.h"

class FynBufferPagePool {
 public:
  FynBufferPagePool() = default;
  // Block size 0 buffers nothing.
  FynBufferPagePool(std::uint32_t blockSize, std::size_t bufferLimit)
      : blockSize_(blockSize), limit_(bufferLimit) {}

  // `offset` and `length` lie within the page.
  VykMsg* get(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset, void* target,
              std::uint32_t length, std::size_t& got);
  VykMsg* put(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset, const void* source,
              std::uint32_t length, std::size_t& done);
  // Writes every changed block and forgets all of them.
  VykMsg* flush(VykAbsBinaryFile& file);
  // Forgets all blocks; what was not written is lost.
  void reset();

 private:
  struct PageBuffer {
    std::vector<unsigned char> data;
    VykFileOffset block;  // 0: none
    bool changed = false;
    std::uint32_t uses = 0;

    void clear() { block = VykFileOffset(), changed = false, uses = 0; }
    VykMsg* flush(VykAbsBinaryFile& file);
  };

  bool isBuffered(const FynPageId& page) const { return page.size < blockSize_; }
  // Finds or reads the block that holds these bytes of a page; `bytes` is where they are in the buffer.
  VykMsg* locate(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset, std::uint32_t length,
                 PageBuffer*& buffer, unsigned char*& bytes);
  VykMsg* load(VykAbsBinaryFile& file, const VykFileOffset& block, PageBuffer*& buffer);

  std::uint32_t blockSize_ = 0;
  std::size_t limit_ = 0;
  std::vector<PageBuffer> buffers_;
};
