// FynDocumentWords: the words of one document as its index has them, with the places where they stand in the
// text.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "documents/components/fyndatabaseinfo.h"
#include "documents/framework/fynviewablemixin.h"
#include "index/postings/fynpostinglist.h"

// Bytes, but for the line, which is the number of a line that is displayed, from 0 on; -1 in fields that are
// not.
struct FynTextPlace {
  std::int32_t line, fieldOffset, lineOffset, length;
};

class FynDocumentWords {
 public:
  enum Fields { indexedFields, allFields, displayedFields };
  struct Options {
    Fields fields = indexedFields;
    bool keepStopWords = false;
    bool displaysAll = false;  // every line counts as displayed
  };
  struct Word {
    std::string text;  // as the index has it
    FynPlace place;    // its location is a number that the parts of one compound word share
    FynTextPlace textPlace;
  };

  // Reads a document to its end.
  VykMsg* read(FynTextLinesMixin& lines, FynDatabaseInfo& database, const Options& options,
               FynInterrupt* interrupt);

  const std::vector<Word>& words() const { return words_; }

 private:
  // Lines of one field that follow one another are scanned as one text, as no word ends with a piece of a
  // line.
  struct Line {
    std::size_t start;
    std::int32_t number;
  };
  struct Field {
    std::int32_t position = 0, segment = 1;
    std::size_t length = 0;
  };
  VykMsg* scan(std::int32_t number, FynDatabaseInfo& database, const Options& options);

  std::vector<Word> words_;
  std::string text_;
  std::vector<Line> lines_;
  std::array<Field, 256> fields_;
};
