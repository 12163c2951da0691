// FynDefFile: reads the text configuration files.
//
// A logical line is a physical one without its comment and the blanks around it; empty ones are passed over.
// A line that ends in the continuation character goes on with the next, which keeps its leading blanks.
#pragma once

#include <string>
#include <string_view>

#include "platform/vykerror.h"
#include "platform/vykstring.h"

// The next word, without the separators before it; the text begins behind it afterwards. Empty when there is
// none.
std::string_view FynTakeWord(std::string_view& text, std::string_view separators = " \t\r\n");
// Without the quotes that stand at both ends.
std::string_view FynUnquote(std::string_view text, char quote = '"');

// A text cut into physical lines: LF, CR or CR LF ends one. Zero bytes read as blanks.
class FynTextLines {
 public:
  // Reads the whole file; it must be a regular one.
  VykMsg* read(const VykString& fileName);
  // The next line without its end; false when there is none.
  bool next(std::string_view& line);

 private:
  std::string text_;
  std::size_t position_ = 0;
};

class FynDefFile {
 public:
  explicit FynDefFile(const VykString& name, char comment = '#', char continuation = '\\')
      : name_(name), comment_(comment), continuation_(continuation) {}

  const VykString& name() const { return name_; }
  VykMsg* open() { return lines_.read(name_); }
  // The next logical line; false at the end. `lines` grows by the physical lines that were read.
  bool readLogicalLine(std::string& line, int& lines);
  // The rest of the file as one text: its lines joined without a separator, each with its leading blanks.
  std::string readAll();

 private:
  // Adds a physical line without its comment. No blanks stay at the end of the text.
  void append(std::string& text, std::string_view line) const;
  // Takes a continuation character off the end of the text.
  bool takeContinuation(std::string& text) const;

  VykString name_;
  char comment_, continuation_;
  FynTextLines lines_;
};
