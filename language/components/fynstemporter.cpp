/*
 * Stems English words by cutting and replacing endings in a buffer that is kept from word to word.
 * stem() copies the word in with take(), runs the steps in a fixed order and writes the result
 * back at the end. The last eight bytes are mirrored in tail_, so most endings are compared as one
 * number; whatever changes the length has to go through resize(), which reads the tail anew. The
 * conditions of the rules come from without(), which classifies the letters before an ending as
 * vowels and consonants.
 */
#include "language/components/fynstemporter.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <utility>

#include "language/framework/fynwordhead.h"
#include "resources/lss.h"
#include "schema/fyncharmap.h"

namespace {

constexpr unsigned consonant = 1, vowel = 2;  // 0 is no letter, and 3 is none behind a vowel

// The kind of each byte, by the kind of the one before it: two bits each, the lowest for no letter. Y counts
// as a vowel after a consonant, and as a consonant elsewhere.
constexpr unsigned alwaysConsonant = 0b01'01'01'01, alwaysVowel = 0b10'10'10'10, letterY = 0b01'01'10'01;
using Kinds = std::array<std::uint8_t, 256>;
constexpr Kinds kindsWith(std::uint8_t noLetter) {
  Kinds kinds;
  kinds.fill(noLetter);
  for (unsigned letter = 'A'; letter <= 'Z'; ++letter) kinds[letter] = kinds[letter + 32] = alwaysConsonant;
  // Must follow the loop above, which has marked these letters as consonants.
  for (const unsigned letter : {'A', 'E', 'I', 'O', 'U'}) kinds[letter] = kinds[letter + 32] = alwaysVowel;
  // In TOY the Y follows a vowel (2), and letterY >> 4 & 3 gives 1, a consonant. In HAPPY it
  // follows a consonant (1), and letterY >> 2 & 3 gives 2, a vowel.
  kinds['Y'] = kinds['y'] = letterY;
  return kinds;
}
// The old variant looks for the consonant behind a vowel beyond what is no letter, as in A'BATE.
constexpr Kinds currentKinds = kindsWith(0), oldKinds = kindsWith(0b11'11'00'00);

char upper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

}  // namespace

// Lays the text against the upper end of the number, as the tail of a word lies. ED fills the two
// top bytes and leaves 48 bits unused. Of a text longer than eight bytes only the last eight go
// in, and ends() compares the rest.
void FynStemPorterEnglish::Ending::set(std::string_view newText) {
  text = newText;
  char bytes[tailSize] = {};
  const std::size_t size = std::min(text.size(), tailSize);
  text.copy(bytes + tailSize - size, size, text.size() - size);
  std::memcpy(&tail, bytes, tailSize);
  unused = static_cast<int>(8 * (tailSize - size));
}

void FynStemPorterEnglish::Rules::add(const Rule& rule) {
  lastBytes |= std::uint64_t{1} << (rule.ending.tail >> 56 & 63);
  rules.push_back(rule);
}

FynStemPorterEnglish::FynStemPorterEnglish(Variant variant)
    : variant_(variant), endings_{"SSES", "IES", "SS", "EED", "ED", "ING", "AT", "BL", "IZ", "E", "I", "Y"} {
  const auto fill = [](Step& step, std::initializer_list<Rule> rules) {
    for (const Rule& rule : rules) {
      // Rules are filed by the last letter but one, so an ending needs two letters at least, the
      // last but one a capital.
      const std::string& ending = rule.ending.text;
      step[static_cast<std::size_t>(ending[ending.size() - 2] - 'A')].add(rule);
    }
  };
  // Within a slot the order counts: IZATION must come before ATION, which also ends such words.
  // GENERALIZATION becomes GENERALIZE here, GENERAL in the third step and GENER in the fourth.
  fill(second_, {{"ATIONAL", 7, "ATE"}, {"TIONAL", 6, "TION"},
                 {"ENCI", 1, "E"},      {"ANCI", 1, "E"},
                 {"IZER", 1, ""},       {"ABLI", 1, "E"},
                 {"ALLI", 2, ""},       {"ENTLI", 2, ""},
                 {"ELI", 2, ""},        {"OUSLI", 2, ""},
                 {"IZATION", 5, "E"},   {"ATION", 3, "E"},
                 {"ATOR", 2, "E"},      {"ALISM", 3, ""},
                 {"IVENESS", 4, ""},    {"FULNESS", 4, ""},
                 {"OUSNESS", 4, ""},    {"ALITI", 3, ""},
                 {"IVITI", 3, "E"},     {"BILITI", 6, variant == Variant::old ? "BILE" : "BLE"}});
  fill(third_, {{"ICATE", 3, ""},
                {"ATIVE", 5, ""},
                {"ALIZE", 3, ""},
                {"ICITI", 3, ""},
                {"ICAL", 2, ""},
                {"FUL", 3, ""},
                {"NESS", 4, ""}});
  // EMENT, MENT and ENT stand longest first, so that REPLACEMENT loses EMENT and not just ENT.
  for (const char* ending : {"AL", "ANCE", "ENCE", "ER", "IC", "ABLE", "IBLE", "ANT", "EMENT", "MENT", "ENT",
                             "ION", "OU", "ISM", "ATE", "ITI", "OUS", "IVE", "IZE"}) {
    fill(fourth_, {{ending, std::strlen(ending), "", std::string_view(ending) == "ION"}});
  }
}

template <typename Change>
VykMsg* FynStemPorterEnglish::eachText(Change&& change) {
  const auto changeEnding = [&](Ending& ending) {
    std::string text = ending.text;
    VykMsg* message = change(text);
    ending.set(text);
    return message;
  };
  const auto changeRules = [&](Rules& rules) -> VykMsg* {
    // Empties the slot and refills it through add(), which builds lastBytes for the new spelling.
    // The slot itself and `drop` stay, so a changed ending must keep its length and, but for case,
    // its last letter but one.
    for (Rule& rule : std::exchange(rules, {}).rules) {
      if (VykMsg* message = changeEnding(rule.ending)) return message;
      if (VykMsg* message = change(rule.add)) return message;
      rules.add(rule);
    }
    return nullptr;
  };
  for (Ending& ending : endings_) {
    if (VykMsg* message = changeEnding(ending)) return message;
  }
  for (Step* step : {&second_, &third_, &fourth_}) {
    for (Rules& rules : *step) {
      if (VykMsg* message = changeRules(rules)) return message;
    }
  }
  return nullptr;
}

VykMsg* FynStemPorterEnglish::canonizeSuffixes(FynLanguageSystem& system) {
  // Starts from freshly built endings, so a second call does not change endings already changed. A
  // failure may leave eachText() halfway through a slot, which is why it works on a copy.
  FynStemPorterEnglish canonical(variant_);
  VykMsg* message = canonical.eachText([&](std::string& text) {
    VykString changed{std::string_view(text)};
    VykMsg* cause = system.canonize(changed);
    text = changed.view();
    return cause;
  });
  if (!message) *this = std::move(canonical);
  return message;
}

void FynStemPorterEnglish::resize(std::size_t size) {
  size_ = size;
  // The word begins at tailSize, so these are its last eight bytes. Of a shorter word they include
  // some of the zeros in front, which match no letter of an ending.
  std::memcpy(&tail_, buffer_.data() + size, tailSize);
}

void FynStemPorterEnglish::makeRoom(std::size_t size) {
  const std::size_t room = tailSize + size + sizeof(FynWordHead);
  if (buffer_.size() < room) buffer_.resize(room);
}

// Copies sixteen bytes at once, so that the processor need not guess how many a short word has, and takes the
// tail from them, as reading it would have to wait until they are written.
void FynStemPorterEnglish::take(const FynTextBuffer& word) {
  const FynWordHead head = FynWordHead::of(word);
  size_ = word.view().size();
  makeRoom(size_);
  std::memcpy(buffer_.data() + tailSize, &head, sizeof head);
  if (size_ <= sizeof head) {
    const auto bytes = static_cast<unsigned __int128>(head.second) << 64 | head.first;
    // Moves the last byte of the word to the top and keeps the upper half. A word of three bytes
    // is shifted by 104 bits. An empty one would need a shift by all 128, which is undefined, but
    // stem() returns before that.
    tail_ = static_cast<Tail>(bytes << 8 * (sizeof head - size_) >> 64);
  } else {
    word.view().copy(buffer_.data() + tailSize, size_);
    resize(size_);
  }
}

void FynStemPorterEnglish::add(std::string_view text) {
  makeRoom(size_ + text.size());
  text.copy(buffer_.data() + tailSize + size_, text.size());
  resize(size_ + text.size());
}

bool FynStemPorterEnglish::ends(const Ending& ending) const {
  // The shift discards the bytes that are not part of the ending. For ED it is 48, which leaves
  // the last two bytes to compare.
  return (tail_ ^ ending.tail) >> ending.unused == 0 &&
         (ending.text.size() <= tailSize || word().ends_with(ending.text));
}

char FynStemPorterEnglish::last(std::size_t back) const {
  return upper(buffer_[tailSize + size_ - back]);
}

FynStemPorterEnglish::Beginning FynStemPorterEnglish::without(std::size_t letters) const {
  const Kinds& kinds = variant_ == Variant::old ? oldKinds : currentKinds;
  Beginning beginning;
  for (const char c : word().substr(0, size_ - letters)) {
    const auto letter = static_cast<unsigned char>(c);
    const unsigned kind =
        FynCharMap::isLetter(letter) ? consonant : kinds[letter] >> 2 * (beginning.kinds & 3) & 3;
    beginning.kinds = beginning.kinds << 2 | kind;
    // The mask ignores the low bit of the earlier kind, so that 3 counts like a vowel. RELATE
    // without ATE is REL: consonant, vowel, consonant, a measure of 1.
    beginning.measure += (beginning.kinds & 0b10'11) == (vowel << 2 | consonant);
    beginning.hasVowel |= kind == vowel;
  }
  return beginning;
}

void FynStemPorterEnglish::apply(const Step& step, std::size_t above) {
  const char letter = last(2);
  if (letter < 'A' || letter > 'Z') return;
  const Rules& rules = step[static_cast<std::size_t>(letter - 'A')];
  // Nearly all the work is saved here: a last byte that no ending of the slot has cannot match.
  if ((rules.lastBytes >> (tail_ >> 56 & 63) & 1) == 0) return;
  for (const Rule& rule : rules.rules) {
    const std::size_t length = rule.ending.text.size();
    if (!ends(rule.ending) || without(length).measure <= above) continue;
    // COMMUNION has ION after an N, so it stays whole and the step is over, unlike after a failed
    // measure.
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
    if (without(3).measure > 0) drop(1);
    // Returns even if nothing was dropped, or FEED would go on to the rule for ED.
    return;
  }
  if (ends(ED) && without(2).hasVowel) {
    drop(2);
  } else if (ends(ING) && without(3).hasVowel) {
    drop(3);
  } else {
    return;
  }
  if (ends(AT) || ends(BL) || ends(IZ)) {
    add(endings_[E].text);
    return;
  }
  const Beginning whole = without(0);
  const char letter = last();
  const bool isOld = variant_ == Variant::old;
  // Of the last three letters: the old variant does not look at the one in the middle.
  constexpr unsigned closed = consonant << 4 | vowel << 2 | consonant;
  const unsigned asked = isOld ? 0b11'00'11 : 0b11'11'11;
  // HOPP loses a P. The old variant also shortens doubled vowels: AGREEING leaves AGREE, which
  // becomes AGRE.
  if (letter == last(2) && (isOld || (whole.kinds & 3) == consonant)) {
    if (letter != 'L' && letter != 'S' && letter != 'Z') drop(1);
  } else if (whole.measure == 1 && (whole.kinds & asked) == (closed & asked) && letter != 'W' &&
             letter != 'X' && letter != 'Y') {
    // FIL becomes FILE. The old variant accepts three consonants at the end too, so BURSTING gives
    // it BURSTE.
    add(endings_[E].text);
  }
}

VykMsg* FynStemPorterEnglish::stem(FynTextBuffer& text) {
  constexpr std::int32_t longestOld = 255;
  const bool stays = text.length() == 0 || (variant_ == Variant::old && text.length() > longestOld);
  if (stays) return nullptr;
  take(text);
  dropPlural();
  dropPast();
  if (last() == 'Y' && without(1).hasVowel) {
    drop(1);
    add(endings_[I].text);
  }
  apply(second_, 0);
  apply(third_, 0);
  apply(fourth_, 1);
  if (last() == 'I') {
    drop(1);
    add(endings_[Y].text);
  }
  if (last() == 'L' && last(2) == 'L' && without(0).measure > 1) drop(1);
  const std::string_view buffer(buffer_.data(), buffer_.size());
  // A result of one letter or none is discarded, and the word stays as it came.
  return size_ > 1 ? text.assignRange(buffer, tailSize, tailSize + size_) : nullptr;
}

FynStemPorter::FynStemPorter(FynStemPorterEnglish::Variant variant)
    : FynStemmerProtocol(OLI_SUBPROTO_LSS_English, LSS_Std8Bit_EnglishStem_NAME,
                         LSS_Std8Bit_EnglishStem_INFO),
      engine_(variant) {}

FynLocale FynStemPorter::locale() const {
  return {VykResultString(LSS_LocaleLanguage_English, true), VykResultString(LSS_LocaleTerritory_USA, true),
          VykResultString(LSS_LocaleCharSet_USA, true)};
}

VykMsg* FynStemPorter::stem(FynToken& token) {
  if (!token.is(FynToken::stemmed) && token.view().size() >= minimumLength()) {
    if (VykMsg* message = engine_.stem(token.text())) return message;
  }
  // Short words are marked as well, but a word whose stemming failed is not.
  token.set(FynToken::stemmed, true);
  return nullptr;
}
