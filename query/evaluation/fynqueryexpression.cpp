#include "query/evaluation/fynqueryexpression.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::int32_t wordsOfAParagraph = 20;
constexpr std::int32_t postingsOfARange = 1'000'000;  // it scores as a word that is that common

// The gap that is left when the word between two gaps drops out.
FynGap joined(const FynGap& before, const FynGap& after) {
  if (before.kind == after.kind) return {before.kind, before.distance + after.distance - 1};
  if (before.kind == FynGap::same)
    return {FynGap::same, before.distance + after.distance / wordsOfAParagraph};
  if (after.kind == FynGap::same) return {FynGap::same, after.distance + before.distance / wordsOfAParagraph};
  return {FynGap::near, before.distance + after.distance - 1};
}

// What an operand has come to.
struct Part {
  FynQueryExpression::Kind kind =
      FynQueryExpression::nothing;  // or ignored, everything; any other has a node
  FynQueryNode::Owner node;
  std::int32_t weight = 1;
};

class Maker {
 public:
  Maker(const FynFieldSet& fields, FynQuerySource& source) : fields_(fields), source_(source) {}

  // With places, whoever asks for the node asks for these too.
  VykMsg* make(const FynQueryExpression& query, bool withPlaces, Part& part) {
    part = {query.kind, nullptr, query.weight};
    VykMsg* message = nullptr;
    switch (query.kind) {
      case FynQueryExpression::nothing:
      case FynQueryExpression::ignored:
      case FynQueryExpression::everything:
      case FynQueryExpression::feedback:
      case FynQueryExpression::likeDocument:
        return nullptr;
      case FynQueryExpression::savedHits: {
        const FynDocumentLengths* lengths = nullptr;
        message = source_.lengths(lengths);
        if (!message) part.node = std::make_unique<FynSavedHitsNode>(query.hits, *lengths);
        break;
      }
      case FynQueryExpression::word:
      case FynQueryExpression::words:
        message = makeTerm(query, withPlaces, part.node);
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
        return makeWithout(query, withPlaces, part);
      case FynQueryExpression::notSame:
        return makeNotSame(query, part);
    }
    if (!part.node) part.kind = FynQueryExpression::nothing;
    return message;
  }

  VykMsg* makeEverything(FynQueryNode::Owner& node) {
    FynOccurrences::Owner found;
    VykMsg* message = source_.findEveryDocument(found);
    if (found) node = std::make_unique<FynEveryDocumentNode>(std::move(found));
    return message;
  }

 private:
  VykMsg* makeTerm(const FynQueryExpression& query, bool withPlaces, FynQueryNode::Owner& node) {
    const FynFieldSet& fields = query.fields ? *query.fields : fields_;
    FynOccurrences::Owner found;
    VykMsg* message = query.kind == FynQueryExpression::word
                          ? source_.findWord(query.text, found)
                          : source_.findWords(*query.matcher, fields, withPlaces, found);
    if (found) node = std::make_unique<FynTermNode>(std::move(found), fields, source_.total());
    return message;
  }

  VykMsg* makeRange(const FynQueryExpression& query, bool withPlaces, FynQueryNode::Owner& node) {
    std::vector<FynOperandNode> operands;
    if (!withPlaces && query.fields && query.low <= query.high) {
      for (std::size_t field = 1; field < query.fields->size(); ++field) {
        if (!query.fields->test(field)) continue;
        FynOccurrences::Owner numbers;
        if (VykMsg* message = source_.findNumbers(static_cast<std::uint8_t>(field), numbers)) return message;
        if (!numbers) continue;
        operands.push_back(
            {std::make_unique<FynRangeNode>(std::move(numbers), query.low, query.high, source_.total())});
      }
    }
    // Larger numbers stand in the dictionary only.
    if (operands.empty() || query.high > mostListed) {
      FynQueryNode::Owner words;
      if (VykMsg* message = makeTerm(query, withPlaces, words)) return message;
      if (words) operands.push_back({std::move(words)});
    }
    if (!operands.empty()) {
      node = std::make_unique<FynOrNode>(std::move(operands),
                                         FynTermWeights(postingsOfARange, source_.total()).of(1));
    }
    return nullptr;
  }

  VykMsg* makeAll(const FynQueryExpression& query, bool withPlaces, Part& result) {
    std::vector<FynOperandNode> operands;
    std::vector<const FynQueryExpression*> unwanted;
    bool hasEverything = false;
    for (const FynQueryExpression& operand : query.parts) {
      // What only says what must not be there is taken from what the others find.
      if (isNegation(operand)) {
        for (std::size_t i = 1; i < operand.parts.size(); ++i) unwanted.push_back(&operand.parts[i]);
        continue;
      }
      Part part;
      if (VykMsg* message = make(operand, withPlaces, part)) return message;
      if (part.kind == FynQueryExpression::nothing) {
        result = {FynQueryExpression::nothing, nullptr, query.weight};
        return nullptr;
      }
      hasEverything |= part.kind == FynQueryExpression::everything;
      if (part.node) operands.push_back({std::move(part.node), part.weight});
    }
    result.kind = FynQueryExpression::all;
    if (operands.empty()) {
      result.kind = hasEverything ? FynQueryExpression::everything : FynQueryExpression::ignored;
    } else if (operands.size() == 1) {
      result.weight = std::max(operands[0].weight, 1) * std::max(query.weight, 1);
      result.node = std::move(operands[0].node);
    } else {
      result.node = std::make_unique<FynAndNode>(std::move(operands));
    }
    return takeOut(unwanted, result);
  }

  VykMsg* makeAny(const FynQueryExpression& query, bool withPlaces, Part& result) {
    std::vector<FynOperandNode> operands;
    bool hasIgnored = false, hasEverything = false;
    for (const FynQueryExpression& operand : query.parts) {
      Part part;
      if (VykMsg* message = make(operand, withPlaces, part)) return message;
      hasIgnored |= part.kind == FynQueryExpression::ignored;
      hasEverything |= part.kind == FynQueryExpression::everything;
      if (part.node) operands.push_back({std::move(part.node), part.weight});
    }
    result.kind = FynQueryExpression::any;
    if (operands.empty()) {
      result.kind = hasEverything ? FynQueryExpression::everything
                    : hasIgnored  ? FynQueryExpression::ignored
                                  : FynQueryExpression::nothing;
    } else if (operands.size() == 1) {
      result.weight = std::max(operands[0].weight, 1) * std::max(query.weight, 1);
      result.node = std::move(operands[0].node);
    } else {
      result.node = std::make_unique<FynOrNode>(std::move(operands));
    }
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
      if (part.kind == FynQueryExpression::chain && !(part.isOneWord && hasNear)) {
        flatten(part, operands, gaps);
      } else {
        operands.push_back(&part);
      }
      if (i < query.gaps.size()) gaps.push_back(query.gaps[i]);
    }
  }

  VykMsg* makeChain(const FynQueryExpression& query, Part& result) {
    std::vector<const FynQueryExpression*> operands;
    std::vector<FynGap> gaps, kept;
    flatten(query, operands, gaps);
    std::vector<FynQueryNode::Owner> nodes;
    FynGap gap{FynGap::within, 0};  // from the operand before
    bool hasEverything = false;
    for (std::size_t i = 0; i < operands.size(); ++i) {
      Part part;
      if (VykMsg* message = make(*operands[i], true, part)) return message;
      if (part.kind == FynQueryExpression::nothing) {
        result = {FynQueryExpression::nothing, nullptr, query.weight};
        return nullptr;
      }
      hasEverything |= part.kind == FynQueryExpression::everything;
      if (part.node) {
        if (!nodes.empty()) kept.push_back(gap);
        nodes.push_back(std::move(part.node));
        if (i < gaps.size()) gap = gaps[i];
      } else if (!nodes.empty() && i < gaps.size()) {
        gap = joined(gap, gaps[i]);
      }
    }
    result.kind = FynQueryExpression::chain;
    if (nodes.empty()) {
      result.kind = hasEverything ? FynQueryExpression::everything : FynQueryExpression::ignored;
    } else if (nodes.size() == 1) {
      result.node = std::move(nodes[0]);
    } else {
      result.node = std::make_unique<FynProximityNode>(std::move(nodes), std::move(kept), source_.total());
    }
    return nullptr;
  }

  static bool isNegation(const FynQueryExpression& query) {
    return query.kind == FynQueryExpression::without &&
           (query.parts[0].kind == FynQueryExpression::everything ||
            query.parts[0].kind == FynQueryExpression::ignored);
  }

  VykMsg* makeWithout(const FynQueryExpression& query, bool withPlaces, Part& result) {
    // Without a negation means with what it negates.
    FynQueryExpression wanted(FynQueryExpression::all);
    std::vector<const FynQueryExpression*> unwanted;
    for (std::size_t i = 1; i < query.parts.size(); ++i) {
      const FynQueryExpression& part = query.parts[i];
      if (isNegation(part) && part.parts.size() == 2) {
        wanted.parts.push_back(part.parts[1]);
      } else {
        unwanted.push_back(&part);
      }
    }
    if (wanted.parts.empty()) {
      if (VykMsg* message = make(query.parts[0], withPlaces, result)) return message;
    } else {
      wanted.parts.push_back(query.parts[0]);
      if (VykMsg* message = make(wanted, withPlaces, result)) return message;
    }
    return takeOut(unwanted, result);
  }

  // Takes the documents of all these from those of the result. An ignored word less something is every other
  // document.
  VykMsg* takeOut(const std::vector<const FynQueryExpression*>& unwanted, Part& result) {
    if (result.kind == FynQueryExpression::nothing) return nullptr;
    std::vector<FynOperandNode> operands;
    for (const FynQueryExpression* query : unwanted) {
      Part part;
      if (VykMsg* message = make(*query, false, part)) return message;
      if (part.kind == FynQueryExpression::ignored) continue;
      if (result.kind == FynQueryExpression::ignored) result.kind = FynQueryExpression::everything;
      if (part.kind == FynQueryExpression::everything) {
        result = {FynQueryExpression::nothing, nullptr, result.weight};
        return nullptr;
      }
      if (part.node) operands.push_back({std::move(part.node)});
    }
    if (operands.empty()) return nullptr;
    if (!result.node) {
      if (VykMsg* message = makeEverything(result.node)) return message;
    }
    result.kind = result.node ? FynQueryExpression::without : FynQueryExpression::nothing;
    if (!result.node) return nullptr;
    FynQueryNode::Owner out =
        operands.size() == 1 ? std::move(operands[0].node) : std::make_unique<FynOrNode>(std::move(operands));
    result.node = std::make_unique<FynNotNode>(std::move(result.node), std::move(out));
    return nullptr;
  }

  VykMsg* makeNotSame(const FynQueryExpression& query, Part& result) {
    Part other;
    if (VykMsg* message = make(query.parts[0], true, result)) return message;
    if (!result.node) return nullptr;
    if (VykMsg* message = make(query.parts[1], true, other)) return message;
    if (!other.node) return nullptr;
    result.node =
        std::make_unique<FynNotSameNode>(std::move(result.node), std::move(other.node), source_.total());
    return nullptr;
  }

  static constexpr std::int32_t mostListed = 999'999'999;  // of the numbers that have lists

  const FynFieldSet& fields_;
  FynQuerySource& source_;
};

}  // namespace

void FynQueryExpression::setFields(const FynFieldSet& given) {
  if ((parts.empty() || kind == feedback) && !fields) fields = given;
  for (FynQueryExpression& part : parts) part.setFields(given);
}

VykMsg* FynMakeQueryNode(const FynQueryExpression& query, const FynFieldSet& fields, FynQuerySource& source,
                         FynQueryNode::Owner& node) {
  Maker maker(fields, source);
  Part part;
  if (VykMsg* message = maker.make(query, false, part)) return message;
  if (part.kind == FynQueryExpression::everything) return maker.makeEverything(node);
  node = std::move(part.node);
  return nullptr;
}
