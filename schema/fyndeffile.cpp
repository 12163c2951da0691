#include "schema/fyndeffile.h"

#include <algorithm>
#include <memory>

#include "platform/w32file.h"

namespace {

constexpr std::string_view blanks = " \t\n\v\r\f";

std::string_view stripLeft(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text;
}

}  // namespace

VykMsg* FynTextLines::read(const VykString& fileName) {
  std::unique_ptr<VykAbsBinaryFile> file;
  VykFileOffset length;
  if (VykMsg* message = VykBinaryFileOpenRead(fileName.c_str(), file)) return message;
  if (VykMsg* message = file->getLength(length)) return message;
  text_.resize(length.magnitude());
  position_ = 0;
  std::size_t got = 0;
  if (VykMsg* message = file->readUpTo(0, text_.data(), text_.size(), got)) return message;
  text_.resize(got);
  std::replace(text_.begin(), text_.end(), '\0', ' ');
  return nullptr;
}

bool FynTextLines::next(std::string_view& line, bool& ended) {
  if (atEnd()) return false;
  const std::string_view rest = std::string_view(text_).substr(position_);
  const std::size_t length = std::min(rest.find_first_of("\r\n"), rest.size());
  line = rest.substr(0, length);
  ended = length < rest.size();
  position_ += length + (ended ? 1 : 0) + (rest.substr(length).starts_with("\r\n") ? 1 : 0);
  return true;
}

std::string_view FynDefFile::bare(std::string_view line) const {
  for (std::size_t at = line.find(comment_); comment_ && at != line.npos; at = line.find(comment_, at + 1)) {
    if (at > 0 && line[at - 1] == '\\') continue;
    line = line.substr(0, at);
    break;
  }
  return line.substr(0, line.find_last_not_of(blanks) + 1);
}

bool FynDefFile::takeContinuation(std::string& text) const {
  if (!continuation_ || text.empty() || text.back() != continuation_) return false;
  if (continuation_ != '\\' && text.size() > 1 && text[text.size() - 2] == '\\') return false;
  text.pop_back();
  return true;
}

bool FynDefFile::readLogicalLine(std::string& line, int& lines) {
  line.clear();
  bool hasContent = false, ended = false;
  for (std::string_view physical; lines_.next(physical, ended);) {
    ++lines;
    const std::string_view text = bare(physical);
    line += hasContent ? text : stripLeft(text);
    if (line.empty()) continue;
    hasContent = true;
    if (!takeContinuation(line)) return true;
  }
  return !line.empty();
}

std::string FynDefFile::readAll() {
  std::string all;
  bool ended = false;
  for (std::string_view physical; lines_.next(physical, ended);) {
    all += bare(physical);
    takeContinuation(all);
  }
  return all;
}
