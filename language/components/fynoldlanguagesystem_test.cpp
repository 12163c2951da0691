/*
 * Checks the system from outside, through a database schema that names a tokenizer, against the
 * resource files. The fixture loads the defaults file and the character map, create() makes a
 * system or returns the text of the error, and scan() turns the words found into one string to
 * compare. Some tests build a small library in a temporary directory to change or leave out a
 * file. The last test needs no system and compares the two variants of the English stemmer
 * directly.
 */
#include <filesystem>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "language/components/fyncomponents.h"
#include "language/components/fynstemporter.h"
#include "language/framework/fyncomponentmanager.h"
#include "language/framework/fynlanguagesystemcreator.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/lss.h"
#include "schema/fyncharmap.h"
#include "schema/fynsystemschema.h"

namespace {

class OldLanguageSystem : public testing::Test {
 protected:
  // The defaults have to be loaded before the character map is set up, and both before a system is
  // created, since folding, the sharp s and the stop words depend on them.
  OldLanguageSystem() : defaults_(new FynSystemSchema(FYN_RESOURCES, "defaults.fyn")) {
    FynRegisterComponents();
    EXPECT_EQ(defaults_->load(), nullptr);
    FynInitCharMap();
  }
  // The whole explanation of what went wrong; empty when the system was created.
  std::string create(const std::string& tokenizer, const std::string& charset = "latin1",
                     const std::string& library = FYN_RESOURCES) {
    FynSchemaElt settings;
    settings.set("Tokenizer", VykString(tokenizer));
    // An empty argument leaves the setting out altogether, which is how the tests ask for a guess
    // or for the error.
    if (!charset.empty()) settings.set("Charset", VykString(charset));
    const VykPointer<FynSchema> schema(new FynSchema(nullptr));
    EXPECT_EQ(schema->setValue("LanguageSystem", settings), nullptr);
    VykMsg* message = FynLanguageSystemCreator(VykString(library), {}).create(*schema, system_);
    // Joins the message and its causes with a bar, outermost first.
    return message ? VykResultMessage(message, "", "|", "").c_str() : "";
  }
  VykPointer<FynLanguageSystem> restored() const {
    std::vector<unsigned char> bytes(system_->storedSize());
    // Two buffers over the same bytes, each with its own position: one writes, then the other
    // reads from the start.
    FynPackedBuffer out(bytes), in(bytes);
    EXPECT_EQ(system_->storeOn(out), nullptr);
    FynProtocolInfo info;
    info.restoreFrom(in);
    // The protocol information is read once to learn which class to make. restoreFrom() wants the
    // whole record, so the buffer goes back to its beginning.
    in.seek(0);
    VykPointer<FynLanguageSystem> system;
    EXPECT_EQ(FynGetComponentManager().make(info, system), nullptr);
    EXPECT_EQ(system->restoreFrom(VykSearchPath(FYN_RESOURCES), in), nullptr);
    return system;
  }
  // Each word with its place.
  static std::string scan(FynLanguageSystem& system, std::string_view text) {
    FynTextBuffer buffer(text);
    FynTokenList tokens(100);
    std::int32_t firstTruncated = 0;
    EXPECT_EQ(system.scanTokens(buffer, tokens, firstTruncated, FynLanguageSystem::stemWords), nullptr);
    std::string words;
    for (std::size_t i = 0; i < tokens.count(); ++i) {
      // The place is that in the source text, not in the canonized one: after STRASSE, a byte
      // longer than its source, the next word is still at 19.
      words += std::string(tokens[i].view()) + "@" + std::to_string(tokens[i].sourcePosition()) + " ";
    }
    return words;
  }

  VykPointer<FynSystemSchema> defaults_;
  VykPointer<FynLanguageSystem> system_;
};

TEST_F(OldLanguageSystem, DoesWhatEachTokenizerDid) {
  // "The" is missing from the results as a stop word, so they start at 4. In the first row the
  // sharp s at 16 breaks the word, leaving STRA at 12 and E at 17.
  const struct {
    std::string tokenizer, words;
  } cases[] = {
      {"FynTokenizer", "RUN@4 STRA@12 E@17 ILHVE@19 "},
      {"FynRomanceTokenizer", "RUN@4 STRASSE@12 ELEVE@19 "},
      {"FynItalianTokenizer", "RUN@4 STRASSE@12 ELEVE@19 "},
      {"FynGenericItalianTokenizer", "RUNNING@4 STRASS@12 ELEVES@19 "},
      {"FynFrenchTokenizer", "RUN@4 STRASSE@12 ELEVE@19 "},
      {"FynCNSFrenchTokenizer", "RUNNING@4 STR@12 ELEV@19 "},
      {"FynCNSSpanishTokenizer", "RUNNING@4 STRASS@12 ELEV@19 "},
      {"FynGermanTokenizer", "RUNNING@4 STRASSE@12 ELEV@19 "},
      {"FynOtherTokenizer", "RUNNING@4 STRASSE@12 ELEVES@19 "},
      {"FynTabledRomanceTokenizer",
       "RUN@4 STRA\xDF"
       "E@12 ELEVE@19 "},
  };
  // The literal is split after DF because the following e is a hexadecimal digit and would be
  // taken into the escape.
  const std::string text =
      "The Running Stra\xDF"
      "e \xE9l\xE8ves\xBB";
  for (const auto& c : cases) {
    ASSERT_EQ(create(c.tokenizer), "") << c.tokenizer;
    EXPECT_EQ(scan(*system_, text), c.words) << c.tokenizer;
    // The restored system has to find the same words, although little more than the two names is
    // stored and the components are made again.
    EXPECT_EQ(scan(*restored(), text), c.words) << c.tokenizer;
    EXPECT_EQ(system_->locale().language, c.tokenizer);
  }
}

TEST_F(OldLanguageSystem, SaysWhatIsWrong) {
  const std::string cannot =
      "Cannot create language system for the database.|FynLanguageSystem_Old::restoreFrom "
      "cannot initialize tokenizer ";
  const struct {
    std::string tokenizer, charset, cause;
  } cases[] = {
      {"fyntokenizer", "latin1", "FynTokenizer:: Unknown tokenizer: \"fyntokenizer\"."},
      {"FynCNSFrenchTokenizer", "",
       "FynCNSTokenizer:: Tokenizer requires character set id following tokenizer name.  Example: "
       "FynCNSTokenizer "
       "latin1"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(create(c.tokenizer, c.charset), cannot + "\"" + c.tokenizer + "\".|" + c.cause);
  }
  // A parent directory, a path with slashes and a directory that does not exist. The causes may
  // differ, so the beginning of the message is compared.
  for (const std::string way : {"..", "latin1/../latin1", "none"}) {
    EXPECT_TRUE(create("FynGermanTokenizer", way).starts_with(cannot)) << way;
  }
  const TemporaryDirectory empty;
  // FynTokenizer needs no data file of its own, so in an empty library the stop words are the
  // first thing missing.
  EXPECT_NE(create("FynTokenizer", "latin1", empty.path()).find("stopword.fyn"), std::string::npos);
}

TEST_F(OldLanguageSystem, ReadsTheRulesOfATableUpToTheirEnd) {
  const TemporaryDirectory library;
  std::filesystem::copy(FYN_RESOURCES "/tknztbld.fyn", library.path());
  std::string table = library.read("tknztbld.fyn");
  // Puts another class in front of the last EndRule. A rule's line that no longer begins with that
  // class ends the rules instead of joining them.
  table.replace(table.rfind("EndRule"), 0, "Letter ");
  library.write("tknztbld.fyn", table);
  // The new library needs its own stop words, since creation fails without the file. They also
  // remove "the", leaving B52 at 4.
  library.write("stopword.fyn", "the\n");
  ASSERT_EQ(create("FynTabledRomanceTokenizer", "latin1", library.path()), "");
  EXPECT_EQ(scan(*system_, "the B52 "), "B52@4 ");
}

TEST_F(OldLanguageSystem, GuessesTheCharacterSet) {
  // The resource files decide this result: the samples are scanned with the character map loaded
  // from the defaults.
  ASSERT_EQ(create("FynRomanceTokenizer", ""), "");
  EXPECT_EQ(system_->locale().charset, "latin1") << "the character map is that of the defaults file";
  // This tokenizer drops the high bit, so no sample is scanned and the answer is fixed.
  ASSERT_EQ(create("FynTokenizer", ""), "");
  EXPECT_EQ(system_->locale().charset, "ASCII");
}

TEST_F(OldLanguageSystem, StemsWithoutDigits) {
  ASSERT_EQ(create("FynTokenizer"), "");
  // The second word ends like the first, so it is the digit alone that keeps its S.
  for (const auto& [word, stem] : {std::pair("PLAYERS", "PLAYER"), std::pair("MP3PLAYERS", "MP3PLAYERS")}) {
    FynToken token;
    ASSERT_EQ(token.take(*system_, FynToken::indexTerm, word, 0, std::string_view(word).size()), nullptr);
    ASSERT_EQ(system_->stemToken(token), nullptr);
    EXPECT_EQ(token.view(), stem);
    EXPECT_TRUE(token.is(FynToken::stemmed));
  }
}

TEST_F(OldLanguageSystem, StemsGermanWordsOfThreeLetters) {
  ASSERT_EQ(create("FynGermanTokenizer"), "");
  for (const auto& [word, isStemmable] :
       {std::pair("TAG", true), std::pair("AB", false), std::pair("MP3", false)}) {
    EXPECT_EQ(system_->isStemmable(word), isStemmable) << word;
  }
}

TEST(FynStemPorter, HasAnOldVariant) {
  FynStemPorterEnglish current, old(FynStemPorterEnglish::Variant::old);
  // Rows with two different stems pin down the old variant, such as SEEING with SEE and SE. Rows
  // with equal ones, such as HOPING, guard what both share.
  const struct {
    const char *word, *stem, *oldStem;
  } cases[] = {{"SENSIBILITI", "SENSIBLE", "SENSIBILE"},
               {"SEEING", "SEE", "SE"},
               {"PARCHING", "PARCH", "PARCHE"},
               {"HOPING", "HOPE", "HOPE"},
               {"FILMING", "FILM", "FILM"},
               {"RUNNING", "RUN", "RUN"},
               {"ADOPTION", "ADOPT", "ADOPT"},
               {"AS", "AS", "AS"},
               {"A'BATION", "A'BATION", "A'BATE"},
               {"A--YATION", "A--YATION", "A--YATE"}};
  for (const auto& c : cases) {
    for (auto [engine, expected] : {std::pair(&current, c.stem), std::pair(&old, c.oldStem)}) {
      FynTextBuffer word(c.word);
      ASSERT_EQ(engine->stem(word), nullptr);
      EXPECT_EQ(word.view(), expected) << c.word;
    }
  }
  // 249 and 7 letters make 256 bytes. At that length the old variant leaves the word whole, though
  // RUNNING by itself becomes RUN.
  const std::string longWord = std::string(249, 'A') + "RUNNING";
  FynTextBuffer word(longWord);
  ASSERT_EQ(old.stem(word), nullptr);
  EXPECT_EQ(word.view(), longWord);
}

}  // namespace
