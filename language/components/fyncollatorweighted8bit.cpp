/*
 * Turns words into keys whose byte order follows a table of weights, and keys back into words. The
 * table is filled from a rule file by createFromDef() or from stored data by restoreData(), and
 * has to be there before keys are made. sortableKey() looks a word up piece by piece, gathers its
 * weights in two member strings and joins them; textFromKey() finds the parts again by the lengths
 * at the end of the key. The two strings are shared by all calls, so one collator can make only
 * one key at a time.
 */
#include "language/components/fyncollatorweighted8bit.h"

#include <algorithm>

#include "resources/lss.h"
#include "schema/fyndeffile.h"

namespace {

// Each length is stored in one byte, which holds no more than this.
constexpr std::size_t mostBytes = 255;  // of each part of a key
constexpr std::size_t extraBytes = 4;   // a zero byte and the three lengths

// The key must have at least `fromEnd` bytes. Without the cast, a length above 127 would turn
// negative where char is signed.
std::size_t length(std::string_view key, std::size_t fromEnd) {
  return static_cast<unsigned char>(key[key.size() - fromEnd]);
}

}  // namespace

FynCollatorWeighted8Bit::FynCollatorWeighted8Bit()
    : FynCollator(OLI_SUBPROTO_LSS_Weighted8Bit, LSS_Weighted8Bit_Collator_NAME,
                  LSS_Weighted8Bit_Collator_INFO) {}

FynLocale FynCollatorWeighted8Bit::locale() const {
  return {{}, {}, VykResultString(LSS_ISO_8859_1, true)};
}

VykMsg* FynCollatorWeighted8Bit::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  VykString fileName;
  if (VykMsg* message = findDataFile(path, parameter(definition).string(), fileName)) return message;
  FynDefFile file(fileName);
  if (VykMsg* cause = file.open()) return VykError(cause, VYK_FAILED_FILE_OPEN, fileName);
  std::string rules, line;
  for (int lines = 0; file.readLogicalLine(line, lines);) rules += line + '\n';
  return table_.parseRules(rules);
}

VykMsg* FynCollatorWeighted8Bit::sortableKey(std::string_view text, std::string& key, std::size_t maximum) {
  key.clear();
  if (text.empty()) return nullptr;
  primary_.clear();
  secondary_.clear();
  bool reversible = true;
  for (std::size_t position = 0; position < text.size();) {
    const FynCharWeights* const entry = table_.lookupChars(text.substr(position));
    // A byte without an entry adds no weights, so only the word itself, put into the key, can
    // bring it back.
    reversible &= entry && entry->reversible;
    if (entry) FynCharWeightsTable::append(*entry, primary_, secondary_);
    position += entry ? entry->characters.size() : 1;
  }

  std::string_view primary = primary_, secondary = secondary_, word = reversible ? std::string_view() : text;
  const std::size_t size = primary.size() + secondary.size() + word.size() + extraBytes;
  std::size_t most = mostBytes;
  if (maximum > 0 && size > maximum) {
    // For "a?" and a maximum of 7 the key would need 1 + 1 + 2 + 4 = 8 bytes: room is 3, and each
    // of the three parts keeps 1 byte.
    const std::size_t room = std::max(maximum, extraBytes) - extraBytes;
    most = std::min(most, room / (reversible ? 2 : 3));
  } else if (maximum == 0 && std::max({primary.size(), secondary.size(), word.size()}) > most) {
    return VykError(LSS_SORTABLE_TOO_LONG, "FynCollatorWeighted8Bit", text.size(), mostBytes, text);
  }
  // A key within a large maximum may still have parts of more than 255 bytes; they are cut here,
  // so that their lengths fit.
  for (std::string_view* part : {&primary, &secondary, &word}) *part = part->substr(0, most);
  // The zero byte puts a word before longer ones that begin with the same primary weights, and
  // keeps secondary weights from being compared with primary ones there.
  key.append(primary).append(1, '\0').append(secondary).append(word);
  for (const std::string_view part : {word, secondary, primary}) key += static_cast<char>(part.size());
  return nullptr;
}

VykMsg* FynCollatorWeighted8Bit::textFromKey(std::string_view key, FynTextBuffer& text) {
  if (VykMsg* message = text.assign(std::string_view())) return message;
  if (key.size() < extraBytes) return nullptr;
  const std::size_t primarySize = length(key, 1), secondarySize = length(key, 2), wordSize = length(key, 3);
  // Lengths from a damaged key may be anything. They are used only if they add up to its size,
  // which keeps the substr() calls below within the key.
  if (primarySize + secondarySize + wordSize + extraBytes != key.size()) return nullptr;
  std::string_view primary = key.substr(0, primarySize),
                   secondary = key.substr(primarySize + 1, secondarySize);
  if (wordSize > 0) return text.assign(key.substr(primarySize + 1 + secondarySize, wordSize));

  std::string word;
  while (!primary.empty()) {
    // A key that was cut may end within a character.
    const FynCharWeights* const entry = table_.lookupWeights(primary, secondary);
    const std::size_t weights = entry ? entry->primary.size() : 1;
    if (entry) word += entry->characters;
    primary.remove_prefix(weights);
    // A damaged key may hold fewer secondary than primary weights, and remove_prefix() must not go
    // past the end.
    secondary.remove_prefix(std::min(weights, secondary.size()));
  }
  return text.assign(word);
}

VykMsg* FynCollatorWeighted8Bit::storeData(FynPackedBuffer& out) const {
  table_.storeOn(out);
  return nullptr;
}

VykMsg* FynCollatorWeighted8Bit::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  return table_.restoreFrom(in);
}
