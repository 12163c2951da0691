// The databases of DEFINITIONS.md find and show what it says there.
#include <filesystem>

#include "engine/api/testing/apitest.h"
#include "engine/api/testing/guide.h"

namespace {

// Runs the examples of a guide as tests, in the order in which they stand there. Texts become
// files through writeFile(), which keeps the name of the latest definition in definition_;
// makeDatabase() builds database_ from it, and the rows of the tables are compared with what that
// database finds or shows. A definition must therefore come before the tables that belong to it.
class DefinitionsTest : public ApiDatabaseTest {
 protected:
  // Another line of the defaults file gives the library a directory of its own.
  DefinitionsTest() : ApiDatabaseTest({{0, ""}}) {
    std::filesystem::remove(library_.path("latin1"));
    std::filesystem::copy(FYN_RESOURCES "/latin1", library_.path("latin1"),
                          std::filesystem::copy_options::recursive);
  }

  // The first line of a text names the file: of a definition, of what it needs beside it, or of the library.
  void writeFile(const std::string& text) {
    // The name starts behind the first two characters: "# sea.def" gives "sea.def", and
    // definition_ becomes "sea".
    const std::string name = text.substr(2, text.find('\n') - 2);
    if (name.ends_with(".def")) definition_ = name.substr(0, name.size() - 4);
    const std::size_t end = name.rfind('/');
    // A name with a slash belongs to the library. create_directory() makes one level and accepts a
    // directory that is already there.
    if (end != name.npos) std::filesystem::create_directory(library_.path(name.substr(0, end)));
    (end == name.npos ? directory_ : library_).write(name, text);
  }
  void makeDatabase() {
    if (definition_.empty()) return;
    database_ = make(definition_);
    add(database_, {"letters.txt"});
    EXPECT_EQ(messages(), "") << std::exchange(definition_, {});
  }

  // Joins the lines of a document's header or text for one cell of a table: "  Dear\n" and "Sir\n"
  // become "Dear / Sir".
  std::string linesOf(int docid, bool isHeader) const {
    EXPECT_EQ(isHeader ? sSeekToDocHdrDB(database_, docid) : sSeekToDocDB(database_, docid, nullptr), 1);
    std::string lines;
    char line[256];
    while ((isHeader ? sGetDocHdrLineDB : sGetDocLineDB)(database_, 0, line, sizeof line) >= 0) {
      lines += (lines.empty() ? "" : " / ") + std::string(line + strspn(line, " "));
      if (lines.ends_with('\n')) lines.pop_back();
    }
    return lines;
  }

  std::string definition_;
  sDatabase* database_ = nullptr;
};

TEST_F(DefinitionsTest, MakeWhatTheGuideSays) {
  // makeDatabase() adds this file, so it must be there before the first table.
  write("letters.txt", guideLetters());
  int examples = 0;
  for (const GuideExample& example : readGuide(FYN_SOURCE "/DEFINITIONS.md")) {
    if (!example.text.empty()) writeFile(example.text);
    const std::string kind = example.rows.empty() ? "" : example.rows[0][0];
    // Tables with another heading are passed over, but the text of their example has been written
    // by then.
    if (kind != "query" && kind != "letter") continue;
    makeDatabase();
    // Row 0 is the heading.
    for (std::size_t i = 1; i < example.rows.size(); ++i) {
      const std::vector<std::string>& row = example.rows[i];
      if (kind == "query") {
        EXPECT_EQ(find(database_, queryOf(row)), row[1]) << queryOf(row);
      } else {
        EXPECT_EQ(linesOf(std::stoi(row[0]), true), row[1]);
        EXPECT_EQ(linesOf(std::stoi(row[0]), false), row[2]);
      }
      ++examples;
    }
  }
  // If the guide's tables were no longer recognized, nothing would be compared and the test would
  // pass without this.
  EXPECT_GT(examples, 15);
}

TEST_F(DefinitionsTest, SayWhichLineMakesNoSense) {
  // The third line has the same form as the first but stands behind a setting. The warning must
  // name the file and quote the line.
  make("sea", "text (DS)\nSTEMMING = Y\nauthor (DS)\n");
  const std::string warning = messages();
  EXPECT_NE(warning.find("sea.def"), std::string::npos) << warning;
  EXPECT_NE(warning.find("\"author (DS)\""), std::string::npos) << warning;
}

}  // namespace
