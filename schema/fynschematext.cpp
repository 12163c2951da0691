// The text form of schema elements, in which people write configuration.
//
//   @nil   42   word   "any text"   <0A FF>          nil, number, text, text, bytes
//   ( a b )   [ a b ]                                list, vector
//   a = b = c                                        association of a with (b = c)
//   << a = 1  b = 2 >>                               association list
//   { element ; properties ; flags }                 any of them with properties (entries) and flags (words)
//
// The brace of an entry belongs to the entry when a "=" follows the element behind it, else to the key.
#include <algorithm>
#include <string>

#include "platform/fyntextbuffer.h"
#include "resources/schema.h"
#include "schema/fyncharmap.h"
#include "schema/fynschema.h"
#include "schema/fynschemaelt.h"
#include "schema/fynschemaeltrep.h"

namespace {

// Pairs the written word of a flag with its bit. The reader and the writer both walk this table,
// so one row serves both, and flags are written in its order.
const struct {
  std::int32_t word;  // the code of its text
  FynSchemaElt::Flag flag;
} flagWords[] = {
    {SCHEMA_KEY_ReadOnly, FynSchemaElt::readonly},     {SCHEMA_KEY_User, FynSchemaElt::user},
    {SCHEMA_KEY_Database, FynSchemaElt::database},     {SCHEMA_KEY_Global, FynSchemaElt::global},
    {SCHEMA_KEY_Preference, FynSchemaElt::preference}, {SCHEMA_KEY_Persistent, FynSchemaElt::persistent},
    {SCHEMA_KEY_Immutable, FynSchemaElt::immutable},
};

bool isBlank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}
bool isDigit(char c) {
  return c >= '0' && c <= '9';
}

// The reader and the writer both ask here which characters may stand in text without quotes. The
// cast matters where char is signed: byte 0xE9 would be negative and would miss the character map.
bool isWordCharacter(char c) {
  const auto byte = static_cast<unsigned char>(c);
  if (byte >= 128) return FynCharMap::isLetter(byte);
  return isDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
         std::string_view("./\\:$@_*").find(c) != std::string_view::npos;
}

int hexValue(char c) {
  if (isDigit(c)) return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

}  // namespace

// Reads by recursive descent over a view of the text, which has to stay in place meanwhile.
// peekKind chooses the form without moving, element or entry makes an empty element of that kind,
// and body fills it from the shared position. Methods that can fail return null on success and
// otherwise a message, which callers pass up at once.
class FynSchemaTextReader {
 public:
  using Elt = FynSchemaElt;

  FynSchemaTextReader(std::string_view text, std::size_t position) : text_(text), position_(position) {}
  std::size_t position() const { return position_; }

  // An element, and the value behind a "=". Nil where no element begins.
  VykMsg* element(Elt& out) {
    const Elt::Kind kind = peekKind();
    if (kind == none) return nullptr;
    if (kind == Elt::nilKind) {
      return accept(FynSchemaKeyName(SCHEMA_KEY_EltNil)) ? nullptr
                                                         : VykError(SCHEMA_READ_BADNIL_ELT, excerpt());
    }
    // Counts this nesting until the method returns, early returns included. The value behind a "="
    // is read inside it, so a = b = c takes three levels, and a long chain meets the limit just as
    // deep brackets do.
    const Level level(depth_);
    if (depth_ > deepest) return VykError(SCHEMA_READ_BAD_ELT, excerpt());
    Elt result = Elt::make(kind);
    if (VykMsg* message = accept('{') ? wrapped(result) : body(result)) return message;
    if (accept('=')) {
      Elt value;
      if (VykMsg* message = element(value)) return message;
      result = Elt(result, value);
    }
    out = result;
    return nullptr;
  }

 private:
  static constexpr Elt::Kind none = Elt::Kind(0);
  // Reading is recursive; no configuration is nested this deeply.
  static constexpr int deepest = 400;
  struct Level {
    explicit Level(int& depth) : depth_(++depth) {}
    ~Level() { --depth_; }
    int& depth_;
  };

  bool atEnd() const { return position_ >= text_.size(); }
  char peek() const { return atEnd() ? '\0' : text_[position_]; }
  void skipBlanks() {
    while (!atEnd() && isBlank(peek())) ++position_;
  }
  // Steps over the word if the text goes on with it. Blanks before it are passed even when the
  // word is not there, and what follows the word is not looked at.
  bool accept(std::string_view word) {
    skipBlanks();
    if (!text_.substr(position_).starts_with(word)) return false;
    position_ += word.size();
    return true;
  }
  bool accept(char c) { return accept(std::string_view(&c, 1)); }
  VykMsg* expect(char c) {
    return accept(c) ? nullptr : VykError(SCHEMA_READ_MISS_CHAR, std::string_view(&c, 1), excerpt());
  }

  // The text around the position, for messages; from `start` on when that is far enough behind.
  std::string excerpt(std::size_t start = std::string_view::npos) const {
    // Takes start when it lies at least 20 back, else the last 20 characters or as many as there
    // are. At position 50 a start of 5 is used, while 40 gives way to 30. Without the first test,
    // npos + 20 would wrap to 19 and npos would pass as a start.
    const std::size_t from = start != std::string_view::npos && start + 20 <= position_ ? start
                             : position_ > 20                                           ? position_ - 20
                                                                                        : 0;
    const std::string before(text_.substr(from, position_ - from)), after(text_.substr(position_));
    return (before.size() > 20 ? before.substr(0, 10) + " ... " + before.substr(before.size() - 10)
                               : before) +
           " ***? " + (after.size() > 10 ? after.substr(0, 10) + " ..." : after);
  }

  // What kind of element begins here, without moving.
  Elt::Kind peekKind() {
    const std::size_t start = position_;
    accept('{');
    skipBlanks();
    const std::string_view rest = text_.substr(position_);
    position_ = start;
    if (rest.empty()) return none;
    switch (rest[0]) {
      case '"':
        return Elt::stringKind;
      case '(':
        return Elt::listKind;
      case '[':
        return Elt::vectorKind;
      case '@':
        return Elt::nilKind;
      case '<':
        return rest.size() < 2 ? none : rest[1] == '<' ? Elt::assocListKind : Elt::bytesKind;
      default:
        break;
    }
    const bool sign = rest[0] == '+' || rest[0] == '-';
    std::size_t i = sign ? 1 : 0;
    if (i >= rest.size() || !isDigit(rest[i]))
      return !sign && isWordCharacter(rest[0]) ? Elt::stringKind : none;
    while (i < rest.size() && isDigit(rest[i])) ++i;
    // Digits that run into a word character make a text: 42 is a number, 42a and 1.5 are texts.
    // -5x is taken for a text too and then refused by string, as a sign is no word character.
    return i < rest.size() && isWordCharacter(rest[i]) ? Elt::stringKind : Elt::numberKind;
  }

  // What follows an opening brace.
  VykMsg* wrapped(Elt& out) {
    if (VykMsg* message = body(out)) return message;
    return closeWrapper(out);
  }

  // Reads from behind the element to the closing brace. Properties and flags may both be absent,
  // and two semicolons in a row skip the properties: { a ; ; w } sets just the flag word w, which
  // is also how the writer puts it.
  VykMsg* closeWrapper(Elt& out) {
    if (accept(';')) {
      if (accept(';')) {
        flags(out);
      } else {
        Elt list = Elt::make(Elt::propListKind);
        if (VykMsg* message = entries(list)) return message;
        if (!list.isEmpty()) out.setProperties(list);
        if (accept(';')) flags(out);
      }
    }
    return expect('}');
  }

  // Words may come in any order and repeat, as their bits are combined. After each hit the search
  // starts over at the top of the table. A round without a hit ends it, so an unknown word is met
  // by the check for the closing brace.
  void flags(Elt& out) {
    for (bool found = true; found;) {
      found = false;
      for (const auto& word : flagWords) {
        if (!accept(FynSchemaKeyName(word.word))) continue;
        out.setFlags(out.flags() | word.flag);
        found = true;
        break;
      }
    }
  }

  // The value itself; `peekKind` has seen how it begins.
  VykMsg* body(Elt& out) {
    skipBlanks();
    switch (out.kind()) {
      case Elt::numberKind:
        number(out);
        return nullptr;
      case Elt::stringKind:
        return string(out);
      case Elt::bytesKind:
        return bytes(out);
      case Elt::listKind:
        return items(out, ')', SCHEMA_ELTREP_UNCLOSED_PARENS);
      case Elt::vectorKind:
        return items(out, ']', SCHEMA_ELTREP_UNCLOSED_SQBRACKET);
      default:
        return assocList(out);
    }
  }

  // At most 40 characters; a value of more than 32 bits wraps.
  void number(Elt& out) {
    const std::size_t start = position_;
    const bool negative = peek() == '-';
    if (negative || peek() == '+') ++position_;
    std::uint32_t value = 0;
    while (position_ < start + 40 && isDigit(peek())) {
      value = value * 10 + static_cast<std::uint32_t>(text_[position_++] - '0');
    }
    // Unsigned arithmetic wraps where signed overflow would be undefined: 4294967297 gives 1, and
    // -2147483648 comes out right although 2147483648 does not fit an int32_t.
    out = Elt(static_cast<std::int32_t>(negative ? 0 - value : value));
  }

  VykMsg* string(Elt& out) {
    const std::size_t start = position_;
    std::string value;
    if (peek() == '"') {
      for (++position_; !atEnd() && peek() != '"'; ++position_) {
        // A backslash makes the next character plain text, a quote or another backslash included,
        // and is dropped itself. It forms no control characters: \n is read as n.
        if (peek() == '\\') ++position_;
        if (!atEnd()) value += peek();
      }
      if (atEnd()) {
        // A backslash as the last character moves the position one past the end, where the substr
        // in excerpt would throw.
        position_ = text_.size();
        return VykError(SCHEMA_READ_CLOSE_QUOTE, excerpt(start));
      }
      ++position_;
    } else {
      while (!atEnd() && isWordCharacter(peek())) value += text_[position_++];
      if (value.empty()) return VykError(SCHEMA_READ_BADSTRING, excerpt(start));
    }
    out = Elt(VykString(value));
    return nullptr;
  }

  // accept passes blanks in front of a pair, but hexPair takes none inside one: <0A FF> is read,
  // <0 A> is refused. At the end of the text hexPair returns the error that ends the loop.
  VykMsg* bytes(Elt& out) {
    const std::size_t start = position_++;
    std::string value;
    while (!accept('>')) {
      if (VykMsg* cause = hexPair(value, start))
        return VykError(cause, SCHEMA_READ_BADBYTES_ELT, excerpt(start));
    }
    out = Elt::makeBytes(value);
    return nullptr;
  }

  VykMsg* hexPair(std::string& value, std::size_t start) {
    int byte = 0;
    for (int i = 0; i < 2; ++i) {
      if (atEnd()) return VykError(SCHEMA_READ_UNEXPECTED_EOF);
      const char c = peek();
      if (hexValue(c) < 0) return VykError(SCHEMA_READ_BADHEXVAL, std::string_view(&c, 1), excerpt(start));
      byte = byte * 16 + hexValue(c);
      ++position_;
    }
    value += static_cast<char>(byte);
    return nullptr;
  }

  VykMsg* items(Elt& out, char close, std::int32_t unclosed) {
    const std::size_t start = ++position_;
    while (!accept(close)) {
      Elt item;
      if (VykMsg* message = element(item)) return message;
      // Neither the closing bracket nor an element follows, as at the ] in ( a ]. Going on would
      // loop forever, since nothing moves the position.
      if (item.isNil()) return VykError(unclosed, excerpt(start));
      if (VykMsg* message = out.append(item)) return message;
    }
    return nullptr;
  }

  VykMsg* assocList(Elt& out) {
    position_ += 2;
    if (VykMsg* message = entries(out)) return message;
    return accept(">>") ? nullptr : VykError(SCHEMA_ELTREP_UNCLOSED_DANGLEBRACKETS, excerpt());
  }

  // Entries until there is none. One without a value is not filed: a list holds no such entry.
  VykMsg* entries(Elt& list) {
    for (;;) {
      const std::size_t start = position_;
      Elt entry;
      if (VykMsg* message = this->entry(entry)) return message;
      if (entry.isNil()) return nullptr;
      // The lookup comes first, so a repeated key is an error and not a replacement. A failing
      // insertEntry is reported under the same code.
      if (!list.findEntry(entry.key()).isNil() || list.insertEntry(entry)) {
        return VykError(SCHEMA_ELTREP_DUP_KEY, excerpt(start));
      }
    }
  }

  // Finds the owner of a brace by reading the element behind it and looking for "=". In { a = 1 ;
  // p = 2 } the property p goes to the association, in { a ; p = 2 } = 1 it goes to the key a.
  // Where no entry begins, out stays nil, which ends the loop in entries.
  VykMsg* entry(Elt& out) {
    const Level level(depth_);
    if (depth_ > deepest) return VykError(SCHEMA_READ_BAD_ELT, excerpt());
    const std::size_t start = position_;
    if (!accept('{')) return pair(out);
    skipBlanks();
    // With two braces the outer one is the entry's, and pair reads the inner one with the key, as
    // in { { a ; p = 1 } = 2 ; q = 3 }.
    if (peek() == '{') {
      VykMsg* message = pair(out);
      return message ? message : closeWrapper(out);
    }
    const Elt::Kind kind = peekKind();
    if (kind == none || kind == Elt::nilKind) {
      // Gives the brace back, so the caller misses its closing sign at the brace and not behind
      // it.
      position_ = start;
      return nullptr;
    }
    Elt first = Elt::make(kind), value;
    if (VykMsg* message = body(first)) return message;
    const bool entryHasBrace = accept('=');
    if (!entryHasBrace) {
      if (VykMsg* message = closeWrapper(first)) return message;
      if (VykMsg* cause = expect('=')) return VykError(cause, SCHEMA_READ_BADASSOC, excerpt(start));
    }
    if (VykMsg* message = element(value)) return message;
    out = Elt(first, value);
    return entryHasBrace ? closeWrapper(out) : nullptr;
  }

  // key = value, without a brace of its own.
  VykMsg* pair(Elt& out) {
    const std::size_t start = position_;
    Elt first;
    if (VykMsg* message = element(first)) return message;
    // element reads key, "=" and value in one go, so a result that is no association lacks the
    // "=". That sign has been tried already, so expect fails here again and yields the cause.
    if (!first.isNil() && !first.isAssoc())
      return VykError(expect('='), SCHEMA_READ_BADASSOC, excerpt(start));
    out = first;
    return nullptr;
  }

  std::string_view text_;
  std::size_t position_;
  int depth_ = 0;
};

// Builds the text form in memory. element decides on braces and body writes the value by its kind;
// they call each other for nested elements, with depth setting the indent at four blanks a level.
// Detail 0 shows neither properties nor flags, 1 shows properties, and 2 or more shows both.
class FynSchemaTextWriter {
 public:
  using Elt = FynSchemaElt;

  explicit FynSchemaTextWriter(int detail) : detail_(detail) {}
  const std::string& text() const { return text_; }

  void element(const Elt& element, std::size_t depth) {
    const Elt list = element.properties();
    const bool showFlags = detail_ >= 2 && element.flags() != 0;
    if (detail_ == 0 || (list.isNil() && !showFlags)) return body(element, depth);
    text_ += "{ ";
    body(element, depth);
    text_ += " ; ";
    if (!list.isNil()) {
      entries(list, depth + 1);
      text_ += ' ';
    }
    // Without properties the text now reads { a ; ; which closeWrapper takes for flags alone.
    if (showFlags) {
      text_ += ';';
      if (!list.isNil()) newLine(4 * depth + 8);
      for (const auto& word : flagWords) {
        const bool set = word.flag == Elt::readonly ? element.isReadOnly() : element.hasFlag(word.flag);
        if (set) text_.append(" ").append(FynSchemaKeyName(word.word).view());
      }
      text_ += ' ';
    }
    text_ += '}';
  }

 private:
  void newLine(std::size_t blanks) { text_.append("\n").append(blanks, ' '); }

  void entries(const Elt& list, std::size_t depth) {
    for (const Elt& entry : FynSchemaEltIterator(list)) {
      newLine(4 * depth + 4);
      element(entry, depth);
    }
  }

  void items(const Elt& list, std::size_t depth, char open, char close) {
    newLine(4 * depth);
    text_ += open;
    for (const Elt& item : FynSchemaEltIterator(list)) {
      newLine(4 * depth + 4);
      element(item, depth + 1);
    }
    newLine(4 * depth);
    text_ += close;
  }

  void body(const Elt& element, std::size_t depth) {
    switch (element.kind()) {
      case Elt::nilKind:
        text_ += FynSchemaKeyName(SCHEMA_KEY_EltNil);
        break;
      case Elt::numberKind:
        text_ += element.string();
        break;
      case Elt::stringKind:
        string(element.string());
        break;
      case Elt::bytesKind:
        bytes(element.string());
        break;
      case Elt::listKind:
        items(element, depth, '(', ')');
        break;
      case Elt::vectorKind:
        items(element, depth, '[', ']');
        break;
      case Elt::assocKind:
        this->element(element.key(), depth + 1);
        text_ += " = ";
        this->element(element.value(), depth + 3);
        break;
      case Elt::propListKind:
        entries(element, depth);
        break;
      case Elt::assocListKind:
        newLine(4 * depth);
        text_ += "<<";
        entries(element, depth);
        newLine(4 * depth);
        text_ += ">>";
        break;
    }
  }

  void string(std::string_view value) {
    if (std::all_of(value.begin(), value.end(), isWordCharacter)) {
      text_ += value;
      return;
    }
    text_ += '"';
    for (const char c : value) {
      // Mirrors the reader, which drops one backslash and keeps what follows: a"b is written as
      // "a\"b".
      if (c == '"' || c == '\\') text_ += '\\';
      text_ += c;
    }
    text_ += '"';
  }

  void bytes(std::string_view value) {
    text_ += '<';
    for (const char c : value) {
      const auto byte = static_cast<unsigned char>(c);
      text_ += "0123456789ABCDEF"[byte >> 4];
      text_ += "0123456789ABCDEF"[byte & 15];
    }
    text_ += '>';
  }

  int detail_;
  std::string text_;
};

// The element and the buffer's position change just when reading succeeds; on a message both stay
// as they were. Text where no element begins counts as success and makes this element nil.
VykMsg* FynSchemaElt::readText(FynTextBuffer& buffer) {
  FynSchemaTextReader reader({buffer.data(), static_cast<std::size_t>(buffer.length())},
                             static_cast<std::size_t>(buffer.position()));
  FynSchemaElt element;
  if (VykMsg* message = reader.element(element)) return message;
  *this = element;
  buffer.position(static_cast<std::int32_t>(reader.position()));
  return nullptr;
}

VykMsg* FynSchemaElt::writeText(FynTextBuffer& buffer, int detail, int depth) const {
  FynSchemaTextWriter writer(detail);
  writer.element(*this, static_cast<std::size_t>(depth));
  return buffer.put(writer.text().data(), static_cast<std::int32_t>(writer.text().size()));
}
