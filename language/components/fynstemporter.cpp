#include "language/components/fynstemporter.h"

#include "resources/lss.h"
#include "schema/fyncharmap.h"

namespace {

constexpr std::uint8_t other = 0, consonant = 1, vowel = 2;

char upper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

bool isLetter(char c) {
  const char letter = upper(c);
  return (letter >= 'A' && letter <= 'Z') || FynCharMap::isLetter(static_cast<unsigned char>(c));
}

}  // namespace

FynStemPorterEnglish::FynStemPorterEnglish()
    : endings_{"SSES", "IES", "SS", "EED", "ED", "ING", "AT", "BL", "IZ", "E", "I", "Y"} {
  const auto row = [](std::array<Rules, 26>& step, char letter) -> Rules& {
    return step[static_cast<std::size_t>(letter - 'A')];
  };
  row(second_, 'A') = {{"ATIONAL", 7, "ATE", 0}, {"TIONAL", 6, "TION", 0}};
  row(second_, 'C') = {{"ENCI", 1, "E", 0}, {"ANCI", 1, "E", 0}};
  row(second_, 'E') = {{"IZER", 1, "", 0}};
  row(second_, 'L') = {
      {"ABLI", 1, "E", 0}, {"ALLI", 2, "", 0}, {"ENTLI", 2, "", 0}, {"ELI", 2, "", 0}, {"OUSLI", 2, "", 0}};
  row(second_, 'O') = {{"IZATION", 5, "E", 0}, {"ATION", 3, "E", 0}, {"ATOR", 2, "E", 0}};
  row(second_, 'S') = {
      {"ALISM", 3, "", 0}, {"IVENESS", 4, "", 0}, {"FULNESS", 4, "", 0}, {"OUSNESS", 4, "", 0}};
  row(second_, 'T') = {{"ALITI", 3, "", 0}, {"IVITI", 3, "E", 0}, {"BILITI", 6, "BLE", 0}};
  third_ = {{"ICATE", 3, "", 0}, {"ATIVE", 5, "", 0}, {"ALIZE", 3, "", 0}, {"ICITI", 3, "", 0},
            {"ICAL", 2, "", 0},  {"FUL", 3, "", 0},   {"NESS", 4, "", 0}};
  for (const std::string_view ending :
       {"AL", "ANCE", "ENCE", "ER", "IC", "ABLE", "IBLE", "ANT", "EMENT", "MENT", "ENT", "ION", "OU", "ISM",
        "ATE", "ITI", "OUS", "IVE", "IZE"}) {
    row(fourth_, ending[ending.size() - 2])
        .push_back({std::string(ending), ending.size(), "", 1, ending == "ION"});
  }
}

template <typename Change>
VykMsg* FynStemPorterEnglish::eachText(Change&& change) {
  for (std::string& ending : endings_) {
    if (VykMsg* message = change(ending)) return message;
  }
  const auto inRules = [&](Rules& rules) -> VykMsg* {
    for (Rule& rule : rules) {
      if (VykMsg* message = change(rule.ending)) return message;
      if (VykMsg* message = change(rule.add)) return message;
    }
    return nullptr;
  };
  for (std::array<Rules, 26>* step : {&second_, &fourth_}) {
    for (Rules& rules : *step) {
      if (VykMsg* message = inRules(rules)) return message;
    }
  }
  return inRules(third_);
}

VykMsg* FynStemPorterEnglish::canonizeSuffixes(FynLanguageSystem& system) {
  FynStemPorterEnglish canonical;
  VykMsg* message = canonical.eachText([&](std::string& text) {
    VykString changed{std::string_view(text)};
    VykMsg* cause = system.canonize(changed);
    text = changed.view();
    return cause;
  });
  if (!message) *this = std::move(canonical);
  return message;
}

void FynStemPorterEnglish::classify(std::size_t from) {
  if (kinds_.size() < word_.size()) {
    kinds_.resize(word_.size());
    measures_.resize(word_.size() + 1);
  }
  for (std::size_t i = from; i < word_.size(); ++i) {
    const char letter = upper(word_[i]);
    const std::uint8_t before = i > 0 ? kinds_[i - 1] : other;
    const bool isVowel = letter == 'A' || letter == 'E' || letter == 'I' || letter == 'O' || letter == 'U' ||
                         (letter == 'Y' && before == consonant);
    kinds_[i] = isVowel ? vowel : isLetter(word_[i]) ? consonant : other;
    measures_[i + 1] = static_cast<std::uint16_t>(measures_[i] + (before == vowel && kinds_[i] == consonant));
  }
}

char FynStemPorterEnglish::last(std::size_t back) const {
  return word_.size() >= back ? upper(word_[word_.size() - back]) : '\0';
}

std::size_t FynStemPorterEnglish::measureWithout(std::size_t letters) const {
  return measures_[word_.size() - letters];
}

bool FynStemPorterEnglish::hasVowelWithout(std::size_t letters) const {
  for (std::size_t i = 0; i + letters < word_.size(); ++i) {
    if (kinds_[i] == vowel) return true;
  }
  return false;
}

bool FynStemPorterEnglish::endsCvc() const {
  const std::size_t n = word_.size();
  return n >= 3 && kinds_[n - 3] == consonant && kinds_[n - 2] == vowel && kinds_[n - 1] == consonant &&
         last() != 'W' && last() != 'X' && last() != 'Y';
}

void FynStemPorterEnglish::add(std::string_view text) {
  const std::size_t from = word_.size();
  word_ += text;
  classify(from);
}

void FynStemPorterEnglish::apply(const Rules& rules) {
  for (const Rule& rule : rules) {
    const std::size_t length = rule.ending.size();
    if (!std::string_view(word_).ends_with(rule.ending) || measureWithout(length) <= rule.above) continue;
    if (rule.afterSOrT && last(length + 1) != 'S' && last(length + 1) != 'T') return;
    drop(rule.drop);
    add(rule.add);
    return;
  }
}

void FynStemPorterEnglish::dropPlural() {
  if (last() != 'S') return;
  if (ends(SSES) || ends(IES)) {
    drop(2);
  } else if (!ends(SS)) {
    drop(1);
  }
}

void FynStemPorterEnglish::dropPast() {
  if (ends(EED)) {
    if (measureWithout(3) > 0) drop(1);
    return;
  }
  if (ends(ED) && hasVowelWithout(2)) {
    drop(2);
  } else if (ends(ING) && hasVowelWithout(3)) {
    drop(3);
  } else {
    return;
  }
  const char letter = last();
  if (ends(AT) || ends(BL) || ends(IZ)) {
    add(endings_[E]);
  } else if (letter == last(2) && kinds_[word_.size() - 1] == consonant && letter != 'L' && letter != 'S' &&
             letter != 'Z') {
    drop(1);
  } else if (measureWithout(0) == 1 && endsCvc()) {
    add(endings_[E]);
  }
}

std::string_view FynStemPorterEnglish::stem(std::string_view word) {
  if (word.empty()) return word;
  word_ = word;
  classify(0);
  const auto applyByLetter = [this](const std::array<Rules, 26>& step) {
    const char letter = last(2);
    if (letter >= 'A' && letter <= 'Z') apply(step[static_cast<std::size_t>(letter - 'A')]);
  };

  dropPlural();
  dropPast();
  if (last() == 'Y' && hasVowelWithout(1)) {
    drop(1);
    add(endings_[I]);
  }
  applyByLetter(second_);
  apply(third_);
  applyByLetter(fourth_);
  if (last() == 'I') {
    drop(1);
    add(endings_[Y]);
  }
  if (last() == 'L' && last(2) == 'L' && measureWithout(0) > 1) drop(1);
  return word_.size() > 1 ? std::string_view(word_) : word;
}

FynStemPorter::FynStemPorter()
    : FynStemmerProtocol(OLI_SUBPROTO_LSS_English, LSS_Std8Bit_EnglishStem_NAME,
                         LSS_Std8Bit_EnglishStem_INFO) {}

FynLocale FynStemPorter::locale() const {
  return {VykResultString(LSS_LocaleLanguage_English, true), VykResultString(LSS_LocaleTerritory_USA, true),
          VykResultString(LSS_LocaleCharSet_USA, true)};
}

VykMsg* FynStemPorter::stem(FynToken& token) {
  const std::string_view word = token.view();
  if (!token.is(FynToken::stemmed) && word.size() >= minimumLength()) {
    const std::string_view stem = engine_.stem(word);
    if (stem.data() != word.data() && !token.setText(stem)) return VykError(VYK_MEMORY);
  }
  token.set(FynToken::stemmed, true);
  return nullptr;
}
