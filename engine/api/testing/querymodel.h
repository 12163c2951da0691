// What the parts of a query mean, by definition: for tests that hold the engine against it. The model looks
// at the words of all documents each time, and knows neither an index nor the text of a query.
#pragma once

#include <algorithm>
#include <bitset>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace model {

using Fields = std::bitset<8>;

struct Place {
  int field, paragraph, word;  // no word where the index doesn't tell them apart: -1
  auto operator<=>(const Place&) const = default;
};
using Places = std::set<Place>;

struct Document {
  std::map<std::string, Places> words;  // as the index has them, but numbers without zeros in front
  long length = 0;
};
struct Database {
  bool hasStems = false;  // in place of words
  std::map<unsigned, Document> documents;
};

struct Hit {
  Places places;  // of the words that made the document fit
  long worth = 0;
};

// What a part of a query finds.
struct Found {
  enum Kind {
    documents,
    everything,  // a lone *, which says nothing beside other parts
    passedOver,  // nor do stop words, and alone they find nothing
    nothing,     // no document has such a word
  };
  explicit Found(Kind what = documents) : kind(what) {}
  Found(Kind what, const Database& database) : kind(what) {
    for (const auto& [id, document] : database.documents) hits[id];
  }

  // A word that is said twice counts twice beside others, but once alone: that changes how scores are
  // rounded.
  bool hasScores() const { return best && (words.size() < 2 || *words.begin() != *words.rbegin()); }

  Kind kind;
  std::map<unsigned, Hit> hits;      // of all documents when they are everything or passed over
  std::multiset<std::string> words;  // that make the documents worth something
  std::optional<long> best;          // the highest worth that there can be, where the model knows it
  std::shared_ptr<Found> unwanted;   // when these are all other documents
};

// 100 times the binary logarithm, above 255 in steps of a sixteenth.
inline long logarithm(long number) {
  if (number > 255) return logarithm(number / 16) + 400;
  return number < 2 ? 0 : static_cast<long>(100 * std::log2(number));
}

// A rare word is worth more than a common one, and each further occurrence less than the one before.
inline long worthOf(long occurrences, long inAll, long words) {
  constexpr long factor = 100, growth = 60, mostCounted = 10;  // as the defaults file says
  long share = 1000;
  for (long i = 2; i <= std::min(occurrences, mostCounted); ++i) share += 5 * growth / i;
  return factor * logarithm(words / inAll + 1) * share / 1000;
}

// Long documents need more, and all is measured by the best that the query could find.
inline int scoreOf(long worth, long best, long length) {
  constexpr long scale = 1000, usual = 817;
  if (best < 1) best = scale;
  const long score = worth / (logarithm(length) + 1) * scale / std::max(best / usual, 1L);
  return static_cast<int>(std::clamp(score, 1L, 65535L));
}

// All words that fit count as one. Ten or more are counted in turns, which the model doesn't follow.
inline Found wordsThat(const Database& database, Fields fields,
                       const std::function<bool(const std::string&)>& fit) {
  Found found;
  std::set<std::string> words;
  long inAll = 0, length = 0;
  for (const auto& [id, document] : database.documents) {
    length += document.length;
    for (const auto& [word, places] : document.words) {
      if (!fit(word)) continue;
      words.insert(word);
      inAll += std::ssize(places);
      for (const Place& place : places) {
        if (!fields[static_cast<std::size_t>(place.field)]) continue;
        found.hits[id].places.insert(place);
        ++found.hits[id].worth;
      }
    }
  }
  if (inAll == 0) return Found(Found::nothing);
  for (auto& [id, hit] : found.hits) hit.worth = worthOf(hit.worth, inAll, length);
  if (words.size() < 10) found.best = worthOf(10, inAll, length);
  found.words.insert(words.begin(), words.end());
  return found;
}

// What both are worth together.
inline void addUp(const Found& one, const Found& other, Found& found) {
  found.words = one.words;
  found.words.insert(other.words.begin(), other.words.end());
  found.best.reset();
  if (one.best && other.best) found.best = *one.best + *other.best;
}

inline Found either(const Found& one, const Found& other);
inline Found less(const Found& wanted, const Found& unwanted);

// and
inline Found both(const Found& one, const Found& other) {
  if (one.kind == Found::nothing || other.kind == Found::nothing) return Found(Found::nothing);
  for (const Found::Kind kind : {Found::passedOver, Found::everything}) {
    if (one.kind == kind) return other;
    if (other.kind == kind) return one;
  }
  if (other.unwanted) return less(one, *other.unwanted);
  if (one.unwanted) return less(other, *one.unwanted);
  Found found;
  for (const auto& [id, hit] : one.hits) {
    const auto same = other.hits.find(id);
    if (same == other.hits.end()) continue;
    found.hits[id] = {hit.places, hit.worth + same->second.worth};
    found.hits[id].places.insert(same->second.places.begin(), same->second.places.end());
  }
  addUp(one, other, found);
  return found;
}

// or
inline Found either(const Found& one, const Found& other) {
  for (const Found::Kind kind : {Found::nothing, Found::passedOver, Found::everything}) {
    if (one.kind == kind) return other;
    if (other.kind == kind) return one;
  }
  Found found = one;
  found.unwanted.reset();
  for (const auto& [id, hit] : other.hits) {
    found.hits[id].places.insert(hit.places.begin(), hit.places.end());
    found.hits[id].worth += hit.worth;
  }
  addUp(one, other, found);
  return found;
}

// not. Without anything before it, it is said of what is passed over.
inline Found less(const Found& wanted, const Found& unwanted) {
  if (wanted.kind == Found::nothing || unwanted.kind == Found::passedOver) return wanted;
  if (unwanted.kind == Found::everything) return Found(Found::nothing);
  if (unwanted.unwanted) return both(wanted, *unwanted.unwanted);
  Found found = wanted;
  found.kind = Found::documents;
  for (const auto& [id, hit] : unwanted.hits) found.hits.erase(id);
  if (wanted.kind != Found::documents) found.unwanted = std::make_shared<Found>(unwanted);
  if (wanted.unwanted) found.unwanted = std::make_shared<Found>(either(*wanted.unwanted, unwanted));
  return found;
}

// notsame: paragraphs with the one and without the other. What stands in no paragraph shares none.
inline Found notInParagraphsWith(const Found& wanted, const Found& unwanted) {
  if (wanted.kind == Found::nothing || unwanted.kind == Found::passedOver) return wanted;
  if (wanted.kind != Found::documents) return less(wanted, Found(Found::nothing));
  if (wanted.unwanted || unwanted.kind != Found::documents) return wanted;
  Found found;
  for (const auto& [id, hit] : wanted.hits) {
    const auto others = unwanted.hits.find(id);
    Places places = hit.places;
    std::erase_if(places, [&](const Place& place) {
      return others != unwanted.hits.end() &&
             std::ranges::any_of(others->second.places, [&](const Place& other) {
               return other.field == place.field && other.paragraph == place.paragraph;
             });
    });
    if (!places.empty() || hit.places.empty()) found.hits[id].places = places;
  }
  return found;
}

// How two neighbours stand to each other.
struct Gap {
  enum Kind { within, near, same } kind;
  int most;
  bool isInWord = false;  // as in "e-mail", whose parts only need to be there where nothing more is known

  bool fits(const Place& left, const Place& right) const {
    if (isInWord && left.word < 0) return true;
    if (left.field != right.field || left.word == right.word) return false;
    if (kind == same) return std::abs(right.paragraph - left.paragraph) <= most;
    if (kind == within && right.word < left.word) return false;
    return std::abs(right.word - left.word) <= most;
  }
};

// The gap between what stands on both sides of a stop word. Twenty words make a paragraph.
inline Gap joined(const Gap& before, const Gap& behind) {
  if (before.kind == behind.kind) {
    return {before.kind, std::max(before.most + behind.most - 1, 0), before.isInWord && behind.isInWord};
  }
  if (before.kind == Gap::same) return {Gap::same, before.most + behind.most / 20};
  if (behind.kind == Gap::same) return {Gap::same, behind.most + before.most / 20};
  return {Gap::near, before.most + behind.most - 1};
}

// Parts of a query, each of which stands to the next one as the gap between them says.
class Chain {
 public:
  Chain(std::vector<Found> links, std::vector<Gap> gaps) : links_(std::move(links)), gaps_(std::move(gaps)) {}

  Found find() {
    for (const Found::Kind kind : {Found::nothing, Found::documents, Found::everything, Found::passedOver}) {
      const auto link = std::ranges::find(links_, kind, &Found::kind);
      if (link == links_.end()) continue;
      if (kind == Found::documents) break;
      return *link;
    }
    for (std::size_t i = 0; i < links_.size();) {
      if (links_[i].kind == Found::documents) {
        ++i;
      } else {
        takeOut(i);
      }
    }
    if (links_.size() == 1) return links_[0];
    Found found;
    for (const auto& [id, hit] : links_[0].hits) {
      Places places;
      std::vector<Place> chosen;
      if (goOn(id, chosen, places)) found.hits[id].places = places;
    }
    return found;
  }

 private:
  // Behind a * the gap before it goes on.
  void takeOut(std::size_t link) {
    if (link > 0 && link < gaps_.size()) {
      Gap& before = gaps_[link - 1];
      Gap behind = gaps_[link];
      if (links_[link].kind == Found::everything) behind.kind = before.kind;
      before = joined(before, behind);
    }
    gaps_.erase(gaps_.begin() + std::min(std::ssize(gaps_) - 1, static_cast<std::ptrdiff_t>(link)));
    links_.erase(links_.begin() + static_cast<std::ptrdiff_t>(link));
  }

  // Tries every place for each link.
  bool goOn(unsigned id, std::vector<Place>& chosen, Places& found) const {
    if (chosen.size() == links_.size()) {
      found.insert(chosen.begin(), chosen.end());
      return true;
    }
    const auto hit = links_[chosen.size()].hits.find(id);
    if (hit == links_[chosen.size()].hits.end()) return false;
    bool isFound = false;
    for (const Place& place : hit->second.places) {
      if (!chosen.empty() && !gaps_[chosen.size() - 1].fits(chosen.back(), place)) continue;
      chosen.push_back(place);
      isFound |= goOn(id, chosen, found);
      chosen.pop_back();
    }
    return isFound;
  }

  std::vector<Found> links_;
  std::vector<Gap> gaps_;
};

// A pattern: * is any number of characters, ? one or none, ^ exactly one.
inline bool matches(std::string_view pattern, std::string_view word) {
  if (pattern.empty()) return word.empty();
  const char mark = pattern[0];
  const std::string_view rest = pattern.substr(1);
  if ((mark == '*' || mark == '?') && matches(rest, word)) return true;
  if (word.empty() || (mark != '*' && mark != '?' && mark != '^' && mark != word[0])) return false;
  return matches(mark == '*' ? pattern : rest, word.substr(1));
}

// Another word is like this one when it has 60 percent of its letters, pairs and triples of letters. What it
// is longer counts against it.
inline bool isLike(const std::string& word, const std::string& other) {
  std::ptrdiff_t shared = std::min<std::ptrdiff_t>(std::ssize(word) - std::ssize(other), 0), all = 0;
  for (std::size_t size = 1; size <= 3; ++size) {
    std::multiset<std::string> parts;
    for (std::size_t i = 0; i + size <= other.size(); ++i) parts.insert(other.substr(i, size));
    for (std::size_t i = 0; i + size <= word.size(); ++i, ++all) {
      const auto part = parts.find(word.substr(i, size));
      if (part == parts.end()) continue;
      parts.erase(part);
      ++shared;
    }
  }
  return 100 * shared >= 60 * all;
}

}  // namespace model
