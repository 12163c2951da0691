// FynOccurrenceCounts: how often several words stand in each document, all taken together. It takes one look
// at the postings of each word, a byte for each document, and knows no places.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "index/postings/fynoccurrences.h"
#include "index/postings/fynpostingsvalue.h"

class FynOccurrenceCounts : public FynOccurrences {
 public:
  // In these fields; whoever asks later means the same.
  explicit FynOccurrenceCounts(const FynFieldSet& fields) : FynOccurrences(0), fields_(fields) {}

  // Takes in a word that nobody has gone through yet.
  VykMsg* add(FynOccurrences& word);
  // The same for one whose value holds all postings.
  VykMsg* add(const FynPostingsValue& word);

  VykMsg* count(const FynFieldSet&, std::int32_t enough, std::int32_t& count) override {
    count = std::min<std::int32_t>(countOf(document_), enough);
    return nullptr;
  }
  VykMsg* places(const FynFieldSet&, FynPlaces&) override { return nullptr; }

 private:
  static constexpr std::int32_t blockSize = 1 << 14;
  static constexpr std::int32_t most = 255;  // more make no difference to anybody
  using Block = std::array<std::uint8_t, blockSize>;

  VykMsg* find(std::int32_t most) override;
  std::uint8_t& countOf(std::int32_t document);
  void add(std::int32_t document, std::int32_t count) {
    std::uint8_t& sum = countOf(document);
    sum = static_cast<std::uint8_t>(std::min(sum + std::min(count, most), most));
  }

  const FynFieldSet fields_;
  std::vector<std::unique_ptr<Block>> blocks_;  // by document; null where there is none
};
