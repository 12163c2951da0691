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
  // Databases of earlier versions hold the stems of another variant, in which more words lose a doubled
  // letter or get an E.
  enum class Variant { current, old };
  explicit FynStemPorterEnglish(Variant variant = Variant::current);

  // On a failure the endings stay as they were.
  VykMsg* canonizeSuffixes(FynLanguageSystem& system);
  // In place. On a failure the word stays.
  VykMsg* stem(FynTextBuffer& word);

 private:
  // What the last eight bytes of a word are as one number, the last byte on top.
  using Tail = std::uint64_t;
  static constexpr std::size_t tailSize = sizeof(Tail);

  struct Ending {
    Ending(const char* text) { set(text); }
    void set(std::string_view text);

    std::string text;
    Tail tail;
    int unused;  // bits of a tail that do not belong to the ending
  };
  // When a word has the ending, and what stands before it the measure that the step asks for, the last `drop`
  // letters give way to `add`.
  struct Rule {
    Ending ending;
    std::size_t drop;
    std::string add;
    bool afterSOrT = false;  // else nothing happens, and no other rule is tried
  };
  struct Rules {
    void add(const Rule& rule);

    std::uint64_t lastBytes = 0;  // of the endings, by their lower six bits: most words stop here
    std::vector<Rule> rules;
  };
  using Step = std::array<Rules, 26>;  // by the last letter but one
  enum EndingName { SSES, IES, SS, EED, ED, ING, AT, BL, IZ, E, I, Y, endingCount };

  // What the rules ask of the beginning of a word.
  struct Beginning {
    std::size_t measure = 0;  // how many times a consonant follows a vowel
    bool hasVowel = false;
    unsigned kinds = 0;  // of its letters, two bits each, the last one lowest
  };

  template <typename Change>
  VykMsg* eachText(Change&& change);
  std::string_view word() const { return {buffer_.data() + tailSize, size_}; }
  void makeRoom(std::size_t size);
  void take(const FynTextBuffer& word);
  void resize(std::size_t size);
  void drop(std::size_t letters) { resize(size_ - letters); }
  void add(std::string_view text);
  bool ends(const Ending& ending) const;
  bool ends(EndingName ending) const { return ends(endings_[ending]); }
  char last(std::size_t back = 1) const;  // in upper case; 0 before the first letter
  Beginning without(std::size_t letters) const;
  void apply(const Step& step, std::size_t above);
  void dropPlural();
  void dropPast();

  Variant variant_;
  std::vector<Ending> endings_;
  Step second_, third_, fourth_;

  std::vector<char> buffer_;  // zeros for the tail of a short word, the word, and room for a few letters more
  std::size_t size_ = 0;      // of the word
  Tail tail_ = 0;
};

class FynStemPorter : public FynStemmerProtocol {
 public:
  explicit FynStemPorter(FynStemPorterEnglish::Variant variant = FynStemPorterEnglish::Variant::current);
  FynLocale locale() const override;
  VykMsg* setLanguageSystem(FynLanguageSystem& system) override { return engine_.canonizeSuffixes(system); }
  std::size_t minimumLength() const override { return 3; }
  VykMsg* stem(FynToken& token) override;

 private:
  FynStemPorterEnglish engine_;
};
