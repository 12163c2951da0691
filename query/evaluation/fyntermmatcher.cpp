/*
 * Decides which words a query term stands for: those with its stem, similar ones, those that fit a
 * wildcard pattern or those between two ends. Each matcher can bound the sortable keys to look at,
 * and tests single words on its own, since the bounds may take in words that don't fit. For a
 * fixed beginning, `low` is cut to its length and `high` stays empty.
 */
#include "query/evaluation/fyntermmatcher.h"

#include <algorithm>
#include <bitset>
#include <utility>

#include "index/fynterm.h"

namespace {

// Before and behind every key of a word.
constexpr std::string_view firstKey("\0", 1), lastKey("\xFF", 1);

// Keeps the last digit, so that 000 becomes 0 and 007 becomes 7. The text must not be empty.
std::string_view withoutZeros(std::string_view digits) {
  return digits.substr(std::min(digits.find_first_not_of('0'), digits.size() - 1));
}

bool isDigits(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

// The keys of all numbers lie from that of 0 to here.
VykMsg* keysOfNumbers(FynLanguageSystem& languageSystem, std::string& low, std::string& high) {
  if (VykMsg* message = languageSystem.sortableKey("0", low, fynLongestKey)) return message;
  if (VykMsg* message = languageSystem.sortableKey("9", high, fynLongestKey)) return message;
  if (!high.empty()) ++high[0];
  return nullptr;
}

}  // namespace

FynStemMatcher::FynStemMatcher(FynLanguageSystem& languageSystem, std::string_view word)
    : languageSystem_(languageSystem),
      stem_(stemOf(word)),
      prefix_(FynLanguageSystem::beginningOf(stem_, word).size()) {}

// The view points into `token_`, which the next call overwrites, so the result has to be compared
// or copied before that. A failure shows as an empty view.
std::string_view FynStemMatcher::stemOf(std::string_view word) {
  if (token_.take(languageSystem_, FynToken::indexTerm, word, 0, word.size())) return {};
  if (languageSystem_.hasStemmer() && languageSystem_.stemToken(token_)) return {};
  return token_.view();
}

bool FynStemMatcher::matches(std::string_view word) {
  return word.starts_with(std::string_view(stem_).substr(0, prefix_)) && stemOf(word) == stem_;
}

VykMsg* FynStemMatcher::keyBounds(std::string& low, std::string& high) {
  high.clear();
  VykMsg* message = languageSystem_.sortableKey(stem_, low, fynLongestKey);
  low.resize(std::min(low.size(), prefix_));
  return message;
}

FynSimilarityMatcher::FynSimilarityMatcher(FynLanguageSystem& languageSystem, std::string_view word,
                                           std::int32_t threshold, std::int32_t prefix)
    : languageSystem_(languageSystem),
      word_(word.substr(0, fynLongestKey)),
      prefix_(std::min(static_cast<std::size_t>(std::max(prefix, 0)), word_.size())) {
  const auto length = static_cast<std::int32_t>(word_.size());
  for (const char letter : word_) ++letters_[static_cast<unsigned char>(letter)];
  // A word of n letters has n letters, n - 1 pairs and n - 2 triples to share, 3n - 3 in all. One
  // letter or none counts as 1, which also keeps `best_` from being a divisor of 0.
  best_ = length > 2 ? 3 * length - 3 : length == 2 ? 3 : 1;
  // Rounded up: 70 percent of 12 is 8.4, so 9 points are needed.
  least_ = (threshold * best_ + 99) / 100;
}

VykMsg* FynSimilarityMatcher::keyBounds(std::string& low, std::string& high) {
  if (prefix_ == 0) {
    low = firstKey;
    high = lastKey;
    return nullptr;
  }
  high.clear();
  VykMsg* message = languageSystem_.sortableKey(word_, low, fynLongestKey);
  low.resize(std::min(low.size(), prefix_));
  return message;
}

// Gives -1 for a word that doesn't fit. With whale as the term, whales loses 1 point for its extra
// letter and gets 5 for letters, 4 for pairs and 3 for triples: 11 of 12, or 91 percent.
std::int32_t FynSimilarityMatcher::percentOf(std::string_view word) const {
  word = word.substr(0, fynLongestKey);
  if (!word.starts_with(std::string_view(word_).substr(0, prefix_))) return -1;
  const auto length = static_cast<std::int32_t>(word.size());
  const auto shared = std::min(length, static_cast<std::int32_t>(word_.size()));
  std::int32_t score = std::min(static_cast<std::int32_t>(word_.size()) - length, 0);
  // No word gets more than what its length allows.
  if (score + 3 * shared < least_) return -1;

  std::int32_t letters = 0;
  // A copy to use up, so that a letter counts only as often as both words have it.
  auto left = letters_;
  for (const char letter : word) {
    std::uint8_t& count = left[static_cast<unsigned char>(letter)];
    if (count == 0) continue;
    --count;
    ++letters;
  }
  score += letters;
  // Who shares few letters shares no more pairs and triples of them.
  if (score + 2 * letters < least_) return -1;

  for (std::size_t size = 2; size <= 3 && size <= static_cast<std::size_t>(shared); ++size) {
    // Marks where parts were found in `word`, so that a repeated pair needs a second place there.
    // Each size starts afresh, as a triple may begin where a pair did.
    std::bitset<fynLongestKey> taken;
    for (std::size_t i = 0; i + size <= word_.size(); ++i) {
      const std::string_view part = std::string_view(word_).substr(i, size);
      std::size_t j = word.find(part);
      while (j != word.npos && taken[j]) j = word.find(part, j + 1);
      if (j == word.npos) continue;
      taken[j] = true;
      ++score;
    }
  }
  return score >= least_ ? score * 100 / best_ : -1;
}

FynWildcardMatcher::FynWildcardMatcher(FynLanguageSystem& languageSystem, std::string_view text,
                                       std::vector<FynPatternSegment> segments)
    : languageSystem_(languageSystem),
      prefix_(text.substr(0, segments.empty() ? text.size() : static_cast<std::size_t>(segments[0].prefix))),
      segments_(std::move(segments)),
      isNumber_(isDigits(text)) {
  if (isNumber_ && !prefix_.empty()) prefix_ = withoutZeros(prefix_);  // as the words are held against it
}

VykMsg* FynWildcardMatcher::keyBounds(std::string& low, std::string& high) {
  // The zeros in front of a number stand in its key too.
  if (isNumber_ && !prefix_.empty()) return keysOfNumbers(languageSystem_, low, high);
  if (prefix_.empty()) {
    low = firstKey;
    high = lastKey;
    return nullptr;
  }
  high.clear();
  VykMsg* message = languageSystem_.sortableKey(prefix_, low, fynLongestKey);
  low.resize(std::min(low.size(), prefix_.size()));
  return message;
}

// Segment by segment, the set of places up to which the word can fit: so no pattern takes more than their
// product.
bool FynWildcardMatcher::matches(std::string_view word) {
  // The prefix of a number lost its zeros in the constructor, so a word of digits must lose them
  // too: 007 is held as 7.
  if (isDigits(word)) word = withoutZeros(word);
  if (word.size() > fynLongestKey || !word.starts_with(prefix_)) return false;
  if (!segments_.empty() && !word.ends_with(segments_.back().text)) return false;
  std::bitset<fynLongestKey + 1> reached, next;
  reached[prefix_.size()] = true;
  for (const auto& [prefix, minimum, maximum, text] : segments_) {
    next.reset();
    std::size_t latest = word.npos;  // the last place from which a gap can begin here
    std::size_t from = 0;
    for (std::size_t at = 0; at + text.size() <= word.size(); ++at) {
      // `from` only moves forward. The latest place that leaves the minimum gap is enough: if its
      // gap is over the maximum, those of earlier places are too.
      for (; from + static_cast<std::size_t>(minimum) <= at; ++from) {
        if (reached[from]) latest = from;
      }
      const bool isNear = latest != word.npos && (maximum >= FynPatternSegment::unbounded ||
                                                  at - latest <= static_cast<std::size_t>(maximum));
      // With the prefix wh, and es after a gap of 1 to 2, whales goes from place 2 to place 6, its
      // end, and fits.
      if (isNear && word.substr(at, text.size()) == text) next[at + text.size()] = true;
    }
    reached = next;
    if (reached.none()) return false;
  }
  return reached[word.size()];
}

FynKeyRangeMatcher::FynKeyRangeMatcher(FynLanguageSystem& languageSystem, const Bound& low, const Bound& high)
    : languageSystem_(languageSystem), low_(low), high_(high) {
  // An empty text is an open end and goes with numbers as well as words, but a range open at both
  // ends isn't one of numbers.
  areNumbers_ = (low.text.empty() || FynIsNumber(low.text)) &&
                (high.text.empty() || FynIsNumber(high.text)) && !(low.text.empty() && high.text.empty());
}

VykMsg* FynKeyRangeMatcher::keyBounds(std::string& low, std::string& high) {
  if (areNumbers_) {
    if (VykMsg* message = keysOfNumbers(languageSystem_, low, high)) return message;
  } else {
    low = firstKey;
    high = lastKey;
  }
  // An open end keeps the outermost key set above. An end that isn't inside still gives its own
  // key here, and `matches` drops the words that have it.
  const auto keyOf = [&](const Bound& bound, std::string& key) -> VykMsg* {
    if (bound.text.empty()) return nullptr;
    return languageSystem_.sortableKey(areNumbers_ ? FynNumberTerm(bound.text) : bound.text, key,
                                       fynLongestKey);
  };
  VykMsg* message = keyOf(low_, low);
  if (!message) message = keyOf(high_, high);
  lowKey_ = low;
  highKey_ = high;
  return message;
}

bool FynKeyRangeMatcher::matches(std::string_view word) {
  // An empty key means that `keyBounds` hasn't set one yet, so it is called here; if that fails,
  // no word matches.
  if (lowKey_.empty()) {
    std::string low, high;
    if (keyBounds(low, high)) return false;
  }
  if (areNumbers_ && !FynIsNumber(word)) return false;
  if (languageSystem_.sortableKey(areNumbers_ ? FynNumberTerm(word) : std::string(word), key_,
                                  fynLongestKey)) {
    return false;
  }
  return key_ >= lowKey_ && key_ <= highKey_ && (low_.isInside || key_ != lowKey_) &&
         (high_.isInside || key_ != highKey_);
}
