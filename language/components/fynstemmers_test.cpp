#include <gtest/gtest.h>
#include <string>

#include "language/components/fyngermanstemmer.h"
#include "language/components/fynstemporter.h"

namespace {

struct Case {
  const char *word, *stem;
};

TEST(FynStemPorter, FindsTheStemsThatIndexesHold) {
  const Case cases[] = {{"CARESSES", "CARESS"},
                        {"PONIES", "PONY"},
                        {"CARESS", "CARESS"},
                        {"CATS", "CAT"},
                        {"FEED", "FEED"},
                        {"AGREED", "AGREE"},
                        {"SHOUTED", "SHOUT"},
                        {"SING", "SING"},
                        {"CONFLATED", "CONFLATE"},
                        {"TROUBLED", "TROUBLE"},
                        {"SIZED", "SIZE"},
                        {"HOPPING", "HOP"},
                        {"FALLING", "FALL"},
                        {"HISSING", "HISS"},
                        {"FILING", "FILE"},
                        {"FAILING", "FAIL"},
                        {"HAPPY", "HAPPY"},
                        {"RELATIONAL", "RELATE"},
                        {"GENERALIZATION", "GENER"},
                        {"ADOPTION", "ADOPT"},
                        {"CONTROLL", "CONTROL"},
                        {"IS", "IS"},
                        {"S", "S"},
                        {"", ""}};
  FynStemPorterEnglish engine;
  for (const Case& c : cases) {
    FynTextBuffer word{std::string_view(c.word)};
    EXPECT_EQ(engine.stem(word), nullptr);
    EXPECT_EQ(word.view(), c.stem) << c.word;
  }
}

TEST(FynGermanStemmer, FindsTheStemsThatIndexesHold) {
  const Case cases[] = {{"HAUSES", "HAUS"},      {"KINDER", "KIND"},
                        {"ZEITUNGS", "ZEITUNG"}, {"MONATS", "MONAT"},
                        {"ABWARTS", "ABWARTS"},  {"FRAGEN", "FRAGEN"},
                        {"LAUFEN", "LAUF"},      {"GLUECKLICHKEIT", "GLUECKLICH"},
                        {"DES", "DES"},          {"", ""}};
  FynStemPorterGerman engine;
  for (const Case& c : cases) EXPECT_EQ(engine.stem(c.word), c.stem) << c.word;
  std::string longWord;
  for (int i = 0; i < 65536; ++i) longWord += "AB";
  EXPECT_EQ(engine.stem(longWord + "KEIT").size(), longWord.size());
}

}  // namespace
