/*
 * Finds words by character classes: every byte has a class, and rules over classes form a tree
 * whose paths are the words. build() first brings a definition into an internal form with numbered
 * classes and a full map, then fills the class table and the tree from it. match() walks the tree
 * for one word at a time, and nextWords repeats that until its span is full or the text ends. A
 * restore reads a definition and builds the tree again.
 */
#include "language/framework/fynscanwordcont.h"

#include <string>

#include "platform/fynnumericliteral.h"
#include "resources/lss.h"
#include "resources/schema.h"
#include "schema/fynschema.h"

namespace {

struct Parts {
  FynSchemaElt classes, rules, map;

  // Tells everything that is missing, each message with the one before as its cause.
  VykMsg* find(const FynSchemaElt& settings) {
    VykMsg* message = nullptr;
    const auto part = [&](FynSchemaElt& target, std::int32_t key, std::int32_t missing) {
      target = settings.lookup(FynSchemaKey(key));
      if (target.isNil()) message = VykError(message, missing);
    };
    part(classes, SCHEMA_KEY_Classes, LSS_TBLDTOK_NOCLASSES);
    part(rules, SCHEMA_KEY_Rules, LSS_TBLDTOK_NORULES);
    part(map, SCHEMA_KEY_Map, LSS_TBLDTOK_NOMAP);
    return message;
  }
};

constexpr std::size_t characters = 256;

}  // namespace

VykMsg* FynWordContTree::build(const FynSchemaElt& entry) {
  // A copy of its own, because internalize() replaces it with the internal form.
  definition_ = entry.deepCopy(true);
  if (VykMsg* message = internalize()) return message;
  if (definition_.value().isEmpty()) return VykError(LSS_TBLDTOK_ASSOCLIST);
  Parts parts;
  if (VykMsg* message = parts.find(definition_.value())) return message;
  if (VykMsg* message = mapClasses(parts.map, parts.classes)) return message;
  for (const FynSchemaElt& rule : FynSchemaEltIterator(parts.rules)) {
    if (VykMsg* message = tree_.addRule(rule, parts.classes)) return message;
  }
  tree_.optimize();
  return nullptr;
}

// Gives the classes their codes, and every character its class.
VykMsg* FynWordContTree::internalize() {
  const FynSchemaElt value = definition_.value();
  // A definition that carries this mark has its codes and full map already; numbering it again
  // would go wrong, as its parts are laid out differently.
  if (!value.getProperty(FynSchemaKey(SCHEMA_KEY_Internalized)).isNil()) return nullptr;
  Parts parts;
  if (VykMsg* message = parts.find(value.at(2))) return message;

  FynSchemaElt classes = FynCharClassNames().toAssocList();
  // The definition's own classes are numbered after the built-in ones: if there are 4 of those,
  // the first new class gets 4 and the next 5.
  auto code = static_cast<std::int32_t>(classes.count());
  for (const FynSchemaElt& name : FynSchemaEltIterator(parts.classes)) {
    if (VykMsg* message = classes.set(name, code++)) return message;
  }
  FynSchemaElt map = FynSchemaElt::make(FynSchemaElt::vectorKind);
  // Characters that the definition does not mention keep the break class, so the map always starts
  // with an entry for each of the 256 bytes.
  for (std::size_t i = 0; i < characters; ++i) map.append(VykResultString(LSS_KEY_Break, true));
  for (const FynSchemaElt& pair : FynSchemaEltIterator(parts.map)) {
    const std::int32_t character = FynNumericLiteral(pair.at(1).string());
    if (pair.at(2).isEmpty()) return VykError(LSS_TBLDTOK_NOCLASSNAME, character);
    // Vector positions count from 1, so character 65 is entry 66.
    if (character >= 0) map.replaceAt(static_cast<std::size_t>(character) + 1, pair.at(2));
  }

  FynSchemaElt internal = FynSchemaElt::make(FynSchemaElt::assocListKind);
  VykMsg* message = internal.set(FynSchemaKey(SCHEMA_KEY_SubProtocol), value.at(1));
  if (!message) message = internal.set(FynSchemaKey(SCHEMA_KEY_Classes), classes);
  if (!message) message = internal.set(FynSchemaKey(SCHEMA_KEY_Rules), parts.rules);
  if (!message) message = internal.set(FynSchemaKey(SCHEMA_KEY_Map), map);
  if (!message) message = internal.setProperty(FynSchemaKey(SCHEMA_KEY_Internalized), 1);
  definition_ = FynSchemaElt(definition_.key(), internal);
  return message;
}

// Turns the map of class names into codes, one byte per character, for match() to index directly.
// The first bad entry ends it, and build() then fails.
VykMsg* FynWordContTree::mapClasses(const FynSchemaElt& map, const FynSchemaElt& classes) {
  VykMsg* message = map.isVector() ? nullptr : VykError(LSS_TBLDTOK_CHARMAP_NOTVEC);
  if (map.count() != characters) message = VykError(message, LSS_TBLDTOK_CHARMAP_ENTRIES, map.count());
  for (std::size_t i = 0; !message && i < characters; ++i) {
    const FynSchemaElt& name = map.at(i + 1);
    const FynSchemaElt code = classes.lookup(name);
    if (name.isEmpty()) {
      message = VykError(LSS_TBLDTOK_NOCLASSNAME, i);
    } else if (code.isNil()) {
      message = VykError(LSS_TBLDTOK_NOCLASSCODE, name.string());
    } else if (code.number() < 0 || code.number() >= static_cast<std::int32_t>(FynCharClassNames::most)) {
      message = VykError(LSS_TBLDTOK_CLASSCODE_VALUE, name.string(), code.number());
    } else {
      classOf_[i] = static_cast<std::uint8_t>(code.number());
    }
  }
  return message;
}

// Gives the longest word that a rule accepts at the earliest start where one fits, and moves the
// position to its end.
void FynWordContTree::match(std::string_view text, std::size_t& position,
                            FynWordScannerProtocol::Word& word) const {
  // Without the cast, a byte above 127 could be negative as a char and index before the table.
  const auto classAt = [&](std::size_t at) { return classOf_[static_cast<unsigned char>(text[at])]; };
  const auto found = [&](std::size_t start, std::size_t end, bool maybeTruncated) {
    word = {start, end, maybeTruncated};
    position = end;
  };
  for (std::size_t start = position; start < text.size(); ++start) {
    const std::uint8_t first = classAt(start);
    if (first == FynCharClassNames::endBuff) return found(start + 1, start + 1, false);
    const FynCharClassNode* node =
        first == FynCharClassNames::separator ? nullptr : tree_.root().childWithCode(first);
    // `end` is how far the tree was followed, `accepted` the last place where a word may end. If
    // "end." needs a letter after the point, then in "end. x" they are 4 and 3, and the word is
    // "end".
    std::size_t end = start, accepted = start;
    std::uint8_t next = first;
    while (node) {
      ++end;
      if (node->canEnd()) accepted = end;
      // The text stops while a rule could still go on, so everything so far is given and marked,
      // even where no word may end here.
      if (end == text.size()) return found(start, end, true);
      next = classAt(end);
      node = next == FynCharClassNames::separator ? nullptr : node->childWithCode(next);
    }
    if (end > start && next == FynCharClassNames::endBuff) return found(start, end, true);
    if (accepted > start) return found(start, accepted, false);
  }
  // No word is left: an empty one at the end moves the position there and so ends the loop in
  // nextWords.
  found(text.size(), text.size(), false);
}

FynScanWordCont::FynScanWordCont()
    : FynWordScannerProtocol(OLI_SUBPROTO_LSS_WordContinuations, LSS_WordCont_WordScan_NAME,
                             LSS_WordCont_WordScan_INFO),
      words_(std::make_unique<FynWordContTree>()) {}

// The new tree replaces the old one only when it was built without a message, so a failure leaves
// the scanner as it was.
VykMsg* FynScanWordCont::build(const FynSchemaElt& entry) {
  auto words = std::make_unique<FynWordContTree>();
  if (VykMsg* message = words->build(entry)) return message;
  words_ = std::move(words);
  return nullptr;
}

VykMsg* FynScanWordCont::createFromDef(const VykSearchPath&, const FynSchemaElt& definition) {
  return build(definition);
}

std::size_t FynScanWordCont::nextWords(std::string_view text, std::size_t& position,
                                       std::span<Word> words) const {
  std::size_t count = 0;
  while (count < words.size() && position < text.size()) words_->match(text, position, words[count++]);
  return count;
}

VykMsg* FynScanWordCont::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  FynSchemaElt stored;
  VykMsg* message = stored.interopRestore(in);
  return message ? message : build(stored);
}
