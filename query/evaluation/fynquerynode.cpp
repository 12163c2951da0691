/*
 * Works out which documents fit a query tree, newest first, and what they score. A parent asks
 * through `seek` for a document no higher than a given number, and `find` leaves the next one that
 * fits in `document_`, or 0 when there are no more, so the numbers asked for must never rise.
 * `score` and `places` speak of that document and build on the counts, places and marks that
 * `find` left, so they belong between one successful `find` and the next. A null message means
 * success; errors are handed up at once or after the step at hand.
 */
#include "query/evaluation/fynquerynode.h"

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>

#include "query/evaluation/fynhit.h"

namespace {

// An operand without a weight of its own counts once.
std::int64_t factorOf(const FynOperandNode& operand) {
  // A weight of 0 or below counts as 1, so no operand drops out of the sum.
  return std::max(operand.weight, 1);
}

const FynFieldSet everyField = FynFieldSet().set();

constexpr std::int32_t postingsOfNumbers = 1'000'000;  // a range counts as a word that is that common

}  // namespace

// The weights take the total from the member, as the parameter has been moved from by then. This
// needs `occurrences_` to be declared before `weights_`.
FynTermNode::FynTermNode(FynOccurrences::Owner occurrences, const FynFieldSet& fields, std::int32_t total)
    : occurrences_(std::move(occurrences)), fields_(fields), weights_(occurrences_->total(), total) {}

VykMsg* FynTermNode::find(std::int32_t most) {
  // Passes over documents that have the word only in other fields. With the word in 9 and 5, but
  // only in 5 in a wanted field, 9 counts 0, `most` becomes 8, and the next turn stops at 5.
  for (;; most = document_ - 1) {
    if (VykMsg* message = occurrences_->seek(most)) return message;
    document_ = occurrences_->document();
    counted_ = 0;
    // Where all fields are wanted, counting waits until `score` asks for it; `counted_` stays 0 as
    // the sign of that.
    if (document_ == 0 || fields_.all()) return nullptr;
    if (VykMsg* message = occurrences_->count(fields_, weights_.last(), counted_)) return message;
    if (counted_ > 0) return nullptr;
  }
}

VykMsg* FynTermNode::score(std::int64_t& score) {
  if (counted_ == 0) {
    if (VykMsg* message = occurrences_->count(fields_, weights_.last(), counted_)) return message;
  }
  score = weights_.of(counted_);
  return nullptr;
}

FynAndNode::FynAndNode(std::vector<FynOperandNode> operands) : operands_(std::move(operands)) {
  // The operand with the fewest postings leads, so the others are asked about few documents.
  // `cost` reads the first one, so there must be at least one.
  std::ranges::stable_sort(operands_, {}, [](const FynOperandNode& operand) { return operand.node->cost(); });
}

VykMsg* FynAndNode::find(std::int32_t most) {
  // `agreed` operands stand on `most`. With A in 9 and 4 and B in 7 and 4, A offers 9, B answers 7
  // and the round starts anew; A then offers 4, B agrees, and 4 is found.
  for (std::size_t agreed = 0; agreed < operands_.size();) {
    FynQueryNode& node = *operands_[agreed].node;
    if (VykMsg* message = node.seek(most)) return message;
    document_ = node.document();
    if (document_ == 0) return nullptr;
    // Whoever has an older one sends the others there.
    agreed = document_ == most || agreed == 0 ? agreed + 1 : 0;
    most = document_;
  }
  return nullptr;
}

VykMsg* FynAndNode::score(std::int64_t& score) {
  score = 0;
  for (FynOperandNode& operand : operands_) {
    std::int64_t part = 0;
    if (VykMsg* message = operand.node->score(part)) return message;
    score += part * factorOf(operand);
  }
  return nullptr;
}

VykMsg* FynAndNode::places(FynPlaces& places) {
  for (FynOperandNode& operand : operands_) {
    if (VykMsg* message = operand.node->places(places)) return message;
  }
  FynSortPlaces(places);
  return nullptr;
}

// Must use the same factors as `score`, or it would no longer be an upper bound.
std::int64_t FynAndNode::best() const {
  std::int64_t best = 0;
  for (const FynOperandNode& operand : operands_) best += operand.node->best() * factorOf(operand);
  return best;
}

// The walks point into `operands_` and the heap points to the walks. So the members must be
// declared in this order, and `operands_` must not grow afterwards.
FynOrNode::FynOrNode(std::vector<FynOperandNode> operands, std::int32_t fixedScore)
    : operands_(std::move(operands)),
      walks_([this] {
        std::vector<std::unique_ptr<Operand>> walks;
        for (FynOperandNode& operand : operands_) walks.push_back(std::make_unique<Operand>(operand));
        return walks;
      }()),
      heap_([this] {
        std::vector<Operand*> walks;
        for (const auto& walk : walks_) walks.push_back(walk.get());
        return walks;
      }()),
      fixedScore_(fixedScore) {}

VykMsg* FynOrNode::score(std::int64_t& score) {
  score = fixedScore_;
  if (fixedScore_ > 0) return nullptr;
  // Only operands that stand on this document add to the score: parts of 30 and 10 with weights 2
  // and 1 give 70.
  return heap_.forEachOn(document_, [&score](Operand& operand) {
    std::int64_t part = 0;
    VykMsg* message = operand.part->node->score(part);
    score += part * factorOf(*operand.part);
    return message;
  });
}

VykMsg* FynOrNode::places(FynPlaces& places) {
  VykMsg* message =
      heap_.forEachOn(document_, [&places](Operand& operand) { return operand.part->node->places(places); });
  FynSortPlaces(places);
  return message;
}

std::int64_t FynOrNode::best() const {
  if (fixedScore_ > 0) return fixedScore_;
  std::int64_t best = 0;
  for (const FynOperandNode& operand : operands_) best += operand.node->best() * factorOf(operand);
  return best;
}

// Any operand can bring in documents of its own, so all lists count, not just the cheapest as in
// `FynAndNode`.
std::int64_t FynOrNode::cost() const {
  std::int64_t cost = 0;
  for (const FynOperandNode& operand : operands_) cost += operand.node->cost();
  return cost;
}

VykMsg* FynNotNode::find(std::int32_t most) {
  for (;; most = document_ - 1) {
    if (VykMsg* message = wanted_->seek(most)) return message;
    document_ = wanted_->document();
    if (document_ == 0) return nullptr;
    // The unwanted operand is asked only about candidates, and these only go down. With wanted 9
    // and 7 and unwanted 9 and 3, 9 is dropped, then 7 is kept as the other has moved on to 3.
    if (VykMsg* message = unwanted_->seek(document_)) return message;
    if (unwanted_->document() != document_) return nullptr;
  }
}

// The cost is 64 bits wide and is capped to fit the weights. It is read from `wanted_`, which must
// be declared before `weights_`.
FynNotSameNode::FynNotSameNode(Owner wanted, Owner unwanted, std::int32_t total)
    : wanted_(std::move(wanted)),
      unwanted_(std::move(unwanted)),
      weights_(static_cast<std::int32_t>(std::min<std::int64_t>(wanted_->cost(), INT32_MAX)), total) {}

VykMsg* FynNotSameNode::find(std::int32_t most) {
  for (;; most = document_ - 1) {
    if (VykMsg* message = wanted_->seek(most)) return message;
    document_ = wanted_->document();
    if (document_ == 0) return nullptr;
    found_.clear();
    others_.clear();
    counted_ = 0;
    if (VykMsg* message = wanted_->places(found_)) return message;
    if (found_.empty()) return nullptr;  // what stands in no paragraph shares none
    if (VykMsg* message = unwanted_->seek(document_)) return message;
    if (unwanted_->document() == document_) {
      if (VykMsg* message = unwanted_->places(others_)) return message;
    }
    const auto paragraph = [](const FynPlace& place) { return std::pair(place.field, place.segment); };
    // The search halves the list, so `others_` must be in order of field and paragraph.
    const auto isShared = [&](const FynPlace& place) {
      return std::ranges::binary_search(others_, paragraph(place), {}, paragraph);
    };
    // Counts before the shared places are erased, as later ones count too. With places in
    // paragraphs 1, 2, 2, 3 and the other operand in 1 and 3, `counted_` is 3 while two places
    // stay in `found_`.
    counted_ = found_.end() - std::ranges::find_if_not(found_, isShared);
    std::erase_if(found_, isShared);
    if (!found_.empty()) return nullptr;
  }
}

VykMsg* FynNotSameNode::score(std::int64_t& score) {
  score = weights_.of(static_cast<std::int32_t>(std::min<std::ptrdiff_t>(counted_, INT32_MAX)));
  return nullptr;
}

VykMsg* FynNotSameNode::places(FynPlaces& places) {
  places.insert(places.end(), found_.begin(), found_.end());
  return nullptr;
}

FynProximityNode::FynProximityNode(std::vector<Owner> operands, std::vector<FynGap> gaps, std::int32_t total)
    : operands_(std::move(operands)),
      gaps_(std::move(gaps)),
      byCost_(operands_.size()),
      places_(operands_.size()),
      marks_(operands_.size()) {
  for (const Owner& operand : operands_) {
    weights_.emplace_back(static_cast<std::int32_t>(std::min<std::int64_t>(operand->cost(), INT32_MAX)),
                          total);
  }
  // `operands_` keeps the order of the chain, which `gaps_` relies on. Only this list of indexes
  // is sorted, for agreeing on a document.
  std::iota(byCost_.begin(), byCost_.end(), std::size_t{0});
  std::ranges::stable_sort(byCost_, {}, [this](std::size_t i) { return operands_[i]->cost(); });
}

VykMsg* FynProximityNode::find(std::int32_t most) {
  for (;; most = document_ - 1) {
    for (std::size_t agreed = 0; agreed < byCost_.size();) {
      FynQueryNode& node = *operands_[byCost_[agreed]];
      if (VykMsg* message = node.seek(most)) return message;
      document_ = node.document();
      if (document_ == 0) return nullptr;
      agreed = document_ == most || agreed == 0 ? agreed + 1 : 0;
      most = document_;
    }
    isMarked_ = false;
    // A cheap test on the bits comes first, so that places are read only where a chain is still
    // possible.
    bool isFound = canBeChain();
    for (std::size_t i = 0; i < operands_.size() && isFound; ++i) {
      places_[i].clear();
      if (VykMsg* message = operands_[i]->places(places_[i])) return message;
      // Marks start at 1 and `reach` only clears them. After this pass a marked place is one that
      // a chain from the first operand leads to.
      marks_[i].assign(places_[i].size(), 1);
      isFound = i == 0 ? !places_[0].empty()
                       : reach(places_[i - 1], marks_[i - 1], gaps_[i - 1], true, places_[i], marks_[i]);
    }
    if (isFound) return nullptr;
  }
}

bool FynProximityNode::canBeChain() const {
  for (std::size_t i = 0; i < gaps_.size(); ++i) {
    const bool isNext = gaps_[i] == FynGap{FynGap::within, 1};
    // Turning by one moves each bit to that of the next word, with bit 63 coming round to 0. No
    // common bit rules the pair out; a common one proves nothing yet.
    if (isNext && (std::rotl(operands_[i]->bits(), 1) & operands_[i + 1]->bits()) == 0) return false;
  }
  return true;
}

// The next word, or the one before: what phrases ask for. A map of the places in a piece of the text tells
// which are reached, so that no branch depends on which of the two lists goes on.
bool FynProximityNode::reachNext(const FynPlaces& from, const Marks& reached, bool forwards,
                                 const FynPlaces& to, Marks& marks) {
  constexpr int pieceBits = 12;
  const auto keyOf = [](const FynPlace& place) { return std::int64_t{place.field} << 32 | place.position; };
  const std::int64_t distance = forwards ? 1 : -1;
  std::size_t at = 0, i = 0;
  int isFound = 0;
  for (const std::size_t end = from.size(), last = to.size(); i < last;) {
    const std::int64_t piece = keyOf(to[i]) >> pieceBits;
    std::array<std::uint64_t, (1 << pieceBits) / 64> map{};
    // Takes the neighbours up to the end of this piece and leaves the rest for later. Going
    // forwards from 5 and 4095, key 6 falls into piece 0, while 4096 waits for piece 1.
    for (std::int64_t key; at < end && (key = keyOf(from[at]) + distance) >> pieceBits <= piece; ++at) {
      // A key from before this piece still gets an index inside the map, but only a 0 is put
      // there.
      const std::uint64_t isHere = reached[at] & int{key >> pieceBits == piece};
      map[static_cast<std::size_t>(key) / 64 % map.size()] |= isHere << (key & 63);
    }
    for (std::int64_t key; i < last && (key = keyOf(to[i])) >> pieceBits == piece; ++i) {
      const std::uint64_t bits = map[static_cast<std::size_t>(key) / 64 % map.size()];
      // Marks must be 0 or 1: the lowest bit alone survives here, and `reach` adds them up as
      // counts.
      marks[i] = static_cast<char>(marks[i] & (bits >> (key & 63)));
      isFound |= marks[i];
    }
  }
  return isFound != 0;
}

// Both lists are in order, so the neighbours that are near enough are a window that only moves on.
bool FynProximityNode::reach(const FynPlaces& from, const Marks& reached, const FynGap& gap, bool forwards,
                             const FynPlaces& to, Marks& marks) {
  if (gap.kind == FynGap::within && gap.distance == 1) return reachNext(from, reached, forwards, to, marks);
  const auto measure = [&gap](const FynPlace& place) -> std::int64_t {
    return gap.kind == FynGap::same ? place.segment : place.position;
  };
  // How far a neighbour may lie before and behind the place; -1 shuts out that side and the place
  // itself. Within 3 of place 10, the window is 7 to 9 forwards and 11 to 13 backwards; near 3
  // gives 7 to 13.
  const std::int64_t before = gap.kind == FynGap::within && !forwards ? -1 : gap.distance;
  const std::int64_t behind = gap.kind == FynGap::within && forwards ? -1 : gap.distance;
  std::size_t low = 0, high = 0, beside = 0;
  std::int64_t inside = 0;  // the marked ones from `low` to before `high`
  bool isFound = false;
  for (std::size_t i = 0; i < to.size(); ++i) {
    const FynPlace& place = to[i];
    const auto isUpTo = [&](const FynPlace& other, std::int64_t limit) {
      // Earlier fields are below any limit and later ones above it, so a window never spans two
      // fields.
      return other.field != place.field ? other.field < place.field : measure(other) <= limit;
    };
    for (; high < from.size() && isUpTo(from[high], measure(place) + behind); ++high) inside += reached[high];
    for (; low < high && isUpTo(from[low], measure(place) - before - 1); ++low) inside -= reached[low];
    // A word is no neighbour of itself.
    while (beside < from.size() && from[beside] < place) ++beside;
    // When both operands have the same word, its own mark is in `inside` too, so a second one is
    // needed.
    const bool isItself = beside >= low && beside < high && from[beside] == place && reached[beside];
    marks[i] = marks[i] && inside > (isItself ? 1 : 0);
    isFound |= marks[i] != 0;
  }
  return isFound;
}

// Only what also leads on to the end is part of a chain.
void FynProximityNode::markChains() {
  // Goes back over the marks that `find` left. With a at 1 and 10, b at 2 and 11 and c at 3, b at
  // 11 leads to no c and is cleared, and then a at 10. A second call changes nothing.
  for (std::size_t i = operands_.size() - 1; i > 0 && !isMarked_; --i) {
    reach(places_[i], marks_[i], gaps_[i - 1], false, places_[i - 1], marks_[i - 1]);
  }
  isMarked_ = true;
}

// Each operand counts as often as it stands in the document from the first chain on.
VykMsg* FynProximityNode::score(std::int64_t& score) {
  markChains();
  score = 0;
  for (std::size_t i = 0; i < operands_.size(); ++i) {
    // Unmarked places after the first marked one count as well: marks 0, 1, 0, 1, 0 give 4.
    const auto first = std::ranges::find(marks_[i], char{1}) - marks_[i].begin();
    const auto count = static_cast<std::ptrdiff_t>(marks_[i].size()) - first;
    score += weights_[i].of(static_cast<std::int32_t>(std::min<std::ptrdiff_t>(count, INT32_MAX)));
  }
  return nullptr;
}

VykMsg* FynProximityNode::places(FynPlaces& places) {
  markChains();
  for (std::size_t i = 0; i < operands_.size(); ++i) {
    for (std::size_t j = 0; j < places_[i].size(); ++j) {
      if (marks_[i][j]) places.push_back(places_[i][j]);
    }
  }
  FynSortPlaces(places);
  return nullptr;
}

std::int64_t FynProximityNode::best() const {
  std::int64_t best = 0;
  for (const FynTermWeights& weights : weights_) best += weights.best();
  return best;
}

std::int64_t FynProximityNode::cost() const {
  return operands_[byCost_[0]]->cost();
}

// The node keeps a reference to `lengths`, which must outlive it.
FynSavedHitsNode::FynSavedHitsNode(FynDynArrayPointer hits, const FynDocumentLengths& lengths)
    : hits_(std::move(hits)), lengths_(lengths) {
  FynDynArrayReader reader(*hits_);
  while (const auto* hit = static_cast<const FynHit*>(reader.next())) {
    best_ = std::max<std::int64_t>(best_, hit->score);
  }
  best_ *= lengths.usualDivisor();
}

VykMsg* FynSavedHitsNode::find(std::int32_t most) {
  // `next_` stays on the hit that was given, so the same question gets the same answer. Hits
  // passed over don't come back, so they must be in falling order: with 9, 7 and 4, asking for 8
  // gives 7, then 6 gives 4.
  for (; next_ < qoDynArrayCount(*hits_); ++next_) {
    FynHit hit;
    if (!qoDynArrayGetElement(*hits_, &hit, next_)) return VykError(VYK_MEMORY);
    if (hit.document > static_cast<std::uint32_t>(most)) continue;
    document_ = static_cast<std::int32_t>(hit.document);
    score_ = hit.score;
    return nullptr;
  }
  document_ = 0;
  return nullptr;
}

VykMsg* FynSavedHitsNode::score(std::int64_t& score) {
  // Multiplies by the divisor of the document, so that dividing by it later gives back the saved
  // score.
  score = score_ * lengths_.divisor(document_);
  return nullptr;
}

FynRangeNode::FynRangeNode(FynOccurrences::Owner numbers, std::int32_t low, std::int32_t high,
                           std::int32_t total)
    : numbers_(std::move(numbers)),
      low_(low),
      high_(high),
      score_(FynTermWeights(postingsOfNumbers, total).of(1)) {}

VykMsg* FynRangeNode::find(std::int32_t most) {
  for (;; most = document_ - 1) {
    if (VykMsg* message = numbers_->seek(most)) return message;
    document_ = numbers_->document();
    if (document_ == 0) return nullptr;
    found_.clear();
    if (VykMsg* message = numbers_->places(everyField, found_)) return message;
    // `position` holds the number itself here, and both bounds belong to the range. If `low_` is
    // above `high_`, nothing fits and the list is walked to its end.
    const auto fits = [this](const FynPlace& number) {
      return low_ <= number.position && number.position <= high_;
    };
    if (std::ranges::any_of(found_, fits)) return nullptr;
  }
}
