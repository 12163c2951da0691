/*
 * Turns the lines of a rules text into weights for characters, and finds entries again by
 * characters or by weights. parseRules and restoreFrom both fill a table of their own through add,
 * let indexWeights build the way back from the weights, and only then replace the current table.
 * Lookups by weights and the reversible marks depend on that last step. Where two entries fit
 * equally well, the first added wins.
 */
#include "language/components/fyncharweights.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "resources/lss.h"
#include "schema/fyndeffile.h"

namespace {

constexpr const char* className = "FynCharWeightsTable";
constexpr std::string_view blanks = " \t\r\n";
// Rules and fields count from 1, so weights run from 11 to 255, and 0 stays free as the filler in
// append.
constexpr std::size_t weightBase = 10, mostWeights = 255 - weightBase;

std::uint8_t byteOf(char c) {
  return static_cast<std::uint8_t>(c);
}
bool isDigit(char c) {
  return c >= '0' && c <= '9';
}

// The number that a token holds behind its prefix.
VykMsg* parseNumber(std::string_view token, std::size_t prefix, int base, std::string& bytes) {
  unsigned number = 0;
  // from_chars takes no 0X of its own in base 16, so the prefix is skipped. A number too big for
  // unsigned comes back as an error; 256 is caught by the test below.
  const auto [end, error] = std::from_chars(token.data() + prefix, token.data() + token.size(), number, base);
  if (error != std::errc() || number > 255) return VykError(LSS_8_BIT_CHARCODE, token);
  bytes += static_cast<char>(number);
  return nullptr;
}

// The bytes that the tokens of a text stand for.
VykMsg* parseCharSpec(std::string_view text, std::string& bytes) {
  bytes.clear();
  // Several tokens join into one character, as they may on the left of a substitution. A bare
  // digit is the number of a byte: 5 gives byte 5, and only '5' in quotes the digit.
  for (std::string_view token = FynTakeWord(text); !token.empty(); token = FynTakeWord(text)) {
    const char first = token.front();
    VykMsg* message = nullptr;
    if (token.starts_with("0X") || token.starts_with("0x")) {
      message = parseNumber(token, 2, 16, bytes);
    } else if ((first == 'O' || first == 'o') && token.size() > 1 && isDigit(token[1])) {
      message = parseNumber(token, 1, 8, bytes);
    } else if (isDigit(first)) {
      message = parseNumber(token, 0, 10, bytes);
    } else if (token.size() > 2 && (first == '\'' || first == '"') && token.back() == first) {
      bytes += token.substr(1, token.size() - 2);
    } else {
      // A lone quote, an empty pair of quotes and the letter O end up here and stand for
      // themselves.
      bytes += token;
    }
    if (message) return message;
  }
  return nullptr;
}

// Whether a "=" stands alone between others.
bool isSubstitution(std::string_view line) {
  bool hasEquals = false, isFirst = true;
  for (std::string_view token = FynTakeWord(line); !token.empty(); token = FynTakeWord(line)) {
    // Something follows the "=", so AE = A E passes. A rule may still begin or end with the
    // character =, and A=B is one token of a rule.
    if (hasEquals) return true;
    hasEquals = !isFirst && token == "=";
    isFirst = false;
  }
  return false;
}

}  // namespace

VykMsg* FynCharWeightsTable::parseRules(std::string_view rules) {
  FynCharWeightsTable table;
  std::vector<std::string_view> substitutions;
  std::size_t count = 0;
  VykMsg* cause = nullptr;
  while (!cause && !rules.empty()) {
    const std::string_view line = rules.substr(0, rules.find('\n'));
    rules.remove_prefix(std::min(line.size() + 1, rules.size()));
    if (isSubstitution(line)) {
      // Kept for later, since a substitution may name characters whose rule stands further down.
      // It takes no rule number, nor does a blank line.
      substitutions.push_back(line);
    } else if (line.find_first_not_of(blanks) != line.npos) {
      cause = table.addRule(line, ++count);
    }
  }
  if (!cause && count == 0) cause = VykError(LSS_NOCOLLATIONRULES, className);
  for (std::size_t i = 0; !cause && i < substitutions.size(); ++i) {
    cause = table.addSubstitution(substitutions[i]);
  }
  if (cause) return VykError(cause, LSS_NOINIT_COLLATIONTABLE, className);
  table.indexWeights();
  *this = std::move(table);
  return nullptr;
}

VykMsg* FynCharWeightsTable::addRule(std::string_view line, std::size_t number) {
  std::string_view rest = line;
  std::size_t field = 0;
  for (std::string_view token = FynTakeWord(rest); !token.empty(); token = FynTakeWord(rest)) {
    std::string characters;
    VykMsg* const cause = parseCharSpec(token, characters);
    if (cause || number > mostWeights || ++field > mostWeights) {
      return VykError(cause, LSS_RULE_CHARWEIGHT, className, number, line);
    }
    // In rule 2, "b B", b gets the weights 12 and 11, B gets 12 and 12. A token never leaves
    // characters empty, so add can take the first byte.
    add({characters, {static_cast<char>(weightBase + number)}, {static_cast<char>(weightBase + field)}});
  }
  return nullptr;
}

VykMsg* FynCharWeightsTable::addSubstitution(std::string_view line) {
  const std::size_t equals = line.find('=');
  if (equals == 0) return VykError(LSS_CHARWEIGHT_SUBST_SYNTAX, className, "", line);
  FynCharWeights entry;
  if (parseCharSpec(line.substr(0, equals), entry.characters) || entry.characters.empty()) {
    return VykError(LSS_CHARWEIGHT_SUBST, className, "", line);
  }
  std::string_view rest = line.substr(equals + 1);
  for (std::string_view token = FynTakeWord(rest); !token.empty(); token = FynTakeWord(rest)) {
    std::string characters;
    if (VykMsg* message = parseCharSpec(token, characters)) return message;
    // Points into entries_, so it holds only until the next add. Earlier substitutions are found
    // here too, later ones not.
    const FynCharWeights* const known = lookupChars(characters);
    if (!known) return VykError(LSS_NOCHARWEIGHT, className, token);
    // With "a A" as rule 1 and "e E" as rule 2, AE = A E gets the primary weights 11 12 and the
    // secondary ones 12 12.
    append(*known, entry.primary, entry.secondary);
  }
  add(std::move(entry));
  return nullptr;
}

void FynCharWeightsTable::add(FynCharWeights entry) {
  entries_[byteOf(entry.characters.front())].push_back(std::move(entry));
}

void FynCharWeightsTable::indexWeights() {
  for (auto& list : byWeight_) list.clear();
  for (std::size_t byte = 0; byte < entries_.size(); ++byte) {
    for (std::size_t i = 0; i < entries_[byte].size(); ++i) {
      byWeight_[byteOf(entries_[byte][i].primary.front())].emplace_back(byte, i);
    }
  }
  // Needs the whole index. With AE = A E, the weights of AE lead to the shorter A, so A is
  // reversible and AE is not.
  for (auto& list : entries_) {
    for (FynCharWeights& entry : list) {
      entry.reversible = lookupWeights(entry.primary, entry.secondary) == &entry;
    }
  }
}

const FynCharWeights* FynCharWeightsTable::lookupChars(std::string_view text) const {
  const FynCharWeights* found = nullptr;
  if (text.empty()) return found;
  for (const FynCharWeights& entry : entries_[byteOf(text.front())]) {
    const bool isLonger = !found || entry.characters.size() > found->characters.size();
    if (isLonger && text.starts_with(entry.characters)) found = &entry;
  }
  return found;
}

const FynCharWeights* FynCharWeightsTable::lookupWeights(std::string_view primary,
                                                         std::string_view secondary) const {
  const FynCharWeights* found = nullptr;
  if (primary.empty()) return found;
  for (const auto& [byte, i] : byWeight_[byteOf(primary.front())]) {
    const FynCharWeights& entry = entries_[byte][i];
    const bool isShorter = !found || entry.primary.size() < found->primary.size();
    // An entry without secondary weights would pass starts_with for whatever is given, hence the
    // last test.
    const bool fits = primary.starts_with(entry.primary) && secondary.starts_with(entry.secondary) &&
                      secondary.empty() == entry.secondary.empty();
    if (isShorter && fits) found = &entry;
  }
  return found;
}

void FynCharWeightsTable::append(const FynCharWeights& entry, std::string& primary, std::string& secondary) {
  const bool hasSecondary = !secondary.empty() || !entry.secondary.empty();
  // Fills with 0 the places of primary weights that came without secondary ones: primary 11 alone,
  // then an entry with 12 and 13, gives 11 12 and 0 13.
  if (hasSecondary) secondary.resize(primary.size());
  primary += entry.primary;
  secondary += entry.secondary;
  if (hasSecondary) secondary.resize(primary.size());
}

std::size_t FynCharWeightsTable::storedSize() const {
  // Has to match storeOn byte for byte: 4 for the number of lists, 4 for each list and 12 for the
  // three lengths of an entry. An empty table takes 1028.
  std::size_t size = 4;
  for (const auto& list : entries_) {
    size += 4;
    for (const FynCharWeights& entry : list) {
      size += 12 + entry.characters.size() + entry.primary.size() + entry.secondary.size();
    }
  }
  return size;
}

void FynCharWeightsTable::storeOn(FynPackedBuffer& out) const {
  // The index and the reversible marks are left out; restoreFrom works them out anew.
  qoPackPutU32(out, static_cast<std::uint32_t>(entries_.size()));
  for (const auto& list : entries_) {
    qoPackPutU32(out, static_cast<std::uint32_t>(list.size()));
    for (const FynCharWeights& entry : list) {
      qoPackPutString(qoPackPutString(qoPackPutString(out, entry.characters), entry.primary),
                      entry.secondary);
    }
  }
}

VykMsg* FynCharWeightsTable::restoreFrom(FynPackedBuffer& in) {
  FynCharWeightsTable table;
  std::uint32_t size = 0;
  qoPackGetU32(in, size);
  for (std::size_t byte = 0; in.ok() && byte < entries_.size(); ++byte) {
    std::uint32_t count = 0;
    qoPackGetU32(in, count);
    for (std::uint32_t i = 0; in.ok() && i < count; ++i) {
      VykString characters, primary, secondary;
      qoPackGetString(qoPackGetString(qoPackGetString(in, characters), primary), secondary);
      // add files an entry by its first byte and indexWeights by its first primary weight, so
      // neither string may be empty. append relies on secondary weights that are as long as the
      // primary ones.
      const bool good = !characters.empty() && byteOf(characters[0]) == byte && !primary.empty() &&
                        (secondary.empty() || secondary.length() == primary.length());
      if (!good) in.fail();
      if (in.ok()) {
        table.add(
            {std::string(characters.view()), std::string(primary.view()), std::string(secondary.view())});
      }
    }
  }
  if (!in.ok()) return VykError(LSS_INBUFF_EMPTY);
  table.indexWeights();
  *this = std::move(table);
  return nullptr;
}
