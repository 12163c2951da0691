// How much a document is worth to a query.
//
// A leaf of the query gives a document a weight by how often its word stands there; the first occurrence
// counts most, and a rare word more than a common one. Operators add the weights of their operands up. At the
// end the sum is set against the length of the document and the best that the query could give.
//
// Lines 80, 82, 83 and 112 to 114 of the defaults file steer it. Line 80 is the mode: 2 and 3 take
// logarithms, every mode above 1 looks at the length, and only 2 at the best.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

// About 100 times the binary logarithm; 0 counts as 1.
std::int32_t qoLog2x100(std::uint32_t number);

class FynTermWeights {
 public:
  FynTermWeights() = default;
  // For a word with so many postings in an index of `total`.
  FynTermWeights(std::int32_t postings, std::int32_t total);

  std::int32_t of(std::int32_t occurrences) const {
    return weights_[static_cast<std::size_t>(occurrences < last_ ? occurrences : last_)];
  }
  std::int32_t best() const { return of(last_); }
  // More occurrences than that make no difference.
  std::int32_t last() const { return last_; }

 private:
  std::array<std::int32_t, 20> weights_{};
  std::int32_t last_ = 0;
};

// How many words each document has, by its id; 0 for one that is not known.
class FynDocumentLengths {
 public:
  // Whether it is in the index. Older indexes don't know any.
  bool has(std::int32_t document) const { return lengths_.empty() || lengthOf(document) >= 0; }
  // The highest id; 0 when none is known.
  std::int32_t newest() const { return std::max(static_cast<std::int32_t>(lengths_.size()) - 1, 0); }
  std::int32_t of(std::int32_t document) const { return std::max(lengthOf(document), 0); }
  void set(std::int32_t document, std::int32_t length) {
    const auto place = static_cast<std::size_t>(document);
    if (place >= lengths_.size()) lengths_.resize(place + 1, -1);
    lengths_[place] = length;
  }

 private:
  std::int32_t lengthOf(std::int32_t document) const {
    const auto place = static_cast<std::size_t>(document);
    return place < lengths_.size() ? lengths_[place] : -1;
  }

  std::vector<std::int32_t> lengths_;
};

class FynScorer {
 public:
  // `best` is the most that the query can give.
  explicit FynScorer(std::int64_t best);

  // The score of a hit, from 1 to 65535.
  std::uint16_t score(std::int64_t sum, std::int32_t length) const;
  // What a sum is divided by in a document of that length; one below 1 counts as 300.
  static std::int32_t divisor(std::int32_t length);

 private:
  std::int64_t scale_, normaliser_;  // 1 where the best doesn't count
  bool countsLength_;
};
