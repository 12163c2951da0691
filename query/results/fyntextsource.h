// FynTextSource: finds the words of a query in one text, in place of an index. The text is document 1.
#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "query/evaluation/fynqueryexpression.h"
#include "query/results/fyndocumentwords.h"

class FynTextSource final : public FynQuerySource {
 public:
  // The words must outlive the source; they are all that it will be asked for.
  explicit FynTextSource(const FynDocumentWords& words);

  std::int32_t total() const override { return total_; }
  VykMsg* findWord(const std::string& word, Owner& found) override;
  VykMsg* findWords(FynTermMatcher& matcher, const FynFieldSet& fields, bool areApart,
                    std::vector<Owner>& found) override;
  // The words themselves tell of numbers too.
  VykMsg* findNumbers(std::uint8_t, Owner&) override { return nullptr; }
  VykMsg* findEveryDocument(Owner& found) override;
  VykMsg* lengths(const FynDocumentLengths*& lengths) override;

 private:
  using Places = std::vector<std::uint32_t>;  // numbers of words

  const std::vector<FynDocumentWords::Word>& words_;
  const std::int32_t total_;
  std::unordered_map<std::string_view, Places> places_;
  FynDocumentLengths lengths_;
};

// The places of the words that make the text fit the query, in the order of the text; none when it doesn't
// fit.
VykMsg* FynFindPlaces(const FynQueryExpression& query, const FynFieldSet& fields,
                      const FynDocumentWords& words, std::vector<const FynDocumentWords::Word*>& found);
