// FynStemRules: stems words by the rules of a text, so that a language needs no code of its own.
//
//   FynStems 1 4         the format, its version, the number of the language
//   words
//   OEIL YEUX            a stem, and words that have it whatever the steps say
//   step plurals
//   AUX AL 3             an ending, what it becomes ("-" for nothing), how many letters must stand before it
//   S - 3
//   step verbs
//   ...
//
// The steps work one after the other. Each changes the longest ending that has the letters before it, once.
// Rules are spelled as the words are: in capitals, and without accents where the character map takes them
// away.
//
// A search for the words of a stem looks among those that begin with all its letters but the last. So they
// must do that: ENCONTRAR and ENCUENTRA meet in ENCT.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class FynStemRules {
 public:
  // False when the text is no such rules; they are then as they were.
  bool read(std::string_view text);
  std::uint16_t language() const { return language_; }
  // The stem, until the next call. It costs a look at the last letters for each step, and no allocation.
  std::string_view stem(std::string_view word);

 private:
  struct Rule {
    std::size_t letters, least;  // of the ending, and before it
    std::string becomes;
  };
  // Endings by their letters, the last one first: a place has a number for each letter that may come next,
  // and the number of the rule for what has been read. 0 stands for none; the endings begin at place 1.
  struct Place {
    std::array<std::uint16_t, 32> next{};
    std::uint16_t rule = 0;
  };
  struct Step {
    std::vector<Place> places = std::vector<Place>(2);
    std::vector<Rule> rules = std::vector<Rule>(1);
  };

  bool readLine(std::string_view line);
  bool add(Step& step, std::string_view ending, std::string_view becomes, std::size_t least);
  const Rule* find(const Step& step, std::string_view word) const;

  std::uint16_t language_ = 0;
  std::array<std::uint8_t, 256> letters_{};  // the number of each letter, from 1, in the order of the text
  std::uint8_t letterCount_ = 0;
  Step words_;
  std::vector<Step> steps_;
  std::string word_;
};
