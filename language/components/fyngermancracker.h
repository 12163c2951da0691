// FynGermanCracker: splits German compound words into words of a dictionary.
//
// A compound is a head and a tail. The head is a word, the longest one first. The tail is a word or a
// compound; an S or N before it only links the two.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "language/components/fyngermandictionary.h"

class FynGermanCracker {
 public:
  using Parts = std::vector<std::string_view>;

  explicit FynGermanCracker(const FynGermanDictionary& dictionary) : dictionary_(dictionary) {}

  // The parts of a word; none when it does not come apart. They hold as long as the word.
  // `splits` is how often one part may be split again. Below 0 there is no limit; with 0 only those words
  // come apart of which the dictionary says so.
  void crack(std::string_view word, std::int32_t splits, Parts& parts);

 private:
  using Word = FynGermanDictionary::Word;

  // These add the parts that they find, or nothing. `known` is what the dictionary has for the word.
  bool split(std::string_view word, const Word* known, std::int32_t splits, Parts& parts);
  bool splitAsNeighbour(std::string_view word, const Word& known, std::int32_t splits, Parts& parts);
  bool search(std::string_view word, std::int32_t splits, Parts& parts);
  enum class Tail { none, compound, word };
  Tail splitTail(std::string_view tail, std::int32_t splits, Parts& parts);

  const FynGermanDictionary& dictionary_;
  // What the search could not split in the current word: or it would try each ending again for each way to
  // split what stands before it.
  struct Failure {
    const char* start;
    std::size_t size;
    std::int32_t splits;
    bool operator==(const Failure&) const = default;
  };
  std::vector<Failure> failures_;
};
