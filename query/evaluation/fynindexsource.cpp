#include "query/evaluation/fynindexsource.h"

#include <algorithm>
#include <utility>

#include "platform/fynhost.h"

namespace {

constexpr int mostListsLine = 221;
constexpr std::size_t longestKey = 255;
constexpr int keysBetweenQuestions = 1000;
// More occurrences of a word in a document make no difference to its score.
constexpr std::size_t enoughToCount = 20;

}  // namespace

VykMsg* FynSearchMemory::lengths(FynInvFile& index, const FynDocumentLengths*& lengths) {
  if (!lengths_) {
    FynDocumentLengths read;
    std::string_view value;
    if (VykMsg* message = index.find(FynInvFile::listKey(0), value)) return message;
    if (!value.empty()) {
      std::unique_ptr<FynPostingList> list;
      if (VykMsg* message = index.postings(value, nullptr, list)) return message;
      const posting* document = nullptr;
      VykMsg* message = list->next(document);
      for (; !message && document; message = list->next(document))
        read.set(document->doc, document->position);
      if (message) return message;
    }
    lengths_ = std::move(read);
  }
  lengths = &*lengths_;
  return nullptr;
}

FynIndexSource::FynIndexSource(FynInvFile& index, FynLanguageSystem& languageSystem, FynSearchMemory& memory,
                               FynInterrupt& interrupt)
    : index_(index),
      languageSystem_(languageSystem),
      memory_(memory),
      interrupt_(interrupt),
      mostLists_(static_cast<std::size_t>(std::max(FynSystemNumber(mostListsLine, 1000), 10))) {}

VykMsg* FynIndexSource::open(std::string_view value, Owner& found) {
  if (value.empty()) return nullptr;
  std::unique_ptr<FynPostingList> list;
  VykMsg* message = index_.postings(value, &interrupt_, list);
  list->share(memory_.postings());
  found = std::move(list);
  return message;
}

VykMsg* FynIndexSource::findList(std::string_view key, Owner& found) {
  std::string_view value;
  if (VykMsg* message = index_.find(key, value)) return message;
  return open(value, found);
}

VykMsg* FynIndexSource::findWord(const std::string& word, Owner& found) {
  std::string key;
  if (VykMsg* message = languageSystem_.sortableKey(word, key, longestKey)) return message;
  return findList(key, found);
}

VykMsg* FynIndexSource::findNumbers(std::uint8_t field, Owner& found) {
  return index_.hasNumbers() ? findList(FynInvFile::listKey(field), found) : nullptr;
}

VykMsg* FynIndexSource::findEveryDocument(Owner& found) {
  return findList(FynInvFile::listKey(0), found);
}

VykMsg* FynIndexSource::findWords(FynTermMatcher& matcher, const FynFieldSet& fields, bool withPlaces,
                                  Owner& found) {
  std::string low, high;
  if (VykMsg* message = matcher.keyBounds(low, high)) return message;
  std::string_view key, value;
  if (VykMsg* message = index_.find(low, value)) return message;
  std::vector<Owner> words;
  FynTextBuffer word;
  int untilQuestion = keysBetweenQuestions;
  VykMsg* message = index_.current(key, value);
  for (; !message && !key.empty(); message = index_.next(key, value)) {
    if (high.empty() ? !key.starts_with(low) : key > high) break;
    // Who is interrupted here goes on with what he has.
    if (--untilQuestion == 0 && interrupt_.isAsked()) break;
    if (untilQuestion == 0) untilQuestion = keysBetweenQuestions;
    if (VykMsg* failure = languageSystem_.textFromKey(key, word)) return failure;
    if (!matcher.matches(word.view())) continue;
    if (VykMsg* failure = open(value, words.emplace_back())) return failure;
    if (words.size() < mostLists_) continue;
    if (VykMsg* failure = gather(words, fields, withPlaces)) return failure;
  }
  if (message || words.empty()) return message;
  found = words.size() == 1 ? std::move(words[0]) : std::make_unique<FynMergedOccurrences>(std::move(words));
  return nullptr;
}

VykMsg* FynIndexSource::gather(std::vector<Owner>& words, const FynFieldSet& fields, bool withPlaces) {
  FynMergedOccurrences all(std::exchange(words, {}));
  FynPostingsValue value;
  std::string chain;
  FynPlaces places;
  VykMsg* message = all.seek(FynDocumentWalk::highest);
  for (; !message && all.document() > 0; message = all.seek(all.document() - 1)) {
    places.clear();
    if (VykMsg* failure = all.places(fields, places)) return failure;
    if (!withPlaces) places.resize(std::min(places.size(), enoughToCount));
    for (const FynPlace& place : places) {
      const posting next{all.document(), 1, place.field, place.position, place.segment};
      if (value.count++ == 0) {
        value.first = next;
      } else {
        unsigned char delta[qoPostingMaxSize], *end = delta;
        qoPostingPutDelta(end, value.last, next);
        chain.append(reinterpret_cast<char*>(delta), static_cast<std::size_t>(end - delta));
      }
      value.last = next;
    }
  }
  if (message || value.count == 0) return message;
  value.chain = chain;
  std::string bytes;
  value.appendTo(bytes, 0);
  std::unique_ptr<FynPostingList> list;
  message = FynPostingList::open(bytes, 0, index_.postingsFile(), &interrupt_, list);
  words.push_back(std::move(list));
  return message;
}
