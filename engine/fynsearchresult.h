// FynSearchResult: what a search found, apart from the current hits and the history. Its hits are ordered as
// far as somebody looks at them; of equal ones the oldest document comes first.
#pragma once

#include <memory>
#include <string_view>

#include "engine/fynsearcher.h"
#include "query/evaluation/fynhit.h"

class FynSearchResult {
 public:
  static VykMsg* create(FynSearcher& searcher, std::string_view query, bool ranked,
                        std::shared_ptr<FynSearchResult>& result);

  std::int32_t count() const { return qoDynArrayCount(*hits_); }
  // Null once the database is closed.
  std::shared_ptr<iDB> database() const { return database_.lock(); }
  bool hit(std::int32_t n, FynHit& hit);

 private:
  FynSearchResult(std::weak_ptr<iDB> database, FynDynArrayPointer hits, bool ranked)
      : database_(std::move(database)), hits_(std::move(hits)), ordered_(ranked ? 0 : count()) {}

  std::weak_ptr<iDB> database_;
  FynDynArrayPointer hits_;
  std::int32_t ordered_;
};
