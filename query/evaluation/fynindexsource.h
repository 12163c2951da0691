// FynIndexSource: finds the words of a query in the index of a database.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "index/fyninvfile.h"
#include "query/evaluation/fynqueryexpression.h"

// The lengths of all documents of an index, read when somebody needs them. Whoever keeps them forgets them
// when the index changes.
class FynStoredLengths {
 public:
  VykMsg* get(FynInvFile& index, const FynDocumentLengths*& lengths);
  void forget() { lengths_.reset(); }

 private:
  std::optional<FynDocumentLengths> lengths_;
};

class FynIndexSource : public FynQuerySource {
 public:
  // All must outlive the source, and the nodes that read from it.
  FynIndexSource(FynInvFile& index, FynLanguageSystem& languageSystem, FynStoredLengths& lengths,
                 FynInterrupt& interrupt);
  virtual ~FynIndexSource() = default;

  std::int32_t total() const override { return index_.total(); }
  VykMsg* findWord(const std::string& word, Owner& found) override;
  VykMsg* findWords(FynTermMatcher& matcher, const FynFieldSet& fields, bool withPlaces,
                    Owner& found) override;
  VykMsg* findNumbers(std::uint8_t field, Owner& found) override;
  VykMsg* findEveryDocument(Owner& found) override;
  VykMsg* lengths(const FynDocumentLengths*& lengths) override { return lengths_.get(index_, lengths); }

 private:
  VykMsg* findList(std::string_view key, Owner& found);
  VykMsg* open(std::string_view value, Owner& found);
  // Makes one list in memory of many.
  VykMsg* gather(std::vector<Owner>& words, const FynFieldSet& fields, bool withPlaces);

  FynInvFile& index_;
  FynLanguageSystem& languageSystem_;
  FynStoredLengths& lengths_;
  FynInterrupt& interrupt_;
  const std::size_t mostLists_;
};
