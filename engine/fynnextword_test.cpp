/*
 * Tests FynNextWord with compounds, stop words and words at the edge of a window. The shipped
 * English language is copied to a temporary library, where its definition gets a decompounder made
 * for the test and a list of letters that includes the hyphen. The helper words then takes a text
 * apart and writes the result as one string to compare.
 */
#include "engine/fynnextword.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <string>

#include "language/components/testing/shippedlanguage.h"
#include "language/framework/fyncomponentmanager.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/lss.h"

namespace {

// Splits a word at its first hyphen, which is a letter in this test; and Q- words into themselves, for ever.
class HyphenSplitter : public FynDecompounder {
 public:
  HyphenSplitter()
      : FynDecompounder(OLI_SUBPROTO_LSS_MultiByte, LSS_Standard8Bit_NAME, LSS_Standard8Bit_INFO) {}

  // Takes off one part at a time: "DOG-CAT-SEA" gives "DOG" and "CAT-SEA", and the rest has to be
  // split by a further call. No parts means that the word stays whole.
  VykMsg* decompound(const FynToken& word, FynTokenList& parts) override {
    parts.rewind();
    const std::string text(word.view());
    const std::size_t hyphen = text.find('-');
    if (hyphen == std::string::npos) return nullptr;
    const bool isEndless = text[0] == 'Q';
    for (const std::string& part : {text.substr(0, hyphen), isEndless ? text : text.substr(hyphen + 1)}) {
      FynToken& token = parts.next();
      token = word;
      token.text().assign(part);
    }
    return nullptr;
  }
};

// All words, a bar behind each, a blank between the parts of one.
std::string words(FynLanguageSystem& system, const std::string& text) {
  std::string all, word;
  for (std::size_t position = 0; position < text.size();) {
    EXPECT_EQ(FynNextWord(system, text, position, FynLanguageSystem::decompoundWords, word), nullptr);
    for (const char c : word) all += c == '\0' ? ' ' : c;
    // The blank behind the last part becomes the bar. An empty word, as at the end of the text,
    // adds none.
    if (!word.empty()) all.back() = '|';
  }
  return all;
}

TEST(FynNextWord, GivesAllPartsOfACompound) {
  FynGetComponentManager().add(FynDescribe<HyphenSplitter>());
  const TemporaryDirectory library;
  std::filesystem::copy(FYN_RESOURCES "/latin1", library.path("latin1"),
                        std::filesystem::copy_options::recursive);
  std::string definition = library.read("latin1/english/lss.fyn");
  definition.insert(definition.find("  Stemmer"), "  Decompounder = ( MultiByte )\n");
  // 28 is the length of the text searched for, so just that is replaced and the rest of the line
  // stays.
  definition.replace(definition.find("WordScanner = ( Standard8Bit"), 28,
                     "WordScanner = ( Standard8Bit letters.txt");
  library.write("latin1/english/lss.fyn", definition);
  // Characters are listed by their codes: 45 is the hyphen, and the loop adds 65 to 90, since
  // to_string takes a char as a number.
  std::string letters = "45\n";
  for (char letter = 'A'; letter <= 'Z'; ++letter) letters += std::to_string(letter) + "\n";
  library.write("latin1/english/letters.txt", letters);
  const VykPointer<FynLanguageSystem> system = makeShippedLanguage("english", library.path());

  EXPECT_EQ(words(*system, "dog"), "DOG|");
  EXPECT_EQ(words(*system, "dog-cat-sea sun"), "DOG CAT SEA|SUN|");
  // A stop word is dropped from within a compound, "of-the" vanishes as a whole, and the last
  // "the" gives an empty word.
  EXPECT_EQ(words(*system, "dog-the-sea of-the sun the"), "DOG SEA|SUN|");
  // The second part is the word itself again, so this ends only if the splitting has a limit.
  EXPECT_EQ(words(*system, "q-dog sun"), "Q Q-DOG|SUN|");
  // Where the text is looked at piece by piece.
  for (std::size_t gap = 100; gap < 140; ++gap) {
    EXPECT_EQ(words(*system, std::string(gap, ' ') + "dog-cat-sea sun"), "DOG CAT SEA|SUN|") << gap;
  }
}

}  // namespace
