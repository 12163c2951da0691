// FynQueryBuilder: makes an expression of the tokens of a query.
//
// Operators take their operands from the strongest to the weakest, from the left to the right; operands that
// stand side by side are joined by the operator of their group. An operator without operands gives way: its
// group dissolves into the one around it, and what is left over at the end is passed over.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "query/evaluation/fynqueryexpression.h"
#include "query/language/fynquerytokenstream.h"

class FynQueryBuilder {
 public:
  FynQueryBuilder(FynLanguageSystem& languageSystem, const FynSchema_Db& schema)
      : languageSystem_(languageSystem), schema_(schema) {}

  VykMsg* build(FynQueryTokenStream& tokens, FynQueryExpression& query);

 private:
  // An operator, or an operand that may still become a side of a comparison.
  struct Item {
    FynQueryToken token;  // of an operator, a comparison or a word
    enum { isOperator, isWord, isComparison, isExpression } state = isOperator;
    FynQueryExpression expression;

    // Of a comparison.
    std::vector<FynQueryToken> values;
    FynKeyRangeMatcher::Bound low, high;
    bool hasFields = false;

    bool isOperand() const { return state != isOperator; }
    bool isSide() const { return state == isWord || state == isComparison; }
  };
  struct Group {
    std::int32_t code;      // fynAnd, fynOr, fynAdjacent, fynNear or fynSame between its members
    std::int32_t stemming;  // fynGroupStemmed, fynGroupUnstemmed or neither
    std::vector<Item> items;
  };

  Item itemOf(FynQueryToken& token);
  VykMsg* reduce(Group& group);
  VykMsg* applyModifiers(Group& group);
  VykMsg* applyOperators(Group& group, std::int32_t level);
  void takeSide(Item& comparison, Item& side, bool isLeft);

  // The expression of an item, which is used up.
  VykMsg* take(Item& item, const Group& group, FynQueryExpression& expression);
  VykMsg* makeWord(const FynQueryToken& token, const Group& group, FynQueryExpression& expression);
  VykMsg* makeComparison(Item& item, const Group& group, FynQueryExpression& expression);
  VykMsg* makeCompound(const std::string& word, bool withStems, FynQueryExpression& expression);
  VykMsg* stem(std::string& word);
  bool isStemmed(const FynQueryToken& token, const Group& group) const;
  static void join(std::int32_t code, std::int32_t distance, FynQueryExpression& left,
                   FynQueryExpression right);

  FynLanguageSystem& languageSystem_;
  const FynSchema_Db& schema_;
};
