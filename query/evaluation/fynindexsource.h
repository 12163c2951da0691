// FynIndexSource: finds the words of a query in the index of a database.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "index/fyninvfile.h"
#include "index/postings/fynoccurrencecounts.h"
#include "query/evaluation/fynqueryexpression.h"

// What searches keep of an index for the next ones. Whoever has it forgets it when the index changes.
class FynSearchMemory {
 public:
  // The lengths of all documents, read when somebody needs them.
  VykMsg* lengths(FynInvFile& index, const FynDocumentLengths*& lengths);
  FynPostingCache& postings() { return postings_; }
  void forget() {
    lengths_.reset();
    postings_.forget();
  }

 private:
  std::optional<FynDocumentLengths> lengths_;
  FynPostingCache postings_{std::size_t{32} << 20};
};

class FynIndexSource : public FynQuerySource {
 public:
  // All must outlive the source, and the nodes that read from it.
  FynIndexSource(FynInvFile& index, FynLanguageSystem& languageSystem, FynSearchMemory& memory,
                 FynInterrupt& interrupt);
  virtual ~FynIndexSource() = default;

  std::int32_t total() const override { return index_.total(); }
  VykMsg* findWord(const std::string& word, Owner& found) override;
  VykMsg* findWords(FynTermMatcher& matcher, const FynFieldSet& fields, bool areApart,
                    std::vector<Owner>& found) override;
  VykMsg* findNumbers(std::uint8_t field, Owner& found) override;
  VykMsg* findEveryDocument(Owner& found) override;
  VykMsg* lengths(const FynDocumentLengths*& lengths) override { return memory_.lengths(index_, lengths); }
  bool isCutShort() const override { return isCutShort_; }

 private:
  VykMsg* findList(std::string_view key, Owner& found);
  VykMsg* open(std::string_view value, Owner& found);
  // Makes one list in memory of many.
  VykMsg* gather(std::vector<Owner>& words, const FynFieldSet& fields);
  VykMsg* addTo(FynOccurrenceCounts& counts, std::string_view value);

  FynInvFile& index_;
  FynLanguageSystem& languageSystem_;
  FynSearchMemory& memory_;
  FynInterrupt& interrupt_;
  bool isCutShort_ = false;
  const std::size_t mostLists_;
  FynPaddedBytes value_;
};
