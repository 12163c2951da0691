/*
 * Reads stemming rules from a text and applies them to words. read() fills a fresh object line by
 * line and moves it over this one only when all lines were good. add() files each ending in a tree
 * of places, last letter first, and find() walks that tree from the end of a word. stem() looks
 * among the listed words first and then lets each step change what the one before it left.
 */
#include "language/components/fynstemrules.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "schema/fyndeffile.h"

namespace {

template <typename Number>
bool takeNumber(std::string_view& line, Number& number) {
  const std::string_view field = FynTakeWord(line);
  const auto [end, error] = std::from_chars(field.data(), field.data() + field.size(), number);
  // The whole field must be a number that fits: 4x fails, and so does 70000 for the sixteen bits
  // of the language.
  return error == std::errc() && end == field.data() + field.size();
}

}  // namespace

bool FynStemRules::read(std::string_view text) {
  FynStemRules rules;
  bool isFirst = true;
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find('\n'));
    // The last line may lack its line break, hence the minimum.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (isFirst) {
      int version = 0;
      const bool good = FynTakeWord(line) == "FynStems" && takeNumber(line, version) && version == 1 &&
                        takeNumber(line, rules.language_);
      if (!good) return false;
      isFirst = false;
    } else if (!rules.readLine(line.substr(0, line.find('#')))) {
      return false;
    }
  }
  if (isFirst) return false;
  *this = std::move(rules);
  return true;
}

bool FynStemRules::readLine(std::string_view line) {
  const std::string_view first = FynTakeWord(line);
  if (first.empty() || first == "words") return true;
  if (first == "step") {
    steps_.emplace_back();
    return true;
  }
  if (steps_.empty()) {
    // The stem is listed as a word of its own, so that the steps leave it alone.
    bool good = add(words_, first, first, 0);
    for (std::string_view word = FynTakeWord(line); good && !word.empty(); word = FynTakeWord(line)) {
      good = add(words_, word, first, 0);
    }
    return good;
  }
  const std::string_view becomes = FynTakeWord(line);
  std::size_t least = 0;
  return !becomes.empty() && takeNumber(line, least) && FynTakeWord(line).empty() &&
         add(steps_.back(), first, becomes == "-" ? std::string_view() : becomes, least);
}

bool FynStemRules::add(Step& step, std::string_view ending, std::string_view becomes, std::size_t least) {
  std::size_t place = 1;
  for (auto letter = ending.rbegin(); letter != ending.rend(); ++letter) {
    std::uint8_t& number = letters_[static_cast<unsigned char>(*letter)];
    if (number == 0) number = ++letterCount_;
    // Numbers run from 1 to 31 and are shared by all steps. Number 0 is left to letters that no
    // rule has, which lead nowhere in find().
    if (number >= std::tuple_size_v<decltype(Place::next)> || step.places.size() > 0xFFFF) return false;
    if (step.places[place].next[number] == 0) {
      step.places[place].next[number] = static_cast<std::uint16_t>(step.places.size());
      step.places.emplace_back();
    }
    place = step.places[place].next[number];
  }
  // An ending given twice in a step makes the text invalid.
  if (step.places[place].rule != 0 || step.rules.size() > 0xFFFF) return false;
  step.places[place].rule = static_cast<std::uint16_t>(step.rules.size());
  step.rules.push_back({ending.size(), least, std::string(becomes)});
  return true;
}

const FynStemRules::Rule* FynStemRules::find(const Step& step, std::string_view word) const {
  const Rule* found = nullptr;
  std::size_t place = 1;
  for (std::size_t before = word.size(); before-- > 0;) {
    place = step.places[place].next[letters_[static_cast<unsigned char>(word[before])]];
    if (place == 0) break;
    const Rule& rule = step.rules[step.places[place].rule];
    // Goes on after a match, as a longer ending may follow. In CHEVAUX the A of AUX has 4 letters
    // before it, so a rule that asks for 3 applies.
    if (step.places[place].rule != 0 && rule.least <= before) found = &rule;
  }
  return found;
}

std::string_view FynStemRules::stem(std::string_view word) {
  const Rule* const whole = find(words_, word);
  // A listed word that is merely the end of this one does not count.
  if (whole && whole->letters == word.size()) return whole->becomes;
  word_ = word;
  for (const Step& step : steps_) {
    if (const Rule* rule = find(step, word_)) {
      word_.resize(word_.size() - rule->letters);
      word_ += rule->becomes;
    }
  }
  return word_;
}
