// FynCollection: the base of everything in a database that holds numbered records, and
// FynFixedRecordCollection: of those whose records all have one size at most.
//
// Records are numbered from 1. The owner drives a collection through this table without knowing its kind:
//
//   open(fynWrite); start(fynWrite, false); ...; commit() or abort(); close();
//
// An operation that fails answers false; what went wrong has then been reported or sent to the error handler.
// During a write transaction a collection may keep a set of record numbers that were marked deleted.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/fynobject.h"
#include "platform/vykstring.h"
#include "storage/fynbitstring.h"
#include "storage/fynpagemanager.h"

class FynCollection : public FynObject {
 public:
  const char* className() const override = 0;

  const VykString& name() const { return name_; }
  // The storage file that holds the records; null for a collection with a file of its own.
  FynPageManager* pageManager() const { return pageManager_; }

  // Makes the stored collection usable; `isOpen` is true until `close`, which writes back what a writable one
  // holds. Closing a collection that is not open succeeds.
  virtual bool open(FynMode mode) = 0;
  virtual bool isOpen() const = 0;
  virtual bool close() = 0;

  // `reload` reads the stored state again, because another process may have changed it.
  virtual bool start(FynMode mode, bool reload) = 0;
  virtual bool commit() = 0;
  virtual bool abort() = 0;
  virtual bool inTransaction() const = 0;

  virtual std::uint32_t count() = 0;
  // Copies every record into an empty collection of the same class.
  virtual bool copyInto(FynCollection& other) = 0;

  // Marks of deleted records. Without a set of them nothing is marked and nothing can be.
  bool isDeleted(std::uint32_t n) const { return deletedFlags_ && deletedFlags_->test(n - 1); }
  // False for a record that is marked already.
  bool markDeleted(std::uint32_t n) { return deletedFlags_ && deletedFlags_->set(n - 1); }
  void unmarkDeleted(std::uint32_t n) {
    if (deletedFlags_) deletedFlags_->unset(n - 1);
  }

 protected:
  FynCollection(FynErrorHandler* handler, FynPageManager* pageManager, const VykString& name)
      : FynObject(handler), pageManager_(pageManager), name_(name) {}

  std::optional<FynVirtualBitStrings>& deletedFlags() { return deletedFlags_; }

 private:
  FynPageManager* pageManager_;
  VykString name_;
  std::optional<FynVirtualBitStrings> deletedFlags_;
};

class FynFixedRecordCollection : public FynCollection {
 public:
  std::uint16_t recordSize() const { return recordSize_; }
  void setRecordSize(std::uint16_t size) { recordSize_ = size; }

  // `length` is the room at `record` on entry and the record's length afterwards. False when there is no
  // record n.
  virtual bool get(std::uint32_t n, void* record, std::uint16_t& length) = 0;
  // Adds record n; where a collection can tell, a number that has a record already is refused.
  virtual bool insert(std::uint32_t n, const void* record, std::uint16_t length) = 0;
  // Writes record n, whether there is one or not.
  virtual bool put(std::uint32_t n, const void* record, std::uint16_t length) = 0;
  virtual bool remove(std::uint32_t n) = 0;

 protected:
  // The size of an existing collection's records is 0 until it has been read.
  FynFixedRecordCollection(FynErrorHandler* handler, FynPageManager* pageManager, const VykString& name,
                           std::uint16_t recordSize = 0)
      : FynCollection(handler, pageManager, name), recordSize_(recordSize) {}

 private:
  std::uint16_t recordSize_;
};
