// FynQueryBuilder: makes an expression of the tokens of a query.
//
// Operators take their operands from the strongest to the weakest, from the left to the right; operands that
// stand side by side are joined by the operator of their group. An operator without operands gives way: its
// group dissolves into the one around it, and what is left over at the end is passed over.
#pragma once

#include <utility>
#include <vector>

#include "query/language/fynqueryterms.h"

class FynQueryBuilder {
 public:
  FynQueryBuilder(FynLanguageSystem& languageSystem, const FynSchema_Db& schema)
      : terms_(languageSystem, schema), schema_(schema) {}

  VykMsg* build(FynQueryTerms::Tokens tokens, FynQueryExpression& query);

 private:
  // An operator with what it brings, or an operand.
  struct Item {
    explicit Item(const FynQueryToken& token)
        : code(token.code), distance(token.number), fields(token.fields) {}
    explicit Item(FynQueryExpression expression) : operand(std::move(expression)) {}

    std::int32_t code = 0, distance = 0;
    std::int32_t joins = 0;  // inside a joined word: the operator that makes one operand of its parts
    FynFieldSet fields;
    FynQueryExpression operand;

    bool isOperand() const { return code == 0; }
  };
  struct Group : FynQueryTerms::Group {
    std::vector<Item> items;
  };

  static void add(Group& group, Item item);
  static void close(std::vector<Group>& groups);
  static void reduce(Group& group);
  static void modify(FynQueryExpression& operand, const Item& item);
  static void applyOperators(Group& group, int strength);

  FynQueryTerms terms_;
  const FynSchema_Db& schema_;
};
