// FynGermanDictionary: the words that German compounds are made of, spelled as the language system leaves
// them. For each it may say how the word comes apart, or that it does not.
//
// The file is a storage file with one B-tree, "FynGermanDictionary". The first who opens it reads it as a
// whole and closes it again; what was read stays until the process ends. So databases keep no file open for
// it, and share a few megabytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory_resource>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/vykerror.h"

// What the dictionary says of a word, as it is stored:
//
//   u8 flags, u8 number of parts, and each part as u8 length and its bytes
class FynGermanDecomp {
 public:
  enum Flag : unsigned char { cracked = 1, empty = 2 };  // others make no difference

  // Anything but a whole record leaves open how the word comes apart.
  explicit FynGermanDecomp(std::string_view record = {});
  // Without parts, the record of a word that does not come apart.
  static std::string record(std::span<const std::string> parts);

  // Whether it is settled how the word comes apart, or that it does not.
  bool isCracked() const { return !record_.empty(); }
  bool hasParts() const { return record_.size() > 2; }
  // Adds the parts, and says whether there are any.
  bool appendTo(std::vector<std::string_view>& parts) const;

 private:
  std::string_view record_;  // empty where nothing is settled
};

class FynGermanDictionary {
 public:
  static constexpr std::size_t longestWord = 255;
  static constexpr std::size_t shortestPart = 3;

  struct Word {
    std::string_view text;
    FynGermanDecomp decomp;
    const Word* head = nullptr;  // the longest word with which this one begins
  };

  static VykMsg* open(const VykString& fileName, const FynGermanDictionary*& dictionary);
  // Makes a file of words and their records.
  static VykMsg* make(const VykString& fileName, const std::map<std::string, std::string>& words);

  // Null where there is none.
  const Word* find(std::string_view text) const;
  // The longest word, of at most so many letters, with which the text begins. Its `head` is the next one.
  const Word* findHead(std::string_view text, std::size_t mostLetters) const;
  // The one before it in their order.
  const Word* before(const Word& word) const { return &word == words_.data() ? nullptr : &word - 1; }

 private:
  // A place in the table of all words, which a word finds by its hash.
  struct Place {
    std::uint32_t check = 0;  // more of the hash: most texts that are no words fail here
    std::uint32_t word = 0;   // its number, from 1; 0 where the place is free
  };

  VykMsg* read(const VykString& fileName);
  void index();
  std::string_view keep(std::string_view text);
  const Word* find(std::string_view text, std::uint64_t hash) const;

  std::pmr::monotonic_buffer_resource texts_;
  std::vector<Word> words_;  // in the order of their bytes
  std::vector<Place> places_;
  int hashBits_ = 0;  // of a hash that do not count for the place
};
