// FynWordTable: the words that are being indexed and where they stand, in memory, as they come from the text.
//
// A word is found by a hash of its first 16 bytes. Behind it stand its postings in the order in which they
// came, each as its difference from the one before: 1 to 3 bytes for most. Everything lies in one block of
// memory, which grows up to what was asked for and is used again for the next run.
//
//   table.add(word, hash, posting) ...    until it is full, or the text ends
//   table.sort()                          makes each word's key
//   table.nextWord() ...                  hands the words on, and empties the table
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "index/fynarrivedpostings.h"
#include "index/fynnotedposting.h"
#include "index/fynwordsource.h"
#include "language/framework/fynlanguagesystem.h"
#include "language/framework/fynwordhead.h"

class FynWordTable final : public FynWordSource {
 public:
  // What is less can't hold a text's words; `created` then answers false, and where there is no memory.
  static constexpr std::size_t leastMemory = 32 * 1024;

  FynWordTable(FynLanguageSystem& languageSystem, std::size_t memory);
  bool created() const { return memory_ != nullptr; }

  static std::uint32_t hashOf(const FynTextBuffer& word);
  // Brings near what `add` will need for words with these hashes.
  void expect(std::span<const std::uint32_t> hashes) const;
  // Notes a posting of a word; a score below 0 stands for one to be removed. False when the table is full:
  // then nothing has changed.
  bool add(const FynTextBuffer& word, std::uint32_t hash, const posting& found);
  // The same for a list that belongs to no word.
  bool add(std::uint8_t list, const posting& found);
  std::size_t wordCount() const { return wordCount_; }

  // Ends the adding.
  VykMsg* sort();
  // Those of the words, each once, in order.
  std::vector<std::string> keys() const;
  VykMsg* nextWord() override;
  VykMsg* next(const posting*& found) override;

 private:
  struct Word;
  struct Slot {
    std::uint32_t hash, word;  // where the word lies in memory; 0 for a free slot
  };
  struct SortedWord {
    std::uint64_t keyHead;  // the first 8 bytes, as a number
    std::uint32_t key, word;
  };

  Word& wordAt(std::uint32_t place) const;
  std::uint32_t placeOf(const Word& word) const;
  std::string_view textOf(const Word& word) const;
  std::string_view keyAt(std::uint32_t place) const;

  bool growMemory();
  // Whether there is, or can be made, room for so many bytes.
  bool hasRoom(std::size_t size);
  // There must be room.
  std::uint32_t take(std::size_t size);
  // A word that is not there yet joins the table; null when there is no room.
  Word* find(const FynTextBuffer& text, std::uint32_t hash);
  Word& newWord(const FynWordHead& head, std::string_view text);
  bool growSlots();
  bool append(Word& word, const posting& found);
  void copyBehind(Word& word, std::span<const unsigned char> bytes);

  void clear();
  // Adds what was noted behind the word to `arrived_`.
  void handOn(const Word& word);

  FynLanguageSystem& languageSystem_;
  struct Free {
    void operator()(unsigned char* memory) const { std::free(memory); }
  };
  std::unique_ptr<unsigned char[], Free> memory_;
  const std::size_t limit_;
  std::size_t size_ = 0, used_ = 0;
  std::size_t reserved_ = 0;          // for the slots, and for what `sort` will need
  const std::uint32_t mostPostings_;  // of a word: they must find room when they are handed on
  std::size_t wordCount_ = 0;
  std::vector<Slot> slots_;                 // at most half of them taken; their number is a power of two
  std::array<std::uint32_t, 256> lists_{};  // those of no word; 0 where there is none
  std::string keys_;                        // each behind its length
  std::vector<SortedWord> sorted_;
  std::size_t nextWord_ = 0;

  // The word that is being handed on: its postings as they were noted, and as they go on.
  std::vector<unsigned char> bytes_;
  FynArrivedPostings arrived_;
};
