// FynThesaurusFile: what else a word may be called, from a text file that people write:
//
//   BOAT<tab>boat or barge
//   SHIP<tab>(ship or boat or
//   <tab>vessel)
//
// An entry begins with its word; lines that begin with a tab go on with it. Entries stand in the order of
// their words, by bytes, so that one is found in a few steps, however long the file is.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/vyktextfile.h"

class FynThesaurusFile {
 public:
  // Without regard to case, a to z count as A to Z, in the order of the entries too. Null, with a message,
  // when there is no such file.
  static std::unique_ptr<FynThesaurusFile> open(const VykString& name, bool ignoresCase);

  // What the entry says, with its line ends; false when the word has none.
  bool find(std::string_view word, std::string& text);

 private:
  FynThesaurusFile(VykPointer<VykTextFile> file, bool ignoresCase)
      : file_(std::move(file)), ignoresCase_(ignoresCase) {}
  // False at the end.
  bool nextLine(std::string& line);
  int compare(std::string_view word, std::string_view line) const;

  VykPointer<VykTextFile> file_;
  bool ignoresCase_;
};
