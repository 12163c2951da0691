/*
 * Walks the documents that a query finds from the highest number down and writes a scored hit for
 * each. FynCollectHits builds the tree of nodes and sizes the array, collect() moves the root and
 * fills it, and an interrupt ends the walk without losing the hits.
 */
#include "query/results/fyncollecthits.h"

#include <algorithm>
#include <optional>

#include "query/evaluation/fynhit.h"

namespace {

VykMsg* collect(FynQueryNode& root, FynQuerySource& source, bool countsLengths, FynDynArrayWriter& hits) {
  const FynDocumentLengths* lengths = nullptr;
  std::optional<FynScorer> scorer;
  // The next search starts just below the last document, also after a skipped one; document 0
  // means that none is left.
  for (std::int32_t most = FynDocumentWalk::highest;; most = root.document() - 1) {
    if (VykMsg* cause = root.seek(most)) return cause;
    const std::int32_t document = root.document();
    if (document == 0) return nullptr;
    // Waits for the first document, so a query that finds nothing never asks for the lengths.
    if (!scorer) {
      if (VykMsg* cause = source.lengths(lengths)) return cause;
      scorer.emplace(root.best());
    }
    const std::int32_t divisor = lengths->divisor(document);
    if (divisor == 0) continue;  // what is left of the postings of a removed document finds nothing
    std::int64_t sum = 0;
    if (VykMsg* cause = root.score(sum)) return cause;
    auto* hit = hits.extend<FynHit>();
    if (!hit) return VykError(VYK_MEMORY);
    hit->document = static_cast<std::uint32_t>(document);
    hit->flag = 0;
    hit->score = scorer->score(sum, countsLengths ? divisor : lengths->usualDivisor());
  }
}

}  // namespace

VykMsg* FynCollectHits(const FynQueryExpression& query, const FynFieldSet& fields, FynQuerySource& source,
                       bool countsLengths, std::int32_t mostInMemory, FynDynArrayPointer& hits) {
  FynQueryNode::Owner root;
  VykMsg* cause = FynMakeQueryNode(query, fields, source, root);
  // Memory that isn't used would be cleared all the same.
  const std::int64_t expected = std::clamp<std::int64_t>(root ? root->cost() : 0, 1, mostInMemory / 4);
  // With room for 40,000 hits, a cost of 1,000,000 reserves 10,000 and a cost of 0 reserves one.
  // `mostInMemory` must be at least 4, or the bounds of the clamp cross.
  FynDynArrayWriter writer(sizeof(FynHit), static_cast<std::int32_t>(expected), mostInMemory);
  if (!cause && root) cause = collect(*root, source, countsLengths, writer);
  // An interrupt passes as success, so the caller gets null and a shorter array.
  if (cause && cause->errorCode() != VYK_INTERRUPT) return cause;
  hits = writer.detach();
  return hits ? nullptr : VykError(VYK_MEMORY);
}
