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

  bool empty() const { return words_.empty() && matchers_.empty() && compounds_.empty(); }
  // A word as the index would hold it, or a part of one.
  bool has(std::string_view word) const;
  // How many tokens from the first on are one of the words: as many as a compound has parts, or 0.
  std::size_t countAt(std::size_t first, const FynTokenList& tokens) const;

 private:
  void add(const FynQueryExpression& query, bool withUnwanted);
  bool hasWhole(std::string_view word) const;

  std::set<std::string, std::less<>> words_;
  std::vector<std::shared_ptr<FynTermMatcher>> matchers_;
  std::vector<std::vector<FynQueryWords>> compounds_;  // their parts
};

// Finds the first of the words in a text: the bytes from `start` up to `end`, which are 0 when there is none.
VykMsg* FynFindQueryWord(const FynQueryWords& words, FynLanguageSystem& languageSystem, unsigned scanFlags,
                         std::string_view text, std::int32_t& start, std::int32_t& end);
