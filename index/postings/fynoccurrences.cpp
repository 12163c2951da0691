/*
 * Treats several words as one: a heap brings together those that stand in the document at hand,
 * whose counts are then added up and whose places are put in order, each once.
 */
#include "index/postings/fynoccurrences.h"

#include <algorithm>
#include <utility>

namespace {

std::int32_t totalOf(const std::vector<FynOccurrences::Owner>& words) {
  // In 64 bits, so the sum can't overflow before it is capped.
  std::int64_t total = 0;
  for (const FynOccurrences::Owner& word : words) total += word->total();
  return static_cast<std::int32_t>(std::min<std::int64_t>(total, std::numeric_limits<std::int32_t>::max()));
}

std::vector<FynOccurrences*> pointersTo(const std::vector<FynOccurrences::Owner>& words) {
  std::vector<FynOccurrences*> pointers;
  for (const FynOccurrences::Owner& word : words) pointers.push_back(word.get());
  return pointers;
}

}  // namespace

void FynSortPlaces(FynPlaces& places) {
  // With less_equal this holds only for strictly rising places, so two equal neighbours also go on
  // to the sort and to unique.
  if (std::ranges::is_sorted(places, std::ranges::less_equal())) return;  // mostly so
  std::ranges::stable_sort(places);
  places.erase(std::unique(places.begin(), places.end()), places.end());
}

// The total is taken before the words are moved; the heap then points at what words_ owns.
FynMergedOccurrences::FynMergedOccurrences(std::vector<Owner> words)
    : FynOccurrences(totalOf(words)), words_(std::move(words)), heap_(pointersTo(words_)) {}

VykMsg* FynMergedOccurrences::count(const FynFieldSet& fields, std::int32_t enough, std::int32_t& count) {
  count = 0;
  return heap_.forEachOn(document_, [&](FynOccurrences& word) -> VykMsg* {
    if (count >= enough) return nullptr;
    std::int32_t more = 0;
    // With 10 enough and 7 found, the next word is asked for just 3.
    VykMsg* message = word.count(fields, enough - count, more);
    count += more;
    return message;
  });
}

VykMsg* FynMergedOccurrences::places(const FynFieldSet& fields, FynPlaces& places) {
  VykMsg* message =
      heap_.forEachOn(document_, [&](FynOccurrences& word) { return word.places(fields, places); });
  FynSortPlaces(places);
  return message;
}
