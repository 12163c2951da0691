// FynHitList: what a search found: the documents with their scores, and the text of the query.
//
// The hits come as the search found them, the newest document first. A ranked list hands them out by
// relevance, and puts in order only as many as somebody asks for: the first page costs one look at all hits.
// A list that lost its hits, to save memory, still knows its query and how many there were.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/fynpackedbuffer.h"
#include "platform/vykreference.h"
#include "query/evaluation/fynhit.h"
#include "query/results/fynqueryfile.h"
#include "storage/fyndynarray.h"

struct sDatabase;

class FynHitList : public VykReference {
 public:
  FynHitList(VykPointer<FynQueryFile> queries, bool ranked) : queries_(std::move(queries)), ranked_(ranked) {}

  // The database that was searched; null once it is gone.
  sDatabase* owner = nullptr;
  std::int32_t value = 0;                        // the application's; 1 for a search
  static constexpr std::int32_t firstOther = 5;  // from this value on no query refers to the list
  std::int32_t cursor = 0;                       // the hit that is handed out next, counted from 0
  bool saved = false;                            // keeps its hits when another search takes its place

  VykMsg* setQuery(std::string_view text);
  VykMsg* getQuery(std::string& text) const { return queries_->read(queryAt_, queryLength_, text); }

  // Takes the hits; null for none.
  void setHits(FynDynArrayPointer hits);
  void releaseHits();
  const FynDynArrayPointer& hits() const { return hits_; }
  // Whether they still lie as the search found them.
  bool isInSearchOrder() const { return ordered_ == 0; }
  // 0 without hits; and how many there were when they were found.
  std::int32_t size() const { return hits_ ? qoDynArrayCount(*hits_) : 0; }
  std::int32_t hitCount() const { return hitCount_; }

  // Hit n in the order of the list, counted from 0; false when there is none.
  bool hit(std::int32_t n, FynHit& hit);
  bool swap(std::int32_t n, std::int32_t other);
  // Puts the first n hits in their final order, and says how many stand in it; -1 for a failure, after which
  // it can be tried again.
  std::int32_t orderUpTo(std::int32_t n);
  // For whoever has sorted the hits by something else, perhaps together with those of other lists: the place
  // of each among all.
  void setRanks(std::vector<std::uint32_t> ranks) {
    ranks_ = std::move(ranks);
    ordered_ = size();
    cursor = 0;
  }
  // Whether the next hit comes before the next one of the other list. Lists in the order of their searches
  // follow one another.
  bool isBefore(FynHitList& other);

  // Saved for the history, without the hits:
  //
  //   u32 value, string query, u32 hit count, "NN"
  VykMsg* save(std::string& bytes) const;
  // Takes the record off the buffer, which is no longer ok when the record is cut short.
  VykMsg* restore(FynPackedBuffer& buffer);

 private:
  ~FynHitList() override = default;

  VykPointer<FynQueryFile> queries_;
  std::int64_t queryAt_ = 0;
  std::size_t queryLength_ = 0;
  FynDynArrayPointer hits_;
  std::int32_t hitCount_ = 0;
  std::vector<std::uint32_t> ranks_;
  std::int32_t ordered_ = 0;  // so many were put in their final order; -1: none, but some have moved
  bool ranked_;
};
