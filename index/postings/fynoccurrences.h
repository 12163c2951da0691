// FynOccurrences: where a word stands, document by document. The leaves of a query read it, whether it comes
// from the index or from a text that is being highlighted.
#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <vector>

#include "index/postings/fyndocumentwalk.h"
#include "index/postings/fynposting.h"

struct FynPlace {
  std::int32_t field, position, segment;
  std::int32_t location = 0;  // in a text that is being highlighted: which of its words this is

  std::strong_ordering operator<=>(const FynPlace& other) const {
    return field != other.field ? field <=> other.field : position <=> other.position;
  }
  bool operator==(const FynPlace& other) const { return field == other.field && position == other.position; }
};
using FynPlaces = std::vector<FynPlace>;

// Puts places that come from several sources in order, each once.
void FynSortPlaces(FynPlaces& places);

class FynOccurrences : public FynDocumentWalk {
 public:
  using Owner = std::unique_ptr<FynOccurrences>;

  // In all documents and fields.
  std::int32_t total() const { return total_; }
  // How many stand in these fields of the document at hand; whoever asks is content with `enough`.
  virtual VykMsg* count(const FynFieldSet& fields, std::int32_t enough, std::int32_t& count) = 0;
  // Appends where they stand, in order.
  virtual VykMsg* places(const FynFieldSet& fields, FynPlaces& places) = 0;
  // A bit for each place in the document at hand, which several may share: so most words that never stand
  // side by side are told apart without a look at their places. All bits where nobody knows.
  virtual std::uint64_t bits() const { return ~std::uint64_t{0}; }
  static std::uint64_t bitOf(std::uint32_t position) { return std::uint64_t{1} << position % 64; }

 protected:
  explicit FynOccurrences(std::int32_t total) : total_(total) {}
  // It stops at the largest number.
  void addToTotal(std::int32_t more) {
    total_ = static_cast<std::int32_t>(std::min(std::int64_t{total_} + more, std::int64_t{INT32_MAX}));
  }

 private:
  std::int32_t total_;
};

// Several words as if they were one.
class FynMergedOccurrences : public FynOccurrences {
 public:
  explicit FynMergedOccurrences(std::vector<Owner> words);

  VykMsg* count(const FynFieldSet& fields, std::int32_t enough, std::int32_t& count) override;
  VykMsg* places(const FynFieldSet& fields, FynPlaces& places) override;

 private:
  VykMsg* find(std::int32_t most) override { return heap_.seek(most, document_); }

  std::vector<Owner> words_;
  FynDocumentHeap<FynOccurrences> heap_;
};
