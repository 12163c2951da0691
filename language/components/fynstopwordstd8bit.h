// FynStopWordStd8Bit: the stop words of a database, as bytes.
//
// A text file names them, one a line, when the database is created; from then on they are stored with it, in
// canonical form: u32 count, then for each word u32 length and its bytes. Their order is that of a hash walk.
// A line that stands twice counts twice.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "language/framework/fynlanguagesystem.h"
#include "platform/qostrhash.h"

class FynStopWordStd8Bit : public FynStopWordList {
 public:
  FynStopWordStd8Bit();
  FynLocale locale() const override;
  // Finds the file, which `bind` reads.
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  VykMsg* bind(FynLanguageSystem& system) override;

  // One probe for most words, and no allocation.
  bool isStopWord(std::string_view word) const override;
  std::size_t count() const override { return words_->count; }
  VykMsg* addWord(std::string_view word) override;
  std::unique_ptr<FynStopWordIterator> newStopWordIterator() const override;

 protected:
  std::size_t dataSize() const override;
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  VykMsg* load(const VykString& fileName);
  VykMsg* canonize(FynLanguageSystem& system);
  VykMsg* insert(std::string_view word);
  // Makes the table for fast look-ups anew.
  void index();

  // A word with its ends as numbers, which tell words of up to 16 bytes apart without a call.
  struct Entry {
    explicit Entry(std::string_view text);
    bool operator==(const Entry& other) const;
    std::size_t hash() const;

    std::string_view word;
    std::uint64_t first = 0, last = 0;
  };

  VykString fileName_;
  std::unique_ptr<FynStrHash> words_;
  std::vector<Entry> entries_;
  std::vector<std::uint32_t>
      places_;  // by hash: 0, or the number of an entry from 1; at most a quarter is taken
};
