/*
 * Checks the lines that stand for a document in a list of hits, whether they come from its title,
 * its container, a hierarchy or a file of records, and the references it makes to other documents.
 * Both are read alike: a seek picks the document, and reads then go on line by line until -1. The
 * hierarchy and the records are built by the test itself, before the database that names them.
 */
#include <string>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

class HeaderLinesTest : public ApiDatabaseTest {
 protected:
  // "none" is a refused seek, an empty result a seek that worked with no line behind it.
  static std::string headers(sDatabase* database, int docid, int size = 100) {
    std::string lines;
    if (!sSeekToDocHdrDB(database, docid)) return "none";
    // The x's and the search for the zero byte show whether the call has ended the line itself.
    for (std::string line(200, 'x'); sGetDocHdrLineDB(database, 0, line.data(), size) >= 0;) {
      lines += line.substr(0, line.find('\0')) + '|';
    }
    return lines;
  }
  sDatabase* makeWith(const std::string& name, const std::string& setting) {
    write("one.txt", "-TEXT-\nCall me\n-TITLE-\nMoby\nDick\n-ENDDOC-\n");
    sDatabase* database = make(name, "text (DS)\ntitle (DST)\n" + setting);
    add(database, {"one.txt"});
    return database;
  }
};

TEST_F(HeaderLinesTest, AreWhatTheSettingsSay) {
  sDatabase* titles = makeWith("titles", "");
  EXPECT_EQ(headers(titles, 1), "Moby\n|Dick\n|") << messages();
  EXPECT_EQ(headers(titles, 2), "none");
  EXPECT_EQ(sCloseDocHdrDB(titles), 1);
  char line[9];
  EXPECT_EQ(sGetDocHdrLineDB(titles, 0, line, sizeof line), -1);

  sDatabase* containers = makeWith("containers", "HitList = container\n");
  EXPECT_EQ(headers(containers, 1), "one.txt|") << messages();
  EXPECT_EQ(headers(containers, 1, 4), "one|");
  EXPECT_EQ(headers(containers, 1, 1), "|");
  EXPECT_EQ(headers(containers, 2), "");

  std::string outline;
  for (int level = 1; level <= 6; ++level) {
    outline += std::to_string(level) + "level" + std::string(127, ' ') + "      1      1 \n";
  }
  write("outline", outline);
  ASSERT_EQ(sCreateHeirDB(titles, directory_.path("outline").c_str(), directory_.path("contents").c_str()),
            6);
  sDatabase* hierarchy = makeWith("hierarchy", "HitList = hierarchy contents\n");
  // Six bytes hold "level" and its terminator, which cuts off the padding of 127 spaces. Of the
  // six levels, four are given.
  EXPECT_EQ(headers(hierarchy, 1, 6), "level|level|level|level|") << messages();
  EXPECT_EQ(headers(hierarchy, 2), "none");

  // Records of eight characters behind a header of 90.
  std::string records = "FynDiskArray Class Version 1.00/June, 1991";
  // The gap up to 60 is filled with zero bytes; three numbers of 10 bytes each bring the header to
  // 90, so the second record starts at 98.
  records.resize(60);
  write("records", records + "       90\n        8\n        2\none     two     ");
  sDatabase* file = makeWith("file", "HitList = file records\n");
  EXPECT_EQ(headers(file, 1), "one     |") << messages();
  EXPECT_EQ(headers(file, 2, 3), "tw|");
  EXPECT_EQ(headers(file, 3), "");
}

TEST_F(HeaderLinesTest, MayBeMissing) {
  sDatabase* sea = makeWith("sea", "HitList = hierarchy missing.hir\n");
  EXPECT_NE(messages().find("missing.hir"), std::string::npos);
  EXPECT_EQ(headers(sea, 1), "none");
  // The check above emptied the messages, so this one has come since then.
  EXPECT_NE(messages(), "");
  EXPECT_EQ(sCloseDocHdrDB(sea), 0);
}

TEST_F(ApiDatabaseTest, ListsTheReferencesOfDocuments) {
  write("one.txt", "-LINK-\nletter 2\nletter 3\n-TEXT-\nCall me\n-SEE-\nbook\n-ENDDOC-\n");
  sDatabase* sea = make("sea", "text (DS)\nlink (DSH)\nsee (DSH)\n");
  add(sea, {"one.txt"});
  char line[100];
  const auto next = [&] {
    const int length = sGetRawRefDB(sea, 0, line, sizeof line);
    return std::string(line, static_cast<std::size_t>(length < 0 ? 0 : length));
  };
  EXPECT_EQ(next(), "");
  ASSERT_EQ(sSeekDocRefLstDB(sea, 1, QOSEEK_SET, 1), 1) << messages();
  EXPECT_EQ(next(), "letter 3\n");
  // The sevens show that nothing is written behind the last type.
  std::vector<int> types(5, 7);
  EXPECT_EQ(sGetDocRefTypesDB(sea, 0, types.data(), 2), 2);
  EXPECT_EQ(sGetDocRefTypesDB(sea, 0, types.data(), 5), 3);
  EXPECT_EQ(types, (std::vector<int>{2, 2, 3, 7, 7}));
  EXPECT_EQ(next(), "book\n") << "the types leave the list where it was";
  EXPECT_EQ(next(), "");
  // A failed seek also drops the list of document 1.
  EXPECT_EQ(sSeekDocRefLstDB(sea, 2, QOSEEK_SET, 0), 0);
  EXPECT_EQ(sGetDocRefTypesDB(sea, 0, types.data(), 5), 0);
  EXPECT_EQ(sCloseDocRefDB(sea), 1);
}

}  // namespace
