// FynDocumentWords: goes through the words of one document as its index has them, and keeps those that
// somebody wants, with the places where they stand in the text.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "documents/components/fyndatabaseinfo.h"
#include "documents/framework/fynviewablemixin.h"
#include "index/postings/fynpostinglist.h"
#include "language/framework/fynlanguagesystem.h"

// Bytes, but for the line, which is the number of a line that is displayed, from 0 on; -1 in fields that are
// not.
struct FynTextPlace {
  std::int32_t line, fieldOffset, lineOffset, length;
};

class FynDocumentWords {
 public:
  enum Fields : std::int32_t { indexedFields, allFields, displayedFields };
  struct Options {
    Fields fields = indexedFields;
    bool keepStopWords = false;
    bool displaysAll = false;  // every line counts as displayed
    bool operator==(const Options&) const = default;
  };
  struct Word {
    std::string text;  // as the index has it
    FynPlace place;    // its location is a number that the parts of one compound word share
    FynTextPlace textPlace;
  };

  // Is asked about each word, in the order of the text.
  enum Choice { pass, keep, stop };
  using Choose = std::function<Choice(std::string_view word)>;

  FynDocumentWords(FynDatabaseInfo& database, const Options& options, Choose choose);

  // Reads a document to its end, or until it is told to stop.
  VykMsg* read(FynTextLinesMixin& lines, FynInterrupt* interrupt);

  const std::vector<Word>& words() const { return words_; }
  // How many words the document has in all.
  std::int32_t total() const { return total_; }

 private:
  struct Line {
    std::size_t start;  // in its field
    std::int32_t number;
  };
  struct Field {
    std::int32_t position = 0, segment = 1;
    std::size_t length = 0;  // of what has been scanned
  };

  VykMsg* addLine(std::int32_t field, std::int32_t number, std::string_view line);
  // What stands behind the last word stays for the next time, unless the text is whole.
  VykMsg* scan(std::int32_t number, bool isWhole);
  bool takeWord(std::int32_t number, const FynToken& token, const Line& line);

  FynDatabaseInfo& database_;
  const Options options_;
  const Choose choose_;
  unsigned scanFlags_ = 0;
  std::vector<Word> words_;
  std::int32_t total_ = 0, location_ = 0;
  bool isStopped_ = false;
  std::array<Field, 256> fields_;
  // Lines of one field that follow one another are one text, as no word ends with a piece of a line.
  FynTextBuffer text_;
  std::vector<Line> lines_;
  std::int32_t scannedAt_ = 0;  // the length at which the text is scanned next
  FynTokenList tokens_{125};
};
