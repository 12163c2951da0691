// FynStemItalian: the Italian stemmer. It takes a word's endings off in fixed steps, each guarded by how
// often a consonant follows a vowel before the ending, so that nouns and adjectives meet in one stem.
//
// Stored: u32 256, then the byte that each byte becomes before its word is stemmed.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "language/framework/fyncanonizerstd8bit.h"
#include "language/framework/fynlanguagesystem.h"

class FynStemItalian : public FynStemmerProtocol {
 public:
  FynStemItalian();
  FynLocale locale() const override;
  // The definition may name a character map, or "backward_compatibility" for texts of code page 437.
  // Otherwise letters become capitals.
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  VykMsg* setLanguageSystem(FynLanguageSystem& system) override;
  std::size_t minimumLength() const override { return 3; }
  VykMsg* stem(FynToken& token) override;

 protected:
  std::size_t dataSize() const override { return 4 + map_.size(); }
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  // Where a word has the ending, and enough letters before it, its last `drop` letters give way to `add`.
  struct Rule {
    std::string_view ending;
    std::size_t letters;
    std::size_t drop;
    std::string_view add = {};
  };
  static const Rule replacements[], derivations[], endings[];

  // All work on `word_`.
  void stemWord();
  bool apply(const Rule& rule);
  bool applyFirst(std::span<const Rule> rules);
  void dropCluster();
  void dropParticiple();
  void dropVowels();
  void drop(std::size_t letters) { word_.resize(word_.size() - letters); }
  char last(std::size_t back = 1) const { return back <= word_.size() ? word_[word_.size() - back] : '\0'; }

  FynCharMapLoader::Map map_;
  FynLanguageSystem* system_ = nullptr;
  std::string word_;
};
