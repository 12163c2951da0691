// How documents are read. A reader understands one format, a view makes something else of what lies beneath
// it: pieces of text become lines, lines those of the fields that are shown. Each offers one or more
// protocols, which are the interfaces below, and is held through a FynView.
//
//   FynView document = FynRecordClass::MakeInstance(keys, database, docid, encrypter);
//   FynView lines = FynViewClass::CreateViewOn(handler, FynTextLinesMixin::PROTOCOL,
//                                              "FYN_ASCII_POL/FYN_DISP_POL", document);
//   while (lines.as<FynTextLinesMixin>()->nextLine(line) > 0) ...
//
// A policy says what a protocol is offered for: FYN_ASCII_POL the text as the reader gives it,
// FYN_RAWDATA_POL the stored bytes, FYN_DISP_POL, FYN_TITLE_POL, FYN_INDEX_POL, FYN_HYPER_POL and
// FYN_EXPAND_POL the fields that are displayed, are titles, are indexed, hold references or are expanded.
#pragma once

#include <cstdint>
#include <utility>

#include "platform/export.h"
#include "platform/fynobject.h"
#include "platform/fyntextbuffer.h"

class FynDatabaseInfo;
class FynEncrypter;
class FynIndexerMixin;
class FynRecordKeys;
class FynView;

// What every reader and every view is. It begins with one link, which its maker owns, and goes with the last.
class FYN_EXPORT FynViewableMixin {
 public:
  // What the reader at the bottom offers by itself under that policy, or nothing.
  virtual FynView createView(const char* protocol, const char* policy) = 0;
  // What this object offers: lines of a protocol, a '/' and a policy, with line ends between them.
  virtual const char* getProtocolPolicyPairs() const = 0;
  // The object's interface for the protocol, as the pointer to just that interface; null when it has none. No
  // link comes with it.
  virtual void* asProtocol(const char* protocol) = 0;
  virtual FynDatabaseInfo* dbhandle() const = 0;
  virtual std::int32_t docid() const = 0;

  template <typename Mixin>
  Mixin* as() {
    return static_cast<Mixin*>(asProtocol(Mixin::PROTOCOL));
  }

  void link() { ++links_; }
  void unlink() {
    if (--links_ <= 0) delete this;
  }

 protected:
  FynViewableMixin() = default;
  FynViewableMixin(const FynViewableMixin&) = delete;
  FynViewableMixin& operator=(const FynViewableMixin&) = delete;
  virtual ~FynViewableMixin() = default;

 private:
  std::int32_t links_ = 1;
};

// Holds one link to a reader or a view, or nothing.
class FynView {
 public:
  FynView() = default;
  // Takes over a link: that of a new object, for one.
  explicit FynView(FynViewableMixin* object) : object_(object) {}
  FynView(const FynView& other) : object_(other.object_) {
    if (object_) object_->link();
  }
  FynView(FynView&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  FynView& operator=(FynView other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~FynView() {
    if (object_) object_->unlink();
  }

  FynViewableMixin* get() const { return object_; }
  FynViewableMixin* operator->() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }

  // The interface, or null; it lives as long as the view.
  template <typename Mixin>
  Mixin* as() const {
    return object_ ? object_->as<Mixin>() : nullptr;
  }

 private:
  FynViewableMixin* object_ = nullptr;
};

// The new reader or view; nothing when there was no memory for it, or when its constructor failed.
template <typename Object>
FynView FynViewOf(Object* object) {
  FynView view(object);
  return object && object->created() ? view : FynView();
}

// The document as it is stored.
class FYN_EXPORT FynRecordMixin : public virtual FynViewableMixin {
 public:
  static constexpr const char* PROTOCOL = "FYN_RECORD_PROTOCOL";

  // Where the document is found again; false when that cannot be told.
  virtual bool getStorageKeys(FynRecordKeys& keys) = 0;
  // Removes the stored document where the reader can; false for a failure.
  virtual bool remove() = 0;
  virtual bool isEncrypted() const = 0;
  virtual bool encrypt(FynEncrypter& encrypter) = 0;
  virtual bool decrypt(FynEncrypter& encrypter) = 0;
};

// The text of the document, field by field.
class FYN_EXPORT FynVykRecordMixin : public virtual FynViewableMixin {
 public:
  static constexpr const char* PROTOCOL = "FYN_VYK_RECORD_PROTOCOL";

  // Fills the buffer, up to its capacity, with the next piece: begin with field and position 0 and hand back
  // what came. Gives the number of bytes, 0 at the end and -1 for a failure.
  virtual std::int32_t read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) = 0;
  // In bytes; -1 when the reader cannot tell.
  virtual std::int32_t size(std::int32_t field) = 0;
  virtual std::int32_t size() = 0;
  // Whether the text ends its lines itself.
  virtual bool hardCr() const = 0;
  // The width of the lines that the text is meant for.
  virtual std::int32_t width() const = 0;
};

// The stored bytes.
class FYN_EXPORT FynBlobMixin : public virtual FynViewableMixin {
 public:
  static constexpr const char* PROTOCOL = "FYN_BLOB_PROTOCOL";

  // Fills the buffer, up to its capacity, from that offset on. Gives the number of bytes, 0 at the end and -1
  // for a failure.
  virtual std::int32_t read(FynTextBuffer& bytes, std::uint32_t offset) = 0;
  virtual std::int32_t rawsize() = 0;
};

// The text as numbered lines. The current line is the number of lines since the beginning.
class FYN_EXPORT FynTextLinesMixin : public virtual FynViewableMixin {
 public:
  static constexpr const char* PROTOCOL = "FYN_TEXT_LINES_PROTOCOL";

  virtual bool rewind() = 0;
  // The next line with its line end, cut where the buffer has no more room; a zero byte stands behind it.
  // Gives the line's field, 0 at the end and -1 for a failure.
  virtual std::int32_t nextLine(FynTextBuffer& line) = 0;
  // To a line that is counted from the beginning (0), from the current line (1) or back from the end (2); one
  // before the beginning is the beginning. Gives the line reached, which is less when the text ends before,
  // or -1 for a failure.
  virtual std::int32_t seekLine(int whence, std::int32_t offset) = 0;
  virtual std::int32_t tellLine() const = 0;
  // To the first line of the field; false when it has none.
  virtual bool seekField(std::int32_t field) = 0;
  // To the next line of another field, which it gives; 0 at the end, -1 when that isn't offered.
  virtual std::int32_t nextField() = 0;
  virtual std::int32_t countFieldLines(std::int32_t field) = 0;
  // An estimate until the end has been read.
  virtual std::int32_t countLines() = 0;
  // In bytes; -1 when the reader cannot tell.
  virtual std::int32_t fieldSize(std::int32_t field) = 0;
  virtual std::int32_t recordSize() = 0;
  // The field of the line that was read last.
  virtual std::int32_t tellField() const = 0;
  // Where the next line begins in the document.
  virtual std::int32_t tellByte() const = 0;
  virtual bool hardCr() const = 0;
  virtual std::int32_t width() const = 0;
  // Breaks lines at another width and begins anew; false when the text has lines of its own.
  virtual bool setWidth(std::int32_t width) = 0;
  // Whether the marks by which a format names its fields stay in the text.
  virtual bool keepTags(bool keep) = 0;
};

// The text that belongs into the index.
class FYN_EXPORT FynIndexContentsMixin : public virtual FynViewableMixin {
 public:
  static constexpr const char* PROTOCOL = "FYN_INDEX_PROTOCOL";

  // Hands all of it to the indexer; `mode` is one of FynIndexerMixin. Gives 1, or 0 or -1 for a failure.
  virtual std::int32_t indexContents(std::int32_t docid, FynIndexerMixin& indexer, int mode) = 0;
};
