/*
 * Gathers the postings of one word: add() appends them and notes whether they came in order, and
 * sort() must then run before next() can go through the documents backwards.
 */
#include "index/fynarrivedpostings.h"

#include <algorithm>

#include "index/fynnotedposting.h"

namespace {

// As texts come: the oldest document first, each from front to back.
bool isBefore(const posting& a, const posting& b) {
  return a.doc == b.doc ? a < b : a.doc < b.doc;
}

}  // namespace

void FynArrivedPostings::add(const unsigned char* noted, const unsigned char* end, std::size_t count) {
  if (postings_.size() < count_ + count) postings_.resize(count_ + count);
  posting* to = postings_.data() + count_;
  count_ += count;
  posting last, next;
  if (to != postings_.data()) last = to[-1];
  for (; noted < end && FynNotedPosting::get(noted, end + padding, next); last = next) {
    // The test is strict, so a repeated posting also counts as disorder and is merged by sort().
    isInOrder_ &= isBefore(last, next);
    *to++ = next;
  }
}

void FynArrivedPostings::sort() {
  if (!isInOrder_) {
    posting* const arrivedEnd = postings_.data() + count_;
    std::stable_sort(postings_.data(), arrivedEnd, isBefore);
    posting* kept = postings_.data();
    // Of equal postings the one with the highest score is kept, and among equal scores the last to
    // arrive, as the sort was stable.
    for (posting *start = kept, *end = start; start != arrivedEnd; start = end) {
      posting* counts = start;
      for (; end != arrivedEnd && *end == *start; ++end) {
        if (end->score >= counts->score) counts = end;
      }
      *kept++ = *counts;
    }
    count_ = static_cast<std::size_t>(kept - postings_.data());
  }
  // From here next() steps back to the start of the last document.
  documentStart_ = documentEnd_ = next_ = count_;
}
