// FynSearchDomain: the documents that the searches of a database are limited to: those whose ids lie in one
// of its ranges. Without a range there is no limit.
#pragma once

#include <cstdint>
#include <vector>

#include "storage/fyndynarray.h"

class FynSearchDomain {
 public:
  // The id tells where a range came from; several can have the same.
  struct Range {
    std::int32_t id, first, last;  // both ends belong to it
  };

  void add(const Range& range) { ranges_.push_back(range); }
  void remove(std::int32_t id) {
    std::erase_if(ranges_, [id](const Range& range) { return range.id == id; });
  }
  void setToAll() { ranges_.clear(); }
  // No document has the id 0.
  void setToNone() { ranges_ = {{-1, 0, 0}}; }

  void save() { saved_ = ranges_; }
  void restore() { ranges_ = saved_; }

  // Takes the hits outside the domain out of the array; false when there was no memory for that.
  bool filter(FynDynArrayPointer& hits) const;

 private:
  std::vector<Range> ranges_, saved_;
};
