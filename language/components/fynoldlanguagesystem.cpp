/*
 * Builds a working language system out of two strings, a tokenizer name and a character set. A
 * table turns the name into a way of treating letters and a stemmer, and assemble() fills the
 * inherited component pointers accordingly, whether the strings come from a definition or from
 * stored bytes. The order matters: the stemmer is told of the system once it exists, and the stop
 * words are bound last, when canonizers, scanner and stemmer are in place. If no character set is
 * given, the finished system scans sample texts to guess one for its locale.
 */
#include "language/components/fynoldlanguagesystem.h"

#include <algorithm>

#include "language/components/fyncnsstemmer.h"
#include "language/components/fyncoggenstd8bit.h"
#include "language/components/fyncollatorstd8bit.h"
#include "language/components/fyngermanstemmer.h"
#include "language/components/fynitalianstemmer.h"
#include "language/components/fynstemporter.h"
#include "language/components/fynstopwordstd8bit.h"
#include "language/framework/fynbuffermapper.h"
#include "language/framework/fyncanonizer1tomult8.h"
#include "language/framework/fyncanonizerstd8bit.h"
#include "language/framework/fynlanguagesystemcreator.h"
#include "language/framework/fynparascanstd8bit.h"
#include "language/framework/fynscanwordcont.h"
#include "language/framework/fynstringopsstd8bit.h"
#include "language/framework/fynwordscanstd8bit.h"
#include "resources/lss.h"
#include "schema/fyncharmap.h"
#include "schema/fynsystemschema.h"

namespace {

// How bytes become the letters of a word: sevenBits drops the high bit, folded goes by the
// character map, german finds words in the raw bytes and expands them afterwards, table takes
// scanner and map from a file.
enum class Letters { sevenBits, folded, german, table };
enum class Stems { english, italian, french, spanish, german, none };

// FynItalianTokenizer and FynFrenchTokenizer have the English stemmer, like FynRomanceTokenizer,
// so RUNNING gives RUN in all three. Changing a row changes the stems for databases that name it.
constexpr struct Tokenizer {
  const char* name;
  Letters letters;
  Stems stems;
} tokenizers[] = {
    {"FynTokenizer", Letters::sevenBits, Stems::english},
    {"FynRomanceTokenizer", Letters::folded, Stems::english},
    {"FynItalianTokenizer", Letters::folded, Stems::english},
    {"FynGenericItalianTokenizer", Letters::folded, Stems::italian},
    {"FynFrenchTokenizer", Letters::folded, Stems::english},
    {"FynCNSFrenchTokenizer", Letters::folded, Stems::french},
    {"FynCNSSpanishTokenizer", Letters::folded, Stems::spanish},
    {"FynGermanTokenizer", Letters::german, Stems::german},
    {"FynOtherTokenizer", Letters::folded, Stems::none},
    {"FynTabledRomanceTokenizer", Letters::table, Stems::english},
};

// The name must match exactly, case included. An unknown one gives null; otherwise the result
// points into the static table and needs no owner.
const Tokenizer* findTokenizer(const VykString& name) {
  const auto found = std::find_if(std::begin(tokenizers), std::end(tokenizers),
                                  [&](const Tokenizer& one) { return name == one.name; });
  return found == std::end(tokenizers) ? nullptr : found;
}

// Needed because assemble() calls stemmer_ without a test for null. It marks the token as stemmed
// and leaves its text alone: RUNNING stays RUNNING.
class NoStemmer final : public FynStemmerProtocol {
 public:
  NoStemmer() : FynStemmerProtocol(0, 0, 0) {}
  VykMsg* setLanguageSystem(FynLanguageSystem&) override { return nullptr; }
  std::size_t minimumLength() const override { return 3; }
  VykMsg* stem(FynToken& token) override {
    token.set(FynToken::stemmed, true);
    return nullptr;
  }
};

// Makes a component as if a definition had named it, with these parameters behind the sub-protocol.
template <typename Component, typename Protocol>
VykMsg* make(VykPointer<Protocol>& component, const VykSearchPath& path,
             std::initializer_list<VykString> parameters = {}) {
  const VykPointer<Component> made(new Component);
  // The sub-protocol comes first, then the parameters in their order: the French stemmer gets its
  // sub-protocol, the language name and latin1/french.fyn.
  FynSchemaElt list = FynSchemaElt::make(FynSchemaElt::listKind);
  list.append(made->protocolInfo().subProtocol);
  for (const VykString& parameter : parameters) list.append(parameter);
  // Set before createFromDef() runs, so after a failure it holds a component that is not ready.
  // Callers must stop at a message.
  component = VykPointer<Protocol>(made.get());
  return made->createFromDef(path, FynSchemaElt(made->protocolInfo().protocol, list));
}

}  // namespace

FynLanguageSystem_Old::FynLanguageSystem_Old()
    : FynLanguageSystemFrame(OLI_SUBPROTO_LSS_Old8BitCompat, LSS_Old8Bit_NAME, LSS_Old8Bit_INFO) {
  minBytesPerChar_ = maxBytesPerChar_ = 1;
}

// A missing tokenizer is an error at once. A missing character set is not: the tokenizers that
// need a file from its directory refuse it later, in dataFile().
VykMsg* FynLanguageSystem_Old::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  tokenizer_ = definition.value().lookup(FynSchemaKey(SCHEMA_KEY_Tokenizer)).string();
  charset_ = definition.value().lookup(FynSchemaKey(SCHEMA_KEY_Charset)).string();
  if (tokenizer_.empty()) return VykError(LSS_NO_TOKENIZER_DEFINED);
  if (VykMsg* message = assemble(path)) return message;
  locale_ = {tokenizer_, {}, charset_};
  // The guess scans text and so has to follow assemble(). It goes into the locale alone; charset_
  // stays empty and is stored that way.
  if (charset_.empty()) locale_.charset = guessCharset();
  return nullptr;
}

VykMsg* FynLanguageSystem_Old::assemble(const VykSearchPath& path) {
  VykMsg* cause = make<FynStringOpsStd8Bit>(stringOps_, path);
  if (!cause) cause = makeTokenizer(path);
  if (!cause) cause = stemmer_->setLanguageSystem(*this);
  // Failures up to here are wrapped in a message that names the tokenizer; those of the components
  // below are returned as they are.
  if (cause) return VykError(cause, LSS_OLD_TokenizerCreate, "FynLanguageSystem_Old", tokenizer_);
  if (VykMsg* message = make<FynCogGenStd8Bit>(cognateGenerator_, path)) return message;
  if (VykMsg* message = make<FynCollatorStd8Bit>(collator_, path)) return message;
  if (VykMsg* message = make<FynParaScanStd8Bit>(paragraphScanner_, path)) return message;
  const FynSystemSchema* const defaults = FynGetSystemSchema();
  const VykString stopWords = defaults ? defaults->value(SCHEMA_KEY_StopWordFile).string() : VykString();
  if (VykMsg* message = make<FynStopWordStd8Bit>(stopWordList_, path, {stopWords})) return message;
  return stopWordList_->bind(*this);
}

VykMsg* FynLanguageSystem_Old::makeTokenizer(const VykSearchPath& path) {
  const Tokenizer* const tokenizer = findTokenizer(tokenizer_);
  if (!tokenizer) return VykError(LSS_TOKENIZERUNKNOWN, "FynTokenizer", tokenizer_);
  VykString fileName;
  VykMsg* message = nullptr;
  // Done for every kind, as a start that the branches below change in part: sevenBits replaces the
  // first canonizer, german both canonizers but not the scanner, table all three.
  foldLetters();
  if (tokenizer->letters == Letters::sevenBits) {
    FynCharMapLoader::Map map;
    for (std::size_t byte = 0; byte < map.size(); ++byte) {
      // In Latin-1, E9 becomes 69, 'i', and then 'I', while DF becomes 5F, which is no word
      // character. So a sharp s splits its word in two.
      const auto low = static_cast<unsigned char>(byte & 0x7F);
      map[byte] = low >= 'a' && low <= 'z' ? static_cast<unsigned char>(low - 'a' + 'A') : low;
    }
    preCanonizer_ = VykPointer<FynCanonizer>(new FynCanonizer_Std8Bit(map));
  } else if (tokenizer->letters == Letters::german) {
    // Its file expands letters of either case, so the words must be found before.
    preCanonizer_ = {};
    message = dataFile("FynGermanTokenizer", "german.fyn", fileName);
    if (!message) message = make<FynCanonizer1ToMult8>(postCanonizer_, path, {fileName});
  } else if (tokenizer->letters == Letters::table) {
    message = readTable(path);
  }
  if (message) return message;

  // Checks the character set before the stemmer is made, so that a missing one is reported under
  // FynCNSTokenizer and not as a file that cannot be found.
  const auto makeCnsStemmer = [&](std::int32_t language, const char* name) {
    VykMsg* cause = dataFile("FynCNSTokenizer", name, fileName);
    return cause ? cause
                 : make<FynStemCircleNoetics>(stemmer_, path, {VykResultString(language, true), fileName});
  };
  switch (tokenizer->stems) {
    case Stems::english:
      // The variants differ in their stems: PARCHING gives PARCHE here and PARCH in the current
      // one.
      stemmer_ = VykPointer<FynStemmerProtocol>(new FynStemPorter(FynStemPorterEnglish::Variant::old));
      return nullptr;
    case Stems::italian:
      return make<FynStemItalian>(stemmer_, path);
    case Stems::french:
      return makeCnsStemmer(LSS_French, "french.fyn");
    case Stems::spanish:
      return makeCnsStemmer(LSS_Spanish, "spanish.fyn");
    case Stems::german:
      return make<FynGermanStemmer>(stemmer_, path);
    case Stems::none:
      break;
  }
  return make<NoStemmer>(stemmer_, path);
}

// By the character map of the defaults file. The sharp s becomes SS, but only once the words are found: until
// then every byte keeps its place.
void FynLanguageSystem_Old::foldLetters() {
  const FynSystemSchema* const defaults = FynGetSystemSchema();
  const auto sharpS = static_cast<unsigned char>(defaults ? defaults->value(SCHEMA_KEY_SharpS).number() : 0);
  FynCharMapLoader::Map map;
  std::array<std::uint8_t, 256> isWordCharacter{};
  for (std::size_t i = 0; i < map.size(); ++i) {
    const auto byte = static_cast<unsigned char>(i);
    const unsigned char folded = FynCharMap::fold(byte);
    // The sharp s is exempt from folding, or the expander behind the scanner would not find it any
    // more.
    map[i] = byte == sharpS ? byte : folded;
    // Tests the folded byte as well as the raw one, because the german kind scans without a first
    // canonizer and meets lower case. A sharpS of 0 means there is none; without the last test the
    // zero byte would then count as a letter.
    isWordCharacter[i] = (folded >= 'A' && folded <= 'Z') || (byte >= '0' && byte <= '9') ||
                         FynCharMap::isLetter(byte) || (byte == sharpS && byte != 0);
  }
  preCanonizer_ = VykPointer<FynCanonizer>(new FynCanonizer_Std8Bit(map));
  wordScanner_ = VykPointer<FynWordScannerProtocol>(new FynWordScanStd8Bit(isWordCharacter));
  postCanonizer_ = {};
  // Without this return, an unset sharp s would have every zero byte expanded to SS.
  if (sharpS == 0) return;
  FynCanonizerOneByteToMany expander;
  expander.set(sharpS, "SS");
  postCanonizer_ = VykPointer<FynCanonizer>(new FynCanonizer1ToMult8(expander));
}

// Four sections, one behind the other: names of character classes, the class of each character, rules for
// words, a character map.
VykMsg* FynLanguageSystem_Old::readTable(const VykSearchPath& path) {
  VykString fileName;
  if (VykMsg* message = findDataFile(path, "tknztbld.fyn", fileName)) return message;
  // The sections are read through this one object, each reader going on where the one before
  // stopped. Their order here must be that of the file.
  FynDefFile file(fileName);
  if (VykMsg* message = file.open()) return message;
  FynCharClassNames names;
  FynCharClassMapper mapper;
  if (VykMsg* message = names.loadNames(file)) return message;
  if (VykMsg* message = mapper.loadMap(file, names)) return message;

  FynSchemaElt classes = FynSchemaElt::make(FynSchemaElt::vectorKind), rules, definition;
  // One class name per character, in the order of the character codes.
  for (const std::uint8_t code : mapper.map()) classes.append(names.at(code));
  int lines = 0;
  for (std::string line; file.readLogicalLine(line, lines);) {
    FynTextBuffer text{std::string_view(line)};
    FynSchemaElt rule = FynSchemaElt::make(FynSchemaElt::listKind), element;
    while (text.position() < text.length()) {
      if (VykMsg* message = element.readText(text)) return message;
      if (element.isNil()) break;
      rule.append(element);
    }
    // A rule begins with the endRule class. The first line with something else in front ends the
    // section and is used up, so the character map is read from the line after it.
    if (rule.indexOf(names.at(FynCharClassNames::endRule)) != 0) break;
    rules.append(rule);
  }
  definition.set(FynSchemaKey(SCHEMA_KEY_Classes), names.toAssocList());
  definition.set(FynSchemaKey(SCHEMA_KEY_Map), classes);
  definition.set(FynSchemaKey(SCHEMA_KEY_Rules), rules);
  definition.setProperty(FynSchemaKey(SCHEMA_KEY_Internalized), 1);
  // Kept in a local until the character map is loaded too, so that a failure does not leave the
  // new scanner beside the old canonizers.
  const VykPointer<FynScanWordCont> scanner(new FynScanWordCont);
  if (VykMsg* cause = scanner->createFromDef(path, {FynSchemaKey(SCHEMA_KEY_Tokenizer), definition})) {
    return VykError(cause, LSS_NOLOAD_CONTINRULES);
  }
  FynBufferMapper letters;
  if (VykMsg* cause = letters.load(file)) return VykError(cause, LSS_NOLOAD_CANONIZER);
  wordScanner_ = VykPointer<FynWordScannerProtocol>(scanner.get());
  preCanonizer_ = VykPointer<FynCanonizer>(new FynCanonizer_Std8Bit(letters.map()));
  // Drops the expander that foldLetters() made: with the table, a sharp s stays a single byte in
  // the word.
  postCanonizer_ = {};
  return nullptr;
}

// The character set serves as a directory name: latin1 and german.fyn give latin1/german.fyn.
// Whether the file exists shows when the component loads it.
VykMsg* FynLanguageSystem_Old::dataFile(const char* className, const char* name, VykString& fileName) const {
  if (charset_.empty()) return VykError(LSS_TOKENIZERCHARSET, className, className);
  if (!FynIsDirectoryName(charset_)) return VykError(VYK_NO_SUCH_FILE, charset_);
  fileName = charset_ + "/" + name;
  return nullptr;
}

// TAG is stemmable, AB is too short, and MP3 has a digit.
bool FynLanguageSystem_Old::isStemmable(std::string_view text) const {
  return text.size() >= 3 && !stringOps_->containsDigit(text);
}

// A word with a digit keeps its text but is marked as stemmed: MP3PLAYERS stays whole, while
// PLAYERS becomes PLAYER.
VykMsg* FynLanguageSystem_Old::stemToken(FynToken& token) {
  if (!stringOps_->containsDigit(token.view())) return FynLanguageSystemFrame::stemToken(token);
  token.set(FynToken::stemmed, true);
  return nullptr;
}

// The character set in which most of the bytes that are letters there, and nowhere else, make words.
VykString FynLanguageSystem_Old::guessCharset() {
  // The lookup cannot give null here, since assemble() has already found the same name.
  if (findTokenizer(tokenizer_)->letters == Letters::sevenBits) return VykResultString(LSS_ASCII, true);
  // The share of the sample that ends up in words, in ten-thousandths: 30 letters out of 40 bytes
  // give 7500. Stop words are kept, or they would lower the score. An empty sample or a failed
  // scan counts as 0.
  const auto score = [this](std::int32_t sample) {
    FynTextBuffer text(VykResultString(sample, true).view());
    FynTokenList tokens(25);
    std::int32_t firstTruncated = 0, letters = 0;
    if (text.length() == 0 || scanTokens(text, tokens, firstTruncated, keepStopWords)) return 0;
    for (std::size_t i = 0; i < tokens.count(); ++i) letters += tokens[i].text().length();
    return 10000 * letters / text.length();
  };
  // If the letters special to the PC sets make no words, both PC scores are quartered. Even 10000
  // then becomes 2500, which does not pass the limit below.
  const int pc = score(LSS_IBMPC_TOKEN_ONLY) == 0 ? 4 : 1;
  const struct {
    std::int32_t name;
    int score;
  } candidates[] = {
      {LSS_LATIN1_CHARSETNAME, score(LSS_LATIN1_TOKEN_ONLY)},
      {LSS_MAC_CHARSETNAME, score(LSS_MAC_TOKEN_ONLY)},
      {LSS_ROMAN8_CHARSETNAME, score(LSS_ROMAN8_TOKEN_ONLY)},
      {LSS_IBMPC850_CHARSETNAME, score(LSS_IBMPC850_TOKEN_BUTNOT_IBMPC437) / pc},
      {LSS_IBMPC437_CHARSETNAME, score(LSS_IBMPC437_TOKEN_BUTNOT_IBMPC850) / pc},
  };
  // Of equal scores the first wins, so the order of the candidates decides a tie, with Latin-1
  // ahead.
  const auto* const best =
      std::max_element(std::begin(candidates), std::end(candidates),
                       [](const auto& one, const auto& other) { return one.score < other.score; });
  // The best score must exceed a quarter of the sample; exactly 2500 still gives ASCII.
  return VykResultString(best->score > 2500 ? best->name : LSS_ASCII, true);
}

// Must count the same strings that storeData() writes, and restoreData() must read them in the
// same order.
std::size_t FynLanguageSystem_Old::dataSize() const {
  return qoPackStringSize(tokenizer_) + qoPackStringSize(charset_);
}

VykMsg* FynLanguageSystem_Old::storeData(FynPackedBuffer& out) const {
  qoPackPutString(qoPackPutString(out, tokenizer_), charset_);
  return nullptr;
}

VykMsg* FynLanguageSystem_Old::restoreData(const VykSearchPath& path, FynPackedBuffer& in) {
  qoPackGetString(qoPackGetString(in, tokenizer_), charset_);
  // If the strings cannot be read, nothing is assembled and the failure shows in the state of the
  // buffer, not in a message.
  return in.ok() ? assemble(path) : nullptr;
}
