// FynHit: a document that a search found, as it lies in the paged arrays of hits.
#pragma once

#include <cstdint>

struct [[gnu::packed]] FynHit {
  std::uint32_t document;
  std::uint8_t flag;  // 1 once a sort by fields has put a rank in the place of the score
  std::uint16_t score;
};
static_assert(sizeof(FynHit) == 7);
