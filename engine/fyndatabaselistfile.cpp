/*
 * Turns the text of a database list into entries and back. Reading skips blank lines and comments,
 * takes up to three fields off each other line, and tells the client of a line with an unclosed
 * quote before going on. Writing quotes just the fields that would not survive bare. Both ask the
 * same function for the quote character, so a written list reads back under the same setting.
 */
#include "engine/fyndatabaselistfile.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>

#include "platform/fynhost.h"
#include "platform/qostream.h"
#include "schema/fyndeffile.h"

namespace {

char quoteCharacter() {
  const VykString text = FynSystemString(listQuoteLine);
  return text.empty() ? '"' : text[0];
}

bool isSpace(char c) {
  return c == ' ' || c == '\t' || c == '\v' || c == '\f' || c == '\r' || c == '\n';
}
bool isControl(char c) {
  return static_cast<unsigned char>(c) < ' ' || c == '\x7f';
}

std::string_view withoutLeadingSpace(std::string_view text) {
  text.remove_prefix(static_cast<std::size_t>(std::ranges::find_if_not(text, isSpace) - text.begin()));
  return text;
}

// Takes one field off the front of the line; false when a quote is not closed.
bool takeField(std::string_view& line, char quote, std::string& field) {
  // On success the line is left right behind the field, so calls in a row yield the fields in
  // turn. At the end of the line the field is empty and the result still true, which is how a
  // missing path or definition file passes.
  field.clear();
  line = withoutLeadingSpace(line);
  if (line.empty() || line[0] != quote) {
    const auto end = static_cast<std::size_t>(std::ranges::find_if(line, isSpace) - line.begin());
    // Control characters are dropped from a bare field but kept in a quoted one, which is why
    // needsQuotes asks for quotes around them.
    std::ranges::remove_copy_if(line.substr(0, end), std::back_inserter(field), isControl);
    line.remove_prefix(end);
    return true;
  }
  for (std::size_t i = 1; i < line.size(); ++i) {
    if (line[i] == quote) {
      const bool isDoubled = i + 1 < line.size() && line[i + 1] == quote;
      if (!isDoubled) {
        line.remove_prefix(i + 1);
        return true;
      }
      // Steps over the first of two quotes so that the second is added once: "a""b" gives a"b.
      ++i;
    }
    field += line[i];
  }
  return false;
}

bool needsQuotes(std::string_view field, char quote) {
  // A bare empty field would vanish and shift the next one into its place; a bare # at the front
  // of a name would turn the line into a comment.
  return field.empty() || field[0] == '#' || std::ranges::any_of(field, [quote](char c) {
           return c == quote || isSpace(c) || isControl(c) || static_cast<unsigned char>(c) > '~';
         });
}

void putField(std::string& line, std::string_view field, char quote) {
  if (!needsQuotes(field, quote)) {
    line += field;
    return;
  }
  line += quote;
  for (const char c : field) line.append(c == quote ? 2 : 1, c);
  line += quote;
}

}  // namespace

VykMsg* FynReadDatabaseList(const VykString& file, const FynErrorHandler& client,
                            std::vector<FynDatabaseListEntry>& entries) {
  entries.clear();
  if (VykFileExists(file.c_str())) return nullptr;
  FynTextLines lines;
  if (VykMsg* message = lines.read(file)) return message;

  const char quote = quoteCharacter();
  for (std::string_view line; lines.next(line);) {
    std::string_view rest = withoutLeadingSpace(line);
    if (rest.empty() || rest[0] == '#') continue;
    std::string name, path, definitionFile;
    if (takeField(rest, quote, name) && takeField(rest, quote, path) &&
        takeField(rest, quote, definitionFile)) {
      // A name alone, such as letters, gives the path letters too.
      entries.push_back({VykString(name), VykString(path.empty() ? name : path), VykString(definitionFile)});
    } else {
      client.internal(1417, line);
    }
  }
  return nullptr;
}

VykMsg* FynWriteDatabaseList(const VykString& file, const std::vector<FynDatabaseListEntry>& entries) {
  const char quote = quoteCharacter();
  std::string text;
  for (const FynDatabaseListEntry& entry : entries) {
    putField(text, entry.name, quote);
    text += '\t';
    // An empty path is written as two quotes, so a definition file behind it stays the third
    // field.
    putField(text, entry.path, quote);
    if (!entry.definitionFile.empty()) {
      text += '\t';
      putField(text, entry.definitionFile, quote);
    }
    text += '\n';
  }
  return qoReplaceFile(file.c_str(), text);
}
