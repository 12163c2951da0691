#include "language/framework/fyntoken.h"

#include <algorithm>

void FynToken::reset(FynLanguageSystem* owner) {
  owner_ = owner;
  text_.clear();
  sourcePosition_ = sourceLength_ = 0;
  flags_ = 0;
}

void FynTokenList::replaceAt(std::size_t index, FynTokenList& parts) {
  if (parts.count() == 0) return;
  const std::size_t more = parts.count() - 1;
  if (count_ + more > tokens_.size()) tokens_.resize(count_ + more);
  for (std::size_t i = count_; more > 0 && i-- > index + 1;) tokens_[i].swap(tokens_[i + more]);
  for (std::size_t i = 0; i <= more; ++i) tokens_[index + i].swap(parts[i]);
  count_ += more;
}

void FynTokenList::remove(std::size_t index) {
  const auto first = tokens_.begin() + static_cast<std::ptrdiff_t>(index);
  std::rotate(first, first + 1, tokens_.begin() + static_cast<std::ptrdiff_t>(count_));
  --count_;
}
