// FynRelativeFile: records of one size at most, stored under their numbers in a storage file.
//
// A record is the value of a B-tree file (`FynBTreeFile`) whose key is its number, u32 big-endian, so the
// tree keeps records in the order of their numbers. Numbers need not follow each other. A record has at
// most 255 bytes.
//
// Failures of the tree are reported as trouble.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "platform/fynerrorhandler.h"
#include "storage/fynbtreefile.h"
#include "storage/fyncollection.h"

class FynRelativeFile : public FynFixedRecordCollection {
 public:
  static constexpr const char* CLASSNAME = "FynRelativeFile";

  // Makes a file, which is then open for writing. The sizes and `memory` are those of the tree.
  FynRelativeFile(FynErrorHandler* handler, FynPageManager* pageManager, const VykString& name,
                  std::uint16_t recordSize, std::uint16_t blockSize, std::uint16_t nodeSize,
                  std::int32_t memory);
  // For an existing file; `open` does the rest.
  FynRelativeFile(FynErrorHandler* handler, FynPageManager* pageManager, const VykString& name,
                  std::int32_t memory)
      : FynFixedRecordCollection(handler, pageManager, name), memory_(memory) {}
  ~FynRelativeFile() override { close(); }

  const char* className() const override { return CLASSNAME; }

  bool open(FynMode mode) override;
  bool isOpen() const override { return tree_.has_value(); }
  bool close() override;

  bool start(FynMode mode, bool reload) override;
  bool commit() override;
  bool abort() override;
  bool inTransaction() const override { return tree_ && tree_->inTransaction(); }

  std::uint32_t count() override { return tree_ ? tree_->numKeys() : 0; }
  bool copyInto(FynCollection& other) override;

  // The record itself, until the next operation.
  bool find(std::uint32_t n, std::string_view& record);
  bool get(std::uint32_t n, void* record, std::uint16_t& length) override;
  // A number that has a record is refused.
  bool insert(std::uint32_t n, const void* record, std::uint16_t length) override;
  // Leaves the three numbers below as they are, also when it adds a record.
  bool put(std::uint32_t n, const void* record, std::uint16_t length) override;
  bool remove(std::uint32_t n) override;
  // Removes record n and all behind it.
  bool removeFrom(std::uint32_t n);

  // The lowest and the highest number that has a record, and the highest that had one in this
  // transaction: what was removed counts until its end. 0 for an empty file, -1 when it cannot be read.
  std::int32_t firstNumber() { return numbers().first; }
  std::int32_t lastNumber() { return numbers().last; }
  std::int32_t highestNumber() { return numbers().highest; }

  // Adds to the figures of the tree.
  bool spaceStats(FynBTreeFile::Space& space);

 protected:
  FynBTreeFile& tree() { return *tree_; }
  // True for success; a failure is reported as trouble, and then by number as an internal message.
  template <typename... Arguments>
  bool check(VykMsg* failure, std::int32_t number, const Arguments&... arguments) const {
    if (!failure) return true;
    VykReportTrouble(failure);
    errHandler()->internal(number, arguments...);
    return false;
  }

 private:
  struct Numbers {
    std::int32_t first, last, highest;
  };
  static constexpr Numbers unknown = {-1, -1, -1};

  // Reads the numbers when they are not known.
  Numbers& numbers();
  // The number of the record that `FynBTreeFile::seek` finds.
  std::int32_t numberAt(std::int32_t offset, std::uint32_t whence);

  std::optional<FynBTreeFile> tree_;
  std::int32_t memory_;
  Numbers numbers_ = unknown;
};
