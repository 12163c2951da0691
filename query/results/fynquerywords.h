// FynQueryWords: the words that a query is for, to recognise them in a text. Which of them a document must
// have, and how they stand to each other, doesn't matter here.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "query/evaluation/fynqueryexpression.h"

class FynQueryWords {
 public:
  FynQueryWords() = default;
  // What a document must not have is looked for only by who wants to know whether it fits.
  explicit FynQueryWords(const FynQueryExpression& query, bool withUnwanted = false) {
    add(query, withUnwanted);
  }

  bool empty() const { return words_.empty() && matchers_.empty(); }
  // The word as the index would hold it.
  bool has(std::string_view word) const;

 private:
  void add(const FynQueryExpression& query, bool withUnwanted);

  std::set<std::string, std::less<>> words_;
  std::vector<std::shared_ptr<FynTermMatcher>> matchers_;
};

// Finds the first of the words in a text: the bytes from `start` up to `end`, which are 0 when there is none.
VykMsg* FynFindQueryWord(const FynQueryWords& words, FynLanguageSystem& languageSystem, unsigned scanFlags,
                         std::string_view text, std::int32_t& start, std::int32_t& end);
