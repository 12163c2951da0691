// FynThesaurusFile: what else a word may be called, from a text file that people write:
//
//   BOAT<tab>boat or barge
//   SHIP<tab>(ship or boat or
//   <tab>vessel)
//
// An entry begins with its word, however that is written; lines that begin with a tab go on with it.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

#include "language/framework/fynlanguagesystem.h"
#include "schema/fyndeffile.h"

class FynThesaurusFile {
 public:
  // Null, with a message, when there is no such file. The language system must outlive it.
  static std::unique_ptr<FynThesaurusFile> open(const VykString& name, FynLanguageSystem& languageSystem);

  // What the entry of a word in canonical form says, with its line ends; false when the word has none. The
  // first call goes through the whole file.
  bool find(std::string_view word, std::string& text);

 private:
  using Entries = std::unordered_map<VykString, std::string>;

  explicit FynThesaurusFile(FynLanguageSystem& languageSystem) : languageSystem_(languageSystem) {}
  Entries entriesIn(FynTextLines lines) const;

  FynLanguageSystem& languageSystem_;
  FynTextLines lines_;  // until they have become entries
  Entries entries_;     // by their words in canonical form, without regard to case
};
