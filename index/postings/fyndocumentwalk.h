// FynDocumentWalk: what goes through documents by falling ids, the newest first: a list of postings, or a
// part of a query.
//
//   for (VykMsg* message = walk.seek(highest); !message && walk.document(); message =
//   walk.seek(walk.document() - 1))
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <utility>
#include <vector>

#include "platform/vykerror.h"

class FynDocumentWalk {
 public:
  static constexpr std::int32_t highest = std::numeric_limits<std::int32_t>::max() - 1;

  FynDocumentWalk() = default;
  FynDocumentWalk(const FynDocumentWalk&) = delete;
  FynDocumentWalk& operator=(const FynDocumentWalk&) = delete;
  virtual ~FynDocumentWalk() = default;

  // The document at hand; 0 at the end.
  std::int32_t document() const { return document_; }
  // Goes to the newest document whose id is no higher than `most`; it stays where it is when that is one.
  VykMsg* seek(std::int32_t most) { return document_ <= most ? nullptr : find(most); }

 protected:
  // Sets `document_`, which is higher than `most` before.
  virtual VykMsg* find(std::int32_t most) = 0;

  std::int32_t document_ = highest + 1;  // before the first call
};

// Several walks that are gone through together: at each step only those move that have to.
template <typename Walk>
class FynDocumentHeap {
 public:
  explicit FynDocumentHeap(std::vector<Walk*> walks) : walks_(std::move(walks)) {}

  // Gives the newest document of any of them, or 0.
  VykMsg* seek(std::int32_t most, std::int32_t& document) {
    while (!walks_.empty() && walks_[0]->document() > most) {
      if (VykMsg* message = walks_[0]->seek(most)) return message;
      if (walks_[0]->document() == 0) {
        walks_[0] = walks_.back();
        walks_.pop_back();
      }
      sink();
    }
    document = walks_.empty() ? 0 : walks_[0]->document();
    return nullptr;
  }

  // Calls the function for each that stands on the document, until one returns a message.
  template <typename Function>
  VykMsg* forEachOn(std::int32_t document, Function&& function, std::size_t at = 0) {
    if (at >= walks_.size() || walks_[at]->document() != document) return nullptr;
    if (VykMsg* message = function(*walks_[at])) return message;
    if (VykMsg* message = forEachOn(document, function, 2 * at + 1)) return message;
    return forEachOn(document, function, 2 * at + 2);
  }

 private:
  // Brings the first one to its place.
  void sink() {
    for (std::size_t at = 0;;) {
      std::size_t newest = at;
      for (const std::size_t below : {2 * at + 1, 2 * at + 2}) {
        if (below < walks_.size() && walks_[below]->document() > walks_[newest]->document()) newest = below;
      }
      if (newest == at) return;
      std::swap(walks_[at], walks_[newest]);
      at = newest;
    }
  }

  std::vector<Walk*> walks_;  // none below is newer than the one above it
};
