/*
 * Turns the words, patterns and number fields of a query into occurrence lists read from the
 * index. A word becomes a sortable key, the key leads to a stored value, and the value is opened
 * as a posting list; no value means that `found` stays empty without a failure. Patterns walk a
 * range of keys and either keep the lists apart or add them up as they go. Document lengths and
 * postings are shared between searches through FynSearchMemory. An interrupt during a pattern is
 * no failure: it sets isCutShort_, and the words found so far are used.
 */
#include "query/evaluation/fynindexsource.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "index/fynterm.h"
#include "platform/fynhost.h"

namespace {

constexpr int keysBetweenQuestions = 1000;

// The documents whose lengths are known are all that there are.
class EveryDocument : public FynOccurrences {
 public:
  // The count of known lengths goes to the base class. The lengths themselves are held by
  // reference, so they must not be forgotten while this object is in use.
  explicit EveryDocument(const FynDocumentLengths& lengths)
      : FynOccurrences(lengths.count()), lengths_(lengths) {}

  // One occurrence per document and no places: this list says that a document exists, not where
  // anything stands in it.
  VykMsg* count(const FynFieldSet&, std::int32_t, std::int32_t& count) override {
    count = 1;
    return nullptr;
  }
  VykMsg* places(const FynFieldSet&, FynPlaces&) override { return nullptr; }

 private:
  VykMsg* find(std::int32_t most) override {
    document_ = lengths_.newest(most);
    return nullptr;
  }

  const FynDocumentLengths& lengths_;
};

}  // namespace

VykMsg* FynSearchMemory::lengths(FynInvFile& index, const FynDocumentLengths*& lengths) {
  if (!lengths_) {
    // Filled apart and moved into lengths_ at the very end, so a failure halfway leaves nothing
    // behind and the next call reads again.
    FynDocumentLengths read(index.hasLengths());
    std::string_view value;
    // The list under key 0 has a posting for a document whose position field holds the length.
    // Without such a list the empty lengths are kept as the result.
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
  if (VykMsg* message = languageSystem_.sortableKey(word, key, fynLongestKey)) return message;
  return findList(key, found);
}

VykMsg* FynIndexSource::findNumbers(std::uint8_t field, Owner& found) {
  // The list key of a field number leads to its numbers. An index without them is no failure;
  // `found` just stays empty.
  return index_.hasNumbers() ? findList(FynInvFile::listKey(field), found) : nullptr;
}

VykMsg* FynIndexSource::findEveryDocument(Owner& found) {
  const FynDocumentLengths* known = nullptr;
  VykMsg* message = lengths(known);
  if (!message && known->count() > 0) found = std::make_unique<EveryDocument>(*known);
  return message;
}

VykMsg* FynIndexSource::findWords(FynTermMatcher& matcher, const FynFieldSet& fields, bool areApart,
                                  std::vector<Owner>& found) {
  std::string low, high;
  if (VykMsg* message = matcher.keyBounds(low, high)) return message;
  std::string_view key, value;
  // Places the index at the lower bound, from where the loop goes on in key order.
  if (VykMsg* message = index_.find(low, value)) return message;
  std::vector<Owner> gathered;                  // each of many words, so that new ones aren't read with all
  std::unique_ptr<FynOccurrenceCounts> counts;  // of two words or more, unless somebody needs them apart
  FynTextBuffer word;
  int untilQuestion = keysBetweenQuestions;
  VykMsg* message = index_.current(key, value);
  for (; !message && !key.empty(); message = index_.next(key, value)) {
    // Without an upper bound the range ends at the first key that does not begin with `low`; with
    // one it ends behind `high`, which itself still belongs to it.
    if (high.empty() ? !key.starts_with(low) : key > high) break;
    // Who is interrupted here goes on with what he has.
    if (--untilQuestion == 0) {
      isCutShort_ |= interrupt_.isAsked();
      untilQuestion = keysBetweenQuestions;
    }
    if (isCutShort_) break;
    if (VykMsg* failure = languageSystem_.textFromKey(key, word)) return failure;
    if (!matcher.matches(word.view())) continue;
    VykMsg* failure = nullptr;
    // The first word gets a list of its own even when words may be merged, so a pattern that fits
    // a single word needs no counts.
    if (areApart || found.empty()) {
      failure = open(value, found.emplace_back());
      // Bounds the number of open lists. With a limit of 1000 the first 1000 words become one list
      // in `gathered`, then the next 999 do, as that one counts too. Once `gathered` has more than
      // 500 lists, they are merged in turn.
      if (!failure && found.size() + gathered.size() == mostLists_) {
        failure = gather(found, fields);
        std::ranges::move(std::exchange(found, {}), std::back_inserter(gathered));
        if (!failure && gathered.size() > mostLists_ / 2) failure = gather(gathered, fields);
      }
    } else {
      if (!counts) {
        counts = std::make_unique<FynOccurrenceCounts>(fields);
        // The second word starts the counts, so the first word's list has to be added before it.
        failure = counts->add(*found[0]);
      }
      if (!failure) failure = addTo(*counts, value);
    }
    // An interrupt is turned into isCutShort_, which ends the loop at the next key; other failures
    // go to the caller.
    if (failure && failure->errorCode() != VYK_INTERRUPT) return failure;
    isCutShort_ = failure != nullptr;
  }
  // The counts already include the first word and take the place of its list.
  if (counts) found[0] = std::move(counts);
  std::ranges::move(gathered, std::back_inserter(found));
  return message;
}

VykMsg* FynIndexSource::addTo(FynOccurrenceCounts& counts, std::string_view value) {
  // The value is copied into a padded buffer for parsing. Small values are counted straight from
  // there, which saves opening a list for each rare word.
  value_.assign(value);
  FynPostingsValue word;
  if (VykMsg* message = word.parse(value_.view(), index_.form())) return message;
  if (word.kind == FynPostingsValue::small) return counts.add(word);
  Owner list;
  VykMsg* message = open(value, list);
  return message ? message : counts.add(*list);
}

VykMsg* FynIndexSource::gather(std::vector<Owner>& words, const FynFieldSet& fields) {
  // Takes the lists over, so `words` is empty from here on and stays so when there is a failure or
  // no place in the fields.
  FynMergedOccurrences all(std::exchange(words, {}));
  FynPostingsValue value;
  std::string chain;
  FynPlaces places;
  VykMsg* message = all.seek(FynDocumentWalk::highest);
  // Walks from the highest document down, the order in which the chain is written.
  for (; !message && all.document() > 0; message = all.seek(all.document() - 1)) {
    places.clear();
    if (VykMsg* failure = all.places(fields, places)) return failure;
    for (const FynPlace& place : places) {
      const posting next{all.document(), 1, place.field, place.position, place.segment};
      // The first posting is stored whole and each later one as its difference from the one
      // before, hence `last`.
      if (value.count++ == 0) {
        value.first = next;
      } else {
        unsigned char delta[qoPostingRoom], *end = delta;
        qoPostingPutDelta(end, value.last, next);
        chain.append(reinterpret_cast<char*>(delta), static_cast<std::size_t>(end - delta));
      }
      value.last = next;
    }
  }
  if (message || value.count == 0) return message;
  // Set after the loop, because the string may move its bytes while it grows.
  value.chain = chain;
  std::string bytes;
  value.appendTo(bytes, 0);
  std::unique_ptr<FynPostingList> list;
  message = FynPostingList::open(bytes, 0, index_.postingsFile(), &interrupt_, list);
  words.push_back(std::move(list));
  return message;
}
