// FynCursor: a position in a list of results, from 0 to the count that the derived class gives.
//
// No move leaves this range: going 15 on in a list of 10 ends at 10, which is behind the last item.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/vykerror.h"

class FynCursor {
 public:
  virtual ~FynCursor() = default;

  virtual VykMsg* count(std::int32_t& n) = 0;

  std::int32_t position() const { return position_; }
  bool atStart() const { return position_ == 0; }
  bool atEnd() {
    std::int32_t n = 0;
    return count(n) || position_ >= n;
  }

  VykMsg* move(std::int64_t delta) {
    std::int32_t n = 0;
    if (VykMsg* message = count(n)) return message;
    position_ = static_cast<std::int32_t>(std::clamp<std::int64_t>(position_ + delta, 0, n));
    return nullptr;
  }
  VykMsg* next() { return move(1); }
  VykMsg* back(std::int32_t n) { return move(-std::int64_t{n}); }
  void first() { position_ = 0; }
  std::int32_t toEnd() {
    count(position_);
    return position_;
  }

 private:
  std::int32_t position_ = 0;
};
