// FynSearcher: answers queries on one open database. It is made for an opening and goes with it, and so does
// all that searches keep.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "database/idb.h"
#include "query/evaluation/fynindexsource.h"
#include "query/language/fynquerytokenstream.h"
#include "query/results/fynquerywords.h"

class FynHistoryList;
class FynThesaurusFile;

class FynSearcher final : public std::enable_shared_from_this<FynSearcher>, private FynQueryReferences {
 public:
  FynSearcher(iDB& database, FynHistoryList& history);
  ~FynSearcher();

  // The first one that the settings name; without it there are no synonyms.
  VykMsg* openThesaurus();

  iDB& database() const { return database_; }
  // For what may live longer: a weak pointer to it ends with the searcher. Who starts a transaction holds
  // none but weak ones: it may end the searcher.
  std::shared_ptr<iDB> opening() { return {shared_from_this(), &database_}; }
  // As texts and queries are scanned for this index.
  unsigned scanFlags() const;

  // These need a transaction.
  VykMsg* readQuery(std::string_view text, FynQueryParser::Mode mode, FynQueryExpression& query);
  VykMsg* collect(const FynQueryExpression& query, FynInterrupt interrupt, FynDynArrayPointer& hits,
                  bool countsLengths = true);
  VykMsg* findHits(std::string_view query, FynDynArrayPointer& hits);

  // The first word in a text that the last `findHits` was for: see `FynFindQueryWord`.
  VykMsg* findQueryWord(std::string_view text, std::int32_t& start, std::int32_t& end) const;

 private:
  bool earlierSearch(std::int32_t number, Search& search) override;
  bool synonyms(std::string_view word, std::string& query) override;

  iDB& database_;
  FynHistoryList& history_;
  FynQueryParser parser_;
  std::unique_ptr<FynThesaurusFile> thesaurus_;
  FynSearchMemory memory_;
  std::uint32_t memoryIsOf_ = 0;  // the state of the index
  FynQueryWords queryWords_;
  bool refersToHits_ = false;  // the query that was read last
};
