#include "engine/fynthesaurusfile.h"

#include <cstdint>

#include "platform/fynerrorhandler.h"
#include "platform/qostring.h"
#include "resources/vyk.h"

namespace {

constexpr char separator = '\t';
constexpr std::size_t bufferSize = 4096, lookBehind = 256;

}  // namespace

std::unique_ptr<FynThesaurusFile> FynThesaurusFile::open(const VykString& name, bool ignoresCase) {
  VykPointer<VykTextFile> file;
  if (VykTextFileOpenRead(name.c_str(), file, bufferSize, lookBehind)) {
    sMessage(fynInternal, 1583, name);
    return nullptr;
  }
  return std::unique_ptr<FynThesaurusFile>(new FynThesaurusFile(std::move(file), ignoresCase));
}

bool FynThesaurusFile::nextLine(std::string& line) {
  line.clear();
  char piece[256];
  std::size_t length = 0;
  while (line.empty() || line.back() != '\n') {
    if (VykMsg* cause = file_->getLine(piece, sizeof piece, length)) {
      if (cause->errorCode() != VYK_EOF) VykReportTrouble(cause);
      break;
    }
    line.append(piece, length);
  }
  return !line.empty();
}

int FynThesaurusFile::compare(std::string_view word, std::string_view line) const {
  const std::string one(word), other(line.substr(0, line.find_first_of("\t\n")));
  const auto* a = reinterpret_cast<const unsigned char*>(one.c_str());
  const auto* b = reinterpret_cast<const unsigned char*>(other.c_str());
  return ignoresCase_ ? qoStrICmp(a, b) : qoStrCmp(a, b);
}

bool FynThesaurusFile::find(std::string_view word, std::string& text) {
  text.clear();
  // If there is an entry, it begins in [low, high). A line begins at `low`, and its word isn't behind this
  // one.
  std::int64_t low = 0, high = file_->knownLength().value();
  std::string line;
  while (high - low > 1) {
    const std::int64_t middle = low + (high - low) / 2;
    file_->seekSet(middle - 1);
    nextLine(line);  // the rest of the one before
    std::int64_t start = 0;
    bool isLine = false;
    do {
      start = file_->tell().value();
      isLine = start < high && nextLine(line);
    } while (isLine && line[0] == separator);
    if (isLine && compare(word, line) >= 0) {
      low = start;
    } else {
      high = middle;
    }
  }
  file_->seekSet(low);
  if (!nextLine(line) || compare(word, line) != 0) return false;
  do {
    const std::size_t end = line.find(separator);
    if (end != std::string::npos) text.append(line, end + 1);
  } while (nextLine(line) && line[0] == separator);
  return true;
}
