// FynStopWordStd8Bit: the stop words of a database, as bytes.
//
// A text file names them, one a line, when the database is created; from then on they are stored with it, in
// canonical form: u32 count, then for each word u32 length and its bytes. Their order is that of a walk over
// a FynStrHash. A line that stands twice counts twice.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "language/framework/fynlanguagesystem.h"

struct FynStrHash;

class FynStopWordStd8Bit : public FynStopWordList {
 public:
  FynStopWordStd8Bit();
  FynLocale locale() const override;
  // Finds the file, which `bind` reads.
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  VykMsg* bind(FynLanguageSystem& system) override;

  // One probe for most words, and no allocation.
  bool isStopWord(const FynTextBuffer& word) const override;
  std::size_t count() const override { return entries_.size() - 1; }
  VykMsg* addWord(std::string_view word) override;
  std::unique_ptr<FynStopWordIterator> newStopWordIterator() const override;

 protected:
  std::size_t dataSize() const override;
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  struct Entry {
    std::string word;
    FynTextBuffer::Head head;
  };
  class Iterator;

  // Takes the words of the table, in its order.
  void take(const FynStrHash& table);
  void index();

  // Whether an entry among those with the hash of this head equals what is looked for.
  template <typename Equals>
  bool contains(const FynTextBuffer::Head& head, Equals&& equals) const;

  VykString fileName_;
  // In the order in which they are stored, behind an entry that no word equals.
  std::vector<Entry> entries_{{{}, {~std::uint64_t{0}, 0}}};
  // The number of an entry by the hash of its word. At most one in eight is not 0.
  std::vector<std::uint32_t> places_;
};
