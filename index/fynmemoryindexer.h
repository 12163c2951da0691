// FynMemoryIndexer: makes the index of the documents of one transaction.
//
// Text goes in through `indexText` and becomes words with their postings. They stay in memory until it is
// full: then they go to the disk as a sorted run. `flush` merges all runs into the inverted file, word by
// word in the order of the keys.
//
//   word i of a field      stands at position i, from 0 on, in the segment that its paragraph makes
//   a number below 10^9    also joins the numeric list of its field, where the index keeps such lists
//   a document             joins the universal list with its length
//
// What is taken out again is fed in the same way, or else `removeStored` takes out what the index has of it.
// After a failure the transaction can only be aborted.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "documents/framework/fynindexermixin.h"
#include "index/fynindexrun.h"
#include "index/fyninvfile.h"
#include "index/fynwordtable.h"

class FynMemoryIndexer final : public FynIndexerMixin {
 public:
  // What a posting tells of its place.
  enum IndexSize : std::int32_t {
    full,       // field, paragraph and position
    standard,   // field and position
    fieldOnly,  // field
    tiny,       // only the document
  };
  // Whether an index of that size knows at which place of a text its words stand.
  static constexpr bool knowsPlaces(std::int32_t indexSize) { return indexSize <= standard; }
  struct Options {
    std::int32_t indexSize = full;
    bool stem = false, decompound = false;
    std::size_t memory = 0;  // 0: as the defaults file says
  };

  FynMemoryIndexer(FynInvFile& index, FynLanguageSystem& languageSystem, const Options& options,
                   FynInterrupt* interrupt);
  // False when there is not enough memory.
  bool created() const { return table_.created(); }

  std::int32_t wordsAdded() const override { return words_[add]; }
  // Until the flush only those that were fed.
  std::int32_t wordsDeleted() const override { return words_[remove]; }
  std::int32_t recordsAdded() const override { return records_[add]; }
  std::int32_t recordsDeleted() const override { return records_[remove]; }

  std::int32_t indexText(std::int32_t docid, int field, int mode, bool whole, FynTextBuffer& text) override;
  VykMsg* indexNumber(std::int32_t value, std::int32_t docid, int field, int mode) override;
  VykMsg* recordIndexed(std::int32_t length, std::int32_t docid) override;
  VykMsg* recordRemoved(std::int32_t docid) override;
  // The number of words that the index has of a document; -1 when it can't tell.
  std::int32_t storedLength(std::int32_t docid);
  // Takes a document out by what the index has of it; what is added for the document stays. All such
  // documents together cost the flush one way through the dictionary, unless few words were fed and theirs
  // are among them, or begin as they do.
  void removeStored(std::int32_t docid) { removed_.push_back(docid); }
  VykMsg* flush() override;

 private:
  VykMsg* scanText(int field, int mode, bool whole, FynTextBuffer& text, std::int32_t& added);
  // Of the first tokens, those that are no stop words.
  void chooseTerms(std::size_t count);
  VykMsg* addWord(FynToken& token, std::uint32_t hash, int field, int mode);
  // The place is what the table asks for.
  template <typename... Place>
  VykMsg* addPosting(const posting& found, const Place&... place);
  // Writes the table to a run, and merges runs so that there are never many.
  VykMsg* spill();
  VykMsg* addRun(FynWordSource& words, int level);
  std::vector<FynWordSource*> lastRuns(std::size_t count) const;  // the newest first
  VykMsg* mergeRuns(std::size_t count);                           // the newest ones
  // What was to be taken out of documents that didn't have it.
  struct Missing {
    std::map<std::int32_t, std::int64_t> words;  // how many in each document
    std::string first;
  };
  VykMsg* writeIndex(FynWordSource& words, std::size_t wordCount, Missing& missing);
  VykMsg* sumLengths();

  FynInvFile& index_;
  FynLanguageSystem& languageSystem_;
  const Options options_;
  FynInterrupt* const interrupt_;
  const std::size_t memory_;
  FynWordTable table_;
  FynTokenList tokens_{125};
  std::vector<std::uint32_t> terms_;   // the indexes of those that are indexed
  std::vector<std::uint32_t> hashes_;  // and their hashes in the table

  std::array<std::int32_t, 2> words_{}, records_{};  // by mode
  std::int32_t docid_ = 0;
  int mode_ = -1;
  // Of the next word in each field of the document.
  std::array<std::int32_t, 256> positions_, segments_;
  std::int32_t failure_ = 0;                             // what ended the work
  FynPostingCache storedLengths_{std::size_t{4} << 20};  // until the index changes

  struct Run {
    std::unique_ptr<FynIndexRun> words;
    int level;  // 1 for the table's own, one more for what was merged
  };
  std::vector<Run> runs_;                        // the oldest first
  std::vector<std::int32_t> lengths_, removed_;  // documents whose length, or all, is taken out
};
