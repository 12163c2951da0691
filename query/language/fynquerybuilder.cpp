/*
 * Turns a flat row of tokens into a tree, with a stack of open groups. build lets terms_ take what
 * it can from the tokens and puts operands and operators into the innermost group. When a group
 * ends, close reduces it and hands what is left to the group around it. reduce runs applyOperators
 * once for each strength, from the strongest down, and joins the operands that still stand apart.
 * At the end the bottom group holds at most one operand, and its equal words are merged.
 */
#include "query/language/fynquerybuilder.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <string>
#include <unordered_map>
#include <utility>

namespace {

constexpr int strongest = 18;  // of what belongs to a single operand, as in "whale @title"

// Groups inside that many others are no groups of their own.
constexpr std::size_t deepest = 200;

// The strongest operators take their operands first; 0 for what takes none.
int strengthOf(std::int32_t code) {
  // Each strength used here must also stand in the list in reduce, or its operators are not
  // applied at all.
  switch (code) {
    case fynEqual:
    case fynNotEqual:
    case fynInFields:
    case fynNotInFields:
    case fynFeedback:
      return strongest;
    case fynAdjacent:
    case fynNear:
    case fynSame:
      return 16;
    case fynNot:
    case fynNotSame:
      return 14;
    case fynAnd:
      return 12;
    case fynOr:
      return 8;
    case fynAllInFields:
      return 7;
    default:
      return 0;
  }
}

// Tells which operators need an operand behind them. Those for fields and feedback change the
// operand in front, so they may stay when nothing follows.
bool takesNext(std::int32_t code) {
  const int strength = strengthOf(code);
  return code == fynEqual || code == fynNotEqual || (strength >= 8 && strength < strongest);
}

std::int32_t operatorOfGroup(std::int32_t code) {
  const std::int32_t kind = code & 7;
  return kind == fynGroupAnd ? fynAnd : kind == fynGroupAdjacent ? fynAdjacent : fynOr;
}

std::int32_t standardOperator(const FynSchema_Db& schema) {
  constexpr std::int32_t operators[] = {fynAnd, fynOr, fynAdjacent, fynNear, fynSame};
  // The number is an index into the list above. A negative one becomes very large here and so ends
  // as fynOr, like others beyond the list.
  const auto choice = static_cast<std::size_t>(schema.defSearchOp());
  return choice < std::size(operators) ? operators[choice] : fynOr;
}

// Many equal words cost as much as one.
void mergeEqualWords(FynQueryExpression& query) {
  for (FynQueryExpression& part : query.parts) mergeEqualWords(part);
  // The parts of a chain keep their places, because its gaps belong to them. In all and any the
  // order of equal words does not matter: "a1 a1 b1 a1" becomes A1 with weight 3, and B1.
  if (query.kind != FynQueryExpression::all && query.kind != FynQueryExpression::any) return;
  std::unordered_map<std::string, std::size_t> places;
  std::vector<FynQueryExpression> parts;
  for (FynQueryExpression& part : query.parts) {
    if (part.kind == FynQueryExpression::word) {
      // The fields belong to the key, so a word limited to a field stays apart from the same word
      // without one.
      const std::string key = part.text + (part.fields ? '\n' + part.fields->to_string() : "");
      const auto [place, isNew] = places.emplace(key, parts.size());
      if (!isNew) {
        parts[place->second].weight += part.weight;
        continue;
      }
    }
    parts.push_back(std::move(part));
  }
  query.parts = std::move(parts);
}

}  // namespace

VykMsg* FynQueryBuilder::build(FynQueryTerms::Tokens tokens, FynQueryExpression& query) {
  std::vector<Group> groups;
  // The bottom group stands for the whole query and is not closed. A surplus end, as in "cat ))
  // dog", finds nothing else to close and has no effect.
  groups.push_back({{standardOperator(schema_), 0}, {}});
  std::vector<FynQueryExpression> terms;
  std::size_t tooDeep = 0;
  while (!tokens.empty()) {
    const FynQueryToken& token = tokens.front();
    terms.clear();
    if (VykMsg* message = terms_.take(tokens, groups.back(), terms)) return message;
    for (FynQueryExpression& term : terms) add(groups.back(), Item(std::move(term)));
    // If `take` has used something, the front has moved on and the loop starts afresh. Otherwise
    // the token is an operator or the edge of a group, and is handled below.
    if (tokens.empty() || &tokens.front() != &token) continue;

    tokens = tokens.subspan(1);
    if (token.isGroup()) {
      const std::int32_t stemming = token.code & (fynGroupStemmed | fynGroupUnstemmed);
      if (groups.size() > deepest) {
        // Groups beyond the limit are only counted, so that their ends do not close groups further
        // out. Their contents fall to the innermost open group.
        ++tooDeep;
      } else {
        groups.push_back({{operatorOfGroup(token.code), stemming}, {}});
      }
    } else if (token.code != fynEnd) {
      Item item(token);
      if (token.isJoint()) item.joins = terms_.knowsPlaces() ? fynAdjacent : fynAnd;
      add(groups.back(), std::move(item));
    } else if (tooDeep > 0) {
      --tooDeep;
    } else if (groups.size() > 1) {
      close(groups);
    }
  }
  while (groups.size() > 1) close(groups);  // what the query left open
  Group& top = groups.front();
  reduce(top);
  const auto found = std::ranges::find_if(top.items, &Item::isOperand);
  query = found == top.items.end() ? FynQueryExpression() : std::move(found->operand);
  mergeEqualWords(query);
  return nullptr;
}

// A joined word is a single operand.
void FynQueryBuilder::add(Group& group, Item item) {
  // The operator of a joined word stands last, with its left operand before it. The size is
  // checked first, so that the item at -2 exists.
  const std::int32_t joins = item.isOperand() && group.items.size() > 1 ? group.items.back().joins : 0;
  if (joins != 0 && group.items.end()[-2].isOperand()) {
    group.items.pop_back();
    FynQueryTerms::join(joins, 1, group.items.back().operand, std::move(item.operand));
  } else if (item.code == fynNot && !group.items.empty() && group.items.back().code == fynNot) {
    group.items.pop_back();  // not not whale
  } else {
    group.items.push_back(std::move(item));
  }
}

void FynQueryBuilder::close(std::vector<Group>& groups) {
  // The group must be off the stack before its remains are added, since they belong to the new
  // back. They go through `add`, so joined words and a double not are handled there too.
  reduce(groups.back());
  std::vector<Item> left = std::move(groups.back().items);
  groups.pop_back();
  // What a form has left empty goes with its operators: whale not title = "" not ship.
  std::vector<Item>& before = groups.back().items;
  while (left.empty() && !before.empty() && takesNext(before.back().code)) before.pop_back();
  for (Item& item : left) add(groups.back(), std::move(item));
}

// Leaves one operand, and beside it an operator whose other operand may stand outside the group.
void FynQueryBuilder::reduce(Group& group) {
  // From the strongest down: "a1 b1 or c1" joins a1 and b1 at 12, when the group's operator is
  // and, and reaches or at 8.
  for (const int strength : {strongest, 16, 14, 12, 8, 7}) applyOperators(group, strength);
  std::vector<Item>& items = group.items;
  const auto first = std::ranges::find_if(items, &Item::isOperand);
  const auto end =
      std::find_if(items.rbegin(), std::make_reverse_iterator(first), std::mem_fn(&Item::isOperand)).base();
  std::vector<Item> left;
  // A single operator before the first operand is kept for the group around: "(cat or) dog" does
  // the same on the right and becomes any(CAT DOG). With more than one, it is unclear which should
  // count, and they are dropped. A group of one lone operator passes it on here as well.
  if (first - items.begin() == 1) left.push_back(std::move(items.front()));
  if (first != items.end()) {
    // Operators between two operands that found no use are passed over: "cat and or dog" becomes
    // all(CAT DOG).
    for (auto item = first + 1; item != end; ++item) {
      if (item->isOperand()) FynQueryTerms::join(group, first->operand, std::move(item->operand));
    }
    left.push_back(std::move(*first));
    if (items.end() - end == 1) left.push_back(std::move(items.back()));
  }
  items = std::move(left);
}

// Does what an operator asks for that belongs to this operand alone.
void FynQueryBuilder::modify(FynQueryExpression& operand, const Item& item) {
  FynQueryExpression modified;
  if (item.code != fynFeedback) operand.setFields(item.fields);
  // "date != 7" means all documents without those that have 7 in the field, so the operand moves
  // under `everything`.
  if (item.code == fynNotEqual || item.code == fynNotInFields) {
    modified.kind = FynQueryExpression::everything;
    FynQueryTerms::join(fynNot, 0, modified, std::move(operand));
  } else if (item.code == fynFeedback && operand.kind != FynQueryExpression::feedback &&
             operand.kind != FynQueryExpression::everything) {
    // Asking twice makes no difference, and all documents are like no other: "/* !defined".
    modified.kind = FynQueryExpression::feedback;
    modified.parts.push_back(std::move(operand));
  } else {
    return;
  }
  operand = std::move(modified);
}

void FynQueryBuilder::applyOperators(Group& group, int strength) {
  // Operands side by side wait until the strength of their group's operator is reached. From then
  // on they are joined in the weaker rounds too.
  const bool joins = strengthOf(group.code) >= strength;
  const auto isOperand = [&](std::size_t i) { return i < group.items.size() && group.items[i].isOperand(); };
  std::vector<Item> items;
  items.reserve(group.items.size());
  for (std::size_t i = 0; i < group.items.size(); ++i) {
    Item& item = group.items[i];
    const bool hasLeft = !items.empty() && items.back().isOperand();
    const bool hasRight = isOperand(i + 1);
    if (item.isOperand() && joins && hasLeft) {
      FynQueryTerms::join(group, items.back().operand, std::move(item.operand));
    } else if (strengthOf(item.code) != strength) {
      items.push_back(std::move(item));
    } else if (item.code == fynEqual || item.code == fynNotEqual) {
      // Without a value the comparison simply disappears.
      if (!hasRight) continue;
      Item& value = group.items[i + 1];
      // A stop word is no useful value if another operand follows. In "title != the whale" the
      // operator takes the place of "the", and the next turn of the loop applies it to whale.
      if (value.operand.kind == FynQueryExpression::ignored && isOperand(i + 2)) {
        value = std::move(item);  // "status = in progress"
      } else {
        modify(value.operand, item);
      }
    } else if (strength == strongest || item.code == fynAllInFields) {
      // "a1 b1 @title" limits only b1, as this happens before the operands are joined.
      // fynAllInFields comes last and finds one joined operand, so it reaches both.
      if (hasLeft) modify(items.back().operand, item);
    } else if (hasRight && (hasLeft || item.code == fynNot)) {
      // A leading not gets an ignored operand on its left: "not a1" becomes without(- A1).
      if (!hasLeft) items.emplace_back(FynQueryExpression(FynQueryExpression::ignored));
      // The result stays in items.back() and serves as the left side of the next operator. So "b1
      // not c1 not d1" is taken from the left and gives without(B1 C1 D1).
      FynQueryTerms::join(item.code, item.distance, items.back().operand,
                          std::move(group.items[++i].operand));
    } else {
      items.push_back(std::move(item));
    }
  }
  group.items = std::move(items);
}
