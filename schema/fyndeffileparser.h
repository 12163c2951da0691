// FynDefFileParser: turns the lines of a database definition file into one association list of settings.
//
//   title (DST)                 fields first: a name and its attribute letters
//   STEMMING = Y                then settings, each "keyword = value"
//
// The defaults file uses the value handlers one by one, with keys and flags of its own. A handler that fails
// leaves the settings as they were.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/vykerror.h"
#include "schema/fynschemaelt.h"

class FynDefFileParser {
 public:
  // The text behind the "=" and the number of its line.
  struct Value {
    std::string_view text;
    int line;
  };

  const FynSchemaElt& result() const { return result_; }

  // Takes a line of the field section; `isField` is false, without a message, for a keyword line.
  VykMsg* fieldDefinition(std::string_view text, int line, bool& isField);
  // `recognized` is false for a line that is no "keyword = value". A failure that is `warningOnly` does not
  // end the creation of a database.
  VykMsg* keywordLine(std::string_view text, int line, bool& recognized, bool& warningOnly);

  VykMsg* yesNo(std::int32_t key, std::uint32_t flags, Value value);
  VykMsg* number(std::int32_t key, std::uint32_t flags, Value value, std::int32_t minimum);
  VykMsg* numberList(std::int32_t key, std::uint32_t flags, Value value);
  VykMsg* simpleValue(const FynSchemaElt& key, std::uint32_t flags, Value value);
  VykMsg* fieldList(std::uint32_t flags, Value value);
  VykMsg* thesaurus(std::uint32_t flags, Value value);
  VykMsg* partition(Value value);
  VykMsg* hitList(Value value);
  VykMsg* indexSize(Value value);
  VykMsg* tokenizer(Value value);
  VykMsg* languageSystemEntry(std::int32_t key, std::string_view text);
  VykMsg* defaultFieldList(Value value);

 private:
  VykMsg* checkRedefinition(const FynSchemaElt& group, const FynSchemaElt& key, std::string_view keyText,
                            int line);
  VykMsg* addNamedEntry(std::int32_t key, std::uint32_t flags, const FynSchemaElt& entry, int line);

  FynSchemaElt result_;
};
