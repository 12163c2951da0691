#include "language/framework/fyntoken.h"

#include <algorithm>

void FynToken::reset(FynLanguageSystem* owner) {
  owner_ = owner;
  text_.clear();
  sourcePosition_ = sourceLength_ = 0;
  flags_ = 0;
}

bool FynToken::setText(std::string_view text) {
  return !text_.assign(text.data(), static_cast<std::int32_t>(text.size()));
}

void FynTokenList::grow(std::size_t capacity) {
  if (capacity > tokens_.size()) tokens_.resize(capacity);
}

void FynTokenList::replaceAt(std::size_t index, const FynTokenList& parts) {
  if (parts.count() == 0) return;
  const std::size_t more = parts.count() - 1;
  if (count_ + more > capacity()) grow(count_ + more + 25);
  for (std::size_t i = count_; more > 0 && i-- > index + 1;) tokens_[i].swap(tokens_[i + more]);
  std::copy_n(parts.tokens_.begin(), parts.count(), tokens_.begin() + static_cast<std::ptrdiff_t>(index));
  count_ += more;
}

void FynTokenList::remove(std::size_t index) {
  const auto first = tokens_.begin() + static_cast<std::ptrdiff_t>(index);
  std::rotate(first, first + 1, tokens_.begin() + static_cast<std::ptrdiff_t>(count_));
  --count_;
}

std::size_t FynTokenList::find(std::string_view text) const {
  const auto end = tokens_.begin() + static_cast<std::ptrdiff_t>(count_);
  const auto found =
      std::find_if(tokens_.begin(), end, [&](const FynToken& token) { return token.view() == text; });
  return static_cast<std::size_t>(found - tokens_.begin());
}
