#include "engine/fynthesaurusfile.h"

#include <gtest/gtest.h>

#include "platform/testing/temporarydirectory.h"

namespace {

class ThesaurusFile : public testing::Test {
 protected:
  // "-" for a word without an entry.
  std::string find(const std::string& content, std::string_view word, bool ignoresCase = false) {
    const VykString name(directory_.write("words", content));
    std::string text;
    return FynThesaurusFile::open(name, ignoresCase)->find(word, text) ? text : "-";
  }

  TemporaryDirectory directory_;
};

TEST_F(ThesaurusFile, FindsWholeEntries) {
  const std::string boats = "\tlost\nBOAT\tboat or\r\n\tbarge\r\nSHIP\tship\nSLOOP\nYAWL\tyawl";
  const struct {
    std::string word, text;
  } cases[] = {{"BOAT", "boat or\nbarge\n"},
               {"SHIP", "ship\n"},
               {"SLOOP", ""},
               {"YAWL", "yawl"},
               {"ARK", "-"},
               {"BOATS", "-"},
               {"SHI", "-"},
               {"ZEBEC", "-"},
               {"ship", "-"}};
  for (const auto& [word, text] : cases) EXPECT_EQ(find(boats, word), text) << word;
  EXPECT_EQ(find(boats, "ship", true), "ship\n");
  EXPECT_EQ(find("", "SHIP"), "-");
}

TEST_F(ThesaurusFile, FindsEveryWordOfALongFile) {
  std::string content;
  const auto word = [](int i) { return std::to_string(100000 + 2 * i); };
  // Some entries are longer than all others together.
  const auto text = [](int i) { return std::string(i % 400 == 399 ? 20000 : i % 7, 'x') + '\n'; };
  for (int i = 0; i < 1000; ++i) {
    content += word(i) + '\t' + text(i);
    if (i % 3 == 0) content += "\tmore\n";
  }
  const auto file = FynThesaurusFile::open(VykString(directory_.write("words", content)), false);
  std::string found;
  for (int i = 0; i < 1000; ++i) {
    EXPECT_TRUE(file->find(word(i), found)) << i;
    EXPECT_EQ(found, text(i) + (i % 3 == 0 ? "more\n" : "")) << i;
    EXPECT_FALSE(file->find(std::to_string(100001 + 2 * i), found)) << i;
  }
}

}  // namespace
