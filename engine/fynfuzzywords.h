// FynFuzzyWords: the words of a database that are spelled like a given one. They are looked for as far as
// somebody reads, a few at a time, in the order of the dictionary.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/fynsearcher.h"

class FynFuzzyWords {
 public:
  struct Word {
    std::string text;
    std::int32_t percent;  // of what the two words share
  };

  // Null for a text without a word. A mark in it says how many letters at its beginning must be the same. At
  // most `limit` words are found, `chunk` at a time; 0 is no limit, and as many as are asked for.
  static std::unique_ptr<FynFuzzyWords> create(FynSearcher& searcher, std::string_view text,
                                               std::int32_t chunk, std::int32_t limit);

  const std::vector<Word>& words() const { return words_; }
  bool isComplete() const { return isComplete_; }
  std::int32_t chunk() const { return chunk_; }
  // Looks for words until there are so many; false for a failure, and after closing the database.
  bool fetch(std::int32_t count);

  std::int32_t cursor = 0;  // the word that is handed out next

 private:
  FynFuzzyWords(FynSearcher& searcher, const std::string& word, std::int32_t prefix, std::int32_t chunk,
                std::int32_t limit);
  VykMsg* find(iDB& database, std::size_t count);

  std::weak_ptr<iDB> database_;
  std::unique_ptr<FynSimilarityMatcher> matcher_;
  const std::int32_t chunk_, limit_;
  std::vector<Word> words_;
  std::string next_, low_, high_;  // the first key that wasn't looked at, and the bounds
  bool isComplete_ = false;
};
