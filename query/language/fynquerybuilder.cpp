#include "query/language/fynquerybuilder.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <unordered_map>
#include <utility>

namespace {

// Groups inside that many others are no groups of their own.
constexpr std::size_t deepest = 200;

constexpr std::int32_t strongest = 22;  // operators above take their operands first
constexpr std::int32_t levels[] = {16, 14, 12, 8, 7};

std::int32_t precedenceOf(std::int32_t code) {
  return code == fynAnd ? 12 : code == fynOr ? 8 : 16;
}

std::int32_t operatorOfGroup(std::int32_t code) {
  switch (code & 7) {
    case fynGroupAnd:
      return fynAnd;
    case fynGroupAdjacent:
      return fynAdjacent;
    default:
      return fynOr;
  }
}

std::int32_t standardOperator(const FynSchema_Db& schema) {
  switch (schema.defSearchOp()) {
    case 0:
      return fynAnd;
    case 2:
      return fynAdjacent;
    case 3:
      return fynNear;
    case 4:
      return fynSame;
    default:
      return fynOr;
  }
}

// Many equal words cost as much as one.
void mergeEqualWords(FynQueryExpression& query) {
  for (FynQueryExpression& part : query.parts) mergeEqualWords(part);
  if (query.kind != FynQueryExpression::all && query.kind != FynQueryExpression::any) return;
  std::unordered_map<std::string, std::size_t> places;
  std::vector<FynQueryExpression> parts;
  for (FynQueryExpression& part : query.parts) {
    if (part.kind == FynQueryExpression::word) {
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

VykMsg* FynQueryBuilder::build(FynQueryTokenStream& tokens, FynQueryExpression& query) {
  std::vector<Group> groups;
  groups.push_back({standardOperator(schema_), 0, {}});
  std::size_t tooDeep = 0;
  while (FynQueryToken* token = tokens.next()) {
    Group& group = groups.back();
    if (token->isGroup()) {
      if (groups.size() > deepest) {
        ++tooDeep;
      } else {
        const std::int32_t stemming = token->code & (fynGroupStemmed | fynGroupUnstemmed);
        groups.push_back({operatorOfGroup(token->code), stemming, {}});
      }
    } else if (token->code != fynEnd) {
      group.items.push_back(itemOf(*token));
    } else if (tooDeep > 0) {
      --tooDeep;
    } else if (groups.size() > 1) {
      if (VykMsg* message = reduce(group)) return message;
      std::vector<Item>& around = groups[groups.size() - 2].items;
      std::ranges::move(group.items, std::back_inserter(around));
      groups.pop_back();
    }
  }
  // What was not closed ends here.
  while (groups.size() > 1) {
    if (VykMsg* message = reduce(groups.back())) return message;
    std::ranges::move(groups.back().items, std::back_inserter(groups[groups.size() - 2].items));
    groups.pop_back();
  }
  Group& top = groups.front();
  if (VykMsg* message = reduce(top)) return message;
  const auto operand = std::ranges::find_if(top.items, &Item::isOperand);
  query = operand == top.items.end() ? FynQueryExpression() : std::move(operand->expression);
  mergeEqualWords(query);
  return nullptr;
}

FynQueryBuilder::Item FynQueryBuilder::itemOf(FynQueryToken& token) {
  Item item;
  item.token = std::move(token);
  const FynQueryToken& what = item.token;
  switch (what.code) {
    case fynWord:
    case fynNumber:
    case fynStopWord:
    case fynFieldName:
      item.state = Item::isWord;
      break;
    case fynFuzzy:
      item.expression.kind = FynQueryExpression::words;
      item.expression.matcher = std::make_shared<FynSimilarityMatcher>(
          languageSystem_, what.text, what.segments[0].maximum, what.segments[0].prefix);
      item.state = Item::isExpression;
      break;
    case fynPattern:
      item.expression.kind = FynQueryExpression::words;
      item.expression.matcher =
          std::make_shared<FynWildcardMatcher>(languageSystem_, what.text, what.segments);
      item.state = Item::isExpression;
      break;
    case fynEveryDocument:
      item.expression.kind = FynQueryExpression::everything;
      item.state = Item::isExpression;
      break;
    case fynLikeDocument:
      item.expression.kind = FynQueryExpression::likeDocument;
      item.expression.low = what.number;
      item.state = Item::isExpression;
      break;
    case fynSavedHits:
      item.expression.kind = FynQueryExpression::savedHits;
      item.expression.hits = what.hits;
      item.state = Item::isExpression;
      break;
    default:
      break;
  }
  return item;
}

// Leaves one operand, and beside it an operator whose other operand may stand outside the group.
VykMsg* FynQueryBuilder::reduce(Group& group) {
  if (VykMsg* message = applyModifiers(group)) return message;
  for (const std::int32_t level : levels) {
    if (VykMsg* message = applyOperators(group, level)) return message;
  }
  const auto first = std::ranges::find_if(group.items, &Item::isOperand);
  const auto end =
      std::find_if(group.items.rbegin(), std::make_reverse_iterator(first), std::mem_fn(&Item::isOperand))
          .base();
  std::vector<Item> left;
  if (first - group.items.begin() == 1) left.push_back(std::move(group.items.front()));
  if (first != group.items.end()) {
    FynQueryExpression joined;
    for (auto item = first; item != end; ++item) {
      if (!item->isOperand()) continue;
      FynQueryExpression operand;
      if (VykMsg* message = take(*item, group, operand)) return message;
      if (item == first) {
        joined = std::move(operand);
      } else {
        join(group.code, group.code == fynSame ? 0 : 1, joined, std::move(operand));
      }
    }
    Item& operand = left.emplace_back();
    operand.expression = std::move(joined);
    operand.state = Item::isExpression;
    if (group.items.end() - end == 1) left.push_back(std::move(group.items.back()));
  }
  group.items = std::move(left);
  return nullptr;
}

// Fields of one operand, and comparisons with what stands beside them.
VykMsg* FynQueryBuilder::applyModifiers(Group& group) {
  const auto isModifier = [](const Item& item) {
    return !item.isOperand() && item.token.precedence > strongest;
  };
  if (std::ranges::none_of(group.items, isModifier)) return nullptr;
  std::vector<Item> items;
  items.reserve(group.items.size());
  for (std::size_t i = 0; i < group.items.size(); ++i) {
    Item& item = group.items[i];
    const bool isOperator = isModifier(item);
    if (isOperator && item.token.isComparison()) {
      item.state = Item::isComparison;
      if (!items.empty() && items.back().isSide()) {
        takeSide(item, items.back(), true);
        items.pop_back();
      }
      if (i + 1 < group.items.size() && group.items[i + 1].isSide()) takeSide(item, group.items[++i], false);
      // Alone it compares nothing.
      if (!item.values.empty() || item.hasFields) items.push_back(std::move(item));
    } else if (isOperator && item.token.code == fynInFields && !items.empty() && items.back().isOperand()) {
      Item& operand = items.back();
      FynQueryExpression expression;
      if (VykMsg* message = take(operand, group, expression)) return message;
      expression.setFields(item.token.fields);
      operand.expression = std::move(expression);
      operand.state = Item::isExpression;
    } else if (isOperator && item.token.code == fynFeedback && !items.empty() && items.back().isOperand()) {
      Item& operand = items.back();
      FynQueryExpression expression;
      if (VykMsg* message = take(operand, group, expression)) return message;
      if (expression.kind != FynQueryExpression::feedback) {  // asking twice makes no difference
        FynQueryExpression feedback(FynQueryExpression::feedback);
        feedback.parts.push_back(std::move(expression));
        expression = std::move(feedback);
      }
      operand.expression = std::move(expression);
      operand.state = Item::isExpression;
    } else {
      items.push_back(std::move(item));
    }
  }
  group.items = std::move(items);
  return nullptr;
}

void FynQueryBuilder::takeSide(Item& comparison, Item& side, bool isLeft) {
  if (side.state == Item::isComparison) {
    // A chain: 1990 <= date <= 1995.
    if (!side.low.text.empty()) comparison.low = side.low;
    if (!side.high.text.empty()) comparison.high = side.high;
    if (side.hasFields && !comparison.hasFields) comparison.token.fields = side.token.fields;
    comparison.hasFields |= side.hasFields;
    std::ranges::move(comparison.values, std::back_inserter(side.values));
    comparison.values = std::move(side.values);
    return;
  }
  if (side.token.code == fynFieldName) {
    comparison.token.fields = side.token.fields;
    comparison.hasFields = true;
    return;
  }
  const std::int32_t code = comparison.token.code;
  const FynKeyRangeMatcher::Bound value = {side.token.text, code != fynLess && code != fynGreater};
  const bool isBelow = code == fynLess || code == fynLessEqual;
  const bool isAbove = code == fynGreater || code == fynGreaterEqual;
  if (isLeft ? !isAbove : !isBelow) comparison.low = value;
  if (isLeft ? !isBelow : !isAbove) comparison.high = value;
  comparison.values.push_back(std::move(side.token));
}

VykMsg* FynQueryBuilder::applyOperators(Group& group, std::int32_t level) {
  const bool joins = precedenceOf(group.code) >= level;
  const auto isOfLevel = [level](const Item& item) {
    return !item.isOperand() && item.token.precedence == level;
  };
  if (!joins && std::ranges::none_of(group.items, isOfLevel)) return nullptr;
  std::vector<Item> items;
  items.reserve(group.items.size());
  const auto put = [&](FynQueryExpression expression) {
    Item& item = items.emplace_back();
    item.expression = std::move(expression);
    item.state = Item::isExpression;
  };
  for (std::size_t i = 0; i < group.items.size(); ++i) {
    Item& item = group.items[i];
    const bool hasLeft = !items.empty() && items.back().isOperand();
    const bool hasRight = i + 1 < group.items.size() && group.items[i + 1].isOperand();
    FynQueryExpression left, right;
    if (item.isOperand()) {
      if (!joins || !hasLeft) {
        items.push_back(std::move(item));
        continue;
      }
      if (VykMsg* message = take(items.back(), group, left)) return message;
      if (VykMsg* message = take(item, group, right)) return message;
      join(group.code, group.code == fynSame ? 0 : 1, left, std::move(right));
    } else if (!isOfLevel(item)) {
      items.push_back(std::move(item));
      continue;
    } else if (item.token.code == fynInFields) {
      if (!hasLeft) continue;
      if (VykMsg* message = take(items.back(), group, left)) return message;
      left.setFields(item.token.fields);
    } else if (!hasRight || (!hasLeft && item.token.code != fynNot)) {
      items.push_back(std::move(item));
      continue;
    } else {
      if (hasLeft) {
        if (VykMsg* message = take(items.back(), group, left)) return message;
      } else {
        left.kind = FynQueryExpression::ignored;
      }
      if (VykMsg* message = take(group.items[++i], group, right)) return message;
      join(item.token.code, item.token.number, left, std::move(right));
      if (!hasLeft) {
        put(std::move(left));
        continue;
      }
    }
    items.pop_back();
    put(std::move(left));
  }
  group.items = std::move(items);
  return nullptr;
}

// Runs of one operator stay flat, however long they are.
void FynQueryBuilder::join(std::int32_t code, std::int32_t distance, FynQueryExpression& left,
                           FynQueryExpression right) {
  FynQueryExpression::Kind kind = FynQueryExpression::chain;
  FynGap gap{FynGap::within, distance};
  switch (code) {
    case fynAnd:
      kind = FynQueryExpression::all;
      break;
    case fynOr:
      kind = FynQueryExpression::any;
      break;
    case fynNot:
      kind = FynQueryExpression::without;
      break;
    case fynNotSame:
      kind = FynQueryExpression::notSame;
      break;
    case fynNear:
      gap.kind = FynGap::near;
      break;
    case fynSame:
      gap.kind = FynGap::same;
      break;
    default:
      break;
  }
  if (left.kind != kind || left.isOneWord) {
    FynQueryExpression joined(kind);
    joined.parts.push_back(std::move(left));
    left = std::move(joined);
  }
  left.parts.push_back(std::move(right));
  if (kind == FynQueryExpression::chain) left.gaps.push_back(gap);
}

VykMsg* FynQueryBuilder::take(Item& item, const Group& group, FynQueryExpression& expression) {
  switch (item.state) {
    case Item::isWord:
      return makeWord(item.token, group, expression);
    case Item::isComparison:
      return makeComparison(item, group, expression);
    default:
      expression = std::move(item.expression);
      return nullptr;
  }
}

bool FynQueryBuilder::isStemmed(const FynQueryToken& token, const Group& group) const {
  if (!languageSystem_.hasStemmer()) return false;
  if (token.modifier != 0) return token.modifier == fynStem;
  if (!languageSystem_.isStemmable(token.text)) return false;
  if (group.stemming == fynGroupStemmed) return true;
  return group.stemming != fynGroupUnstemmed && schema_.isQueryStemming();
}

VykMsg* FynQueryBuilder::stem(std::string& word) {
  FynToken token;
  if (VykMsg* message = token.take(languageSystem_, FynToken::indexTerm, word, 0, word.size()))
    return message;
  if (VykMsg* message = languageSystem_.stemToken(token)) return message;
  word = token.view();
  return nullptr;
}

VykMsg* FynQueryBuilder::makeWord(const FynQueryToken& token, const Group& group,
                                  FynQueryExpression& expression) {
  if (token.code == fynStopWord) {
    expression.kind = FynQueryExpression::ignored;
    return nullptr;
  }
  expression.text = token.kind == fynNumber ? FynNumberTerm(token.text) : token.text;
  expression.kind = FynQueryExpression::word;
  if (token.kind == fynNumber) return nullptr;

  // An index of stems knows nothing else. In any other one a stem stands for all words that have it.
  const bool isStemIndex = schema_.isIndexStemming() && languageSystem_.hasStemmer();
  const bool withStems = isStemmed(token, group) && !isStemIndex;
  if (languageSystem_.hasDecompounder()) {
    if (VykMsg* message = makeCompound(token.text, withStems, expression)) return message;
    if (expression.kind == FynQueryExpression::chain) return nullptr;
  }
  if (withStems) {
    expression.kind = FynQueryExpression::words;
    expression.matcher = std::make_shared<FynStemMatcher>(languageSystem_, expression.text);
    return nullptr;
  }
  return isStemIndex ? stem(expression.text) : nullptr;
}

// The parts of a compound word stand in the index one after the other.
VykMsg* FynQueryBuilder::makeCompound(const std::string& word, bool withStems,
                                      FynQueryExpression& expression) {
  FynTextBuffer text(word);
  FynTokenList parts(25);
  std::int32_t firstTruncated = -1;
  if (VykMsg* message =
          languageSystem_.scanTokens(text, parts, firstTruncated, FynLanguageSystem::decompoundWords)) {
    return message;
  }
  FynQueryExpression chain(FynQueryExpression::chain);
  chain.isOneWord = true;
  const bool isStemIndex = schema_.isIndexStemming() && languageSystem_.hasStemmer();
  for (std::size_t i = 0; i < parts.count(); ++i) {
    if (parts[i].is(FynToken::stopWord)) continue;
    FynQueryExpression part(withStems ? FynQueryExpression::words : FynQueryExpression::word);
    part.text = parts[i].view();
    if (withStems) part.matcher = std::make_shared<FynStemMatcher>(languageSystem_, part.text);
    if (isStemIndex) {
      if (VykMsg* message = stem(part.text)) return message;
    }
    if (!chain.parts.empty()) chain.gaps.push_back({FynGap::within, 1});
    chain.parts.push_back(std::move(part));
  }
  if (chain.parts.size() > 1) expression = std::move(chain);
  return nullptr;
}

VykMsg* FynQueryBuilder::makeComparison(Item& item, const Group& group, FynQueryExpression& expression) {
  if (!item.hasFields) {
    // Without a field there is nothing to compare with, and the values are words like others.
    bool isFirst = true;
    for (const FynQueryToken& value : item.values) {
      FynQueryExpression word;
      if (VykMsg* message = makeWord(value, group, word)) return message;
      if (std::exchange(isFirst, false)) {
        expression = std::move(word);
      } else {
        join(group.code, group.code == fynSame ? 0 : 1, expression, std::move(word));
      }
    }
    return nullptr;
  }
  if (item.values.empty()) {
    expression.kind = FynQueryExpression::ignored;
    return nullptr;
  }
  const std::int32_t code = item.token.code;
  if (code == fynEqual || code == fynNotEqual) {
    FynQueryToken value = item.values.back();
    value.modifier = fynStemOff;
    if (VykMsg* message = makeWord(value, group, expression)) return message;
    expression.setFields(item.token.fields);
    if (code == fynEqual) return nullptr;
    const bool isIgnored = expression.kind == FynQueryExpression::ignored;
    FynQueryExpression others(isIgnored ? FynQueryExpression::everything : FynQueryExpression::ignored);
    join(fynNot, 0, others, std::move(expression));
    expression = std::move(others);
    return nullptr;
  }
  expression.kind = FynQueryExpression::range;
  expression.fields = item.token.fields;
  expression.matcher = std::make_shared<FynKeyRangeMatcher>(languageSystem_, item.low, item.high);
  const auto numberOf = [](const FynKeyRangeMatcher::Bound& bound, std::int64_t missing) {
    return bound.text.empty() ? missing : std::stoll(bound.text);
  };
  const auto isNumber = [](const FynKeyRangeMatcher::Bound& bound) {
    return bound.text.empty() || FynIsNumber(bound.text);
  };
  // Where a bound is no number, the range of numbers is empty.
  expression.high = -1;
  if (isNumber(item.low) && isNumber(item.high)) {
    const std::int64_t low = numberOf(item.low, 0) + !item.low.isInside;
    const std::int64_t high = numberOf(item.high, INT32_MAX) - !item.high.isInside;
    expression.low = static_cast<std::int32_t>(std::min<std::int64_t>(low, INT32_MAX));
    expression.high = static_cast<std::int32_t>(std::min<std::int64_t>(high, INT32_MAX));
  }
  return nullptr;
}
