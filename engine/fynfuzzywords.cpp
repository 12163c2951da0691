/*
 * Collects dictionary words that are spelled like a given one, in portions. `create` takes the
 * word and its fixed beginning out of a text, asks the matcher for the range of keys to search,
 * and fetches the first portion. `fetch` decides how many words to look for, and `find` walks the
 * index and appends those that match. `next_` keeps the place between calls, so that each goes on
 * where the last one stopped.
 */
#include "engine/fynfuzzywords.h"

#include <algorithm>

#include "engine/fyndictionarycursor.h"
#include "engine/fynenvironment.h"
#include "platform/fynhost.h"

std::unique_ptr<FynFuzzyWords> FynFuzzyWords::create(FynSearcher& searcher, std::string_view text,
                                                     std::int32_t chunk, std::int32_t limit) {
  FynTextBuffer buffer(text);
  FynTokenList tokens(25);
  std::int32_t firstTruncated = -1;
  // Without these flags the mark and the gaps between words might not show up as tokens, and a
  // stop word couldn't be asked for.
  const unsigned flags = FynLanguageSystem::keepDelimiters | FynLanguageSystem::keepStopWords;
  if (VykMsg* cause =
          searcher.database().languageSystem().scanTokens(buffer, tokens, firstTruncated, flags)) {
    VykReportWarning(cause);
    return nullptr;
  }
  // A word, which the mark may divide.
  const VykString mark = FynSystemString(fuzzyLine);
  std::string word;
  std::int32_t prefix = 0;
  // One token may follow the mark directly and is joined to the first: "ab", mark, "cd" gives the
  // word "abcd" with a prefix of 2. Delimiters before the word are skipped, and what comes after
  // it ends the loop.
  bool isMarked = false, mayGoOn = true;
  for (std::size_t i = 0; i < tokens.count(); ++i) {
    if (tokens[i].view() == mark.view() && !isMarked) {
      isMarked = mayGoOn = true;
      prefix = static_cast<std::int32_t>(word.size());
    } else if (tokens[i].is(FynToken::delimiters) || !mayGoOn) {
      if (!word.empty() || isMarked) break;
    } else {
      word += tokens[i].view();
      mayGoOn = false;
    }
  }
  if (word.empty()) return nullptr;
  std::unique_ptr<FynFuzzyWords> words(
      new FynFuzzyWords(searcher, word, prefix, std::max(chunk, 0), std::max(limit, 0)));
  if (VykMsg* cause = words->matcher_->keyBounds(words->low_, words->high_)) {
    VykReportWarning(cause);
    return nullptr;
  }
  words->next_ = words->low_;
  // With neither chunk nor limit this asks for 0 words, which succeeds without reading; the search
  // then waits for the first real request.
  return words->fetch(chunk > 0 ? chunk : limit) ? std::move(words) : nullptr;
}

FynFuzzyWords::FynFuzzyWords(FynSearcher& searcher, const std::string& word, std::int32_t prefix,
                             std::int32_t chunk, std::int32_t limit)
    : database_(searcher.opening()),
      matcher_(std::make_unique<FynSimilarityMatcher>(searcher.database().languageSystem(), word,
                                                      FynSystemNumber(fuzzyThresholdLine), prefix)),
      chunk_(chunk),
      limit_(limit) {}

bool FynFuzzyWords::fetch(std::int32_t count) {
  const auto have = static_cast<std::int32_t>(words_.size());
  // True doesn't promise `count` words: a complete list may be shorter.
  if (count <= have || isComplete_) return true;
  iDB* const database = database_.lock().get();
  if (!database || !FynFindOpenDatabase(database)) return false;
  std::int64_t most = count;
  // Rounds up to whole chunks beyond what is there: with 10 words, a chunk of 10 and a count of
  // 13, it goes for 20. The limit may cut that down again.
  if (chunk_ > 0) most = have + (most - have + chunk_ - 1) / chunk_ * chunk_;
  if (limit_ > 0) most = std::min<std::int64_t>(most, limit_);
  const FynReading reading(*database);
  if (!reading || database_.expired()) return false;  // the start may have opened other files
  VykMsg* cause = find(*database, static_cast<std::size_t>(most));
  if (limit_ > 0 && static_cast<std::int32_t>(words_.size()) >= limit_) isComplete_ = true;
  if (cause && cause->errorCode() != VYK_INTERRUPT) VykReportTrouble(cause);
  return !cause;
}

VykMsg* FynFuzzyWords::find(iDB& database, std::size_t count) {
  constexpr int keysBetweenQuestions = 1000;
  FynInterrupt interrupt = database.client().interrupt();
  FynInvFile& index = database.index();
  FynTextBuffer word;
  std::string_view key, value;
  VykMsg* cause = index.find(next_, value);
  if (!cause) cause = index.current(key, value);
  for (int seen = 1; !cause && words_.size() < count; cause = index.next(key, value), ++seen) {
    isComplete_ = key.empty() || (high_.empty() ? !key.starts_with(low_) : key > high_);
    if (isComplete_) return nullptr;
    // This key hasn't been looked at yet, so the next call begins with it.
    if (seen % keysBetweenQuestions == 0 && interrupt.isAsked()) {
      next_ = key;
      return VykError(VYK_INTERRUPT);
    }
    // A key with a zero byte added is the smallest string above it, so no key between the two is
    // skipped. `next_` takes it only after the word is dealt with; after a failure the next call
    // tries the same key again.
    std::string behind = std::string(key) + '\0';
    if (VykMsg* failure = database.languageSystem().textFromKey(key, word)) return failure;
    const std::int32_t percent = matcher_->percentOf(word.view());
    bool mayFind = false;
    if (VykMsg* failure = percent < 0 ? nullptr : FynMayFindWord(database, value, mayFind)) return failure;
    if (mayFind) words_.push_back({std::string(word.view()), percent});
    next_ = std::move(behind);
  }
  return cause;
}
