/*
 * Tests the thesaurus on small files written for each case, with the German language for the
 * canonical forms. The cases cover the form of entries, the choice between spellings of one word,
 * and a long file searched through one object.
 */
#include "engine/fynthesaurusfile.h"

#include <gtest/gtest.h>

#include "language/components/testing/shippedlanguage.h"
#include "platform/testing/temporarydirectory.h"

namespace {

class ThesaurusFile : public testing::Test {
 protected:
  // "-" for a word without an entry.
  std::string find(const std::string& content, std::string_view word) {
    std::string text;
    return open(content)->find(word, text) ? text : "-";
  }
  std::unique_ptr<FynThesaurusFile> open(const std::string& content) {
    return FynThesaurusFile::open(VykString(directory_.write("words", content)), *german_);
  }

  TemporaryDirectory directory_;
  const VykPointer<FynLanguageSystem> german_ = makeShippedLanguage("german");
};

TEST_F(ThesaurusFile, FindsWholeEntries) {
  // The first line belongs to no word and must vanish. SLOOP has no tab and so an empty text,
  // which differs from having no entry, and YAWL ends without a line end. The mixed line ends must
  // all come out as a plain newline.
  const std::string boats = "\tlost\nBOAT\tboat or\r\n\tbarge\r\nSHIP\tship\nSLOOP\nYAWL\tyawl";
  const struct {
    std::string word, text;
  } cases[] = {{"BOAT", "boat or\nbarge\n"},
               {"SHIP", "ship\n"},
               {"SLOOP", ""},
               {"YAWL", "yawl\n"},
               {"ARK", "-"},
               {"BOATS", "-"},
               {"SHI", "-"},
               {"ZEBEC", "-"},
               {"ship", "ship\n"}};
  for (const auto& [word, text] : cases) EXPECT_EQ(find(boats, word), text) << word;
  EXPECT_EQ(find("", "SHIP"), "-");
}

TEST_F(ThesaurusFile, FindsWordsAsTheIndexHasThem) {
  // In Latin-1 \374 is ü and \337 is ß, so the last word has the canonical form GRUESSE. "Glück"
  // stands behind "Glueck" and must not replace it.
  const std::string words = "Glueck\tfreude\nGlut\tfeuer\nGl\374ck\tlos\nGr\374\337e\tgruss\n";
  EXPECT_EQ(find(words, "GRUESSE"), "gruss\n");
  EXPECT_EQ(find(words, "GLUT"), "feuer\n");
  EXPECT_EQ(find(words, "GLUECK"), "freude\n") << "which is in canonical form";
}

TEST_F(ThesaurusFile, FindsEveryWordOfALongFile) {
  std::string content;
  // Only even numbers from 100000 to 101998 are words, so each odd one is a near miss between two
  // of them.
  const auto word = [](int i) { return std::to_string(100000 + 2 * i); };
  // Some entries are longer than all others together.
  const auto text = [](int i) { return std::string(i % 400 == 399 ? 20000 : i % 7, 'x') + '\n'; };
  // Every third entry goes on in a second line. Where i is a multiple of 7 the text is empty, but
  // the tab before it still yields a line end.
  for (int i = 0; i < 1000; ++i) {
    content += word(i) + '\t' + text(i);
    if (i % 3 == 0) content += "\tmore\n";
  }
  const auto file = open(content);
  std::string found;
  for (int i = 0; i < 1000; ++i) {
    EXPECT_TRUE(file->find(word(i), found)) << i;
    EXPECT_EQ(found, text(i) + (i % 3 == 0 ? "more\n" : "")) << i;
    EXPECT_FALSE(file->find(std::to_string(100001 + 2 * i), found)) << i;
  }
}

}  // namespace
