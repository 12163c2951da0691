/*
 * Turns counts into weights, divisors and scores in whole numbers. One approximate logarithm
 * serves both the rarity of words and the length of documents, and the scorer scales by the
 * divisor of the usual length. Settings are read in the constructors alone, so a later change
 * leaves existing objects as they are.
 */
#include "query/evaluation/fynscoring.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "platform/fynhost.h"

namespace {

constexpr std::int32_t usualLength = 300;

// Of the numbers below 256.
const std::array<std::int16_t, 256> logarithms = [] {
  std::array<std::int16_t, 256> table{};
  for (std::size_t i = 1; i < table.size(); ++i) {
    table[i] = static_cast<std::int16_t>(100 * std::log2(static_cast<double>(i)));
  }
  return table;
}();

std::int32_t weightByDocFreq(std::int32_t postings) {
  constexpr std::int32_t most[] = {8, 32, 128, 256, 1024, 4096, 8192, 16384, 32768};
  // Finds the first limit that isn't below the count: 8 postings stay at 200, 9 fall to 192, and
  // more than 32768 end at 128.
  const auto step = std::lower_bound(std::begin(most), std::end(most), postings) - std::begin(most);
  return 200 - 8 * static_cast<std::int32_t>(step);
}

bool isLogarithmic(std::int32_t mode) {
  return mode == 2 || mode == 3;
}

std::int16_t divisorOf(std::int32_t length) {
  return static_cast<std::int16_t>(qoLog2x100(static_cast<std::uint32_t>(length)) + 1);
}

}  // namespace

std::int32_t qoLog2x100(std::uint32_t number) {
  // So many steps of 4 bits take it below 256.
  const int steps = (std::max(static_cast<int>(std::bit_width(number)), 5) - 5) / 4;
  // 300 has 9 bits and takes one step: 300 >> 4 is 18 with a logarithm of 416, and the 4 bits add
  // 400, which makes 816.
  return 400 * steps + logarithms[number >> 4 * steps];
}

FynTermWeights::FynTermWeights(std::int32_t postings, std::int32_t total) {
  postings = std::max(postings, 1);
  if (!isLogarithmic(FynSystemNumber(scoringLine, 0))) {
    const std::int32_t first = weightByDocFreq(postings);
    weights_ = {0, first, first + 4, first + 6, first + 8, first + 9, first + 10};
    last_ = 6;
    return;
  }
  const auto rarity = static_cast<std::uint32_t>(std::max(total, 1) / postings + 1);
  const std::int64_t first =
      std::int64_t{FynSystemNumber(rarityLine, 0)} * qoLog2x100(rarity) + FynSystemNumber(leastWeightLine, 0);
  const std::int64_t growth = std::int64_t{5} * FynSystemNumber(growthLine, 0);
  last_ = std::clamp(FynSystemNumber(mostCountedLine, 0), 1, static_cast<std::int32_t>(weights_.size()) - 1);
  std::int64_t factor = 1000;
  for (std::int32_t i = 1; i <= last_; ++i) {
    // Each further occurrence adds less: with a growth of 50 the factor goes 1000, 1025, 1041, so
    // a first weight of 6650 becomes 6816 and then 6922.
    if (i > 1) factor += growth / i;
    weights_[static_cast<std::size_t>(i)] =
        static_cast<std::int32_t>(std::clamp<std::int64_t>(first * factor / 1000, 0, INT32_MAX));
  }
}

FynDocumentLengths::FynDocumentLengths(bool areKnown)
    : usual_(FynSystemNumber(scoringLine, 0) > 1 ? divisorOf(usualLength) : 1),
      areKnown_(areKnown),
      areCounted_(usual_ > 1 && FynSystemYes(lengthsLine)) {}

std::int32_t FynDocumentLengths::newest(std::int32_t most) const {
  std::size_t place = std::min(static_cast<std::size_t>(std::max(most, 0)) + 1, blocks_.size() * blockSize);
  while (place-- > 0) {
    if (!blocks_[place / blockSize]) {
      // A block that was never filled is left in one step: from 5000 to its start at 4096, and the
      // loop goes on at 4095.
      place -= place % blockSize;
    } else if (known(static_cast<std::int32_t>(place)) > 0) {
      return static_cast<std::int32_t>(place);
    }
  }
  return 0;
}

void FynDocumentLengths::set(std::int32_t document, std::int32_t length) {
  const auto place = static_cast<std::size_t>(document);
  if (place / blockSize >= blocks_.size()) blocks_.resize(place / blockSize + 1);
  std::unique_ptr<Block>& block = blocks_[place / blockSize];
  if (!block) block = std::make_unique<Block>();
  std::int16_t& divisor = (*block)[place % blockSize];
  // Setting a document again doesn't count it twice. This works because no divisor stored below is
  // 0: even a text of one word gets 1.
  count_ += divisor == 0;
  divisor = areCounted_ && length > 0 ? divisorOf(length) : usual_;
}

FynScorer::FynScorer(std::int64_t best) : scale_(FynSystemNumber(bestScoreLine, 0)) {
  if (best < 1) best = scale_;
  // At least 1, as scores are divided by it. A best of 40850 gives 50, which brings the best sum
  // of a document of the usual length to exactly `scale_`.
  normaliser_ = std::max<std::int64_t>(best / divisorOf(usualLength), 1);
  if (FynSystemNumber(scoringLine, 0) != 2) scale_ = normaliser_ = 1;
}
