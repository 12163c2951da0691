// FynArrivedPostings: the postings of one word as texts brought them, which go on in the order of an index:
// the last document first, and each posting once.
#pragma once

#include <cstddef>
#include <vector>

#include "index/postings/fynposting.h"

class FynArrivedPostings {
 public:
  // For the next word.
  void clear() {
    count_ = 0;
    isInOrder_ = true;
  }
  bool isEmpty() const { return count_ == 0; }

  // Takes in so many postings that were noted (`FynNotedPosting`). Behind the end there are eight bytes more,
  // so that numbers can be read without a look at where the bytes end.
  static constexpr std::size_t padding = 8;
  void add(const unsigned char* noted, const unsigned char* end, std::size_t count);

  // Ends the adding. Where a posting is both added and removed, the addition counts: nobody can be sure that
  // the index has it.
  void sort();
  // Null behind the last one.
  const posting* next() {
    if (next_ == documentEnd_) {
      documentEnd_ = documentStart_;
      if (documentEnd_ == 0) return nullptr;
      do {
        --documentStart_;
      } while (documentStart_ > 0 && postings_[documentStart_ - 1].doc == postings_[documentStart_].doc);
      next_ = documentStart_;
    }
    return &postings_[next_++];
  }

 private:
  std::vector<posting> postings_;  // the oldest document first; room for the longest word so far
  std::size_t count_ = 0;
  bool isInOrder_ = true;  // and each only once
  std::size_t documentStart_ = 0, documentEnd_ = 0, next_ = 0;
};
