#include "query/results/fynquerywords.h"

#include <algorithm>

#include "index/fynterm.h"

void FynQueryWords::add(const FynQueryExpression& query, bool withUnwanted) {
  if (query.kind == FynQueryExpression::word) words_.insert(query.text);
  if (query.matcher) matchers_.push_back(query.matcher);
  const bool isFirstOnly = !withUnwanted && (query.kind == FynQueryExpression::without ||
                                             query.kind == FynQueryExpression::notSame);
  for (const FynQueryExpression& part : query.parts) {
    add(part, withUnwanted);
    if (isFirstOnly) break;
  }
}

bool FynQueryWords::has(std::string_view word) const {
  return words_.contains(word) ||
         std::ranges::any_of(matchers_, [word](const auto& matcher) { return matcher->matches(word); });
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
      const FynToken& token = tokens[i];
      if (!words.has(FynTermOf(token))) continue;
      start = static_cast<std::int32_t>(token.sourcePosition());
      end = start + static_cast<std::int32_t>(token.sourceLength());
      return nullptr;
    }
  }
  return nullptr;
}
