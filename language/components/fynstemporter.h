// FynStemPorter: the English stemmer, a variant of the Porter algorithm.
//
// It differs from the published one, and indexes depend on how: a final E stays, a final I becomes Y, LL at
// the end may lose an L, and an ending whose condition fails lets the next one be tried.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "language/framework/fynlanguagesystem.h"

// Stems one word at a time in a buffer that is used again. It compares bytes, so its endings pass through the
// language system once and are then spelled as the words are.
class FynStemPorterEnglish {
 public:
  FynStemPorterEnglish();

  // On a failure the endings stay as they were.
  VykMsg* canonizeSuffixes(FynLanguageSystem& system);
  // The stem; valid until the next call.
  std::string_view stem(std::string_view word);

 private:
  // When a word has the ending and its stem a measure above `above`, the last `drop` letters give way to
  // `add`.
  struct Rule {
    std::string ending;
    std::size_t drop;
    std::string add;
    std::size_t above;
    bool afterSOrT = false;  // else nothing happens, and no other rule is tried
  };
  using Rules = std::vector<Rule>;
  enum Ending { SSES, IES, SS, EED, ED, ING, AT, BL, IZ, E, I, Y, endingCount };

  template <typename Change>
  VykMsg* eachText(Change&& change);
  bool ends(Ending ending) const { return std::string_view(word_).ends_with(endings_[ending]); }
  char last(std::size_t back = 1) const;                  // in upper case; 0 when the word is shorter
  std::size_t measureWithout(std::size_t letters) const;  // of what stands before the last letters
  bool hasVowelWithout(std::size_t letters) const;
  bool endsCvc() const;
  void classify(std::size_t from);
  void drop(std::size_t letters) { word_.resize(word_.size() - letters); }
  void add(std::string_view text);
  void apply(const Rules& rules);
  void dropPlural();
  void dropPast();

  std::array<std::string, endingCount> endings_;
  std::array<Rules, 26> second_, fourth_;  // by the last letter but one
  Rules third_;

  std::string word_;
  std::vector<std::uint8_t> kinds_;  // of each letter
  // For each length, how many times a consonant follows a vowel in that beginning of the word.
  std::vector<std::uint16_t> measures_;
};

class FynStemPorter : public FynStemmerProtocol {
 public:
  FynStemPorter();
  FynLocale locale() const override;
  VykMsg* setLanguageSystem(FynLanguageSystem& system) override { return engine_.canonizeSuffixes(system); }
  std::size_t minimumLength() const override { return 3; }
  VykMsg* stem(FynToken& token) override;

 private:
  FynStemPorterEnglish engine_;
};
