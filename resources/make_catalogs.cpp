// Turns the message tables of this folder into what the library carries. Runs on the building machine only.
//
//   make_catalogs catalog <table> <header> <source>     constants and the catalog image of one family
//   make_catalogs internal <table> <err_msgs> <source>  texts and arguments of the numbered internal messages
//
// A catalog table begins with "family <name> <lowest code>"; each further line is a message:
//   0x40010 VYK_EOF "Unexpected end-of-file in file %1"
// The internal table has a line for each number with the kinds of its arguments ('s' text, 'n' number, '-'
// none):
//   4102 s "Cannot open the target file %s"
// Texts use the escapes \n, \t, \", \\ and \xF6 for a byte that is no ASCII. A line that begins with '#' is a
// comment.
#include <cctype>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <set>
#include <sstream>
#include <string>
#include <vector>

namespace {

struct Message {
  std::uint32_t code;
  std::string symbol;  // the kinds of the arguments, in the internal table
  std::string text;
  std::size_t line;
};

[[noreturn]] void fail(const std::string& file, std::size_t line, const std::string& why) {
  std::cerr << file << ":" << line << ": " << why << "\n";
  std::exit(1);
}

std::uint32_t numberOf(const std::string& word, int base, const std::string& file, std::size_t line) {
  char* end = nullptr;
  const unsigned long number = std::strtoul(word.c_str(), &end, base);
  if (word.empty() || *end != '\0') fail(file, line, "\"" + word + "\" is no number");
  return static_cast<std::uint32_t>(number);
}

std::string quotedText(const std::string& line, const std::string& file, std::size_t number) {
  const std::size_t open = line.find('"');
  if (open == std::string::npos) fail(file, number, "no text in double quotes");
  std::string text;
  for (std::size_t i = open + 1; i < line.size(); ++i) {
    if (line[i] == '"') return text;
    if (line[i] != '\\') {
      text += line[i];
      continue;
    }
    const char escaped = ++i < line.size() ? line[i] : '\0';
    if (escaped == 'n') {
      text += '\n';
    } else if (escaped == 't') {
      text += '\t';
    } else if (escaped == 'x' && i + 2 < line.size()) {
      text += static_cast<char>(numberOf(line.substr(i + 1, 2), 16, file, number));
      i += 2;
    } else if (escaped == '"' || escaped == '\\') {
      text += escaped;
    } else {
      fail(file, number, "unknown escape");
    }
  }
  fail(file, number, "the text has no closing quote");
}

// Reads the messages; `family` receives the words of the line that begins with "family", when there is one.
std::vector<Message> readTable(const std::string& file, std::string& family, std::uint32_t& lowest) {
  std::ifstream in(file);
  if (!in) fail(file, 0, "cannot be read");
  std::vector<Message> messages;
  std::set<std::uint32_t> codes;
  std::set<std::string> symbols;
  std::string line;
  for (std::size_t number = 1; std::getline(in, line); ++number) {
    if (line.empty() || line[0] == '#') continue;
    std::istringstream words(line);
    std::string first, second;
    words >> first >> second;
    if (first == "family") {
      std::string code;
      words >> code;
      family = second;
      lowest = numberOf(code, 0, file, number);
      continue;
    }
    Message message{numberOf(first, 0, file, number), second, quotedText(line, file, number), number};
    if (!codes.insert(message.code).second) fail(file, number, "the code is taken");
    if (!family.empty()) {
      if (second[0] == '"') fail(file, number, "no symbol");
      if (!symbols.insert(message.symbol).second) fail(file, number, "the symbol is taken");
      if (message.code < lowest || message.code > lowest + 0xFFF) fail(file, number, "outside the family");
      if (message.text.size() > 511) fail(file, number, "the text is longer than a reader takes");
    }
    messages.push_back(std::move(message));
  }
  return messages;
}

void putU32(std::string& out, std::size_t value) {
  for (int shift = 0; shift < 32; shift += 8) out += static_cast<char>(value >> shift & 0xFF);
}

// The stored catalog: all numbers little-endian.
//   0   0xF1 'H' 'Z' 'K', 0, lowest code, highest code, count, size of the whole
//   24  count pairs {code, offset of the entry}
//   ..  entries: text, 0, symbol, 0
std::string catalogImage(const std::vector<Message>& messages, std::uint32_t lowest) {
  std::string entries, table;
  for (const Message& message : messages) {
    putU32(table, message.code);
    putU32(table, 24 + 8 * messages.size() + entries.size());
    entries += message.text + '\0' + message.symbol + '\0';
  }
  std::string image = "\xF1HZK";
  putU32(image, 0);
  putU32(image, lowest);
  putU32(image, lowest + 0xFFF);
  putU32(image, messages.size());
  putU32(image, 24 + table.size() + entries.size());
  return image + table + entries;
}

void writeCatalog(const std::string& table, const std::string& header, const std::string& source) {
  std::string family;
  std::uint32_t lowest = 0;
  const std::vector<Message> messages = readTable(table, family, lowest);
  if (family.empty()) fail(table, 1, "no family");

  std::ofstream constants(header);
  constants << "#pragma once\n#include <cstdint>\n\n";
  for (const Message& message : messages) {
    constants << "inline constexpr std::int32_t " << message.symbol << " = 0x" << std::hex << message.code
              << ";\n";
  }

  std::string title = family;
  title[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(title[0])));
  std::ofstream image(source);
  image << "#include \"resources/catalogs.h\"\n\nstatic const unsigned char bytes[] = {";
  int column = 0;
  for (const char byte : catalogImage(messages, lowest)) {
    image << (column++ % 24 == 0 ? "\n" : "") << static_cast<int>(static_cast<unsigned char>(byte)) << ",";
  }
  image << "};\n\nconst FynCatalogImage fynCatalog" << title << " = {\"" << family << "\", bytes};\n";
  if (!constants.flush() || !image.flush()) fail(source, 0, "cannot be written");
}

// The kinds of the printf places of a text, in their order: 's' for %s, 'n' for %ld; '?' for any other.
std::string placesOf(const std::string& text) {
  std::string kinds;
  for (std::size_t at = text.find('%'); at != std::string::npos; at = text.find('%', at + 1)) {
    kinds += text.compare(at, 2, "%s") == 0 ? 's' : text.compare(at, 3, "%ld") == 0 ? 'n' : '?';
  }
  return kinds.empty() ? "-" : kinds;
}

// A line of the file is a number, a blank and the text, whose line end belongs to the message.
void writeInternal(const std::string& table, const std::string& errMsgs, const std::string& source) {
  std::string family;
  std::uint32_t lowest = 0;
  std::ofstream texts(errMsgs), kinds(source);
  kinds << "#include \"resources/catalogs.h\"\n\nstatic const FynInternalMessage messages[] = {\n";
  for (const Message& message : readTable(table, family, lowest)) {
    const std::string line = std::to_string(message.code) + " " + message.text + "\n";
    if (placesOf(message.text) != message.symbol)
      fail(table, message.line, "the places do not fit the arguments");
    if (line.size() > 255) fail(table, message.line, "the line is longer than a reader takes");
    texts << line;
    kinds << "{" << message.code << ", \"" << (message.symbol == "-" ? "" : message.symbol) << "\"},\n";
  }
  kinds << "};\n\nconst std::span<const FynInternalMessage> fynInternalMessages = messages;\n";
  if (!texts.flush() || !kinds.flush()) fail(source, 0, "cannot be written");
}

}  // namespace

int main(int argc, char** argv) {
  const std::string mode = argc > 1 ? argv[1] : "";
  if (mode == "catalog" && argc == 5) {
    writeCatalog(argv[2], argv[3], argv[4]);
  } else if (mode == "internal" && argc == 5) {
    writeInternal(argv[2], argv[3], argv[4]);
  } else {
    std::cerr
        << "usage: make_catalogs catalog <table> <header> <source> | internal <table> <err_msgs> <source>\n";
    return 1;
  }
  return 0;
}
