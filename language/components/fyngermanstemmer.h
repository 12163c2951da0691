// FynGermanStemmer: the German stemmer. It takes inflections and derivations off in six steps, each guarded
// by the length of the word and by how often a consonant follows a vowel before the ending.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "language/framework/fynlanguagesystem.h"

// Stems one word at a time. Its endings and vowels pass through the language system once and are then spelled
// as the words.
class FynStemPorterGerman {
 public:
  FynStemPorterGerman();

  // On a failure all stays as it was.
  VykMsg* canonizeSuffixes(FynLanguageSystem& system);
  // The stem, a beginning of the word.
  std::string_view stem(std::string_view word);

 private:
  enum Ending {
    ALE,
    ARE,
    BAR,
    EIER,
    END,
    ERE,
    ERN,
    GEN,
    ICHE,
    IG,
    IGE,
    IGEN,
    INE,
    IONS,
    ISCHE,
    IVE,
    KEIT,
    LE,
    LICH,
    NDE,
    NET,
    RTE,
    TE,
    TION,
    TZ,
    UER,
    UNGEN,
    UNGS,
    WEISE,
    endingCount
  };

  bool ends(std::initializer_list<Ending> endings) const;
  char last(std::size_t back = 1) const;  // in upper case
  std::size_t measureWithout(std::size_t letters) const;
  void drop(std::size_t letters) { word_.remove_suffix(letters); }

  void dropGenitive();
  void dropPluralAndCase();
  void dropFinalE();
  void dropDerivations();

  std::array<std::string, endingCount> endings_;
  std::string vowels_ = "EAIUO";
  std::string_view word_;
  std::vector<std::uint32_t> measures_;  // for each length of the word's beginning
};

class FynGermanStemmer : public FynStemmerProtocol {
 public:
  FynGermanStemmer();
  FynLocale locale() const override;
  VykMsg* setLanguageSystem(FynLanguageSystem& system) override { return engine_.canonizeSuffixes(system); }
  std::size_t minimumLength() const override { return 4; }
  VykMsg* stem(FynToken& token) override;

 private:
  FynStemPorterGerman engine_;
};
