// How a database gets its language system: from its settings and the files they lead to, and later from what
// it stored.
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

#include "language/components/fyncomponents.h"
#include "language/framework/fyncomponentmanager.h"
#include "language/framework/fynlanguagesystemcreator.h"
#include "language/framework/fynlanguagesystemframe.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/fyn.h"
#include "resources/lss.h"

namespace {

using namespace std::string_literals;

// Splits "dogXcatXbird" into "dog" and "catXbird", and "Loop" into "a" and itself.
class Splitter : public FynDecompounder {
 public:
  // Takes the subprotocol MultiByte, so a definition selects it with "Decompounder = ( MultiByte
  // )".
  Splitter()
      : FynDecompounder(OLI_SUBPROTO_LSS_MultiByte, LSS_GermanDecompound_NAME, LSS_GermanDecompound_INFO) {}
  VykMsg* decompound(const FynToken& word, FynTokenList& parts) override {
    parts.rewind();
    const std::string_view text = word.view();
    const std::size_t joint = text.find('X');
    if (text != "Loop" && joint == text.npos) return nullptr;
    // Only the first X parts the word: dogXcatX12 gives dog and catX12, and the language system
    // has to ask again for catX12. For Loop the joint is npos, so joint + 1 wraps to 0 and the
    // second part is the whole word, which would keep an unlimited splitting going for ever.
    for (const std::string_view part :
         {text == "Loop" ? "a" : text.substr(0, joint), text.substr(joint + 1)}) {
      FynToken& token = parts.next();
      token.reset(word.owner());
      token.set(FynToken::indexTerm, true);
      // A part has no place of its own in the text: it takes the position and length of the whole
      // compound.
      token.setSource(word.sourcePosition(), word.sourceLength());
      EXPECT_EQ(token.text().assign(part), nullptr);
    }
    return nullptr;
  }
};

// Gives each test a library of its own in a temporary directory, laid out as
// charset/language/territory. A test writes definitions there, calls create() with the settings of
// a database, and looks at system_ or at the schema, into which the resolved definition has been
// written.
class LanguageSystemTest : public testing::Test {
 protected:
  LanguageSystemTest() {
    FynRegisterComponents();
    std::filesystem::create_directories(library_.path("latin1/english/usa"));
    std::filesystem::create_directories(library_.path("ISO 8859.1/english"));
    // Lies at the root, the last place on the search path, so that a definition in any directory
    // finds it.
    library_.write("stop.txt", "the\n");
  }

  // A definition with the entries that are given in place of its own, or beside them.
  static std::string definition(const std::string& entry = {}) {
    // For example, "Stemmer = ( French )" takes the place of the English stemmer, "Charset =
    // other" is added, and a bare "Collator" only leaves that component out.
    std::string text = "LanguageSystem = << subprotocol = StandardFrameWork";
    for (const std::string own :
         {"StringOps = ( Standard8Bit )", "WordScanner = ( Standard8Bit )", "Stemmer = ( English )",
          "Collator = ( Standard8Bit )", "StopWordList = ( Standard8Bit stop.txt )",
          "ParagraphScanner = ( Standard8Bit )"}) {
      if (own.substr(0, own.find(' ')) != entry.substr(0, entry.find(' '))) text += " " + own;
    }
    return text + " " + (entry.find('=') == entry.npos ? "" : entry) + " >>";
  }

  // The whole explanation of what went wrong; empty when the system was created.
  std::string create(const std::string& settings, std::uint32_t flags = 0) {
    FynTextBuffer text(settings);
    FynSchemaElt value;
    EXPECT_EQ(value.readText(text), nullptr);
    schema_ = VykPointer<FynSchema>(new FynSchema(nullptr));
    EXPECT_EQ(schema_->setValue("LanguageSystem", value, flags), nullptr);
    // Emptied first, so that after a failure no system of an earlier call is left to be mistaken
    // for the new one.
    system_ = {};
    const FynLanguageSystemCreator creator(VykString(library_.path()), "/database");
    VykMsg* message = creator.create(*schema_, system_);
    return message ? VykResultMessage(message, "", "|", "").c_str() : "";
  }
  // The tokens of a text, each as its text, position and length, and flags.
  std::string scan(std::string_view text, FynTokenList& tokens, unsigned flags) {
    FynTextBuffer buffer(text);
    std::string result;
    // At least one round, since an empty text has to be scanned too. A full list ends a round
    // early, and the next goes on from the position of the buffer, so each call has to move it
    // forward.
    do {
      std::int32_t firstTruncated = 0;
      EXPECT_EQ(system_->scanTokens(buffer, tokens, firstTruncated, flags), nullptr);
      for (std::size_t i = 0; i < tokens.count(); ++i) {
        const FynToken& token = tokens[i];
        const bool isTruncated = token.is(FynToken::maybeTruncated);
        // firstTruncated must name the one token that carries the flag, and no token at all where
        // none does.
        EXPECT_EQ(firstTruncated == static_cast<std::int32_t>(i), isTruncated);
        result.append(token.view()).append("@" + std::to_string(token.sourcePosition()));
        result += "+" + std::to_string(token.sourceLength());
        // i is an index term, t a token that may be cut off, s a stop word, d delimiters, n a
        // number, m a stemmed token.
        result += token.is(FynToken::indexTerm) ? "i" : "";
        result += isTruncated ? "t" : "";
        result += token.is(FynToken::stopWord) ? "s" : "";
        result += token.is(FynToken::delimiters) ? "d" : "";
        result += token.is(FynToken::number) ? "n" : "";
        result += token.is(FynToken::stemmed) ? "m " : " ";
      }
    } while (buffer.position() < buffer.length());
    return result;
  }
  VykString searchPath(const char* key) {
    return schema_->value(SCHEMA_KEY_LanguageSystem).lookup("SearchPath").lookup(key).string();
  }

  // Destroyed from the bottom up: the system before its schema, and the files last.
  TemporaryDirectory library_;
  VykPointer<FynSchema> schema_;
  VykPointer<FynLanguageSystem> system_;
};

const std::string english = "<< language = english Charset = latin1 >>";

TEST_F(LanguageSystemTest, ComesFromTheFileThatTheSettingsLeadTo) {
  // Without a language the path ends at the charset, and without both it is the root of the
  // library. English and Latin1 find directories written in small letters.
  const struct {
    std::string settings, directory;
  } cases[] = {{english, "/latin1/english"},
               {"<< language = English Charset = Latin1 >>", "/latin1/english"},
               {"<< language = english Charset = latin1 territory = usa >>", "/latin1/english/usa"},
               {"<< language = english Charset = \"ISO 8859.1\" >>", "/ISO 8859.1/english"},
               {"<< Charset = latin1 >>", "/latin1"},
               {"<< subprotocol = any >>", ""}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.settings);
    library_.write(c.directory + "/lss.fyn", definition("ownKey = 1"));
    ASSERT_EQ(create(c.settings), "");
    // ownKey shows that the definition was read from this file and written into the schema.
    EXPECT_EQ(schema_->value(SCHEMA_KEY_LanguageSystem).lookup("ownKey").number(), 1);
    EXPECT_EQ(searchPath("system"), VykString(library_.path()));
    EXPECT_EQ(searchPath("database"), "/database");
    EXPECT_EQ(searchPath("language"), VykString(library_.path() + c.directory));
    // With the file gone, the next case cannot succeed by way of this directory.
    std::filesystem::remove(library_.path(c.directory + "/lss.fyn"));
  }
  library_.write("latin1/english/lss.fyn",
                 definition("SearchPath = << system = \"" + library_.path() + "\" >>"));
  ASSERT_EQ(create(english), "");
  EXPECT_EQ(searchPath("system"), VykString(library_.path()));
  EXPECT_EQ(searchPath("language"), "") << "a definition may have a path of its own";
}

// What the database itself says wins over what it inherits.
TEST_F(LanguageSystemTest, IsOfTheOldKindWhenATokenizerIsChosen) {
  library_.write("latin1/english/lss.fyn", definition());
  // Each row marks which of the two settings the database made itself. Only a marked language
  // beside an unmarked tokenizer gives StandardFrameWork; with both marked there is a conflict,
  // and nothing is resolved.
  const struct {
    std::uint32_t tokenizer, language;  // the flags of the two settings
    const char* subProtocol;
  } cases[] = {{0, 0, "Old8BitCompat"},
               {FynSchemaElt::database, 0, "Old8BitCompat"},
               {0, FynSchemaElt::database, "StandardFrameWork"},
               {FynSchemaElt::database, FynSchemaElt::database, ""}};
  for (const auto& c : cases) {
    FynSchemaElt settings;
    ASSERT_EQ(settings.set("Tokenizer", "FynOld", c.tokenizer), nullptr);
    ASSERT_EQ(settings.set("language", "english", c.language), nullptr);
    ASSERT_EQ(settings.set("Charset", "latin1"), nullptr);
    // The settings sit in the parent, while the child is resolved and read.
    const VykPointer<FynSchema> inherited(new FynSchema(nullptr)), schema(new FynSchema(inherited.get()));
    ASSERT_EQ(inherited->setValue("LanguageSystem", settings), nullptr);
    VykMsg* const message = FynLanguageSystemCreator(VykString(library_.path()), {}).resolve(*schema);
    const FynSchemaElt resolved = schema->root().lookup("LanguageSystem");
    EXPECT_EQ(resolved.lookup("subprotocol").string(), c.subProtocol);
    EXPECT_EQ(settings.count(), 3U) << "the inherited settings must stay";
    if (resolved.isNil()) {
      EXPECT_EQ(VykResultCode(message->previous()), FYN_LSS_LIDTOK_CONFLICT);
    } else {
      EXPECT_EQ(message, nullptr);
      // Exactly one of the two settings survives: nil must differ between them.
      EXPECT_NE(resolved.lookup("Tokenizer").isNil(), resolved.lookup("language").isNil());
    }
  }
}

TEST_F(LanguageSystemTest, SaysWhatIsWrongWithTheSettings) {
  const std::string cannot =
      "Cannot create language system for the database.|Cannot resolve language system specification to a "
      "usable language system schema.|";
  const std::string file = library_.write("latin1/english/lss.fyn", "StopWordList = ( a )");
  const struct {
    std::string settings, cause;
  } cases[] = {
      {"english", "Database schema does not contain a language specification."},
      {"<< language = english >>",
       "Need both a language name and a charset name.  Specified language \"english\" and character set "
       "\"\"."},
      {english, "File \"" + file +
                    "\" contains invalid language protocol key \"StopWordList\".  Should be "
                    "\"LanguageSystem\"."},
  };
  for (const auto& c : cases) EXPECT_EQ(create(c.settings), cannot + c.cause);
  // Where these would lead there is a definition.
  for (const char* directory : {"", "latin1/", "latin1/english/usa/"}) {
    library_.write(std::string(directory) + "lss.fyn", definition());
  }
  // Behind latin1, ".." would lead to the root, "." and "../latin1" to latin1, and the backslash,
  // where it parts directories, to latin1/english/usa. Definitions stand there, so a name that was
  // followed instead of refused would create a system. Only "none" has nothing to find.
  for (const char* name : {"..", ".", "\"../latin1\"", "\"english\\\\usa\"", "none"}) {
    const std::string message = create("<< language = "s + name + " Charset = latin1 >>");
    EXPECT_TRUE(message.starts_with(cannot)) << message;
    EXPECT_FALSE(system_);
  }
}

TEST_F(LanguageSystemTest, SaysWhatIsWrongWithTheDefinition) {
  library_.write("up.exp", "196 A E\n");
  // Each entry spoils one component of a definition that otherwise works. The messages are
  // compared whole, so a change of wording has to be made here too. The last one also shows the
  // order of the search: database, language, library.
  const struct {
    std::string entry, cause;
  } cases[] = {
      {"Collator", "Missing schema entry for \"Collator\" component (protocol \"Collator\")."},
      {"Stemmer = ( )", "No subprotocol specified for \"Stemmer\"."},
      {"Stemmer = ( French )",
       "Cannot find component matching protocol \"Stemmer\" and sub-protocol \"French\"."},
      {"preCanonizer = ( OneToMult_8BitChars up.exp )",
       "Cannot use canonizer \"One-To-Multiple 8-Bit Character Canonizer\", \"OneToMult_8BitChars\", as a "
       "precanonizer.  It changes the size of the text."},
      {"StopWordList = ( Standard8Bit )",
       "Could not initialized component \"StopWordList\" of type \"Standard8Bit\", v1.0, from "
       "schema.|Filename is missing."},
      {"StopWordList = ( MultiByte << file = stop.txt MinCharBytes = 2 MaxCharBytes = 1 >> )",
       "Could not initialized component \"StopWordList\" of type \"MultiByte\", v1.0, from "
       "schema.|MinCharBytes: 2, MaxCharBytes: 1.  MinCharBytes must be less than or equal MaxCharBytes."},
      {"StopWordList = ( MultiByte << file = stop.txt MinCharBytes = 1 MaxCharBytes = 2 >> )",
       "Could not initialized component \"StopWordList\" of type \"MultiByte\", v1.0, from "
       "schema.|Width of characters are different for components \"Standard FYN 8-Bit Language System.\" and "
       "\"Multi-Byte And Wide Character FYN StopWordList\"."},
      {"Decompounder = ( German )",
       "Could not initialized component \"Decompounder\" of type \"German\", v1.0, from schema.|Filename is "
       "missing."},
      {"Decompounder = ( German << Splits = -1 >> )",
       "Could not initialized component \"Decompounder\" of type \"German\", v1.0, from schema.|Invalid "
       "decompounder splits schema value: -1.  Valid values are lookup, unlimited, or a positive "
       "integer.|Filename is missing."},
      {"StopWordList = ( Standard8Bit none.txt )",
       "Could not initialized component \"StopWordList\" of type \"Standard8Bit\", v1.0, from schema.|Cound "
       "not find file \"none.txt\" anywhere on path \"/database\n" +
           library_.path() + "/latin1/english\n" + library_.path() + "\"."},
  };
  for (const auto& c : cases) {
    library_.write("latin1/english/lss.fyn", definition(c.entry));
    // Here the settings were resolved, so only one outer message precedes the cause.
    EXPECT_EQ(create(english), "Cannot create language system for the database.|" + c.cause);
  }
}

TEST_F(LanguageSystemTest, TakesItsLocaleFromTheDefinitionOrFromItsComponents) {
  // The locale is what the settings say, unless the definition says otherwise: "language = german"
  // wins over english, and the charset stays latin1.
  const struct {
    std::string entry;
    const char *language, *territory, *charset;
  } cases[] = {{"", "english", "", "latin1"},
               {"language = german", "german", "", "latin1"},
               {"Charset = other", "english", "", "other"}};
  for (const auto& c : cases) {
    library_.write("latin1/english/lss.fyn", definition(c.entry));
    ASSERT_EQ(create(english), "");
    const FynLocale locale = system_->locale();
    EXPECT_EQ(locale.language, c.language);
    EXPECT_EQ(locale.territory, c.territory);
    EXPECT_EQ(locale.charset, c.charset);
  }
  // These settings name neither language nor charset and lead to the root, whose definition is
  // silent as well. The locale then comes from the components.
  library_.write("lss.fyn", definition());
  ASSERT_EQ(create("<< a = b >>"), "");
  EXPECT_EQ(system_->locale().language, "english");
  EXPECT_EQ(system_->locale().territory, "usa");
  EXPECT_EQ(system_->locale().charset, "ISO 8859.1");
}

TEST_F(LanguageSystemTest, MarksWhatItFinds) {
  library_.write("latin1/english/lss.fyn", definition());
  ASSERT_EQ(create(english), "");
  // A token that touches the end of the text may go on in text to come, so it gets a t: cats does,
  // cd before a blank does not. For the same reason a lone "the" is kept although stop words are
  // left out. The a stands at 20, behind five times "the " of four bytes. CATS becomes CAT but
  // keeps its source length 4, while 1995 and x1s are not stemmed.
  const struct {
    const char* text;
    unsigned flags;
    const char* tokens;
  } cases[] = {
      {"", 0, ""},
      {"  ab, cd ", 0, "ab@2+2i cd@6+2i "},
      {"  ab, cd ", FynLanguageSystem::keepDelimiters, "  @0+2d ab@2+2i , @4+2d cd@6+2i  @8+1d "},
      {"ab the cats", 0, "ab@0+2i cats@7+4it "},
      {"ab the cats", FynLanguageSystem::keepStopWords, "ab@0+2i the@3+3s cats@7+4it "},
      {"the", 0, "the@0+3ts "},
      {"the the the the the a ", 0, "a@20+1i "},
      {"1995 CATS x1s ", FynLanguageSystem::stemWords, "1995@0+4in CAT@5+4im x1s@10+3i "},
  };
  // A short list needs several rounds in scan(), and the tokens must be the same as with a long
  // one. The list is used again for each case, so leftovers of the one before would show.
  for (const std::size_t capacity : {0, 1, 2, 100}) {
    FynTokenList tokens(capacity);
    for (const auto& c : cases) EXPECT_EQ(scan(c.text, tokens, c.flags), c.tokens) << capacity;
  }
}

TEST_F(LanguageSystemTest, TurnsWordsIntoKeysAndStems) {
  library_.write("latin1/english/lss.fyn", definition());
  ASSERT_EQ(create(english), "");
  // MP3PLAYERS does not count as stemmable, yet stemToken() takes its S off when it is called
  // directly.
  const struct {
    const char* word;
    bool isStemmable, isNumber;
    const char* stem;
  } cases[] = {{"AB", false, false, "AB"},
               {"WALKING", true, false, "WALK"},
               {"MP3PLAYERS", false, false, "MP3PLAYER"},
               {"1995", false, true, "1995"},
               {"", false, false, ""}};
  for (const auto& c : cases) {
    std::string key, cut;
    ASSERT_EQ(system_->sortableKey(c.word, key), nullptr);
    ASSERT_EQ(system_->sortableKey(c.word, cut, 2), nullptr);
    EXPECT_EQ(cut, key.substr(0, 2));
    FynToken token;
    ASSERT_EQ(system_->tokenFromKey(key, false, token), nullptr);
    EXPECT_EQ(token.view(), c.word);
    EXPECT_EQ(token.owner(), system_.get());
    EXPECT_TRUE(token.is(FynToken::indexTerm));
    EXPECT_EQ(token.is(FynToken::number), c.isNumber);
    EXPECT_EQ(system_->isStemmable(c.word), c.isStemmable);
    // The second round must change nothing: a token marked as stemmed is not to lose more letters.
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(system_->stemToken(token), nullptr);
      EXPECT_EQ(token.view(), c.stem);
      EXPECT_TRUE(token.is(FynToken::stemmed));
    }
  }
}

TEST_F(LanguageSystemTest, SplitsCompoundWords) {
  // The component manager outlives the test, so the splitter is added once even where the test is
  // repeated in one process.
  static const bool once = [] {
    FynGetComponentManager().add(FynDescribe<Splitter>());
    return true;
  }();
  ASSERT_TRUE(once);
  library_.write("latin1/english/lss.fyn", definition("Decompounder = ( MultiByte )"));
  library_.write("stop.txt", "the\nallXthe\n");
  ASSERT_EQ(create(english), "");
  FynTokenList tokens(3);
  // Parts are split in their turn: dogXcatX12 gives three tokens, all at 0 with length 10. theXthe
  // disappears, since both parts are stop words, and theXdog leaves dog at 23. Loop gives a and
  // itself, once.
  EXPECT_EQ(scan("dogXcatX12 one theXthe theXdog Loop CATSXa ", tokens,
                 FynLanguageSystem::decompoundWords | FynLanguageSystem::stemWords),
            "dog@0+10im cat@0+10im 12@0+10in one@11+3im dog@23+7im a@31+4i Loop@31+4im CAT@36+6im a@36+6i ");

  // A compound that is a stop word itself is not split. Where stop words are kept, a part that is
  // one comes back with s and is no index term.
  EXPECT_EQ(
      scan("allXthe dogXthe ", tokens, FynLanguageSystem::decompoundWords | FynLanguageSystem::keepStopWords),
      "allXthe@0+7s dog@8+7i the@8+7s ");

  // The room for parts and delimiters is no room for more words: or the list would grow with every scan.
  std::string text;
  // Each word has four parts and a blank behind it, so this scan needs more room than the three
  // tokens the list was made for.
  for (int i = 0; i < 1000; ++i) text += "aXbXcXd ";
  scan(text, tokens, FynLanguageSystem::decompoundWords | FynLanguageSystem::keepDelimiters);
  for (const unsigned flags : {0U, unsigned{FynLanguageSystem::keepDelimiters}}) {
    FynTextBuffer words("a b c d e");
    std::int32_t firstTruncated = 0;
    EXPECT_EQ(system_->scanTokens(words, tokens, firstTruncated, flags), nullptr);
    EXPECT_EQ(tokens.count(), 3U);
  }
}

// Stores a system in the constructor, so each test starts from sound bytes in stored_. The tests
// then spoil the bytes and let restore() make a system of them.
class StoredLanguageSystemTest : public LanguageSystemTest {
 protected:
  StoredLanguageSystemTest() {
    library_.write("a.map", "a A");
    library_.write("oe.exp", "o O E");
    library_.write(
        "latin1/english/lss.fyn",
        definition(
            "WordScanner = ( WordContinuations << classes = ( Letter Apostrophe ) rules = ( ( Letter * ) "
            "( Letter Apostrophe Letter * ) ) map = ( ( a Letter ) ( t Letter ) ( 39 Apostrophe ) ) >> ) "
            "preCanonizer = ( Standard8Bit a.map ) postCanonizer = ( OneToMult_8BitChars oe.exp )"));
    EXPECT_EQ(create(english), "");
    stored_.resize(system_->storedSize());
    FynPackedBuffer out(stored_);
    EXPECT_EQ(system_->storeOn(out), nullptr);
    EXPECT_EQ(out.left(), 0U);
    // Before the first record stand the protocol information and three strings, each with four
    // bytes for its length: "english" with 7, the empty territory with 0, "latin1" with 6.
    firstRecord_ = system_->protocolInfo().storedSize() + 4 + 7 + 4 + 0 + 4 + 6;
  }
  // What is wrong; empty when the system came back.
  std::string restore(std::vector<unsigned char>& bytes) {
    FynPackedBuffer in(bytes);
    const auto restored = FynDescribe<FynLanguageSystemFrame>().makeInstance();
    VykMsg* message = restored->restoreFrom({}, in);
    // Set even when restoring failed, so system_ is to be used only after an empty result.
    system_ = VykPointer<FynLanguageSystem>(dynamic_cast<FynLanguageSystem*>(restored.get()));
    return message ? VykResultMessage(message, "", "|", "").c_str() : "";
  }

  std::vector<unsigned char> stored_;
  std::size_t firstRecord_;  // that of the string operations
};

TEST_F(StoredLanguageSystemTest, SaysWhatIsWrongWithARecord) {
  const std::string missing = "Missing a language system component \"StringOperations\" for the database.|";
  // Taken now, because restore() replaces system_.
  const auto stringOps = static_cast<std::uint32_t>(system_->stringOps().storedSize());
  const std::string size = std::to_string(stringOps);
  // The first size is the true one and shows that firstRecord_ points at it. All bits set read as
  // -1, 0 stands for a component that was not stored, 0x7FFFFFFF reaches past the end, and two
  // less or more does not fit what the component reads.
  const struct {
    std::uint32_t size;
    std::string message;
  } cases[] = {
      {stringOps, ""},
      {0xFFFFFFFF, missing + "Impossible size for a language system component: -1."},
      {0, missing + "Required language system component was not stored to database."},
      {0x7FFFFFFF, missing + "Input buffer is empty.  Cannot complete input."},
      {stringOps - 2, missing +
                          "Component \"Standard FYN 8-Bit String Operations\" used too much data.  Read " +
                          size + " bytes.  Should have read " + std::to_string(stringOps - 2) + "."},
      {stringOps + 2, missing +
                          "Component \"Standard FYN 8-Bit String Operations\" used too little data.  Read " +
                          size + " bytes.  Should have read " + std::to_string(stringOps + 2) + "."},
  };
  for (const auto& c : cases) {
    FynPackedBuffer record(stored_);
    record.seek(firstRecord_);
    // Overwrites the size in stored_ itself, so each case undoes the one before and nothing else
    // is changed.
    qoPackPutU32(record, c.size);
    EXPECT_EQ(restore(stored_), c.message);
  }
  // Ends before the first record begins, so the message does not name a component.
  stored_.resize(firstRecord_);
  EXPECT_EQ(restore(stored_), "Input buffer is empty.  Cannot complete input.");
}

// What comes back from a damaged file is a message, or a system that can be used.
TEST_F(StoredLanguageSystemTest, WithstandsDamage) {
  std::mt19937 random(1);
  int usable = 0;
  for (int trial = 0; trial < 1000; ++trial) {
    std::vector<unsigned char> damaged = stored_;
    // Every tenth copy is cut too, perhaps to nothing, which is why the loop below asks for
    // empty() before it divides by the size.
    if (trial % 10 == 0) damaged.resize(random() % stored_.size());
    for (auto flips = 1 + random() % 3; flips > 0 && !damaged.empty(); --flips) {
      // % binds before <<, so one bit from 0 to 7 is flipped.
      damaged[random() % damaged.size()] ^= static_cast<unsigned char>(1 << random() % 8);
    }
    if (!restore(damaged).empty()) continue;
    ++usable;
    // scan() checks its calls itself, so a system that came back without a message but fails in
    // use is found here.
    FynTokenList tokens(3);
    scan("The cat's, and 12 dogs", tokens, FynLanguageSystem::stemWords);
    VykString text("Text");
    EXPECT_EQ(system_->canonize(text), nullptr);
  }
  // Were every trial refused, the checks on usable systems would never have run.
  EXPECT_GT(usable, 0);
}

}  // namespace
