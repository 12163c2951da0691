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
#include "language/framework/fynwordhead.h"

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
  FynStopWordStd8Bit(std::int32_t subProtocol, std::int32_t name, std::int32_t info);
  VykMsg* findFile(const VykSearchPath& path, const VykString& name);

  std::size_t dataSize() const override;
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;
  // False, with how many were good, when the words cannot be.
  bool restoreWords(FynPackedBuffer& in, std::uint32_t& good, std::uint32_t& count);

 private:
  struct Entry {
    std::string word;
    FynWordHead head;
  };
  class Iterator;

  // Takes the words of the table, in its order.
  void take(const FynStrHash& table);
  void index();

  // Whether an entry among those with the hash of this head equals what is looked for.
  template <typename Equals>
  bool contains(const FynWordHead& head, Equals&& equals) const;

  VykString fileName_;
  // In the order in which they are stored, behind an entry that no word equals.
  std::vector<Entry> entries_{{{}, {~std::uint64_t{0}, 0}}};
  // The number of an entry by the hash of its word. At most one in eight is not 0.
  std::vector<std::uint32_t> places_;
};

// The same words under the name that definitions for wider characters use: they give the widths, too.
class FynStopWordMultiByte final : public FynStopWordStd8Bit {
 public:
  FynStopWordMultiByte();
  FynLocale locale() const override { return {}; }
  std::uint16_t minBytesPerChar() const override { return minCharBytes_; }
  std::uint16_t maxBytesPerChar() const override { return maxCharBytes_; }
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;

 protected:
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  // Not stored: no other component serves any but these.
  std::uint16_t minCharBytes_ = 1, maxCharBytes_ = 1;
};
