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
  // What the last eight bytes of a word are as one number, the last byte on top: most words have none of the
  // endings, and one comparison shows it.
  using Tail = std::uint64_t;
  static constexpr std::size_t tailSize = sizeof(Tail);

  // Where a word has the ending, and enough letters before it, its last `drop` letters give way to `add`.
  struct Rule {
    constexpr Rule(std::string_view ending, std::size_t lettersBefore, std::size_t toDrop,
                   std::string_view toAdd = {})
        : size(ending.size()),
          letters(lettersBefore),
          drop(toDrop),
          add(toAdd),
          unused(8 * (tailSize - size)) {
      for (const char c : ending) tail = tail >> 8 | Tail{static_cast<unsigned char>(c)} << 56;
    }
    std::size_t size, letters, drop;
    std::string_view add;
    std::size_t unused;  // bits of a tail that do not belong to the ending
    Tail tail = 0;
  };
  static const Rule replacements[], derivations[], endings[];

  // All work on the word in `buffer_`.
  void stemWord();
  bool apply(const Rule& rule) { return ((tail_ ^ rule.tail) >> rule.unused) == 0 && replace(rule); }
  bool replace(const Rule& rule);
  bool applyFirst(std::span<const Rule> rules);
  void dropCluster();
  void dropParticiple();
  void dropVowels();
  void drop(std::size_t letters, std::string_view add = {});
  char last(std::size_t back = 1) const { return buffer_[buffer_.size() - back]; }
  std::string_view word() const { return std::string_view(buffer_).substr(tailSize); }

  FynCharMapLoader::Map map_;
  FynLanguageSystem* system_ = nullptr;
  std::string buffer_;  // zeros for the tail of a short word, and the word
  Tail tail_ = 0;
};
