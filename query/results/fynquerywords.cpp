/*
 * Gathers the words, matchers and compounds of a query tree and recognises them among the tokens
 * of a text. Compounds hold a word set for each part, so the same tests serve for whole words and
 * for parts. FynFindQueryWord scans a text piece by piece and turns the first match into a byte
 * range.
 */
#include "query/results/fynquerywords.h"

#include <algorithm>

#include "index/fynterm.h"

void FynQueryWords::add(const FynQueryExpression& query, bool withUnwanted) {
  if (query.kind == FynQueryExpression::word) words_.insert(query.text);
  if (query.matcher) matchers_.push_back(query.matcher);
  // The parts go into sets of their own and not among the words, so that countAt() doesn't take
  // one part alone for the compound.
  if (query.isOneWord && !query.parts.empty()) {
    compounds_.emplace_back(query.parts.begin(), query.parts.end());
    return;
  }
  // Of these two kinds only the first operand is wanted; the others name what a document must not
  // have.
  const bool isFirstOnly = !withUnwanted && (query.kind == FynQueryExpression::without ||
                                             query.kind == FynQueryExpression::notSame);
  for (const FynQueryExpression& part : query.parts) {
    add(part, withUnwanted);
    if (isFirstOnly) break;
  }
}

bool FynQueryWords::hasWhole(std::string_view word) const {
  return words_.contains(word) ||
         std::ranges::any_of(matchers_, [word](const auto& matcher) { return matcher->matches(word); });
}

bool FynQueryWords::has(std::string_view word) const {
  return hasWhole(word) || std::ranges::any_of(compounds_, [word](const auto& parts) {
           return std::ranges::any_of(parts, [word](const auto& part) { return part.has(word); });
         });
}

std::size_t FynQueryWords::countAt(std::size_t first, const FynTokenList& tokens) const {
  if (hasWhole(FynTermOf(tokens[first]))) return 1;
  for (const auto& parts : compounds_) {
    // The parts must match consecutive tokens: with three parts and two tokens left, count stops
    // at 2 and the compound doesn't match.
    std::size_t count = 0;
    while (count < parts.size() && first + count < tokens.count() &&
           parts[count].has(FynTermOf(tokens[first + count]))) {
      ++count;
    }
    if (count == parts.size()) return count;
  }
  return 0;
}

VykMsg* FynFindQueryWord(const FynQueryWords& words, FynLanguageSystem& languageSystem, unsigned scanFlags,
                         std::string_view text, std::int32_t& start, std::int32_t& end) {
  start = end = 0;
  if (words.empty() || text.empty()) return nullptr;
  FynTextBuffer buffer(text);
  FynTokenList tokens(25);
  std::int32_t firstTruncated = -1;
  while (buffer.position() < buffer.length()) {
    if (VykMsg* cause = languageSystem.scanTokens(buffer, tokens, firstTruncated, scanFlags)) return cause;
    for (std::size_t i = 0; i < tokens.count(); ++i) {
      const std::size_t count = words.countAt(i, tokens);
      if (count == 0) continue;
      // For a compound the range runs from its first token to the end of its last, with whatever
      // stands between them.
      const FynToken& last = tokens[i + count - 1];
      start = static_cast<std::int32_t>(tokens[i].sourcePosition());
      end = static_cast<std::int32_t>(last.sourcePosition() + last.sourceLength());
      return nullptr;
    }
  }
  return nullptr;
}
