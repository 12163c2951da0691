// FynInvFile: the inverted file of a database: its dictionary, which leads from the key of each word to the
// value of its postings, and a few lists that belong to no word.
//
// The dictionary is a B-tree and may lie in a file of its own. Beside the postings stand a named record and a
// page with the other lists, whose keys have one byte:
//
//   0 ... 33   u32 2, u32 1, u32 deletions, u32 form of the postings, u32 lists, page id, i32 postings in all
//
//   list 0     for each document a posting with its length as the position
//   list n     for each number in field n a posting with the number as the position
//
// Older files have only the first 16 bytes, with a 0 in the place of the 1, and no such lists. `find` and
// `store` take the keys 00 00 00 00 n for them; no word has such a key.
//
// Changes belong to the transaction of the files, as those of a B-tree do. Views hold until the next call.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "index/postings/fynpostinglist.h"
#include "storage/fynbtreefile.h"

class FynInvFile : public FynRoot {
 public:
  // Whether documents have ever been deleted, and if postings of them may be left.
  enum Deletions : std::uint32_t { none = 0, withPostingsLeft = 1, withoutPostings = 2 };

  // Makes an empty one.
  FynInvFile(const VykString& name, FynPageManager& postings, FynPageManager& dictionary,
             std::uint16_t blockSize, std::uint16_t nodeSize, std::int32_t memory);
  // Opens the one of that name.
  FynInvFile(const VykString& name, FynPageManager& postings, FynPageManager& dictionary,
             std::int32_t memory);

  // The key of a list that belongs to no word.
  static std::string listKey(int list) { return std::string(4, '\0') + static_cast<char>(list); }
  bool hasLengths() const { return (lists_ & 1) != 0; }
  bool hasNumbers() const { return (lists_ & 2) != 0; }

  // The value of a key; an empty one when there is no such word. The cursor then stands on the word, or on
  // the next one.
  VykMsg* find(std::string_view key, std::string_view& value);
  // An empty value takes the word out.
  VykMsg* store(std::string_view key, std::string_view value);
  VykMsg* postings(std::string_view value, FynInterrupt* interrupt, std::unique_ptr<FynPostingList>& list) {
    return FynPostingList::open(value, form_, postings_, interrupt, list);
  }
  std::int32_t count(std::string_view value) const { return qoPostingsCount(value, form_); }

  // The words in the order of their keys. These two give an empty key at the end.
  VykMsg* current(std::string_view& key, std::string_view& value);
  VykMsg* next(std::string_view& key, std::string_view& value);
  VykMsg* seek(std::int32_t offset, std::uint32_t whence) { return dictionary_->seek(offset, whence); }
  VykMsg* tell(std::uint32_t& position) { return dictionary_->tell(position); }
  std::uint32_t numWords() const { return dictionary_->numKeys(); }

  // How many postings all documents have; it stops at the largest number.
  std::int32_t total() const { return total_; }
  void addToTotal(std::int64_t count);
  Deletions deletions() const { return deletions_; }
  void deletions(Deletions deletions) { deletions_ = deletions; }
  std::uint32_t form() const { return form_; }
  FynPageManager& postingsFile() const { return postings_; }
  FynBTreeFile& dictionary() const { return *dictionary_; }

  // As those of a B-tree.
  VykMsg* start(FynMode mode, bool reload);
  VykMsg* commit();
  VykMsg* abort();
  bool inTransaction() const { return dictionary_->inTransaction(); }

 private:
  VykMsg* checkDictionary(std::int32_t failure) const;
  VykMsg* readState();
  VykMsg* writeState();
  VykMsg* loadLists();
  VykMsg* writeLists();
  VykMsg* storeList(std::string_view list, std::string_view value);

  VykString name_;
  FynPageManager& postings_;
  std::unique_ptr<FynBTreeFile> dictionary_;

  Deletions deletions_ = none;
  std::uint32_t form_ = 0;
  std::uint32_t lists_ = 0;
  FynPageId listsPage_;
  std::int32_t total_ = 0;
  FynBTreePage listsBlock_;  // without memory until it is needed
  bool mustReload_ = false;
};
