// Running text through the language systems that are shipped, as they are created and as they come back from
// a database.
#include <filesystem>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <vector>

#include "language/components/fyngermandictionary.h"
#include "language/components/testing/shippedlanguage.h"
#include "language/framework/fynlanguagesystemframe.h"
#include "language/framework/fynstoredlanguagesystem.h"
#include "platform/testing/temporarydirectory.h"

namespace {

using namespace std::string_literals;

// The ISO 8859-1 form of a literal of this file.
std::string latin1(const std::string& utf8) {
  std::string text;
  for (std::size_t i = 0; i < utf8.size(); ++i) {
    const auto byte = static_cast<unsigned char>(utf8[i]);
    // Joins the two low bits of the lead byte with the six low bits of the next one: C3 A9 gives 3
    // << 6 | 0x29, which is E9. This holds for characters up to U+00FF, whose lead bytes are C2
    // and C3; anything beyond would come out as other letters.
    text += byte < 0x80 ? utf8[i] : static_cast<char>((byte & 3) << 6 | (utf8[++i] & 0x3F));
  }
  return text;
}

// Commits the system to a new database and reads it in a second transaction through an object that
// was given none, so the result comes from the file. The library directory serves the reading
// alone: parts that are not stored, such as the German dictionary, are looked up there. Failures
// are reported with EXPECT because ASSERT needs a function that returns void, so the result may be
// null and callers have to check it.
VykPointer<FynLanguageSystem> storeAndRestore(const VykPointer<FynLanguageSystem>& system,
                                              const std::string& libraryDirectory = FYN_RESOURCES) {
  const TemporaryDirectory directory;
  FynPageManager file(VykString(directory.path("main.db")), {{64, 1024, 16384, 65536}}, 64);
  EXPECT_EQ(file.start(fynWrite), qoTransSuccess);
  EXPECT_EQ(FynLanguageSystemPageMgrIO(file, {}, system).commit(), nullptr);
  EXPECT_EQ(file.readyCommit(), nullptr);
  EXPECT_EQ(file.commit(), nullptr);

  EXPECT_EQ(file.start(fynRead), qoTransSuccess);
  FynLanguageSystemPageMgrIO stored(file, VykSearchPath(VykString(libraryDirectory)));
  EXPECT_EQ(stored.restore(), nullptr);
  EXPECT_EQ(file.commit(), nullptr);
  // The system outlives the page file and its directory, so it must have read all it needs from
  // them by now.
  return stored.languageSystem();
}

// The words with a blank between them: stop words in brackets, numbers with a #.
std::string scan(FynLanguageSystem& system, const std::string& text, unsigned flags) {
  FynTextBuffer buffer(text);
  // The list is made for three tokens and the loop goes on from the position that the buffer has
  // reached, so longer texts also test the seams between calls. An empty text still gets one call.
  FynTokenList tokens(3);
  std::string words;
  do {
    std::int32_t firstTruncated = 0;
    EXPECT_EQ(system.scanTokens(buffer, tokens, firstTruncated, flags), nullptr);
    for (std::size_t i = 0; i < tokens.count(); ++i) {
      const std::string word(tokens[i].view());
      words += words.empty() ? "" : " ";
      // The stop word mark is looked at first. "In 1995 we paid" gives "(IN) #1995 (WE) PAID" when
      // stop words are kept.
      words += tokens[i].is(FynToken::stopWord) ? "(" + word + ")"
               : tokens[i].is(FynToken::number) ? "#" + word
                                                : word;
    }
  } while (buffer.position() < buffer.length());
  return words;
}

// The text is scanned twice, once with keepStopWords for the second member and once with stemWords
// for the third. All three are written in UTF-8 and converted by `check`.
struct Case {
  std::string text;
  std::string words;
  std::string stems;  // without stop words
};

void check(const std::string& language, const std::vector<Case>& cases) {
  const VykPointer<FynLanguageSystem> created = makeShippedLanguage(language);
  const VykPointer<FynLanguageSystem> restored = storeAndRestore(created);
  // Ends the test here, as the loop below would otherwise use a null pointer.
  ASSERT_TRUE(restored);
  // The same expectations hold for both, so whatever a language needs for folding, stop words and
  // stems has to survive being stored.
  for (const auto& system : {created, restored}) {
    SCOPED_TRACE(system.get() == created.get() ? "created" : "restored");
    for (const Case& c : cases) {
      // A stop word at the very end would stay, as it might go on.
      const std::string text = latin1(c.text) + " ";
      EXPECT_EQ(scan(*system, text, FynLanguageSystem::keepStopWords), latin1(c.words));
      EXPECT_EQ(scan(*system, text, FynLanguageSystem::stemWords), latin1(c.stems));
    }
  }
}

TEST(RunningText, IsReadAsEnglish) {
  // Longer than sixteen bits can count, so a length kept in such a number would cut the word.
  const std::string longWord(70000, 'Z');
  // Apostrophes, hyphens, commas and points part words, and the pieces S, T, LL and their like are
  // stop words, so the line of contractions has no stems at all. Accents are dropped but Æ stays a
  // letter. 1,000.50 is three numbers, and 4294967296, which is 2 to the power of 32, is read as a
  // word and not as a number.
  const std::vector<Case> cases = {
      {"The quick brown foxes were jumping over the lazy dogs.",
       "(THE) QUICK BROWN FOXES (WERE) JUMPING (OVER) (THE) LAZY DOGS", "QUICK BROWN FOXE JUMP LAZY DOG"},
      {"Café, naïve façades; Müller's résumés. ÆSOP, æsop", "CAFE NAIVE FACADES MULLER (S) RESUMES ÆSOP ÆSOP",
       "CAFE NAIVE FACADE MULLER RESUME ÆSOP ÆSOP"},
      {"Don't touch O'Brien's dogs' food: it's the cats'!",
       "(DON) (T) TOUCH O BRIEN (S) DOGS FOOD (IT) (S) (THE) CATS", "TOUCH O BRIEN DOG FOOD CAT"},
      {"I'm, you're, he'd, we'll, they've, needn't",
       "(I) (M) (YOU) (RE) (HE) (D) (WE) (LL) (THEY) (VE) (NEEDN) (T)", ""},
      {"A well-known, state-of-the-art mother-in-law", "(A) WELL KNOWN STATE (OF) (THE) ART MOTHER (IN) LAW",
       "WELL KNOWN STATE ART MOTHER LAW"},
      {"In 1995 we paid 1,000.50 for 4294967296 B52s and 007",
       "(IN) #1995 (WE) PAID #1 #000 #50 (FOR) 4294967296 B52S (AND) #007",
       "#1995 PAID #1 #000 #50 4294967296 B52S #007"},
      {"RELATIONAL relational Relationally", "RELATIONAL RELATIONAL RELATIONALLY", "RELATE RELATE RELATION"},
      {"sky " + longWord + " sea", "SKY " + longWord + " SEA", "SKY " + longWord + " SEA"},
      {" ,.-;\t\r\n", "", ""},
  };
  check("english", cases);
}

TEST(RunningText, IsReadAsGerman) {
  // Umlauts become two letters and ß becomes SS, so Äpfel and Aepfel are the same word, and über
  // is found as the stop word UEBER. Kinder gives KIND but Kindern gives KINDER: the cases hold
  // what the stemmer does, which is not one stem for all forms of a word.
  const std::vector<Case> cases = {
      {"Die Straßen über den Flüssen führten zu schönen Häusern.",
       "(DIE) STRASSEN (UEBER) (DEN) FLUESSEN FUEHRTEN (ZU) SCHOENEN HAEUSERN",
       "STRASS FLUESS FUEHRT SCHOEN HAEUSER"},
      {"Äpfel ÄPFEL äpfel Aepfel; Café", "AEPFEL AEPFEL AEPFEL AEPFEL CAFE",
       "AEPFEL AEPFEL AEPFEL AEPFEL CAFE"},
      {"Ich hab's gesehen: Hans' Übungsbuch", "(ICH) HAB (S) GESEHEN HANS UEBUNGSBUCH",
       "HAB GESEH HANS UEBUNGSBUCH"},
      {"Baden-Württemberg, 3,50 Mark am 3. Oktober 1990",
       "BADEN WUERTTEMBERG #3 #50 MARK (AM) #3 OKTOBER #1990",
       "BADEN WUERTTEMBERG #3 #50 MARK #3 OKTOB #1990"},
      {"Freundlichkeit, Freundlichkeiten, Kinder, Kindern, Zeitungen",
       "FREUNDLICHKEIT FREUNDLICHKEITEN KINDER KINDERN ZEITUNGEN",
       "FREUNDLICH FREUNDLICH KIND KINDER ZEITUNG"},
  };
  check("german", cases);
}

// With the dictionary that is shipped: words that stand in it in each way, and some that only look alike.
TEST(RunningText, HasItsGermanCompoundsSplit) {
  const VykPointer<FynLanguageSystem> created = makeShippedLanguage("german");
  for (const auto& system : {created, storeAndRestore(created)}) {
    // Stop words are dropped, as keepStopWords is not among the flags. A part need not be spelled
    // as it is in the compound: Schulhöfe gives SCHULE.
    EXPECT_EQ(scan(*system, latin1("Die Haustür im Arbeitsamt, Blumentöpfe am Bildschirm und Schulhöfe "),
                   FynLanguageSystem::decompoundWords),
              "HAUS TUER ARBEIT AMT BLUMEN TOEPFE BILDSCHIRM SCHULE HOEFE");
  }

  // Without it, words could not be searched as they were indexed.
  std::vector<unsigned char> stored(created->storedSize());
  FynPackedBuffer buffer(stored);
  ASSERT_EQ(created->storeOn(buffer), nullptr);
  // Storing left the position at the end of the bytes; restoring has to start at the first one.
  buffer.seek(0);
  const VykPointer<FynLanguageSystem> other(new FynLanguageSystemFrame);
  // The dictionary itself is not in the stored bytes, only its name, so a path without it must
  // make the restoring fail. The text holds two messages, the missing component and the cause
  // beneath it.
  EXPECT_EQ(VykResultMessage(other->restoreFrom(VykSearchPath("/nowhere"), buffer), "", "|", ""),
            "Missing a language system component \"decompounder\" for the database.|Cound not find file "
            "\"latin1/german/german.dic\" "
            "anywhere on path \"/nowhere\".");
}

TEST(RunningText, HasCompoundsSplitAsDeepAsItsDefinitionSays) {
  // A copy of the library, so that the definition can be rewritten without touching the shipped
  // one.
  const TemporaryDirectory library;
  std::filesystem::copy(FYN_RESOURCES "/latin1", library.path("latin1"),
                        std::filesystem::copy_options::recursive);
  const std::string whole = FynGermanDecomp::record({});
  // Just four words, each recorded without parts. Whatever is split below is split by finding
  // these and not by an entry for the compound.
  ASSERT_EQ(FynGermanDictionary::make(VykString(library.path("own.dic")),
                                      {{"BAUM", whole}, {"HAUS", whole}, {"HOF", whole}, {"TUER", whole}}),
            nullptr);
  std::string definition = library.read("latin1/german/lss.fyn");
  // Marks the stretch from the name of the dictionary up to the end of its block, which each case
  // replaces with its own.
  std::size_t start = definition.find("latin1/german/german.dic"), end = definition.find(">>", start);
  // Without a setting the splitting is unlimited. With one split Hofhaus falls into two words, but
  // Baumhaustuer stays whole: it needs two cuts, as neither HAUSTUER nor BAUMHAUS is in the
  // dictionary. LookUp splits neither, since neither compound has an entry.
  const struct {
    std::string splits, words;
  } cases[] = {{"", "BAUM HAUS TUER HOF HAUS"},
               {"Splits = Unlimited", "BAUM HAUS TUER HOF HAUS"},
               {"Splits = 1", "BAUMHAUSTUER HOF HAUS"},
               {"Splits = LookUp", "BAUMHAUSTUER HOFHAUS"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.splits);
    const std::string own = "own.dic " + c.splits + " ";
    definition.replace(start, end - start, own);
    // The next case has to replace what this one wrote, whose length differs: "own.dic Splits = 1
    // " takes 19 characters, the one without a setting 9.
    end = start + own.size();
    library.write("latin1/german/lss.fyn", definition);
    const VykPointer<FynLanguageSystem> created = makeShippedLanguage("german", library.path());
    // The restored system needs the path of this library too, because own.dic is not stored with
    // it.
    for (const auto& system : {created, storeAndRestore(created, library.path())}) {
      EXPECT_EQ(scan(*system, "Baumhaustuer Hofhaus ", FynLanguageSystem::decompoundWords), c.words);
    }
  }
}

// What goes wrong first when words are added to the list: compounds cut where another word begins, and words
// that only look like compounds.
TEST(RunningText, SplitsGermanWordsWhereReadersWould) {
  // The parts are the words to be searched for, not pieces of the text: linking letters and
  // genitive endings go, as in BETRIEB RAT, and Schadstoff gives SCHADEN STOFF. A word that is not
  // to be split must come out as one, so LESBAR must not lose its BAR. A new word in the
  // dictionary can change any of these lines.
  const struct {
    const char *text, *parts;
  } cases[] = {
      {"Befehlszeilenoptionen Wörterbücher Haustürschlüssel Steuererklärung Ölwechsel",
       "BEFEHL ZEILEN OPTIONEN WOERTER BUECHER HAUS TUER SCHLUESSEL STEUER ERKLAERUNG OEL WECHSEL"},
      {"Dateisystems Benutzernamens Paketverwaltungsprogramm",
       "DATEI SYSTEM BENUTZER NAME PAKET VERWALTUNG PROGRAMM"},
      // Other words meet there, too.
      {"Wassersport Käsesorten Schneesturm Motorsteuerung Bilderstellung Texterkennung",
       "WASSER SPORT KAESE SORTEN SCHNEE STURM MOTOR STEUERUNG BILD ERSTELLUNG TEXT ERKENNUNG"},
      {"Staubecken Wachstube Benutzerinformation Druckerzeugnis",
       "STAU BECKEN WACH STUBE BENUTZER INFORMATION DRUCK ERZEUGNIS"},
      // Endings that are words, too.
      {"Endpunkt Dateiende Bargeld springende lesbar fehlerhafte arbeitslos wirksamen",
       "ENDE PUNKT DATEI ENDE BAR GELD SPRINGENDE LESBAR FEHLERHAFTE ARBEITSLOS WIRKSAMEN"},
      {"Unterverzeichnis unterbrechen unterstützende", "UNTERE VERZEICHNIS UNTERBRECHEN UNTERSTUETZENDE"},
      {"Antragsteller Bürgersteig Darlehenskonto Motorsport Fleischsorten",
       "ANTRAG STELLER BUERGER STEIG DARLEHEN KONTO MOTOR SPORT FLEISCH SORTEN"},
      {"Schadstoffemission Stromerzeugung Planerfüllung Gegenstimme",
       "SCHADEN STOFF EMISSION STROM ERZEUGUNG PLAN ERFUELLUNG ENTGEGEN STIMME"},
      // In the genitive.
      {"Betriebsrats Finanzamts Eigenkapitals Auftraggebers",
       "BETRIEB RAT FINANZ AMT EIGEN KAPITAL AUFTRAG GEBER"},
      // Names of persons and towns.
      {"Wolfgang Neumann Freiburg Würzburger", "WOLFGANG NEUMANN FREIBURG WUERZBURGER"},
      // Their first part alone is a stop word.
      {"Warenhaus Zwischenspeicher", "WARE HAUS DAZWISCHEN SPEICHER"},
      {"übersetzen Verarbeitung zugewiesen einzugreifen Beinhaltung vereinbarten klimatische amerikanische",
       "UEBERSETZEN VERARBEITUNG ZUGEWIESEN EINZUGREIFEN BEINHALTUNG VEREINBARTEN KLIMATISCHE AMERIKANISCHE"},
      {"heutiger zugrunde wolltest unterstütze grundlegende abonnieren unterwegs rechtfertigen haitisch",
       "HEUTIGER ZUGRUNDE WOLLTEST UNTERSTUETZE GRUNDLEGENDE ABONNIEREN UNTERWEGS RECHTFERTIGEN HAITISCH"},
      {"background documentation restart applied", "BACKGROUND DOCUMENTATION RESTART APPLIED"},
  };
  const VykPointer<FynLanguageSystem> german = makeShippedLanguage("german");
  for (const auto& c : cases) {
    // The suffix on the blank makes it a std::string; two plain character pointers could not be
    // added.
    EXPECT_EQ(scan(*german, latin1(c.text + " "s), FynLanguageSystem::decompoundWords), c.parts);
  }
}

TEST(RunningText, IsReadAsItalian) {
  // The apostrophe parts the article from its noun, so dell'uomo gives the stop word DELL and
  // UOMO. Without its accent è is the same stop word as e. The stems may be short, as LIB for
  // libertà, but vecchie, vecchio and vecchia have to meet in one.
  const std::vector<Case> cases = {
      {"La libertà è bella: le libertà dell'uomo, un'informazione e le informazioni.",
       "(LA) LIBERTA (E) BELLA (LE) LIBERTA (DELL) UOMO (UN) INFORMAZIONE (E) (LE) INFORMAZIONI",
       "LIB BELL LIB UOM INFORM INFORM"},
      {"Città vecchie, vecchio, vecchia; 28 amici (1999)", "CITTA VECCHIE VECCHIO VECCHIA #28 AMICI #1999",
       "CITT VECC VECC VECC #28 AMIC #1999"},
  };
  check("italian", cases);
}

TEST(RunningText, IsReadAsFrench) {
  // Both halves of aujourd'hui are stop words. Irregular plurals meet their singulars in a stem
  // that need not be a word: vitrail and vitraux give VITRAL, bail and baux give BAU. Utilisez and
  // utilisation do not meet.
  const std::vector<Case> cases = {
      {"L'été, jusqu'à aujourd'hui, les élèves français utilisaient de nouveaux journaux.",
       "(L) ETE (JUSQU) (A) (AUJOURD) (HUI) (LES) ELEVES FRANCAIS UTILISAIENT (DE) NOUVEAUX JOURNAUX",
       "ETE ELEV FRANCAIS UTIL NOUVEL JOURNAL"},
      {"Utilisez un nouveau journal; l'utilisation (1999)",
       "UTILISEZ (UN) NOUVEAU JOURNAL (L) UTILISATION #1999", "UTIL NOUVEL JOURNAL UTILISATION #1999"},
      {"Pigeon, pigeons; pardon, pardons; vitrail, vitraux; un bail et des baux",
       "PIGEON PIGEONS PARDON PARDONS VITRAIL VITRAUX (UN) BAIL (ET) (DES) BAUX",
       "PIG PIG PARDON PARDON VITRAL VITRAL BAU BAU"},
  };
  check("french", cases);
}

TEST(RunningText, IsReadAsSpanish) {
  // Vowels lose their accents but Ñ stays a letter of its own, so niño does not become NINO.
  // Plurals whose accent moves or goes away still meet the singular: régimen and regímenes both
  // give REGIMEN.
  const std::vector<Case> cases = {
      {"¿Dónde están las señoras españolas? El año pasado llegaron más niños.",
       "(DONDE) (ESTAN) (LAS) SEÑORAS ESPAÑOLAS (EL) AÑO PASADO LLEGARON (MAS) NIÑOS",
       "SEÑOR ESPAÑOL AÑO PAS LLEG NIÑ"},
      {"El niño español llegó a las 8", "(EL) NIÑO ESPAÑOL LLEGO (A) (LAS) #8", "NIÑ ESPAÑOL LLEG #8"},
      {"El régimen, los regímenes; un huracán, huracanes",
       "(EL) REGIMEN (LOS) REGIMENES (UN) HURACAN HURACANES", "REGIMEN REGIMEN HURACAN HURACAN"},
  };
  check("spanish", cases);
}

// A text of the user's that lies beside the database takes the place of none of the language's files.
TEST(RunningText, IsReadWithTheFilesOfTheLibrary) {
  const TemporaryDirectory database;
  // If this stop list were taken, HUND would be the stop word and DER would not, the reverse of
  // what is expected below.
  for (const char* name : {"latin1.map", "stop.txt", "german.exp"}) database.write(name, "hund\n");
  const VykPointer<FynLanguageSystem> german = makeShippedLanguage("german", FYN_RESOURCES, database.path());
  EXPECT_EQ(scan(*german, "Der Hund ", FynLanguageSystem::keepStopWords), "(DER) HUND");

  // The library must also be found by a path that is relative to the working directory.
  const std::string library = std::filesystem::relative(FYN_RESOURCES).string();
  for (const char* language : {"english", "french", "german", "italian", "spanish"}) {
    EXPECT_TRUE(makeShippedLanguage(language, library)) << "from " << library;
  }
}

// Definitions may name components that no shipped language uses.
TEST(RunningText, IsReadWithOtherComponents) {
  const TemporaryDirectory library;
  std::filesystem::create_directories(library.path("latin1/english"));
  library.write("stop.txt", "the\nof \n");
  library.write("order.txt", "a A\nb B\nc C\n");
  // No letter map is named here, so words keep their case: aBc comes out as it was written, and
  // "the" matches the stop list in small letters. The line "of " has a blank at its end, which
  // must not become part of the word.
  library.write("latin1/english/lss.fyn",
                "LanguageSystem = << subprotocol = StandardFrameWork StringOps = ( Standard8Bit )"
                " WordScanner = ( Standard8Bit ) Stemmer = ( English ) Collator = ( Weighted8Bit order.txt )"
                " StopWordList = ( MultiByte << file = stop.txt MinCharBytes = 1 MaxCharBytes = 1 >> )"
                " ParagraphScanner = ( Standard8Bit ) >>");
  const VykPointer<FynLanguageSystem> created = makeShippedLanguage("english", library.path());
  // The restored system is given the shipped resources as its path and not this library, so its
  // stop words and its order of letters have to come from the database.
  for (const auto& system : {created, storeAndRestore(created)}) {
    EXPECT_EQ(scan(*system, "the aBc of cats ", FynLanguageSystem::keepStopWords), "(the) aBc (of) cats");
    std::string small, capital, other;
    ASSERT_EQ(system->sortableKey("abc", small), nullptr);
    ASSERT_EQ(system->sortableKey("aBc", capital), nullptr);
    ASSERT_EQ(system->sortableKey("Ac", other), nullptr);
    // Plain bytes would give the reverse order, Ac before aBc before abc, since capitals have the
    // lower codes. The order in the file puts a before A and b before B.
    EXPECT_TRUE(small < capital && capital < other);
  }
}

// The endings that the stemmers know follow the letters of the words, also when the system comes back.
TEST(RunningText, IsStemmedInSmallLettersToo) {
  const TemporaryDirectory library;
  std::filesystem::copy(FYN_RESOURCES "/latin1", library.path("latin1"),
                        std::filesystem::copy_options::recursive);
  std::string map;
  // Writes lines such as "A a"; the small letter of ASCII is 32 above the capital. With this map
  // the canonical form is in small letters, while the shipped one gives capitals.
  for (char letter = 'A'; letter <= 'Z'; ++letter) map += {letter, ' ', static_cast<char>(letter + 32), '\n'};
  const struct {
    std::string language, stems;
  } cases[] = {{"english", "relate kindern zeitung"}, {"german", "relational kinder zeitung"}};
  for (const auto& c : cases) {
    library.write("latin1/" + c.language + "/latin1.map", map);
    const VykPointer<FynLanguageSystem> created = makeShippedLanguage(c.language, library.path());
    // The path for restoring leads to the shipped maps. If the map were read again from there, the
    // words would come back in capitals.
    for (const auto& system : {created, storeAndRestore(created)}) {
      EXPECT_EQ(scan(*system, "RELATIONAL Kindern Zeitungs ", FynLanguageSystem::stemWords), c.stems);
    }
  }
}

TEST(RunningText, MayHoldAnyBytes) {
  const VykPointer<FynLanguageSystem> english = makeShippedLanguage("english");
  // E and F are written as \x45\x46 because plain letters would be read as part of \x01. \xD7 and
  // \xF7 are the signs for times and division, the two codes from C0 upward that are not letters;
  // like the zero byte, they end a word.
  EXPECT_EQ(scan(*english, "ab\0cd\x01\x45\x46\x7F\x80gh\xA0ij\xD7kl\xF7mn"s, 0), "AB CD EF GH IJ KL MN");
  std::string bytes;
  for (int byte = 0; byte < 256; ++byte) bytes += static_cast<char>(byte);
  // All codes in rising order: digits, capitals and small letters each form one run, and nothing
  // from 80 to BF belongs to a word. The letters from C0 upward are broken at D7 and F7, and the
  // last one, ÿ, folds to Y.
  EXPECT_EQ(scan(*english, bytes, 0),
            "#0123456789 ABCDEFGHIJKLMNOPQRSTUVWXYZ ABCDEFGHIJKLMNOPQRSTUVWXYZ " +
                latin1("AAAAAAÆCEEEEIIIIÐNOOOOO OUUUUYÞßAAAAAAÆCEEEEIIIIÐNOOOOO OUUUUYÞY"));
}

TEST(RunningText, HoldsWordsOfAnyLengthAtAnyPlace) {
  const VykPointer<FynLanguageSystem> english = makeShippedLanguage("english");
  FynTokenList tokens(5);
  // Gaps and lengths up to 39 let the word begin and end at every offset within blocks of 8, 16 or
  // 32 bytes.
  for (std::uint32_t gap = 0; gap < 40; ++gap) {
    for (std::uint32_t length = 1; length < 40; ++length) {
      for (const std::uint32_t rest : {0, 1, 20}) {
        FynTextBuffer text(std::string(gap, ' ') + std::string(length, 'x') + std::string(rest, ' '));
        std::int32_t firstTruncated = 0;
        ASSERT_EQ(english->scanTokens(text, tokens, firstTruncated, 0), nullptr);
        ASSERT_EQ(tokens.count(), 1U) << gap << " " << length << " " << rest;
        EXPECT_EQ(tokens[0].view(), std::string(length, 'X'));
        EXPECT_EQ(tokens[0].sourcePosition(), gap);
        // A word that touches the end of the text might go on, so its number, 0, is reported; with
        // at least one blank behind it the answer is -1.
        EXPECT_EQ(firstTruncated, rest == 0 ? 0 : -1);
      }
    }
  }
}

// Lists that have been through a text have all the room that the next one needs.
TEST(RunningText, IsScannedWithoutNewMemory) {
  const VykPointer<FynLanguageSystem> german = makeShippedLanguage("german");
  const std::string text =
      latin1("Die Haustür führte über den Fluss zu den schönen Häusern am Fuß des Berges. ");
  // The braces turn the flag into an unsigned number, as both values of the list must have the
  // same type.
  for (const unsigned flags : {0U, unsigned{FynLanguageSystem::decompoundWords}}) {
    // Both are made once for each setting of the flags and used for all twenty rounds, since it is
    // their memory that has to be used again.
    FynTextBuffer buffer;
    FynTokenList tokens(10);
    std::set<const void*> blocks;
    std::size_t known = 0;
    for (int i = 0; i < 20; ++i) {
      std::int32_t firstTruncated = 0;
      ASSERT_EQ(buffer.assign(text), nullptr);
      ASSERT_EQ(german->scanTokens(buffer, tokens, firstTruncated, flags | FynLanguageSystem::stemWords),
                nullptr);
      // Collects the addresses of the texts. A block that was allocated anew would as a rule add
      // an address that is not yet in the set.
      blocks.insert(buffer.data());
      for (std::size_t word = 0; word < tokens.count(); ++word) blocks.insert(tokens[word].text().data());
      // The first eleven rounds may still let the lists grow; the nine after them must add no
      // address.
      if (i == 10) known = blocks.size();
    }
    // Guards the comparison below, which would also hold if hardly any addresses had been
    // collected.
    EXPECT_GT(known, 5U);
    EXPECT_EQ(blocks.size(), known) << flags;
  }
}

}  // namespace
