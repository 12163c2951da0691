/*
 * Stems German words by shortening a view from its end, so a stem is always a beginning of the
 * word. stem() first counts, for each length of that beginning, how often a consonant follows a
 * vowel; the steps then run in a fixed order on word_, guarded by these counts and by the letters
 * left. endings_ and vowels_ must have gone through canonizeSuffixes() to match words as the
 * language system spells them.
 */
#include "language/components/fyngermanstemmer.h"

#include <algorithm>

#include "resources/lss.h"

// In the order of the enum Ending, whose values are the indexes that ends() uses.
FynStemPorterGerman::FynStemPorterGerman()
    : endings_{"ALE", "ARE",  "BAR", "EIER", "END",   "ERE", "ERN",   "GEN",  "ICHE", "IG",
               "IGE", "IGEN", "INE", "IONS", "ISCHE", "IVE", "KEIT",  "LE",   "LICH", "NDE",
               "NET", "RTE",  "TE",  "TION", "TZ",    "UER", "UNGEN", "UNGS", "WEISE"} {}

// Works on a new object: a failure halfway leaves this one alone, and a second call starts from
// the capitals again, not from endings already changed.
VykMsg* FynStemPorterGerman::canonizeSuffixes(FynLanguageSystem& system) {
  FynStemPorterGerman canonical;
  const auto canonize = [&](std::string& text) {
    VykString changed{std::string_view(text)};
    VykMsg* message = system.canonize(changed);
    text = changed.view();
    return message;
  };
  for (std::string& ending : canonical.endings_) {
    if (VykMsg* message = canonize(ending)) return message;
  }
  if (VykMsg* message = canonize(canonical.vowels_)) return message;
  *this = std::move(canonical);
  return nullptr;
}

bool FynStemPorterGerman::ends(std::initializer_list<Ending> endings) const {
  return std::any_of(endings.begin(), endings.end(),
                     [this](Ending ending) { return word_.ends_with(endings_[ending]); });
}

// Wants 1 <= back <= the length of word_. Folding ASCII letters lets the steps compare with
// capitals.
char FynStemPorterGerman::last(std::size_t back) const {
  const char c = word_[word_.size() - back];
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

std::size_t FynStemPorterGerman::measureWithout(std::size_t letters) const {
  return word_.size() > letters ? measures_[word_.size() - letters] : 0;
}

std::string_view FynStemPorterGerman::stem(std::string_view word) {
  if (word.size() < 4) return word;
  if (measures_.size() <= word.size()) measures_.resize(word.size() + 1);
  bool afterVowel = false;
  for (std::size_t i = 0; i < word.size(); ++i) {
    const bool isVowel = vowels_.find(word[i]) != std::string::npos;
    // KINDER gives 0, 0, 0, 1, 1, 1, 2 for the lengths 0 to 6. The counts stay right while word_
    // is cut, since it is only cut at the end.
    measures_[i + 1] = measures_[i] + (afterVowel && !isVowel);
    afterVowel = isVowel;
  }
  // Later steps work on what earlier ones leave: PERSOENLICHE loses its E in dropFinalE(), and
  // only then does dropDerivations() find LICH and leave PERSOEN.
  word_ = word;
  dropGenitive();
  dropPluralAndCase();
  dropFinalE();
  dropDerivations();
  return word_;
}

void FynStemPorterGerman::dropGenitive() {
  if (word_.size() < 5 || last() != 'S') return;
  if (last(2) == 'E') {
    drop(2);
  } else if (measureWithout(3) > 0) {
    // LEHRERS becomes LEHRER, and MONATS becomes MONAT.
    const char before = last(2);
    if (last(3) == 'E') {
      if (before == 'N' || before == 'R' || before == 'M') drop(1);
    } else if (before == 'T') {
      if (last(3) != 'R' && last(4) != 'E') drop(1);
    } else if (measureWithout(4) > 0 && ends({IONS, UNGS})) {
      drop(1);
    }
  }
}

void FynStemPorterGerman::dropPluralAndCase() {
  if (word_.size() < 6) return;
  if (last(2) != 'E' || measureWithout(2) == 0) {
    if (ends({ERN}) && measureWithout(3) > 0) drop(1);
    return;
  }
  switch (last()) {
    case 'M':
      drop(2);
      break;
    case 'N':
      // GRUPPEN goes back to GRUPPE. FRAGEN keeps its ending, but WOHNUNGEN becomes WOHNUNG.
      if (last(3) == 'P') {
        drop(1);
      } else if (!ends({GEN}) || ends({UNGEN, IGEN})) {
        drop(2);
      }
      break;
    case 'R':
      if (!ends({UER, EIER})) drop(2);
      break;
    default:
      break;
  }
}

void FynStemPorterGerman::dropFinalE() {
  if (word_.size() < 6 || last() != 'E') return;
  const char fourth = last(4);
  const bool dropsAre = (fourth == 'B' || fourth == 'L' || fourth == 'E') && ends({ARE});
  if (ends({ISCHE, ALE, INE}) ||
      (measureWithout(3) > 0 && (dropsAre || ends({ERE, LE, TE, ICHE, NDE, RTE, IGE, IVE})))) {
    drop(1);
  }
}

void FynStemPorterGerman::dropDerivations() {
  if (word_.size() >= 5 && measureWithout(2) > 0 && ends({IG, TZ})) drop(2);
  if (word_.size() >= 6 && measureWithout(4) >= 2) {
    if (ends({TION, KEIT, LICH})) drop(4);
    // The length is asked again, because the line above may have taken four letters.
    if (word_.size() >= 6 && ends({WEISE})) drop(5);
  }
  if (word_.size() >= 5 && measureWithout(3) >= 2 && ends({NET, BAR, END})) drop(3);
}

FynGermanStemmer::FynGermanStemmer()
    : FynStemmerProtocol(OLI_SUBPROTO_LSS_German, LSS_Std8Bit_GermanStem_NAME, LSS_Std8Bit_GermanStem_INFO) {}

FynLocale FynGermanStemmer::locale() const {
  return {VykResultString(LSS_LocaleLanguage_German, true), {}, VykResultString(LSS_ASCII, true)};
}

VykMsg* FynGermanStemmer::stem(FynToken& token) {
  if (!token.is(FynToken::stemmed)) {
    const std::string_view stem = engine_.stem(token.view());
    // The stem is a beginning of the token's own text, so a new length is enough.
    if (!stem.empty()) token.text().length(static_cast<std::int32_t>(stem.size()));
  }
  token.set(FynToken::stemmed, true);
  return nullptr;
}
