/*
 * Adds up for each document how often the given words occur, then walks through the documents
 * whose sum is above zero, newest first. Words must be added before the first seek, as the walk
 * does not go back up.
 */
#include "index/postings/fynoccurrencecounts.h"

#include <cstring>

#include "resources/qe2.h"

std::uint8_t& FynOccurrenceCounts::countOf(std::int32_t document) {
  const auto block = static_cast<std::size_t>(document / blockSize);
  if (block >= blocks_.size()) blocks_.resize(block + 1);
  if (!blocks_[block]) blocks_[block] = std::make_unique<Block>();
  return (*blocks_[block])[static_cast<std::size_t>(document % blockSize)];
}

VykMsg* FynOccurrenceCounts::add(FynOccurrences& word) {
  addToTotal(word.total());
  VykMsg* message = word.seek(highest);
  for (; !message && word.document() > 0; message = word.seek(word.document() - 1)) {
    std::int32_t count = 0;
    if (VykMsg* failure = word.count(fields_, most, count)) return failure;
    if (count > 0) add(word.document(), count);
  }
  return message;
}

VykMsg* FynOccurrenceCounts::add(const FynPostingsValue& word) {
  addToTotal(word.count);
  const auto* cursor = reinterpret_cast<const unsigned char*>(word.chain.data());
  posting at = word.first;
  for (std::int32_t left = word.count;;) {
    if (fields_[static_cast<std::size_t>(at.field)]) add(at.doc, 1);
    // count includes the posting in `first`, so with a count of 1 no delta is read.
    if (--left == 0) return nullptr;
    if (!qoPostingGetDelta(cursor, at)) return VykError(QE2_BAD_DATA);
  }
}

VykMsg* FynOccurrenceCounts::find(std::int32_t most) {
  constexpr std::int32_t step = sizeof(std::uint64_t);
  const auto end = static_cast<std::int64_t>(blocks_.size()) * blockSize;
  std::int32_t at = static_cast<std::int32_t>(std::min<std::int64_t>(most, end - 1));
  while (at > 0) {
    const Block* block = blocks_[static_cast<std::size_t>(at / blockSize)].get();
    const std::int32_t place = at % blockSize;
    if (!block) {
      // Goes to the last place of the block before: from 20000, which is place 3616, to 16383.
      at -= place + 1;
      continue;
    }
    if ((*block)[static_cast<std::size_t>(place)] > 0) break;
    std::uint64_t some = 1;
    if (place >= step) std::memcpy(&some, block->data() + place - step, sizeof some);
    // Eight zero bytes below this place let nine documents be passed at once. With fewer than
    // eight below it in the block, `some` stays 1 and the walk takes one step.
    at -= some == 0 ? step + 1 : 1;
  }
  document_ = std::max(at, 0);
  return nullptr;
}
