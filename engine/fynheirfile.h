// FynHeirFile: a hierarchy, which is a table of contents over the documents of a database. An outline of
// entries says which documents each covers. It is made whole from a text, and then only read.
//
//   0      the header: "FYN_HEIR 1 147", the numbers of entries, of the first one, of records and of levels,
//   as
//          text; zeros
//   128    records, from number 1 on, as the outline has them:
//          u32 parent, u32 first child, u32 next sibling, high byte first; 0 for none
//          the entry, 147 characters: text (132), first document (7), last document (7), mark (1)
//
// A text can go on in the next sibling: then its entries have the marks '-' or '+', the last one '='. What
// lies below hangs on the last.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/vykfilebuffer.h"
#include "platform/vykstring.h"

class FynHeirFile {
 public:
  static constexpr std::int32_t entrySize = 147, mostLevels = 9;

  struct Entry {
    std::string_view text() const { return {data.data(), 131}; }
    std::int32_t firstDocument() const;
    std::int32_t lastDocument() const;
    bool covers(std::int32_t docid) const { return firstDocument() <= docid && docid <= lastDocument(); }
    bool goesOn() const { return data.back() == '-' || data.back() == '+'; }

    std::uint32_t number = 0, parent = 0, firstChild = 0, next = 0;
    std::array<char, entrySize> data;
  };

  // Makes the file, or puts it in the place of the old one: the number of entries, or -1 with a message. Each
  // line of the outline is the digit of a level and an entry.
  static std::int32_t create(const VykString& outline, const VykString& file);

  // The application can't close one that a database keeps.
  explicit FynHeirFile(bool isKept = false) : isKept_(isKept) {}

  bool open(const VykString& name) { return open(name, name); }
  // Messages and the application know it by its name, wherever it lies.
  bool open(const VykString& path, const VykString& name);
  void close();
  bool isOpen() const { return file_ != nullptr; }
  bool isKept() const { return isKept_; }
  const VykString& name() const { return name_; }
  std::uint32_t count() const { return count_; }

  // The cursor is an entry on each level, from the first down to some other. Moving on one level takes those
  // below away; behind the last entry there is none. Levels count from 1.
  const Entry* current(std::int32_t level) const;
  bool next(std::int32_t level);
  // To entry n, from 0 on, of those below the current entry.
  bool seek(std::int32_t level, std::int32_t n);
  // These give the level of the entry, or 0: to an entry by its number, and to the deepest one that covers a
  // document.
  std::int32_t seekEntry(std::uint32_t number);
  std::int32_t find(std::int32_t docid);

 private:
  bool readHeader();
  bool read(std::uint32_t number, Entry& entry);
  bool push(std::uint32_t number);

  VykString name_;
  std::unique_ptr<VykAbsBinaryFile> file_;
  std::unique_ptr<VykFileBuffer> buffer_;
  std::uint32_t count_ = 0, first_ = 0;
  std::int32_t levels_ = 0;
  std::vector<Entry> path_;
  bool isKept_;
};
