/*
 * Answers a query's lookups from the words of one text and tells which of them make it fit. The
 * FynTextSource constructor files the number of each word under its text; findWord and findWords
 * gather the places behind those numbers and hand them over as a TextOccurrences. FynFindPlaces
 * builds the query tree on such a source, moves it to document 1 and turns the places that the
 * tree reports back into words. The pointers it gives out lead into the caller's word list.
 */
#include "query/results/fyntextsource.h"

#include <algorithm>
#include <memory>

namespace {

auto isIn(const FynFieldSet& fields) {
  return [&fields](const FynPlace& place) { return fields.test(static_cast<std::size_t>(place.field)); };
}

class TextOccurrences final : public FynOccurrences {
 public:
  // A word that is not there finds nothing, but other texts have it: it is no word that must be passed over.
  explicit TextOccurrences(FynPlaces places, bool isThere)
      : FynOccurrences(static_cast<std::int32_t>(places.size())),
        places_(std::move(places)),
        isThere_(isThere) {}

  VykMsg* count(const FynFieldSet& fields, std::int32_t, std::int32_t& count) override {
    count = static_cast<std::int32_t>(std::ranges::count_if(places_, isIn(fields)));
    return nullptr;
  }
  VykMsg* places(const FynFieldSet& fields, FynPlaces& places) override {
    std::ranges::copy_if(places_, std::back_inserter(places), isIn(fields));
    return nullptr;
  }

 private:
  VykMsg* find(std::int32_t most) override {
    // 1 is the only document there is; 0 stands for none, also when `most` shuts document 1 out.
    document_ = isThere_ && most >= 1 ? 1 : 0;
    return nullptr;
  }

  FynPlaces places_;
  const bool isThere_;
};

FynOccurrences::Owner occurrencesAt(FynPlaces places) {
  FynSortPlaces(places);
  // Has to be asked before the move, which takes the places away.
  const bool isThere = !places.empty();
  return std::make_unique<TextOccurrences>(std::move(places), isThere);
}

}  // namespace

FynTextSource::FynTextSource(const FynDocumentWords& words) : words_(words.words()), total_(words.total()) {
  // A repeated word collects its numbers in rising order: for the words a, b, a the entry of a is
  // {0, 2}.
  for (std::uint32_t i = 0; i < words_.size(); ++i) places_[words_[i].text].push_back(i);
  lengths_.set(1, total());
}

VykMsg* FynTextSource::findWord(const std::string& word, Owner& found) {
  const auto there = places_.find(word);
  FynPlaces places;
  if (there != places_.end()) {
    for (const std::uint32_t i : there->second) places.push_back(words_[i].place);
  }
  found = occurrencesAt(std::move(places));
  return nullptr;
}

VykMsg* FynTextSource::findWords(FynTermMatcher& matcher, const FynFieldSet&, bool,
                                 std::vector<Owner>& found) {
  FynPlaces places;
  for (const auto& [word, numbers] : places_) {
    if (!matcher.matches(word)) continue;
    for (const std::uint32_t i : numbers) places.push_back(words_[i].place);
  }
  found.push_back(occurrencesAt(std::move(places)));
  return nullptr;
}

VykMsg* FynTextSource::findEveryDocument(Owner& found) {
  // Without places, this fits the text but adds no word to the result.
  found = std::make_unique<TextOccurrences>(FynPlaces(), true);
  return nullptr;
}

VykMsg* FynTextSource::lengths(const FynDocumentLengths*& lengths) {
  lengths = &lengths_;
  return nullptr;
}

VykMsg* FynFindPlaces(const FynQueryExpression& query, const FynFieldSet& fields,
                      const FynDocumentWords& words, std::vector<const FynDocumentWords::Word*>& found) {
  FynTextSource source(words);
  FynQueryNode::Owner root;
  FynPlaces places;
  if (VykMsg* cause = FynMakeQueryNode(query, fields, source, root)) return cause;
  if (!root) return nullptr;
  if (VykMsg* cause = root->seek(1)) return cause;
  if (root->document() != 1) return nullptr;
  if (VykMsg* cause = root->places(places)) return cause;

  // The parts of a compound word are one place in the text.
  std::vector<std::int32_t> locations;
  for (const FynPlace& place : places) locations.push_back(place.location);
  // Sorting puts equal locations side by side for std::unique and lets each search below start at
  // the previous hit: 7, 3, 7 becomes 3, 7. The words must be in rising order of location too;
  // where several share one, the first is taken.
  std::ranges::sort(locations);
  locations.erase(std::unique(locations.begin(), locations.end()), locations.end());
  auto word = words.words().begin();
  for (const std::int32_t location : locations) {
    word = std::ranges::lower_bound(word, words.words().end(), location, {},
                                    [](const auto& w) { return w.place.location; });
    found.push_back(&*word);
  }
  return nullptr;
}
