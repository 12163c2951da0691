// FynDictionaryCursor: where an application stands among the words of a database. It remembers the next word
// and not a place, so neither searches nor the commits of others move it.
#pragma once

#include <cstdint>
#include <string>

#include "database/idb.h"

// Whether the user may know of a word: it stands in a field that he may search. The value is that of the
// index.
VykMsg* FynMayFindWord(iDB& database, std::string_view value, bool& mayFind);

class FynDictionaryCursor {
 public:
  struct Word {
    std::string key;  // empty behind the last word
    std::int32_t count = 0;
  };

  // The next word; the cursor stays. All of these need a transaction.
  VykMsg* current(iDB& database, Word& word);
  // Moves on to a word that the user may know of.
  VykMsg* passHidden(iDB& database);
  // The number of words before it.
  VykMsg* tell(iDB& database, std::uint32_t& position);
  VykMsg* moveTo(iDB& database, std::uint32_t position);
  // To the word, or the one that would follow it.
  void moveTo(std::string key) { key_ = std::move(key), isAtEnd_ = false; }
  void moveBehind(const Word& word) { moveTo(word.key + '\0'); }

 private:
  std::string key_;
  bool isAtEnd_ = false;
};
