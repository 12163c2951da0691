/*
 * Turns the tree of a parsed query into the tree of nodes that finds the documents.
 * FynMakeQueryNode starts a Maker, whose `make` goes down the expression and returns a Part per
 * operand: a node, or the finding that the operand is nothing, ignored or everything. Negation is
 * carried upwards as a flag, so that an outer operator can subtract the documents, and `settle`
 * builds the list of all others where that is not possible. Chains and notSame ask their operands
 * for places, which decides how words and ranges are read from the source. Fields have to be set
 * on the expression beforehand, as operands without any use the default ones.
 */
#include "query/evaluation/fynqueryexpression.h"

#include <algorithm>
#include <utility>

#include "platform/fynhost.h"

namespace {

// Converts a distance in words to one in paragraphs when gaps of both kinds are joined.
constexpr std::int32_t wordsOfAParagraph = 20;
constexpr std::int32_t postingsOfARange = 1'000'000;  // it scores as a word that is that common

// The gap that is left when the word between two gaps drops out.
FynGap joined(const FynGap& before, const FynGap& after) {
  // Side by side stays side by side, and one paragraph one paragraph.
  if (before.kind == after.kind) return {before.kind, std::max(before.distance + after.distance - 1, 0)};
  // Whole paragraphs are added to the distance: same 0 followed by near 25 gives same 1, while
  // near 19 leaves it at same 0.
  if (before.kind == FynGap::same)
    return {FynGap::same, before.distance + after.distance / wordsOfAParagraph};
  if (after.kind == FynGap::same) return {FynGap::same, after.distance + before.distance / wordsOfAParagraph};
  return {FynGap::near, before.distance + after.distance - 1};
}

// What an operand has come to.
struct Part {
  // The order matters: where operands without documents are combined, std::max picks the kind that
  // prevails, so ignored wins over nothing and everything over both.
  enum Kind { nothing, ignored, everything, documents } kind = nothing;
  FynQueryNode::Owner node;  // of documents
  std::int32_t weight = 1;
  bool isNegated = false;  // it stands for all documents but these
};

// Keeps references to the fields and the source, so it may not outlive the call that made it.
class Maker {
 public:
  Maker(const FynFieldSet& fields, FynQuerySource& source) : fields_(fields), source_(source) {}

  // With places, whoever asks for the node asks for these too.
  VykMsg* make(const FynQueryExpression& query, bool withPlaces, Part& part) {
    // Starts afresh as nothing, so the cases that return early or find no node need not set a
    // kind.
    part = {};
    part.weight = query.weight;
    VykMsg* message = nullptr;
    switch (query.kind) {
      case FynQueryExpression::nothing:
      case FynQueryExpression::feedback:
      case FynQueryExpression::likeDocument:
        return nullptr;
      case FynQueryExpression::ignored:
        part.kind = Part::ignored;
        return nullptr;
      case FynQueryExpression::everything:
        part.kind = Part::everything;
        return nullptr;
      // Saved hits come as documents without a posting list. The node gets the document lengths
      // beside them.
      case FynQueryExpression::savedHits: {
        const FynDocumentLengths* lengths = nullptr;
        message = source_.lengths(lengths);
        if (!message) part.node = std::make_unique<FynSavedHitsNode>(query.hits, *lengths);
        break;
      }
      case FynQueryExpression::word:
        message = makeWord(query, part.node);
        break;
      case FynQueryExpression::words:
        message = makeWords(query, *query.matcher, withPlaces, part.node);
        break;
      case FynQueryExpression::range:
        message = makeRange(query, withPlaces, part.node);
        break;
      case FynQueryExpression::all:
        return makeAll(query, withPlaces, part);
      case FynQueryExpression::any:
        return makeAny(query, withPlaces, part);
      case FynQueryExpression::chain:
        return makeChain(query, part);
      case FynQueryExpression::without:
      case FynQueryExpression::notSame:
        message = query.kind == FynQueryExpression::without ? makeAll(query, withPlaces, part)
                                                            : makeNotSame(query, part);
        // With a part of the words that must not be there it would find too much.
        return !message && source_.isCutShort() ? VykError(VYK_INTERRUPT) : message;
    }
    // A word that is not in the index leaves no node, and so the part remains nothing.
    if (part.node) part.kind = Part::documents;
    return message;
  }

  // Makes the node of all other documents, when the part is negated.
  VykMsg* settle(Part& part) {
    if (!part.isNegated) return nullptr;
    FynQueryNode::Owner others;
    if (VykMsg* message = makeEverything(others)) return message;
    if (others && part.node) others = std::make_unique<FynNotNode>(std::move(others), std::move(part.node));
    part = {others ? Part::documents : Part::nothing, std::move(others)};
    return nullptr;
  }

  VykMsg* makeEverything(FynQueryNode::Owner& node) {
    FynOccurrences::Owner found;
    VykMsg* message = source_.findEveryDocument(found);
    if (found) node = std::make_unique<FynEveryDocumentNode>(std::move(found));
    return message;
  }

 private:
  // The fields named with the operand take precedence over the default ones.
  FynQueryNode::Owner termOf(const FynQueryExpression& query, FynOccurrences::Owner found) const {
    return std::make_unique<FynTermNode>(std::move(found), query.fields.value_or(fields_), source_.total());
  }

  VykMsg* makeWord(const FynQueryExpression& query, FynQueryNode::Owner& node) {
    FynOccurrences::Owner found;
    VykMsg* message = source_.findWord(query.text, found);
    if (found) node = termOf(query, std::move(found));
    return message;
  }

  // They count as one word, but where scores are sums of weights those of a pattern add up.
  VykMsg* makeWords(const FynQueryExpression& query, FynTermMatcher& matcher, bool withPlaces,
                    FynQueryNode::Owner& node) {
    // The words are kept apart when their weights are to add up. A compound that counts as one
    // word is excepted, whatever the setting says.
    const bool addUp = !query.isOneWord && FynSystemNumber(scoringLine, 0) < 2;
    std::vector<FynOccurrences::Owner> found;
    if (VykMsg* message =
            source_.findWords(matcher, query.fields.value_or(fields_), withPlaces || addUp, found)) {
      return message;
    }
    // When the source was allowed to merge, it returns a single entry, which may stand for many
    // words. This is also the way of a pattern that fits one word.
    if (found.size() == 1) {
      node = termOf(query, std::move(found[0]));
    } else if (addUp && !found.empty()) {
      // Each word becomes a term with its own weight, and the or-node combines them.
      std::vector<FynOperandNode> operands;
      for (FynOccurrences::Owner& word : found) operands.push_back({termOf(query, std::move(word))});
      node = std::make_unique<FynOrNode>(std::move(operands));
    } else if (!found.empty()) {
      // Kept apart for their places but scored as one: the lists act as a single term here.
      node = termOf(query, std::make_unique<FynMergedOccurrences>(std::move(found)));
    }
    return nullptr;
  }

  VykMsg* makeRange(const FynQueryExpression& query, bool withPlaces, FynQueryNode::Owner& node) {
    std::vector<FynOperandNode> operands;
    // Number lists are used where nobody needs places and the fields are named. Otherwise, or when
    // `low` lies above `high`, `operands` stays empty and the range falls back on its matcher.
    if (!withPlaces && query.fields && query.low <= query.high) {
      // Begins at 1, as the list under key 0 holds the document lengths and no numbers of a field.
      for (std::size_t field = 1; field < query.fields->size(); ++field) {
        if (!query.fields->test(field)) continue;
        FynOccurrences::Owner numbers;
        if (VykMsg* message = source_.findNumbers(static_cast<std::uint8_t>(field), numbers)) return message;
        if (!numbers) continue;
        operands.push_back(
            {std::make_unique<FynRangeNode>(std::move(numbers), query.low, query.high, source_.total())});
      }
    }
    // With number lists at hand, the words still to be looked up are those of `unlisted`; without
    // them, `matcher` has to cover the whole range. Either one may be null, and then no words are
    // added.
    if (FynTermMatcher* matcher = (operands.empty() ? query.matcher : query.unlisted).get()) {
      FynQueryNode::Owner words;
      if (VykMsg* message = makeWords(query, *matcher, withPlaces, words)) return message;
      if (words) operands.push_back({std::move(words)});
    }
    if (!operands.empty()) {
      // Wrapped even around a single operand, because this node carries the fixed weight. A range
      // over rare numbers would otherwise score like a rare word.
      node = std::make_unique<FynOrNode>(std::move(operands),
                                         FynTermWeights(postingsOfARange, source_.total()).of(1));
    }
    return nullptr;
  }

  // A single operand needs no node around it.
  template <typename Node>
  static void join(std::vector<FynOperandNode> operands, Part& result) {
    result.kind = Part::documents;
    if (operands.size() == 1) {
      result.node = std::move(operands[0].node);
      result.weight = operands[0].weight;
    } else {
      result.node = std::make_unique<Node>(std::move(operands));
    }
  }

  // Documents with each part, or with the first one and without the others. To be without what is negated
  // means to be with it.
  VykMsg* makeAll(const FynQueryExpression& query, bool withPlaces, Part& result) {
    std::vector<FynOperandNode> wanted, unwanted;
    bool hasEverything = false, hasNegation = false;
    for (std::size_t i = 0; i < query.parts.size(); ++i) {
      Part part;
      if (VykMsg* message = make(query.parts[i], withPlaces, part)) return message;
      if (part.kind == Part::ignored) continue;
      // The two negations cancel out: in `a without (not b)` the second part is unwanted by
      // position and negated, hence wanted, and the result is `a and b`.
      const bool isWanted = (query.kind == FynQueryExpression::all || i == 0) != part.isNegated;
      // A wanted part that finds nothing, or an unwanted one that is everything, empties the whole
      // result, so the remaining parts need not be made.
      if (part.kind == (isWanted ? Part::nothing : Part::everything)) return nullptr;
      (isWanted ? hasEverything : hasNegation) = true;
      if (part.node) (isWanted ? wanted : unwanted).push_back({std::move(part.node), part.weight});
    }
    if (wanted.empty()) {
      // If all parts were ignored, so is the result. A negation without a node stands for all
      // documents: nothing, negated.
      result.kind = hasNegation ? Part::nothing : hasEverything ? Part::everything : Part::ignored;
      result.isNegated = hasNegation;
      // With `* without b` this gives the documents of b, negated. No list of all documents is
      // built until `settle` needs one.
      if (!unwanted.empty()) join<FynOrNode>(std::move(unwanted), result);
      return nullptr;
    }
    join<FynAndNode>(std::move(wanted), result);
    if (unwanted.empty()) return nullptr;
    // The unwanted ones are joined with an or-node, since one of them is enough to exclude a
    // document.
    Part others;
    join<FynOrNode>(std::move(unwanted), others);
    result.node = std::make_unique<FynNotNode>(std::move(result.node), std::move(others.node));
    return nullptr;
  }

  VykMsg* makeAny(const FynQueryExpression& query, bool withPlaces, Part& result) {
    std::vector<Part> parts;
    for (const FynQueryExpression& operand : query.parts) {
      Part part;
      if (VykMsg* message = make(operand, withPlaces, part)) return message;
      if (part.kind == Part::documents || part.isNegated) {
        parts.push_back(std::move(part));
      } else {
        // Remembers the strongest kind among operands that bring no documents. If there are no
        // others, `ignored or nothing` comes out as ignored.
        result.kind = std::max(result.kind, part.kind);
      }
    }
    // A single part is passed on as it is, still negated if it was, so that an outer operator can
    // subtract it.
    if (parts.size() == 1) result = std::move(parts[0]);
    if (parts.size() < 2) return nullptr;
    std::vector<FynOperandNode> operands;
    for (Part& part : parts) {
      // An or-node has no way to express a negated operand, so it is replaced by the list of all
      // other documents.
      if (VykMsg* message = settle(part)) return message;
      if (part.node) operands.push_back({std::move(part.node), part.weight});
    }
    if (!operands.empty()) join<FynOrNode>(std::move(operands), result);
    return nullptr;
  }

  // The parts of chains inside become parts of this one. The words of a compound stay together where the
  // other operands may stand on either side.
  static void flatten(const FynQueryExpression& query, std::vector<const FynQueryExpression*>& operands,
                      std::vector<FynGap>& gaps) {
    const bool hasNear =
        std::ranges::any_of(query.gaps, [](const FynGap& g) { return g.kind == FynGap::near; });
    for (std::size_t i = 0; i < query.parts.size(); ++i) {
      const FynQueryExpression& part = query.parts[i];
      // In `a near (b c)` a compound b c remains one operand. Taken apart, its words could be
      // matched on different sides of a.
      if (part.kind == FynQueryExpression::chain && !(part.isOneWord && hasNear)) {
        flatten(part, operands, gaps);
      } else {
        operands.push_back(&part);
      }
      // The gap behind an inner chain is added after the chain's own gaps, so gap i stays the one
      // between operands i and i + 1.
      if (i < query.gaps.size()) gaps.push_back(query.gaps[i]);
    }
  }

  // Makes the operands with places, takes out those that bring no documents, widens the gap where
  // one stood, and gives the rest to a proximity node.
  VykMsg* makeChain(const FynQueryExpression& query, Part& result) {
    std::vector<const FynQueryExpression*> operands;
    std::vector<FynGap> gaps, kept;
    flatten(query, operands, gaps);
    std::vector<Part> parts;
    for (std::size_t i = 0; i < operands.size(); ++i) {
      Part part;
      if (VykMsg* message = make(*operands[i], true, part)) return message;
      // One operand that finds nothing makes the chain impossible.
      if (part.kind == Part::nothing && !part.isNegated) {
        result.kind = Part::nothing;
        return nullptr;
      }
      if (part.kind == Part::documents || part.isNegated) {
        parts.push_back(std::move(part));
        // Keeps the gap behind the operand, even if what follows is dropped later.
        if (i < gaps.size()) kept.push_back(gaps[i]);
        continue;
      }
      result.kind = std::max(result.kind, part.kind);
      // An operand dropped at the start takes the gap behind it along, and one at the end has none
      // behind it.
      if (parts.empty() || i == gaps.size()) continue;
      // Behind a * the gap before it goes on.
      FynGap& gap = kept.back();
      // For a * the kind of the gap before it is used for both, so they simply add up: distance 5
      // and then 1 stays 5. For an ignored word the next gap keeps its own kind, and `joined` may
      // change the result to near or same.
      gap = joined(gap, {part.kind == Part::everything ? gap.kind : gaps[i].kind, gaps[i].distance});
    }
    if (parts.size() == 1) result = std::move(parts[0]);
    if (parts.size() < 2) return nullptr;
    // Dropped operands may have left ignored or everything here. It has to be nothing if a part
    // turns out to have no node below.
    result.kind = Part::nothing;
    std::vector<FynQueryNode::Owner> nodes;
    for (Part& part : parts) {
      if (VykMsg* message = settle(part)) return message;
      if (!part.node) return nullptr;
      nodes.push_back(std::move(part.node));
    }
    // When the chain ends in dropped operands, `kept` has one gap too many, behind the last node;
    // n nodes have n - 1 gaps between them.
    kept.resize(nodes.size() - 1);
    result.kind = Part::documents;
    result.node = std::make_unique<FynProximityNode>(std::move(nodes), std::move(kept), source_.total());
    return nullptr;
  }

  VykMsg* makeNotSame(const FynQueryExpression& query, Part& result) {
    // The first part is made directly into the result and must exist. The parts after it are those
    // whose paragraphs are excluded.
    if (VykMsg* message = make(query.parts[0], true, result)) return message;
    std::vector<FynOperandNode> others;
    for (std::size_t i = 1; i < query.parts.size(); ++i) {
      Part other;
      if (VykMsg* message = make(query.parts[i], true, other)) return message;
      if (other.kind == Part::ignored) continue;
      // An ignored word or a * in front has no places to compare, so the result becomes all
      // documents, written as nothing, negated.
      if (result.kind == Part::ignored || result.kind == Part::everything) {
        result.kind = Part::nothing;
        result.isNegated = true;
      }
      // What stands in no paragraph shares none.
      if (other.node && !other.isNegated) others.push_back({std::move(other.node)});
    }
    // Without places in the first part, or without anything to compare them with, the first part
    // stands as it is.
    if (!result.node || result.isNegated || others.empty()) return nullptr;
    Part unwanted;
    join<FynOrNode>(std::move(others), unwanted);
    result.node =
        std::make_unique<FynNotSameNode>(std::move(result.node), std::move(unwanted.node), source_.total());
    return nullptr;
  }

  const FynFieldSet& fields_;
  FynQuerySource& source_;
};

}  // namespace

void FynQueryExpression::setFields(const FynFieldSet& given) {
  // Fields that are already set stay, so what was given further inside wins over what comes later
  // from outside. Operators pass them on to their parts, while a feedback takes them for itself as
  // well.
  if ((parts.empty() || kind == feedback) && !fields) fields = given;
  // `limited` remembers how many parts have been handled. When a third part is added after two
  // were done, the next call reaches just that one.
  for (; limited < parts.size(); ++limited) parts[limited].setFields(given);
}

VykMsg* FynMakeQueryNode(const FynQueryExpression& query, const FynFieldSet& fields, FynQuerySource& source,
                         FynQueryNode::Owner& node) {
  // At the top nobody needs places, so ranges may use number lists; chains and notSame ask for
  // places further down.
  Maker maker(fields, source);
  Part part;
  if (VykMsg* message = maker.make(query, false, part)) return message;
  // A part that is everything carries no node of its own, so the list of documents is made here,
  // where it is finally needed.
  if (part.kind == Part::everything) return maker.makeEverything(node);
  // A negation that no operator could use up is resolved here. If the query comes to nothing or is
  // ignored, `node` becomes null without a failure.
  VykMsg* message = maker.settle(part);
  node = std::move(part.node);
  return message;
}
