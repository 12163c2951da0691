// How a database gets its language system: from its settings and the files they lead to, and later from what
// it stored.
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "language/components/fyncomponents.h"
#include "language/framework/fyncomponentmanager.h"
#include "language/framework/fynlanguagesystemcreator.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/fyn.h"
#include "resources/lss.h"

namespace {

using namespace std::string_literals;

class LanguageSystemTest : public testing::Test {
 protected:
  LanguageSystemTest() {
    FynRegisterComponents();
    std::filesystem::create_directories(library_.path("latin1/english/usa"));
    library_.write("stop.txt", "the\n");
  }

  // A definition with the entries that are given in place of its own, or beside them.
  static std::string definition(const std::string& entry = {}) {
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
  std::string create(const std::string& specification, std::uint32_t flags = 0) {
    FynTextBuffer text(specification);
    FynSchemaElt value;
    EXPECT_EQ(value.readText(text), nullptr);
    schema_ = VykPointer<FynSchema>(new FynSchema(nullptr));
    EXPECT_EQ(schema_->setValue("LanguageSystem", value, flags), nullptr);
    system_ = {};
    const FynLanguageSystemCreator creator(VykString(library_.path()), "/database");
    VykMsg* message = creator.create(*schema_, system_);
    return message ? VykResultMessage(message, "", "|", "").c_str() : "";
  }
  VykString searchPath(const char* key) {
    return schema_->value(SCHEMA_KEY_LanguageSystem).lookup("SearchPath").lookup(key).string();
  }

  TemporaryDirectory library_;
  VykPointer<FynSchema> schema_;
  VykPointer<FynLanguageSystem> system_;
};

const std::string english = "<< language = english Charset = latin1 >>";

TEST_F(LanguageSystemTest, ComesFromTheFileThatTheSettingsLeadTo) {
  const struct {
    std::string specification, directory;
  } cases[] = {{english, "/latin1/english"},
               {"<< language = English Charset = Latin1 >>", "/latin1/english"},
               {"<< language = english Charset = latin1 territory = usa >>", "/latin1/english/usa"},
               {"<< Charset = latin1 >>", "/latin1"},
               {"<< subprotocol = any >>", ""}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.specification);
    library_.write(c.directory + "/lss.fyn", definition("ownKey = 1"));
    ASSERT_EQ(create(c.specification), "");
    EXPECT_EQ(schema_->value(SCHEMA_KEY_LanguageSystem).lookup("ownKey").number(), 1);
    EXPECT_EQ(searchPath("system"), VykString(library_.path()));
    EXPECT_EQ(searchPath("database"), "/database");
    EXPECT_EQ(searchPath("language"), VykString(library_.path() + c.directory));
    std::filesystem::remove(library_.path(c.directory + "/lss.fyn"));
  }
}

TEST_F(LanguageSystemTest, SaysWhatIsWrongWithTheSettings) {
  const std::string cannot =
      "Cannot create language system for the database.|Cannot resolve language system specification to a "
      "usable language system schema.|";
  const std::string file = library_.write("latin1/english/lss.fyn", "StopWordList = ( a )");
  const struct {
    std::string specification, cause;
  } cases[] = {
      {"english", "Database schema does not contain a language specification."},
      {"<< language = english >>",
       "Need both a language name and a charset name.  Specified language \"english\" and character set "
       "\"\"."},
      {english, "File \"" + file +
                    "\" contains invalid language protocol key \"StopWordList\".  Should be "
                    "\"LanguageSystem\"."},
  };
  for (const auto& c : cases) EXPECT_EQ(create(c.specification), cannot + c.cause);
  for (const char* name : {"..", ".", "\"../latin1\"", "\"a\\\\b\"", "none"}) {
    const std::string message = create("<< language = "s + name + " Charset = latin1 >>");
    EXPECT_TRUE(message.starts_with(cannot)) << message;
    EXPECT_FALSE(system_);
  }
}

TEST_F(LanguageSystemTest, SaysWhatIsWrongWithTheDefinition) {
  library_.write("up.exp", "196 A E\n");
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
      {"StopWordList = ( Standard8Bit none.txt )",
       "Could not initialized component \"StopWordList\" of type \"Standard8Bit\", v1.0, from schema.|Cound "
       "not find file \"none.txt\" anywhere on path \"/database\n" +
           library_.path() + "/latin1/english\n" + library_.path() + "\"."},
  };
  for (const auto& c : cases) {
    library_.write("latin1/english/lss.fyn", definition(c.entry));
    EXPECT_EQ(create(english), "Cannot create language system for the database.|" + c.cause);
  }
}

TEST_F(LanguageSystemTest, TakesItsLocaleFromTheDefinitionOrFromItsComponents) {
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
  library_.write("lss.fyn", definition());
  ASSERT_EQ(create("<< a = b >>"), "");
  EXPECT_EQ(system_->locale().language, "english");
  EXPECT_EQ(system_->locale().territory, "usa");
  EXPECT_EQ(system_->locale().charset, "ISO 8859.1");
}

}  // namespace
