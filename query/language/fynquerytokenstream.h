// FynQueryTokenStream: reads a query, so that only words, numbers, operators and groups are left for whoever
// builds its tree.
//
// Words give way to what the thesaurus says, marks in and around a word make a pattern, a modifier goes into
// the word before it, and an earlier search is replaced by its hits or by its query.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "query/language/fynqueryparser.h"

// What a query can name beside the words of a database.
class FynQueryReferences {
 public:
  struct Search {
    std::string query;
    FynDynArrayPointer hits;  // the newest document first; null when the query has to be answered anew
  };

  // Search n of this client, counted from 1; false when there is none.
  virtual bool earlierSearch(std::int32_t number, Search& search) = 0;
  // What the thesaurus puts in the place of a word in canonical form: a piece of query; false for nothing.
  virtual bool synonyms(std::string_view word, std::string& query) = 0;

 protected:
  ~FynQueryReferences() = default;
};

class FynQueryTokenStream {
 public:
  FynQueryTokenStream(FynQueryParser& parser, FynQueryReferences& references, FynQueryParser::Mode mode);

  VykMsg* read(std::string_view query);
  // Until it reads again.
  const std::vector<FynQueryToken>& tokens() const { return tokens_; }

 private:
  using Tokens = FynQueryParser::Tokens;

  VykMsg* read(std::string_view query, Tokens& result);
  // `region` is null at first, and then the length of the text that one word has become.
  VykMsg* putSynonyms(Tokens& tokens, bool areSynonyms, std::size_t* region, Tokens& result);
  void foldPatterns(Tokens& tokens) const;
  VykMsg* resolve(Tokens& tokens, Tokens& result);
  VykMsg* addEarlierSearch(FynQueryToken token, Tokens& result);

  FynQueryParser& parser_;
  FynQueryReferences& references_;
  const FynQueryParser::Mode mode_;
  const bool usesThesaurus_;

  Tokens tokens_;
  int replacements_ = 0;
  std::size_t referredText_ = 0;
  std::vector<std::int32_t> open_;  // the earlier searches that are being read
};
