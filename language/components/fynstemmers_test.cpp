/*
 * Checks an English, a German and an Italian stemmer against tables of words and the stems
 * expected of them. Each test wraps its engine in a lambda that turns one word into its stem, and
 * stemEach() runs that lambda over a row and joins the results, so that a row is compared as one
 * string. The English and German engines are called directly, while the Italian one needs a
 * language system and gets its words as tokens.
 */
#include <gtest/gtest.h>
#include <sstream>
#include <string>

#include "language/components/fyngermanstemmer.h"
#include "language/components/fynitalianstemmer.h"
#include "language/components/fynstemporter.h"
#include "language/components/testing/shippedlanguage.h"

namespace {

// Both texts are separated by spaces, and each stem stands at the position of its word.
struct Case {
  const char *words, *stems;
};

template <typename Stem>
std::string stemEach(const char* words, Stem&& stem) {
  std::istringstream stream(words);
  std::string stems;
  for (std::string word; stream >> word;) stems.append(stems.empty() ? "" : " ").append(stem(word));
  return stems;
}

// A word or more for each rule: an index holds the stems that were right when it was written.
TEST(FynStemPorter, FindsTheStemsThatIndexesHold) {
  // Neighbours show both sides of a condition: FILING leaves FIL and gets an E, while FAILING
  // leaves FAIL, with two vowels before the L, and gets none. IS and S would shrink to one letter
  // or none, so they come back unchanged.
  const Case cases[] = {
      {"CARESSES PONIES CARESS CATS IS S", "CARESS PONY CARESS CAT IS S"},
      {"FEED AGREED SHOUTED SING CONFLATED TROUBLED ORGANIZED",
       "FEED AGREE SHOUT SING CONFLATE TROUBLE ORGAN"},
      {"HOPPING FALLING HISSING FILING FAILING HAPPY CONTROLL", "HOP FALL HISS FILE FAIL HAPPY CONTROL"},
      {"RELATIONAL EMOTIONAL OPTIONAL AGENCY VACANCY ORGANIZER", "RELATE EMOT OPTION AGENCE VACANCE ORGAN"},
      {"CAPABLY VERBALLY PATIENTLY NAMELY FAMOUSLY GENEROUSLY", "CAPABLE VERBAL PATIENT NAME FAMOUS GENER"},
      {"GENERALIZATION INVITATION OPERATOR NATIONALISM PLAYFULNESS", "GENER INVIT OPER NATION PLAY"},
      {"NATIONALITY CREATIVITY FLEXIBILITY", "NATION CREATIVE FLEXIBLE"},
      {"AUTHENTICATE TALKATIVE LEGALIZE AUTHENTICITY", "AUTHENT TALK LEGAL AUTHENT"},
      {"HISTORICAL GRACEFUL KINDNESS", "HISTOR GRACE KIND"},
      {"ARRIVAL ASSISTANCE REFERENCE PUBLISHER ENJOYABLE REVERSIBLE",
       "ARRIV ASSIST REFER PUBLISH ENJOY REVERS"},
      {"IMPORTANT REPLACEMENT ADORNMENT EXCELLENT ADOPTION COMMUNION",
       "IMPORT REPLAC ADORN EXCEL ADOPT COMMUNION"},
      {"GENEROUS MAGNETISM DECORATE GENEROSITY ATTENTIVE", "GENER MAGNET DECOR GENEROS ATTENT"},
  };
  // The endings have not passed through canonizeSuffixes() here, so they are in capitals, and the
  // words must be too.
  FynStemPorterEnglish engine;
  const auto stem = [&](const std::string& text) {
    FynTextBuffer word(text);
    // ASSERT would return without a value, which a lambda that returns a string cannot do.
    EXPECT_EQ(engine.stem(word), nullptr);
    return std::string(word.view());
  };
  for (const Case& c : cases) EXPECT_EQ(stemEach(c.words, stem), c.stems);
  EXPECT_EQ(stem(""), "");
}

TEST(FynGermanStemmer, FindsTheStemsThatIndexesHold) {
  // Similar words mark where a rule stops: MONATS loses its S and ARBEITS keeps it.
  const Case cases[] = {
      {"DES DIES HAUSES EISES LEHRERS BODENS ATEMS", "DES DIES HAUS EIS LEHR BODEN ATEM"},
      {"MONATS ABWARTS ARBEITS BLUTS NATIONS ZEITUNGS TUNNELS",
       "MONAT ABWARTS ARBEITS BLUTS NATION ZEITUNG TUNNELS"},
      {"GROSSEM GRUPPEN FRAGEN ZEITUNGEN HEILIGEN LAUFEN SCHREIEN",
       "GROSS GRUPPE FRAGEN ZEITUNG HEIL LAUF SCHREIEN"},
      {"KINDER KINDERN ABENTEUER OSTEREIER", "KIND KINDER ABENTEUER OSTEREIER"},
      {"TYPISCHE SCHALE MASCHINE UNKLARE LINEARE ERNTE FLOETE",
       "TYPISCH SCHAL MASCHIN UNKLAR LINEAR ERNTE FLOETE"},
      {"ANDERE DUNKLE LETZTE AEHNLICHE ABENDE EINIGE AKTIVE", "ANDER DUNKL LETZT AEHNLICH ABEND EIN AKTIV"},
      {"SELIG EWIG ABSATZ SPITZ", "SEL EWIG ABSA SPITZ"},
      {"INFORMATION GLUECKLICHKEIT VERAENDERLICH NORMALERWEISE", "INFORMA GLUECKLICH VERAENDER NORMALER"},
      {"ANGEORDNET ERKENNBAR ENTSCHEIDEND", "ANGEORD ERKENN ENTSCHEID"},
  };
  FynStemPorterGerman engine;
  const auto stem = [&](std::string_view word) { return engine.stem(word); };
  for (const Case& c : cases) EXPECT_EQ(stemEach(c.words, stem), c.stems);
  EXPECT_EQ(stem(""), "");
  std::string longWord;
  // The word has 131076 letters with its KEIT. Cut to sixteen bits, that length would be 4, so
  // this also checks that lengths beyond 65535 survive.
  for (int i = 0; i < 65536; ++i) longWord += "AB";
  EXPECT_EQ(stem(longWord + "KEIT").size(), longWord.size());
}

// Upper and lower case meet, as the stemmer has a character map of its own.
TEST(FynStemItalian, FindsTheStemsThatIndexesHold) {
  const Case cases[] = {
      {"VELOCEMENTE INFORMAZIONE INFORMARE informazioni DIREZIONE NAZIONE",
       "VELOC INFORM INFORM INFORM DIREZION NAZION"},
      {"UMANESIMO UMANISMO PER CON AIUOLE AIE", "UMANIST UMANIST PER CON AIUOL AIE"},
  };
  const VykPointer<FynLanguageSystem> system = makeShippedLanguage("english");
  const VykPointer<FynStemItalian> stemmer(new FynStemItalian);
  // Without a definition and a language system the rows below would mean nothing, so a failure
  // ends the test here.
  ASSERT_EQ(stemmer->createFromDef({}, {}), nullptr);
  ASSERT_EQ(stemmer->setLanguageSystem(*system), nullptr);
  const auto stem = [&](const std::string& word) {
    FynToken token;
    EXPECT_EQ(token.take(*system, FynToken::indexTerm, word, 0, word.size()), nullptr);
    EXPECT_EQ(stemmer->stem(token), nullptr);
    return std::string(token.view());
  };
  for (const Case& c : cases) EXPECT_EQ(stemEach(c.words, stem), c.stems);
}

}  // namespace
