/*
 * Takes a word apart by trying dictionary words as its beginning and explaining what remains.
 * split() first asks the dictionary's record, then the word's neighbour in the dictionary, then
 * search(). Both of these pass the remainder to splitTail(), which calls split() again, so the
 * recursion follows the word from left to right. Parts are views into the word or the dictionary
 * and go to one shared list, which a failed attempt must leave as it was.
 */
#include "language/components/fyngermancracker.h"

#include <algorithm>

namespace {

constexpr std::size_t shortestPart = FynGermanDictionary::shortestPart;
constexpr std::size_t shortestCompound = 2 * shortestPart;

// Below a word that was split.
std::int32_t deeper(std::int32_t splits) {
  // split() turns back at 0 before this is reached, so a limit never counts down into the negative
  // numbers that mean no limit.
  return splits < 0 ? splits : splits - 1;
}

}  // namespace

void FynGermanCracker::crack(std::string_view word, std::int32_t splits, Parts& parts) {
  parts.clear();
  // Failures are told apart by their address in the word, which means nothing for the next word.
  failures_.clear();
  if (word.size() <= FynGermanDictionary::longestWord) split(word, dictionary_.find(word), splits, parts);
}

bool FynGermanCracker::split(std::string_view word, const Word* known, std::int32_t splits, Parts& parts) {
  // A record settles the matter even when no splits are left. For a word marked as whole,
  // appendTo() adds nothing and returns false, so it stays in one piece.
  if (known && known->decomp.isCracked()) return known->decomp.appendTo(parts);
  if (splits == 0 || word.size() < shortestCompound) return false;
  return (known && splitAsNeighbour(word, *known, splits, parts)) || search(word, splits, parts);
}

// Where the dictionary leaves open how a word comes apart, the word before it may tell: HAUSTUEREN begins
// with HAUSTUER, or as that does.
bool FynGermanCracker::splitAsNeighbour(std::string_view word, const Word& known, std::int32_t splits,
                                        Parts& parts) {
  const Word* const neighbour = dictionary_.before(known);
  if (!neighbour || neighbour->text.size() < shortestPart) return false;
  const std::size_t start = parts.size();
  std::string_view tail = word;
  // STAUBECKEN may follow STAUBAU, recorded as STAU and BAU. STAU fits and is kept, BAU does not,
  // and the remaining BECKEN is a word. A search would have started with the longer STAUB.
  if (neighbour->decomp.appendTo(parts)) {
    std::size_t kept = start;
    for (; kept < parts.size() && tail.starts_with(parts[kept]); ++kept)
      tail.remove_prefix(parts[kept].size());
    parts.resize(kept);
  } else if (word.starts_with(neighbour->text) && word.size() >= neighbour->text.size() + shortestPart) {
    parts.push_back(neighbour->text);
    tail.remove_prefix(neighbour->text.size());
  }
  if (parts.size() == start) return false;
  // A remainder that is only a compound is not enough here; the parts are taken back and search()
  // gets its turn.
  if (tail.empty() || splitTail(tail, splits, parts) == Tail::word) return true;
  parts.resize(start);
  return false;
}

bool FynGermanCracker::search(std::string_view word, std::int32_t splits, Parts& parts) {
  const Failure failure{word.data(), word.size(), splits};
  if (std::ranges::find(failures_, failure) != failures_.end()) return false;
  // split() lets no word shorter than two parts through, so the subtraction cannot wrap, and the
  // tail keeps at least the length of a part.
  const Word* head = dictionary_.findHead(word, word.size() - shortestPart);
  for (; head && head->text.size() >= shortestPart; head = head->head) {
    const auto start = static_cast<std::ptrdiff_t>(parts.size());
    // The tail goes first, since a head is worth splitting only if the rest can be explained.
    if (splitTail(word.substr(head->text.size()), splits, parts) == Tail::none) continue;
    const auto tailEnd = static_cast<std::ptrdiff_t>(parts.size());
    if (!split(head->text, head, deeper(splits), parts)) parts.push_back(head->text);
    // The tail's parts were added before those of the head; this puts the head's in front.
    // Positions are kept as numbers because the list may move in memory as it grows.
    std::rotate(parts.begin() + start, parts.begin() + tailEnd, parts.end());
    return true;
  }
  failures_.push_back(failure);
  return false;
}

FynGermanCracker::Tail FynGermanCracker::splitTail(std::string_view tail, std::int32_t splits, Parts& parts) {
  const Word* known = dictionary_.find(tail);
  // A short form that stands for a word only begins compounds: END is in many words, and seldom their end.
  if (known && tail.size() < shortestCompound && known->decomp.hasParts()) return Tail::none;
  bool isSplit = tail.size() >= shortestCompound && split(tail, known, deeper(splits), parts);
  // A link is tried only when the tail makes no sense with its first letter. For BILDSZIMMER the
  // tail SZIMMER is unknown, and without the S it is ZIMMER.
  const bool mayBeLinked = tail.size() > shortestCompound && (tail[0] == 'S' || tail[0] == 'N');
  if (!known && !isSplit && mayBeLinked) {
    tail.remove_prefix(1);
    known = dictionary_.find(tail);
    isSplit = split(tail, known, deeper(splits), parts);
  }
  // A known word that did not split is a part itself; otherwise its own parts are already in the
  // list.
  if (known && !isSplit) parts.push_back(tail);
  return known ? Tail::word : isSplit ? Tail::compound : Tail::none;
}
