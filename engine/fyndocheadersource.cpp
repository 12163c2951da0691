/*
 * Supplies the header lines of a document from one of four sources, picked by number in the
 * factory. A caller first seeks a document and then fetches lines until -1. Hierarchy and title
 * sources can give several lines; container and record sources share a base that gives one. Except
 * for titles, which are read straight into the caller's buffer, the text goes through one helper
 * that cuts and ends it.
 */
#include "engine/fyndocheadersource.h"

#include <algorithm>
#include <string>
#include <utility>

#include "engine/fynclientdatabase.h"
#include "engine/fynheirfile.h"
#include "platform/fynhost.h"
#include "storage/fyndiskarray.h"

namespace {

constexpr std::int32_t deepestLevel = 7;

std::int32_t put(std::string_view text, FynTextBuffer& line) {
  if (line.capacity() < 1) return -1;
  // Keeps one byte for the closing zero: a capacity of 10 takes 9 bytes of text. Text also ends at
  // its first zero byte, and without one find gives npos, which min replaces by the room there is.
  text = text.substr(0, std::min(text.find('\0'), static_cast<std::size_t>(line.capacity()) - 1));
  std::ranges::copy(text, line.data());
  line.length(static_cast<std::int32_t>(text.size()));
  line.data()[text.size()] = '\0';
  return 0;
}

// The texts on the way to the deepest entry that covers the document, of which the last four are shown.
class FynHeirHeaderSource final : public FynDocHeaderSource {
 public:
  bool open(const VykString& file) { return hierarchy_.open(file); }

  bool seekDoc(std::int32_t docid) override {
    const std::int32_t level = hierarchy_.find(docid);
    // Level 6 starts at 3, so 3 to 6 are shown; level 2 starts at 1. No entry gives level 0, hence
    // false.
    next_ = std::max(level - 3, 1);
    return level > 0;
  }
  std::int32_t getLine(FynTextBuffer& line) override {
    // The bound comes first, so that the hierarchy is not asked for a level beyond the deepest.
    const FynHeirFile::Entry* entry = next_ <= deepestLevel ? hierarchy_.current(next_) : nullptr;
    if (!entry) return -1;
    ++next_;
    return put(entry->text(), line);
  }

 private:
  FynHeirFile hierarchy_;
  std::int32_t next_ = 1;
};

class FynTitleHeaderSource final : public FynDocHeaderSource {
 public:
  explicit FynTitleHeaderSource(FynClientDatabase& database) : database_(database) {}

  bool seekDoc(std::int32_t docid) override {
    // Lets go of the view of the previous document before another is opened; for docid 0 that is
    // all there is to do.
    titles_ = {};
    if (docid == 0) return true;
    titles_ = database_.openDocView(docid, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL/FYN_TITLE_POL");
    if (titles_.as<FynTextLinesMixin>()) return true;
    database_.handler().internal(99, docid);
    return false;
  }
  std::int32_t getLine(FynTextBuffer& line) override {
    auto* lines = titles_.as<FynTextLinesMixin>();
    // An empty line ends the title as well, even if more lines follow.
    return lines && lines->nextLine(line) > 0 && line.length() > 0 ? line.length() : -1;
  }

 private:
  FynClientDatabase& database_;
  FynView titles_;
};

// One line for each document.
class FynOneLineSource : public FynDocHeaderSource {
 public:
  bool seekDoc(std::int32_t docid) final {
    docid_ = docid;
    return true;
  }
  std::int32_t getLine(FynTextBuffer& line) final {
    // Clearing the number while taking it makes the second call return -1. A failed read uses it
    // up too, so its message is not repeated.
    const std::int32_t docid = std::exchange(docid_, 0);
    std::string text;
    return docid != 0 && read(docid, text) ? put(text, line) : -1;
  }

 private:
  virtual bool read(std::int32_t docid, std::string& text) = 0;

  std::int32_t docid_ = 0;  // 0 once its line was given
};

// The single line is the container name from the document's record keys; a document without a
// location gets a message and no line.
class FynKeysHeaderSource final : public FynOneLineSource {
 public:
  explicit FynKeysHeaderSource(FynClientDatabase& database) : database_(database) {}

 private:
  bool read(std::int32_t docid, std::string& text) override {
    FynRecordKeys keys(&database_.handler());
    if (database_.locations().find(docid, keys)) {
      text = keys.cntnr();
      return true;
    }
    database_.handler().internal(98, docid);
    return false;
  }

  FynClientDatabase& database_;
};

class FynDiskArrayHeaderSource final : public FynOneLineSource {
 public:
  FynDiskArrayHeaderSource(FynErrorHandler& handler, const VykString& file) : records_(&handler, file) {}
  // Must succeed before the first read; the factory hands out the source on no other terms.
  bool open() { return records_.created() && records_.open(fynRead); }

 private:
  bool read(std::int32_t docid, std::string& text) override {
    std::uint16_t length = records_.recordSize();
    // The buffer has the full record size and starts as zeros. A shorter text in it ends at its
    // first zero byte when put copies it.
    text.resize(length);
    // The sign is tested before the cast, since a negative number would become a huge record
    // number.
    return docid > 0 && records_.get(static_cast<std::uint32_t>(docid), text.data(), length);
  }

  FynDiskArray records_;
};

}  // namespace

std::unique_ptr<FynDocHeaderSource> FynDocHeaderSource::MakeInstance(FynClientDatabase& database,
                                                                     std::int32_t kind,
                                                                     const VykString& file) {
  const FynErrorHandler& handler = database.handler();
  // These two kinds work from the database alone, so the file name is ignored and not looked for.
  if (kind == title) return std::make_unique<FynTitleHeaderSource>(database);
  if (kind == container) return std::make_unique<FynKeysHeaderSource>(database);
  if (kind != hierarchy && kind != records) {
    handler.internal(90, std::to_string(kind));
    return nullptr;
  }
  const VykString found = VykFileExists(file.c_str()) ? database.findFile(file) : file;
  if (found.empty()) {
    // A file that cannot be found is a warning; one that is found but does not open is an internal
    // message.
    handler.warning("%s", FynSystemString(noHeaderFileLine));
    return nullptr;
  }
  if (kind == hierarchy) {
    auto source = std::make_unique<FynHeirHeaderSource>();
    if (source->open(found)) return source;
    handler.internal(92, file);
  } else {
    auto source = std::make_unique<FynDiskArrayHeaderSource>(database.handler(), found);
    if (source->open()) return source;
    handler.internal(94, file);
  }
  return nullptr;
}
