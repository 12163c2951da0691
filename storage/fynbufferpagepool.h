// FynBufferPagePool: keeps blocks of a storage file in memory.
//
// Pages smaller than the alignment share aligned blocks of the file, others fill some. What is written waits
// here until the transaction is ready, or until there is no more room: so each block is written once, and
// those that lie side by side together. Only a part of a large page goes straight to the file, as its block
// would have to be read.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>

#include "platform/vykerror.h"
#include "platform/w32file.h"
#include "storage/fynpageid.h"

class FynBufferPagePool {
 public:
  FynBufferPagePool() = default;
  // Block size 0 buffers nothing.
  FynBufferPagePool(std::uint32_t blockSize, std::size_t blockLimit)
      : blockSize_(blockSize), limit_(blockLimit) {}

  // `offset` and `length` lie within the page.
  VykMsg* get(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset, void* target,
              std::uint32_t length, std::size_t& got);
  VykMsg* put(VykAbsBinaryFile& file, const FynPageId& page, std::uint32_t offset, const void* source,
              std::uint32_t length, std::size_t& done);
  // Writes every changed block and forgets all of them.
  VykMsg* flush(VykAbsBinaryFile& file);
  // Forgets all blocks; what was not written is lost.
  void reset() { blocks_.clear(); }

 private:
  using Bytes = std::unique_ptr<unsigned char[]>;
  struct Block {
    Bytes data;
    bool changed = false;
  };
  using Blocks = std::map<std::uint64_t, Block>;  // by their places in the file

  bool sharesBlock(const FynPageId& page) const { return page.size < blockSize_; }
  // Keeps a block that is not there yet.
  VykMsg* add(VykAbsBinaryFile& file, std::uint64_t place, Bytes data, Block*& block);
  // Finds the block, or reads it.
  VykMsg* load(VykAbsBinaryFile& file, std::uint64_t place, Block*& block);

  std::uint32_t blockSize_ = 0;
  std::size_t limit_ = 0;
  Blocks blocks_;
};
