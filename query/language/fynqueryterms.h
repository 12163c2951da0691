// FynQueryTerms: makes expressions of what stands between the operators of a query: words, patterns,
// comparisons, and marks that find documents by themselves.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "index/fynmemoryindexer.h"
#include "query/evaluation/fynqueryexpression.h"
#include "query/language/fynquerytoken.h"
#include "schema/fynschemadb.h"

class FynQueryTerms {
 public:
  using Tokens = std::span<const FynQueryToken>;
  // What a group says of the terms in it.
  struct Group {
    std::int32_t code;      // fynAnd, fynOr, fynAdjacent, fynNear or fynSame between them
    std::int32_t stemming;  // fynGroupStemmed, fynGroupUnstemmed or neither
  };

  FynQueryTerms(FynLanguageSystem& languageSystem, const FynSchema_Db& schema)
      : languageSystem_(languageSystem), schema_(schema) {}

  // In an index without them, words that belong together only stand in one document.
  bool knowsPlaces() const { return FynMemoryIndexer::knowsPlaces(schema_.indexSize()); }

  // Takes the term off the tokens that they begin with, and appends it: nothing where that is an operator,
  // which stays, and every word of a comparison that names no field.
  VykMsg* take(Tokens& tokens, const Group& group, std::vector<FynQueryExpression>& terms);

  // Joins two operands by an operator. Runs of one operator stay flat, however long they are.
  static void join(std::int32_t code, std::int32_t distance, FynQueryExpression& left,
                   FynQueryExpression right);
  // The same for two that stand side by side.
  static void join(const Group& group, FynQueryExpression& left, FynQueryExpression right) {
    join(group.code, group.code == fynSame ? 0 : 1, left, std::move(right));
  }

 private:
  struct Range;

  VykMsg* makeWord(const FynQueryToken& token, const Group& group, FynQueryExpression& term);
  VykMsg* makeCompound(const std::string& word, bool withStems, FynQueryExpression& term);
  void makeRange(const Range& range, FynQueryExpression& term);
  VykMsg* stem(std::string& word);
  bool isStemmed(const FynQueryToken& token, const Group& group) const;

  FynLanguageSystem& languageSystem_;
  const FynSchema_Db& schema_;
};
