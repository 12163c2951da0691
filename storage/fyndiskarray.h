// FynDiskArray: records of one size in a plain file of their own, each found by its number.
//
//   0 ............ "FynDiskArray Class Version 1.00/June, 1991", zeros
//   60 ........... three decimal numbers of nine characters, each with a line feed: the offset of record 1,
//                  the record size, the count
//   offset ....... the records
//
// A record is written at once; the count is stored by `commit` and `close`. `abort` takes nothing back.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/w32file.h"
#include "storage/fyncollection.h"

class FynDiskArray : public FynFixedRecordCollection {
 public:
  static constexpr const char* CLASSNAME = "FynDiskArray";

  // Makes the file, which must not exist, and opens it for writing.
  FynDiskArray(FynErrorHandler* handler, const VykString& name, std::uint16_t recordSize);
  // Reads the header of an existing file; its records can be read after `open`.
  FynDiskArray(FynErrorHandler* handler, const VykString& name);
  ~FynDiskArray() override { close(); }

  const char* className() const override { return CLASSNAME; }

  bool open(FynMode mode) override;
  bool isOpen() const override { return file_ != nullptr; }
  bool close() override;

  bool start(FynMode mode, bool reload) override;
  bool commit() override;
  bool abort() override;
  bool inTransaction() const override { return transactionMode_ != fynNoMode; }

  std::uint32_t count() override { return count_; }
  // Not offered.
  bool copyInto(FynCollection& other) override;

  bool get(std::uint32_t n, void* record, std::uint16_t& length) override;
  // Both write record n; a record that is too short ends in zeros, one that is too long is cut.
  bool insert(std::uint32_t n, const void* record, std::uint16_t length) override {
    return put(n, record, length);
  }
  bool put(std::uint32_t n, const void* record, std::uint16_t length) override;
  // Not offered.
  bool remove(std::uint32_t n) override;

 private:
  bool readHeader();
  bool writeHeader();
  std::int64_t offsetOf(std::uint32_t n) const { return dataOffset_ + std::int64_t{n - 1} * recordSize(); }

  std::unique_ptr<VykAbsBinaryFile> file_;
  FynMode openMode_ = fynNoMode;
  FynMode transactionMode_ = fynNoMode;
  std::uint32_t count_ = 0;
  std::int64_t dataOffset_;
};
