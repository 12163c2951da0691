// How much a document is worth to a query.
//
// A leaf of the query gives a document a weight by how often its word stands there; the first occurrence
// counts most, and a rare word more than a common one. Operators add the weights of their operands up. At the
// end the sum is set against the length of the document and the best that the query could give.
//
// Lines of the defaults file steer it. `scoringLine` is the mode: 2 and 3 take logarithms, every mode above 1
// looks at the length, and only 2 at the best.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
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

// What the length of each document divides its score by. Applications may choose ids that lie far apart: what
// has no document takes next to no room, and no time to go over.
class FynDocumentLengths {
 public:
  // Older indexes don't know any: there all documents have the usual length.
  explicit FynDocumentLengths(bool areKnown = true);

  // 0 for a document that isn't in the index.
  std::int32_t divisor(std::int32_t document) const { return areKnown_ ? known(document) : usual_; }
  std::int32_t usualDivisor() const { return usual_; }
  std::int32_t count() const { return count_; }
  // The highest known id up to `most`; 0 when there is none.
  std::int32_t newest(std::int32_t most) const;
  // In words; 0 where nobody knows it.
  void set(std::int32_t document, std::int32_t length);

 private:
  static constexpr std::size_t blockSize = 1024;
  using Block = std::array<std::int16_t, blockSize>;

  std::int32_t known(std::int32_t document) const {
    const auto place = static_cast<std::size_t>(document);
    if (place / blockSize >= blocks_.size()) return 0;
    const Block* block = blocks_[place / blockSize].get();
    return block ? (*block)[place % blockSize] : 0;
  }

  std::vector<std::unique_ptr<Block>> blocks_;
  std::int32_t count_ = 0;
  std::int16_t usual_;
  bool areKnown_, areCounted_;
};

class FynScorer {
 public:
  // `best` is the most that the query can give.
  explicit FynScorer(std::int64_t best);

  // The score of a hit, from 1 to 65535. The divisor is that of the document's length.
  std::uint16_t score(std::int64_t sum, std::int32_t divisor) const {
    sum = quotient(quotient(sum, divisor) * scale_, normaliser_);
    return static_cast<std::uint16_t>(std::clamp<std::int64_t>(sum, 1, UINT16_MAX));
  }

 private:
  // Small numbers divide several times as fast.
  static std::int64_t quotient(std::int64_t number, std::int64_t divisor) {
    if (((number | divisor) >> 32) != 0) return number / divisor;
    return static_cast<std::uint32_t>(number) / static_cast<std::uint32_t>(divisor);
  }

  std::int64_t scale_, normaliser_;  // 1 where the best doesn't count
};
