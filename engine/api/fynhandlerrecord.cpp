/*
 * Lets an application supply its own document format through tables of C functions.
 * sRegisterRecHandler checks the tables and creates a class object that keeps copies of both. When
 * the engine wants a document, makeInstance builds a FynHandlerRecord, whose constructor opens an
 * instance and whose methods hand that instance to the callbacks. Calls about the format as a
 * whole get the descriptor's context instead, and a descriptor's release runs when its class
 * object is destroyed.
 */
#include "engine/api/fynhandlerrecord.h"

#include <cstring>

#include "documents/components/fyndatabaseinfo.h"
#include "documents/framework/fynabstractrcareader.h"
#include "engine/api/boundary.h"
#include "platform/fynerrorhandler.h"

namespace {

class FynHandlerRecord : public FynAbstractRCAReader {
 public:
  FynHandlerRecord(FynErrorHandler* handler, void* context, const FynHandlerRecordCallbacks& callbacks,
                   const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid)
      : FynAbstractRCAReader(handler, database, docid), callbacks_(callbacks) {
    // The callback works on a copy, so nothing that open writes into the keys reaches the caller.
    sSTORAGEKEYtag passed = keys.get();
    instance_ = callbacks_.open(context, &passed);
    // A null instance marks the reader as not created, and the destructor tests the same pointer,
    // so close is never called for a document that did not open.
    created(instance_ != nullptr);
  }
  ~FynHandlerRecord() override {
    if (instance_ && callbacks_.close) callbacks_.close(instance_);
  }

  // The callback starts from the caller's keys and may change any part. Its answer counts only if
  // keys.set accepts the result as well.
  bool getStorageKeys(FynRecordKeys& keys) override {
    sSTORAGEKEYtag found = keys.get();
    return callbacks_.keys(instance_, &found) && keys.set(found);
  }
  // Without a remove callback this reports success and does nothing.
  bool remove() override { return !callbacks_.remove || callbacks_.remove(instance_); }
  bool isEncrypted() const override { return true; }  // as far as the database may protect it

  // The callback fills the buffer directly and updates field and position itself. The field is
  // checked only when bytes arrived, so 0 at the end of the text and negative failures pass
  // through whatever the field holds.
  std::int32_t read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) override {
    piece.clear();
    const std::int32_t count = callbacks_.read(instance_, piece.data(), piece.capacity(), &field, &position);
    return count > 0 && (field < 1 || field > 255) ? -1 : take(piece, count);
  }
  std::int32_t size(std::int32_t field) override { return callbacks_.size(instance_, field); }
  // Field 0 stands for the whole document.
  std::int32_t size() override { return size(0); }

  std::int32_t read(FynTextBuffer& bytes, std::uint32_t offset) override {
    bytes.clear();
    return take(bytes, callbacks_.rawRead(instance_, bytes.data(), bytes.capacity(), offset));
  }
  std::int32_t rawsize() override { return callbacks_.rawSize(instance_); }

 private:
  // More bytes than there was room for are a failure.
  static std::int32_t take(FynTextBuffer& buffer, std::int32_t count) {
    if (count > buffer.capacity()) return -1;
    // The callers have cleared the buffer, so it stays empty for a count of 0, a failure or a
    // count that is too large. With room for 16, a count of 17 gives -1.
    if (count > 0) buffer.length(count);
    return count;
  }

  FynHandlerRecordCallbacks callbacks_;
  void* instance_;
};

}  // namespace

FynHandlerRecordClass::~FynHandlerRecordClass() {
  if (descriptor_.release) descriptor_.release(descriptor_.context);
}

bool FynHandlerRecordClass::hasName(const char* name) const {
  return std::strncmp(name, descriptor_.name, sizeof descriptor_.name) == 0;
}

// A missing startup or shutdown function counts as success.
bool FynHandlerRecordClass::startup(FynDatabaseInfo* database) {
  return !descriptor_.startup || descriptor_.startup(descriptor_.context, database);
}

bool FynHandlerRecordClass::shutdown(FynDatabaseInfo* database) {
  return !descriptor_.shutdown || descriptor_.shutdown(descriptor_.context, database);
}

FynView FynHandlerRecordClass::makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database,
                                            std::int32_t docid, FynEncrypter*) {
  FynErrorHandler* handler = FynHandlerOf(database, errHandler());
  FynView reader =
      FynViewOf(new FynHandlerRecord(handler, descriptor_.context, callbacks_, keys, database, docid));
  // This covers a failed open too, since a reader that was not created gives an empty view.
  if (!reader) handler->internal(4504);
  return reader;
}

bool FynHandlerRecordClass::keySizes(FynDatabaseInfo* database, sSTORAGEKEYtag& sizes) {
  return descriptor_.keySizes(descriptor_.context, database, &sizes);
}

// The callback completes a copy of the keys, which is written back only for a score above 0. A
// format that declines thus leaves the keys as they were, and one whose keys do not fit scores 0.
int FynHandlerRecordClass::canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int level) {
  sSTORAGEKEYtag completed = keys.get();
  const int score = descriptor_.canInstantiate(descriptor_.context, database, &completed, level);
  return score > 0 && !keys.set(completed) ? 0 : score;
}

int sRegisterRecHandler(sEnvironment* handle, const FynHandlerRecordDescriptor* descriptor,
                        const FynHandlerRecordCallbacks* callbacks) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    // Only the functions that are called without a test are required. Startup, shutdown, release,
    // remove and close may be null, because each use checks for that; a new unchecked call needs
    // its function added here.
    if (!descriptor || !callbacks || !descriptor->keySizes || !descriptor->canInstantiate ||
        !callbacks->open || !callbacks->keys || !callbacks->read || !callbacks->size || !callbacks->rawRead ||
        !callbacks->rawSize) {
      return 0;
    }
    // The pointer is not kept here: the object is found through the lookup of FynRecordClass and
    // lives until the classes are destructed.
    new FynHandlerRecordClass(&environment.handler(), *descriptor, *callbacks);
    return 1;
  });
}
