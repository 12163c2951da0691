// FynIndexSource: finds the words of a query in the index of a database.
#pragma once

#include <string>
#include <vector>

#include "index/fyninvfile.h"
#include "query/evaluation/fynqueryexpression.h"

// Reads the lengths of all documents, which stay the same until the index changes.
VykMsg* FynReadLengths(FynInvFile& index, FynDocumentLengths& lengths);

class FynIndexSource : public FynQuerySource {
 public:
  // All must outlive the source, and the nodes that read from it.
  FynIndexSource(FynInvFile& index, FynLanguageSystem& languageSystem, const FynDocumentLengths& lengths,
                 FynInterrupt& interrupt);
  virtual ~FynIndexSource() = default;

  std::int32_t total() const override { return index_.total(); }
  VykMsg* findWord(const std::string& word, Owner& found) override;
  VykMsg* findWords(FynTermMatcher& matcher, const FynFieldSet& fields, bool withPlaces,
                    Owner& found) override;
  VykMsg* findNumbers(std::uint8_t field, Owner& found) override;
  VykMsg* findEveryDocument(Owner& found) override;
  const FynDocumentLengths& lengths() override { return lengths_; }

 private:
  VykMsg* findList(std::string_view key, Owner& found);
  VykMsg* open(std::string_view value, Owner& found);
  // Makes one list in memory of many.
  VykMsg* gather(std::vector<Owner>& words, const FynFieldSet& fields, bool withPlaces);

  FynInvFile& index_;
  FynLanguageSystem& languageSystem_;
  const FynDocumentLengths& lengths_;
  FynInterrupt& interrupt_;
  const std::size_t mostLists_;
};
