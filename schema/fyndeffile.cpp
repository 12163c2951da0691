/*
 * Cuts a text into physical lines and puts logical ones together from them. FynTextLines holds the
 * whole file and the position of the next line, so open comes before the first read, and readAll
 * starts where readLogicalLine stopped. Both pass a line through append, which drops the comment
 * and the trailing blanks, and then through takeContinuation, which therefore finds a continuation
 * character at the very end.
 */
#include "schema/fyndeffile.h"

#include <algorithm>

#include "platform/qostream.h"

namespace {

constexpr std::string_view blanks = " \t\n\v\r\f";

std::string_view stripLeft(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text;
}

}  // namespace

std::string_view FynTakeWord(std::string_view& text, std::string_view separators) {
  text.remove_prefix(std::min(text.find_first_not_of(separators), text.size()));
  const std::string_view word = text.substr(0, text.find_first_of(separators));
  text.remove_prefix(word.size());
  return word;
}

std::string_view FynUnquote(std::string_view text, char quote) {
  const bool quoted = text.size() >= 2 && text.front() == quote && text.back() == quote;
  return quoted ? text.substr(1, text.size() - 2) : text;
}

VykMsg* FynTextLines::read(const VykString& fileName) {
  if (VykMsg* message = qoReadFile(fileName.c_str(), text_)) return message;
  position_ = 0;
  std::replace(text_.begin(), text_.end(), '\0', ' ');
  return nullptr;
}

bool FynTextLines::next(std::string_view& line) {
  const std::string_view rest = std::string_view(text_).substr(position_);
  if (rest.empty()) return false;
  line = rest.substr(0, rest.find_first_of("\r\n"));
  const std::string_view end = rest.substr(line.size());
  // With "ab\r\ncd" the position goes from 0 to 4 and then to 6, as the last line has no end to
  // skip.
  position_ += line.size() + (end.starts_with("\r\n") ? 2 : end.empty() ? 0 : 1);
  return true;
}

void FynDefFile::append(std::string& text, std::string_view line) const {
  for (std::size_t at = line.find(comment_); comment_ && at != line.npos; at = line.find(comment_, at + 1)) {
    // An escaped comment character belongs to the text, and so does its backslash: "a\#b # c" is
    // cut behind "a\#b ".
    if (at > 0 && line[at - 1] == '\\') continue;
    line = line.substr(0, at);
    break;
  }
  text += line;
  // When only blanks are left, npos + 1 is 0 and the text becomes empty.
  text.resize(text.find_last_not_of(blanks) + 1);
}

bool FynDefFile::takeContinuation(std::string& text) const {
  if (!continuation_ || text.empty() || text.back() != continuation_) return false;
  // Behind a backslash, any other continuation character is plain text.
  if (continuation_ != '\\' && text.size() > 1 && text[text.size() - 2] == '\\') return false;
  text.pop_back();
  return true;
}

bool FynDefFile::readLogicalLine(std::string& line, int& lines) {
  line.clear();
  bool hasContent = false;
  for (std::string_view physical; lines_.next(physical);) {
    ++lines;
    append(line, hasContent ? physical : stripLeft(physical));
    if (line.empty()) continue;
    hasContent = true;
    if (!takeContinuation(line)) return true;
  }
  // A file that ends within a continued line still yields what was gathered.
  return !line.empty();
}

std::string FynDefFile::readAll() {
  std::string all;
  for (std::string_view physical; lines_.next(physical);) {
    append(all, physical);
    takeContinuation(all);
  }
  return all;
}
