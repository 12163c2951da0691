// FynTermMatcher: tells which words a term of a query stands for, when it stands for more than one.
//
// Words come in canonical form, as they are in the dictionary or in a text; numbers there have at least ten
// digits, and here they match without the zeros in front. The bounds keep the walk through the dictionary
// short.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "language/framework/fynlanguagesystem.h"

class FynTermMatcher {
 public:
  virtual ~FynTermMatcher() = default;

  virtual bool matches(std::string_view word) = 0;
  // All words that match have keys from `low` on. They begin with `low` when `high` is empty, and end with
  // `high` otherwise.
  virtual VykMsg* keyBounds(std::string& low, std::string& high) = 0;
};

// Words with the same stem.
class FynStemMatcher : public FynTermMatcher {
 public:
  FynStemMatcher(FynLanguageSystem& languageSystem, std::string_view word);

  bool matches(std::string_view word) override;
  VykMsg* keyBounds(std::string& low, std::string& high) override;

 private:
  std::string_view stemOf(std::string_view word);

  FynLanguageSystem& languageSystem_;
  FynToken token_;
  std::string stem_;
  std::size_t prefix_;  // so many letters of the stem stand at the beginning of all its words
};

// Words that are spelled like another: they share so many letters, pairs and triples of letters with it.
class FynSimilarityMatcher : public FynTermMatcher {
 public:
  // They share `threshold` percent of what there is, and the first `prefix` letters.
  FynSimilarityMatcher(FynLanguageSystem& languageSystem, std::string_view word, std::int32_t threshold,
                       std::int32_t prefix);

  bool matches(std::string_view word) override { return percentOf(word) >= 0; }
  VykMsg* keyBounds(std::string& low, std::string& high) override;
  // How much of it a word shares, or -1 when that is too little.
  std::int32_t percentOf(std::string_view word) const;

 private:
  FynLanguageSystem& languageSystem_;
  std::string word_;
  std::size_t prefix_;
  std::int32_t best_, least_;
  std::array<std::uint8_t, 256> letters_{};  // how often each stands in the word
};

// A gap in a pattern, and the letters behind it.
struct FynPatternSegment {
  static constexpr std::int32_t unbounded = 999;

  std::int32_t prefix;  // of the first one: how many bytes of the pattern's text stand before the gap
  std::int32_t minimum, maximum;
  std::string text;
};

class FynWildcardMatcher : public FynTermMatcher {
 public:
  FynWildcardMatcher(FynLanguageSystem& languageSystem, std::string_view text,
                     std::vector<FynPatternSegment> segments);

  bool matches(std::string_view word) override;
  VykMsg* keyBounds(std::string& low, std::string& high) override;

 private:
  FynLanguageSystem& languageSystem_;
  std::string prefix_;
  std::vector<FynPatternSegment> segments_;
  bool isNumber_;
};

// Words between two others, in the order of the dictionary. Without one of them there is no bound on that
// side. When both are numbers, only numbers match.
class FynKeyRangeMatcher : public FynTermMatcher {
 public:
  struct Bound {
    std::string text;
    bool isInside = true;
  };
  FynKeyRangeMatcher(FynLanguageSystem& languageSystem, const Bound& low, const Bound& high);

  bool matches(std::string_view word) override;
  VykMsg* keyBounds(std::string& low, std::string& high) override;

 private:
  FynLanguageSystem& languageSystem_;
  Bound low_, high_;
  std::string lowKey_, highKey_, key_;
  bool areNumbers_;
};
