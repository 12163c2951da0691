// FynWordSource: words in the order of their keys, each with what changes in its list of postings: at least
// one change, and one only for each place.
//
//   for (message = words.nextWord(); !message && !words.key().empty(); message = words.nextWord()) ...
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "index/postings/fynpostinglist.h"

class FynWordSource : public FynPostingSource {
 public:
  // Of the word at hand; empty at the end, and before the first. It stands until the next word.
  std::string_view key() const { return key_; }
  // Not every posting of the word before must have been taken.
  virtual VykMsg* nextWord() = 0;

 protected:
  std::string_view key_;
};

// Several sources as one. Where changes meet, an addition counts more than any removals, and of several that
// of the first source. What comes in a row from one source costs no look at the others.
class FynWordMerge final : public FynWordSource {
 public:
  explicit FynWordMerge(std::vector<FynWordSource*> sources) : sources_(std::move(sources)) {}

  VykMsg* nextWord() override;
  VykMsg* next(const posting*& found) override;

 private:
  struct Head {
    FynWordSource* source;
    const posting* at;  // null behind the last
  };
  VykMsg* joinEqual(const posting*& found);

  std::vector<FynWordSource*> sources_;
  bool isStarted_ = false;
  std::string word_;
  std::vector<Head> heads_;          // of those that have the word
  Head* current_ = nullptr;          // from which the last posting came
  const posting* others_ = nullptr;  // the first posting of the others
  posting joined_;
};
