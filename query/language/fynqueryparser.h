// FynQueryParser: the query language of one database: its operator words, the names of its fields, and how a
// text falls into words, numbers and operators. A query is never refused: where an operator makes no sense,
// there is none (fynqueryshapes.h).
//
// The operator words are lines of the defaults file. They are taken apart as any text is, and a query matches
// one token by token: so an operator may be a word ("and"), a mark ("(") or both ("w/"). Where marks could be
// read in several ways, the operator that comes first in the table wins.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "language/framework/fynlanguagesystem.h"
#include "query/language/fynquerytoken.h"

class FynQueryParser {
 public:
  using Tokens = std::vector<FynQueryToken>;
  using Part = std::span<FynQueryToken>;
  enum Mode {
    searching,
    highlighting,         // no word stands for every document
    highlightingAllWords  // and stop words are words like others
  };

  // Both must outlive the parser.
  FynQueryParser(FynLanguageSystem& languageSystem, const FynSchema_Db& schema);

  // The tokens of a text with the operators and the names of fields in it.
  VykMsg* parse(std::string_view text, Mode mode, Tokens& result);

  // What a parenthesis begins: a group with the operator and the stemming that the database asks for.
  std::int32_t groupCode() const;

 private:
  struct Operator {
    std::vector<std::string> tokens;
    std::int32_t code;
    bool takesNumber;
  };
  struct FieldName {
    std::string name;
    FynFieldSet fields;
    bool mayBeShort;  // a beginning of the name will do
  };

  // As the language system sees the text, with what stands between the words.
  VykMsg* scan(std::string_view text, Mode mode, Tokens& tokens) const;
  void addOperator(const VykString& word, std::int32_t code, bool takesNumber);
  // Takes delimiters apart: each that operators consist of, others, and " " for any blanks.
  void split(std::string_view text, Tokens& tokens) const;
  // The text with its operators as single tokens, and with the numbers that these take.
  VykMsg* findOperators(std::string_view text, Mode mode, Tokens& tokens) const;
  VykMsg* addText(Part run, Mode mode, Tokens& result) const;

  // The operator that begins at this place, or null.
  const Operator* operatorAt(const Tokens& tokens, std::size_t at) const;
  void loadFieldNames();
  bool findField(std::string_view name, FynFieldSet& fields) const;
  // Returns how many tokens at the beginning name fields.
  std::size_t readFields(std::span<const FynQueryToken> tokens, FynFieldSet& fields) const;
  // Marks the names of fields that stand where an operator asks for them.
  void nameFields(Part tokens) const;

  FynLanguageSystem& languageSystem_;
  const FynSchema_Db& schema_;
  std::vector<Operator> operators_;
  std::string marks_;    // the delimiters of all operators
  std::string joiners_;  // a single one of them between two words joins these
  std::vector<FieldName> fieldNames_;
  std::size_t longestFieldName_ = 0;
  std::uint32_t fieldChanges_ = 0;  // as of these names
};
