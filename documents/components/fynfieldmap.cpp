/*
 * Turns a text file into pairs of number and field name, and finds names among them. `load` takes
 * line after line from `nextLine` and splits off two words of each with `takeWord`; a line without
 * even a line end in it means that the file is over.
 */
#include "documents/components/fynfieldmap.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>

#include "platform/vyktextfile.h"
#include "resources/readers.h"

namespace {

constexpr std::string_view separators = " \t\r\n,";

// Whole, however long it is; empty at the end of the file.
VykMsg* nextLine(VykTextFile& file, std::string& line) {
  line.clear();
  // A long line comes in several pieces, joined until one brings the line end. What was joined
  // before the file ended is still given.
  while (!line.ends_with('\n')) {
    char piece[256];
    std::size_t length = 0;
    if (VykMsg* cause = file.getLine(piece, sizeof piece, length)) {
      return cause->errorCode() == VYK_EOF ? nullptr : cause;
    }
    line.append(piece, length);
  }
  return nullptr;
}

std::string_view takeWord(std::string_view& text) {
  const std::string_view word = text.substr(0, text.find_first_of(separators));
  text.remove_prefix(word.size());
  // With no further word the search gives npos, which `min` turns into all that is left. From "7,
  // body\n" the word is "7" and "body\n" remains.
  text.remove_prefix(std::min(text.find_first_not_of(separators), text.size()));
  return word;
}

}  // namespace

VykMsg* FynFieldMap::load(const VykString& fileName) {
  constexpr std::size_t bufferSize = 1024, lookBehind = 512;
  // A failure further down keeps the pairs read until then, but none of an earlier load.
  entries.clear();
  VykPointer<VykTextFile> file;
  if (VykMsg* cause = VykTextFileOpenRead(fileName.c_str(), file, bufferSize, lookBehind)) return cause;
  std::string line;
  for (int number = 1;; ++number) {
    if (VykMsg* cause = nextLine(*file, line)) return cause;
    if (line.empty()) return nullptr;
    if (line[0] == '\n' || line[0] == '#') continue;

    std::string_view rest = line;
    const std::string_view digits = takeWord(rest), name = takeWord(rest);
    const std::string_view shown = std::string_view(line).substr(0, line.find('\n'));
    std::uint32_t id = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), id);
    // `from_chars` leaves the 0 for a word that doesn't begin with a digit or doesn't fit into 32
    // bits, so this refuses both, and a written 0.
    if (id == 0) return VykError(READERS_URECMAP_FIELDID, number, fileName, shown);
    if (name.empty()) return VykError(READERS_URECMAP_FIELDNAME, number, fileName, shown);
    entries.emplace_back(id, name);
  }
}

VykString FynFieldMap::nameForId(std::uint32_t id) const {
  const auto found =
      std::find_if(entries.begin(), entries.end(), [&](const auto& entry) { return entry.first == id; });
  return found == entries.end() ? VykString() : found->second;
}
