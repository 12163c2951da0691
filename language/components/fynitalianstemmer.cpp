/*
 * Stems Italian words in capitals. stem() passes each byte through map_, puts the word behind
 * eight zero bytes in buffer_, lets stemWord() take the endings off and hands the rest to the
 * language system's canonize(). The rules compare tail_, the last eight bytes as one number,
 * before they look at the word itself. map_ comes from createFromDef() or restoreData();
 * setLanguageSystem() must have been called before the first word.
 */
#include "language/components/fynitalianstemmer.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "resources/lss.h"
#include "schema/fyncharmap.h"

namespace {

bool isVowel(char c) {
  return c == 'A' || c == 'E' || c == 'I' || c == 'O' || c == 'U';
}
bool isLetter(char c) {
  return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
         FynCharMap::isLetter(static_cast<unsigned char>(c));
}

std::size_t countLetters(std::string_view text) {
  return static_cast<std::size_t>(std::count_if(text.begin(), text.end(), isLetter));
}
// Whether a consonant follows a vowel somewhere.
bool hasMeasure(std::string_view text) {
  for (std::size_t i = 1; i < text.size(); ++i) {
    if (isVowel(text[i - 1]) && isLetter(text[i]) && !isVowel(text[i])) return true;
  }
  return false;
}

}  // namespace

FynStemItalian::FynStemItalian()
    : FynStemmerProtocol(OLI_SUBPROTO_LSS_Italian, LSS_Std8Bit_ItalianStem_NAME,
                         LSS_Std8Bit_ItalianStem_INFO) {
  std::iota(map_.begin(), map_.end(), static_cast<unsigned char>(0));
}

FynLocale FynStemItalian::locale() const {
  return {VykResultString(LSS_LocaleLanguage_Italian, true), {}, VykResultString(LSS_ISO_8859_1, true)};
}

VykMsg* FynStemItalian::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  const VykString name = parameter(definition).string();
  const bool isOld = name.compareTo(VykResultString(LSS_KEY_BACKWARDCOMPATIBILITY, true), true) == 0;
  if (!isOld && !name.empty()) {
    VykString fileName;
    FynCharMapLoader loader;
    if (VykMsg* message = findDataFile(path, name, fileName)) return message;
    if (VykMsg* message = loader.load(fileName)) return message;
    map_ = loader.map();
    return nullptr;
  }
  if (isOld) {
    constexpr struct {
      char vowel;
      unsigned char acute, grave;
    } accented[] = {{'a', 160, 133}, {'e', 130, 138}, {'i', 161, 141}, {'o', 162, 149}, {'u', 163, 151}};
    // The accented letters get small vowels first, because the fold below runs over the results:
    // 133 becomes 'a' and then 'A'.
    for (const auto& letter : accented) {
      map_[letter.acute] = map_[letter.grave] = static_cast<unsigned char>(letter.vowel);
    }
  }
  for (unsigned char& byte : map_) byte = FynCharMap::fold(byte);
  return nullptr;
}

VykMsg* FynStemItalian::setLanguageSystem(FynLanguageSystem& system) {
  system_ = &system;
  return nullptr;
}

VykMsg* FynStemItalian::storeData(FynPackedBuffer& out) const {
  qoPackPutU32(out, static_cast<std::uint32_t>(map_.size()));
  qoPackPutBytes(out, map_.data(), map_.size());
  return nullptr;
}

VykMsg* FynStemItalian::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  std::uint32_t size = 0;
  qoPackGetU32(in, size);
  // Where the size could not be read it is still 0, and comparing it would give a misleading
  // message.
  if (in.ok() && size != map_.size()) {
    return VykError(LSS_CHARMAP_SIZE_RESTORE, "FynStemItalian", size, map_.size());
  }
  qoPackGetBytes(in, map_.data(), map_.size());
  return nullptr;
}

VykMsg* FynStemItalian::stem(FynToken& token) {
  if (!token.is(FynToken::stemmed) && token.view().size() >= minimumLength()) {
    FynTextBuffer& text = token.text();
    std::transform(text.data(), text.data() + text.length(), text.data(),
                   [this](char c) { return static_cast<char>(map_[static_cast<unsigned char>(c)]); });
    // The zeros let tail_ and last() read in front of a short word without leaving the buffer.
    buffer_.assign(tailSize, '\0');
    drop(0, token.view());
    stemWord();
    // A stem of one letter or none is given up, and the word stays as map_ made it.
    if (word().size() > 1) {
      if (VykMsg* message = text.assign(word())) return message;
    }
    if (VykMsg* message = system_->canonize(text)) return message;
  }
  token.set(FynToken::stemmed, true);
  return nullptr;
}

// Each of these is tried on what those before it have left.
constinit const FynStemItalian::Rule FynStemItalian::replacements[] = {
    {"MENT", 5, 3},        {"ICIT", 5, 2},           {"IZZAZION", 0, 4, "R"}, {"IZZANT", 0, 2, "R"},
    {"IZZAN", 0, 1, "R"},  {"IZZAT", 0, 1, "R"},     {"AZION", 0, 4, "R"},    {"IZION", 0, 4, "R"},
    {"BILIT", 0, 4, "IL"}, {"IONAL", 0, 4, "ON"},    {"ISCON", 0, 4, "SC"},   {"ABIL", 0, 3, "R"},
    {"ATOR", 0, 3, "R"},   {"CRAZ", 0, 1, "TIC"},    {"ESIM", 0, 4, "IST"},   {"IBIL", 0, 3, "R"},
    {"TRIC", 0, 3, "OR"},  {"ZION", 0, 4, "ZIONAR"}, {"ISM", 0, 1, "T"},      {"NT", 0, 2, "R"},
    {"NZ", 0, 2, "R"},
};

// Of these the first that applies is the only one.
constinit const FynStemItalian::Rule FynStemItalian::derivations[] = {
    {"ARCHIC", 0, 3}, {"CRATIC", 0, 3}, {"GRAFIC", 0, 2}, {"FOBIC", 0, 2},
    {"PATIC", 0, 2},  {"ISSIM", 3, 5},  {"ANN", 3, 3},
};
// The order decides: IAL stands before AL and HIV before IV, or the shorter ending would take
// their words. Where the guard of the longer one fails, the shorter still gets its turn.
constinit const FynStemItalian::Rule FynStemItalian::endings[] = {
    {"IC", 4, 2},     {"ISC", 3, 3}, {"ND", 3, 2},  {"AIOL", 3, 4},  {"AGL", 4, 3},
    {"IAL", 4, 3},    {"AL", 4, 2},  {"AM", 4, 2},  {"AGGIN", 4, 5}, {"TIZZAR", 0, 6},
    {"HIZZAR", 0, 6}, {"IAR", 0, 3}, {"IER", 0, 3}, {"TOR", 4, 3},   {"TUR", 4, 3},
    {"OS", 0, 2},     {"OTT", 4, 3}, {"IST", 5, 3}, {"ZAT", 0, 3},   {"HIV", 4, 3},
    {"IV", 4, 2},     {"EZZ", 0, 3}, {"IZZ", 0, 1}, {"EZ", 0, 2},    {"IZ", 0, 2},
};

void FynStemItalian::stemWord() {
  constexpr Rule adverb("MENTE", 4, 5);
  const bool isAdverb = apply(adverb);
  // A word that ends in a consonant stays as it is, unless it has just lost MENTE: FACILMENTE is
  // now FACIL and goes on.
  if (!isVowel(last()) && !isAdverb) return;
  dropVowels();
  // ORGANIZZAZION becomes ORGANIZZAR here, so that it ends like ORGANIZZARE as ORGANIZZ.
  for (const Rule& rule : replacements) apply(rule);
  dropCluster();
  applyFirst(derivations);
  dropVowels();
  if (!applyFirst(endings)) dropParticiple();
  dropVowels();
}

bool FynStemItalian::replace(const Rule& rule) {
  // The guards look at what stands before the whole ending, even where the rule takes fewer
  // letters. The comparison in apply() has shown that the word is at least that long.
  const std::string_view rest = word().substr(0, word().size() - rule.size);
  if (!hasMeasure(rest) || countLetters(rest) < rule.letters) return false;
  drop(rule.drop, rule.add);
  return true;
}

void FynStemItalian::drop(std::size_t letters, std::string_view add) {
  buffer_.resize(buffer_.size() - letters);
  buffer_ += add;
  // Each change of the word must end here, or tail_ no longer fits it. The copy agrees with
  // Rule::tail where the lowest byte of a number comes first in memory.
  std::memcpy(&tail_, buffer_.data() + buffer_.size() - tailSize, tailSize);
}

bool FynStemItalian::applyFirst(std::span<const Rule> rules) {
  return std::any_of(rules.begin(), rules.end(), [this](const Rule& rule) { return apply(rule); });
}

// Takes the last consonant from endings such as ERT: CONCERT becomes CONCER.
void FynStemItalian::dropCluster() {
  const bool hasCluster = last(2) == 'R' && std::string_view("CLMST").find(last()) != std::string_view::npos;
  if (!hasCluster || std::string_view("AEI").find(last(3)) == std::string_view::npos) return;
  const std::string_view rest = word().substr(0, word().size() - 2);
  if (hasMeasure(rest) && countLetters(rest) >= 4) drop(1);
}

void FynStemItalian::dropParticiple() {
  if ((last() != 'R' && last() != 'T') || !isVowel(last(2))) return;
  // Letters without the last one: AMAR has 3 and becomes AM; AMAT has 3 too, but needs 4 and
  // stays.
  const std::size_t letters = countLetters(word()) - 1;
  if (letters >= (last() == 'R' ? 3 : 4)) drop(2);
}

// In a word of nothing but vowels the loop ends at the zeros in front of it.
void FynStemItalian::dropVowels() {
  while (isVowel(last())) drop(1);
  // What is left of CHE or GHE: AMICHE becomes AMIC.
  if (last() == 'H') drop(1);
}
