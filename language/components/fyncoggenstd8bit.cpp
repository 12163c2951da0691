/*
 * Collects the keys of a dictionary whose stems agree with that of a given word, in one pass over
 * the keys that share a beginning. It relies on the dictionary being sorted by the keys that
 * sortableKey makes. The iterator holds copies of the keys and makes tokens from them on request,
 * so it needs the language system to live on, but not the dictionary.
 */
#include "language/components/fyncoggenstd8bit.h"

#include <algorithm>

#include "language/components/fyndictionary.h"
#include "resources/lss.h"

namespace {

class Cognates : public FynCognateIterator {
 public:
  Cognates(FynLanguageSystem& system, bool stemmed) : system_(system), stemmed_(stemmed) {}

  void add(const std::string& key) { keys_.push_back(key); }
  VykMsg* count(std::int32_t& n) override {
    n = static_cast<std::int32_t>(keys_.size());
    return nullptr;
  }
  VykMsg* current(FynToken& token) override {
    if (atEnd()) return VykError(OLI_ITERATOR_ATEND);
    return system_.tokenFromKey(keys_[static_cast<std::size_t>(position())], stemmed_, token);
  }

 private:
  FynLanguageSystem& system_;
  bool stemmed_;
  std::vector<std::string> keys_;
};

VykMsg* stem(FynLanguageSystem& system, FynToken& token) {
  // Without a stemmer, a word counts as its own stem.
  return token.is(FynToken::stemmed) || !system.hasStemmer() ? nullptr : system.stemToken(token);
}

}  // namespace

FynCogGenStd8Bit::FynCogGenStd8Bit()
    : FynCognateGenerator(OLI_SUBPROTO_LSS_Standard8Bit, LSS_Std8Bit_CogGen_NAME, LSS_Std8Bit_CogGen_INFO) {}

FynLocale FynCogGenStd8Bit::locale() const {
  return {{}, {}, VykResultString(LSS_ISO_8859_1, true)};
}

VykMsg* FynCogGenStd8Bit::makeIterator(const FynToken& word, bool keysStemmed, FynDictionary& dictionary,
                                       std::unique_ptr<FynCognateIterator>& iterator) {
  FynLanguageSystem& system = *word.owner();
  FynToken query = word;
  if (VykMsg* message = stem(system, query)) return message;
  // Not the whole stem: RELIABILITY has the stem RELIABLE, whose key would miss it.
  const std::string_view beginning = FynLanguageSystem::beginningOf(query.view(), word.view());
  std::string key;
  bool found = false;
  if (VykMsg* message = system.sortableKey(beginning, key)) return message;
  // Behind a weight for each letter, a collator may add what sorts other words apart.
  key.resize(std::min(key.size(), beginning.size()));
  // The beginning need not be a word itself, so only the place matters here and found is not
  // looked at.
  if (VykMsg* message = dictionary.locate(key, found)) return message;

  auto cognates = std::make_unique<Cognates>(system, keysStemmed);
  FynDictionary::Entry entry;
  FynToken candidate;
  for (; !dictionary.atEnd(); dictionary.next()) {
    if (VykMsg* message = dictionary.current(entry)) return message;
    // Keys with one beginning lie together, so the first other key ends the search.
    if (!entry.key.starts_with(key)) break;
    if (VykMsg* message = system.tokenFromKey(entry.key, keysStemmed, candidate)) return message;
    if (VykMsg* message = stem(system, candidate)) return message;
    const std::string_view one = query.view(), other = candidate.view();
    // RUN agrees with RUNNER either way round, but not with RUT.
    if (one.starts_with(other) || other.starts_with(one)) cognates->add(entry.key);
  }
  // Set only on success; without a match it is an empty iterator, not null.
  iterator = std::move(cognates);
  return nullptr;
}
