/*
 * Runs the hierarchy calls against outlines that the tests write as lines of fixed width. The
 * fixture formats such lines, turns an outline into a hierarchy file, opens it and shows the
 * cursor as a path of texts. On top of that the tests find documents, walk siblings, limit
 * searches and follow the hierarchy that belongs to a database. The last ones try wrong outlines,
 * which must leave the old file alone, and altered files, which must not keep a call from
 * returning.
 */
#include <filesystem>
#include <string>

#include "engine/api/testing/apitest.h"

namespace {

class HierarchyTest : public ApiDatabaseTest {
 protected:
  // The columns are 1 + 132 + 7 + 7 = 147 characters, the entry size checked below, followed by
  // the mark and the line end. A level needs a single digit to keep them in place.
  static std::string entry(int level, const std::string& text, int first, int last, char mark = ' ') {
    char line[200];
    std::snprintf(line, sizeof line, "%d%-132s%7d%7d%c\n", level, text.c_str(), first, last, mark);
    return line;
  }
  // The structure starts out zeroed, so a failed open returns a null handle, which the hierarchy
  // calls answer with 0.
  sHierarchy* open(sDatabase* database, const std::string& outline) {
    write("outline", outline);
    const std::string file = directory_.path("contents");
    sHEIRtag hierarchy{};
    EXPECT_GE(sCreateHeirDB(database, directory_.path("outline").c_str(), file.c_str()), 0) << messages();
    EXPECT_EQ(sOpenHeirDB(database, file.c_str(), &hierarchy), 1) << messages();
    return hierarchy.handle;
  }
  // The texts from the first level down to where the cursor stands.
  static std::string path(sHierarchy* hierarchy) {
    // The 132 characters take a padded text of 131 and its terminator. Each text is cut at its
    // first space, so only texts of one word show up whole.
    std::string path, text(132, '\0');
    for (short level = 1; sFetchSibHeirDB(hierarchy, level, text.data(), nullptr, nullptr); ++level) {
      path += '/' + text.substr(0, text.find(' '));
    }
    return path;
  }

  // Nine entries, numbered from 1 in this order: "white" is 3, "grey" 4, "title" 7 and "short" 9.
  // The marks on "a-long" and "title" join the two as parts of one longer text, and the last line
  // stops before the document columns.
  const std::string outline_ = entry(1, "sea", 1, 9) + entry(2, "whales", 1, 4) + entry(3, "white", 2, 2) +
                               entry(3, "grey", 3, 3) + entry(2, "boats", 5, 6) +
                               entry(1, "a-long", 10, 20, '-') + entry(1, "title", 10, 20, '=') +
                               entry(2, "below", 12, 13) + "1short\n";
};

TEST_F(HierarchyTest, LeadsToTheDeepestEntryOfADocument) {
  sDatabase* sea = make("sea");
  sHierarchy* hierarchy = open(sea, outline_);
  // Document 8 is within 1 to 9 but in neither child, so the search stops at level 1. Documents 0
  // and 21 are outside every range. The last case goes back to document 2 after a miss, to show
  // that an earlier search does not affect a later one.
  const struct {
    int docid, level;
    std::string path;
  } cases[] = {{1, 2, "/sea/whales"},      {3, 3, "/sea/whales/grey"}, {6, 2, "/sea/boats"}, {8, 1, "/sea"},
               {10, 1, "/a-long"},         {12, 2, "/title/below"},    {21, 0, ""},          {0, 0, ""},
               {2, 3, "/sea/whales/white"}};
  for (const auto& [docid, level, where] : cases) {
    EXPECT_EQ(sFindHeirDB(hierarchy, docid), level) << docid;
    EXPECT_EQ(path(hierarchy), where);
  }
  EXPECT_EQ(messages(), "");
  EXPECT_EQ(sCloseHeirDB(hierarchy), 1);
}

TEST_F(HierarchyTest, IsWalkedLevelByLevel) {
  sHierarchy* hierarchy = open(make("sea"), outline_);
  char text[132];
  int first = 0, last = 0;
  EXPECT_EQ(sFetchSibHeirDB(hierarchy, 1, text, &first, &last), 0) << "there is no cursor yet";
  EXPECT_EQ(sSeekSibHeirDB(hierarchy, 1, QOSEEK_SET, 1), 1);
  EXPECT_EQ(sSeekSibHeirDB(hierarchy, 2, QOSEEK_SET, 0), 1);
  EXPECT_EQ(path(hierarchy), "/title/below") << "what lies below hangs on the last entry of a text";
  EXPECT_EQ(sSeekSibHeirDB(hierarchy, 1, QOSEEK_SET, 0), 1);
  std::string names;
  EXPECT_EQ(sSeekSibHeirDB(hierarchy, 2, QOSEEK_SET, 0), 1);
  // Each call delivers the current sibling before it steps, so "boats" is still reported and the
  // loop ends one call later.
  while (sGetSibHeirDB(hierarchy, 2, text, &first, &last)) {
    names += text[0] + std::to_string(first) + '-' + std::to_string(last) + ' ';
  }
  EXPECT_EQ(names, "w1-4 b5-6 ");
  // Counted from 0, the first level holds "sea", "a-long", "title" and "short", so 3 is the last.
  EXPECT_EQ(sSeekSibHeirDB(hierarchy, 1, QOSEEK_SET, 3), 1);
  EXPECT_EQ(sFetchSibHeirDB(hierarchy, 1, text, &first, &last), 1);
  // 5 + 126 = 131 characters, which together with the terminator exactly fill the array.
  EXPECT_EQ(std::string(text), "short" + std::string(126, ' '));
  // A line without document columns gets 0 for both.
  EXPECT_EQ(first + last, 0);
  EXPECT_EQ(messages(), "");

  // Entry 3 is "white". Going there also sets the levels above it, so level 2 stands on entry 2,
  // "whales".
  EXPECT_EQ(sSetCurrentHeirDB(hierarchy, 3), 3);
  EXPECT_EQ(sTellAbsHeirDB(hierarchy, 2), 2);
  EXPECT_EQ(sSeekSibHeirDB(hierarchy, 3, QOSEEK_CUR, 1), 1);
  EXPECT_EQ(path(hierarchy), "/sea/whales/grey");
  // "grey" is the last sibling. Stepping past it fails and leaves the level without a current
  // entry, hence the 0 that follows.
  EXPECT_EQ(sSeekSibHeirDB(hierarchy, 3, QOSEEK_CUR, 1), 0);
  EXPECT_EQ(sTellAbsHeirDB(hierarchy, 3), 0);
  EXPECT_EQ(sSeekSibHeirDB(hierarchy, 1, QOSEEK_SET, 4), 0);
  EXPECT_EQ(sTellAbsHeirDB(hierarchy, 1), 0);
  // Relative steps other than 1 are not supported.
  EXPECT_EQ(sSeekSibHeirDB(hierarchy, 2, QOSEEK_CUR, 2), 0);
  // One more than the nine entries.
  EXPECT_EQ(sSetCurrentHeirDB(hierarchy, 10), 0);
  sHEIRSTATtag status{};
  EXPECT_EQ(sStatHeirMDB(hierarchy, &status), 1);
  EXPECT_EQ(status.entrySize, 147);
  EXPECT_EQ(sCloseHeirDB(hierarchy), 1);
}

TEST_F(HierarchyTest, LimitsSearchesToItsEntries) {
  for (const char* file : {"one.txt", "two.txt", "three.txt"}) write(file, "whale\n");
  sDatabase* sea = make("sea");
  add(sea, {"one.txt", "two.txt", "three.txt"});
  // The second range reaches to 9 although the database has three documents, so it adds only
  // document 3.
  sHierarchy* hierarchy = open(sea, entry(1, "first", 1, 1) + entry(1, "last", 3, 9));
  sSeekSibHeirDB(hierarchy, 1, QOSEEK_SET, 0);
  EXPECT_EQ(sAddCurToDomainDB(sea, hierarchy, 1), 1);
  // Only document 1 is in the domain. With the second entry it becomes 1 and 3, and after removing
  // id 1 just 3.
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 1);
  sSeekSibHeirDB(hierarchy, 1, QOSEEK_CUR, 1);
  EXPECT_EQ(sAddCurToDomainDB(sea, hierarchy, 1), 2);
  // Neither entry has children, so there is nothing at level 2 to add.
  EXPECT_EQ(sAddCurToDomainDB(sea, hierarchy, 2), -1);
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 2);
  EXPECT_EQ(sDelFromDomainDB(sea, hierarchy, 1), 1);
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 1);
  EXPECT_EQ(sCloseHeirDB(hierarchy), 1);
}

TEST_F(HierarchyTest, BelongsToADatabaseByItsName) {
  sDatabase* sea = make("sea");
  sHEIRtag own{}, same{};
  // No hierarchy lies beside the database yet, so there is none to open without a name.
  EXPECT_EQ(sOpenHeirDB(sea, nullptr, &own), 0);
  write("outline", outline_);
  const std::string file = directory_.path("sea.hir");
  EXPECT_EQ(sCreateHeirDB(sea, directory_.path("outline").c_str(), file.c_str()), 9);
  const std::string path = directory_.path("");
  // The database is registered again under an absolute and a relative path, as the name of its
  // hierarchy follows the path it was opened with.
  for (const std::string& place : {path, std::filesystem::relative(path).string() + "/"}) {
    ASSERT_EQ(sDelDBL(environment_, "sea"), 1);
    ASSERT_EQ(sAddDBL(environment_, "sea", (place + "sea").c_str(), nullptr), 1);
    sDBSTATtag status{};
    ASSERT_EQ(sOpenDB(environment_, "sea", nullptr, 0, &status), 1);
    EXPECT_EQ(sOpenHeirDB(status.handle, nullptr, &own), 1);
    EXPECT_EQ(own.name, place + "sea.hir");
    EXPECT_EQ(sOpenHeirDB(status.handle, (place + "SEA.hir").c_str(), &same), 1);
    // The same handle despite the different case shows that the file was not opened twice.
    ASSERT_EQ(same.handle, own.handle);
    EXPECT_EQ(own.numEntries, 9);
    EXPECT_EQ(sCloseHeirDB(same.handle), 1);
    EXPECT_EQ(sFindHeirDB(own.handle, 3), 3) << "it stays open with its database";
    ASSERT_EQ(sCloseDB(status.handle), 1);
    // The handle outlives the call, but its hierarchy is closed along with the database and so
    // answers 0.
    EXPECT_EQ(sFindHeirDB(own.handle, 3), 0);
  }
}

TEST_F(HierarchyTest, KeepsTheOldFileWhenAnOutlineIsWrong) {
  sDatabase* sea = make("sea");
  sCloseHeirDB(open(sea, outline_));
  const std::string before = directory_.read("contents");
  // In turn: an outline that starts at level 2, one that jumps from level 1 to 3, an empty line,
  // and a good outline with a last line that has no level.
  for (const std::string& wrong :
       {entry(2, "", 1, 1), entry(1, "", 1, 1) + entry(3, "", 1, 1), std::string("\n"), outline_ + "x\n"}) {
    write("outline", wrong);
    EXPECT_EQ(sCreateHeirDB(sea, directory_.path("outline").c_str(), directory_.path("contents").c_str()),
              -1);
    EXPECT_NE(messages(), "");
  }
  EXPECT_EQ(directory_.read("contents"), before);
  EXPECT_EQ(before.substr(0, 30), std::string("FYN_HEIR 1 147 9 1 9 3") + std::string(8, '\0'));
  // A header of 128 bytes, then nine records of 159: three numbers of four bytes each and the 147
  // characters of the entry.
  EXPECT_EQ(before.size(), 128U + 9 * 159);
}

// Whatever number is damaged, every call comes to an end.
TEST_F(HierarchyTest, SurvivesDamagedFiles) {
  sDatabase* sea = make("sea");
  sCloseHeirDB(open(sea, outline_));
  const std::string whole = directory_.read("contents"), file = directory_.path("contents");
  const auto use = [&](const std::string& content) {
    write("contents", content);
    sHEIRtag hierarchy{};
    if (!sOpenHeirDB(sea, file.c_str(), &hierarchy)) return false;
    for (const int docid : {1, 3, 13, 30}) sFindHeirDB(hierarchy.handle, docid);
    for (int i = 1; i < 10; ++i) sSetCurrentHeirDB(hierarchy.handle, i);
    return sCloseHeirDB(hierarchy.handle) == 1;
  };
  EXPECT_TRUE(use(whole));
  // A single missing byte is noticed, and 100 bytes do not even fill the header.
  EXPECT_FALSE(use(whole.substr(0, whole.size() - 1)));
  EXPECT_FALSE(use(whole.substr(0, 100)));
  // The first letter and the first digit of each number in the header. A 9 becomes 2 and anything
  // else 9, so the content always differs. Whether the file still opens is left free.
  for (const std::size_t at : {0U, 9U, 11U, 15U, 17U, 19U, 21U}) {
    std::string damaged = whole;
    damaged[at] = damaged[at] == '9' ? '2' : '9';
    use(damaged);
  }
  // Visits the last byte of the three numbers in each record. In the first these are 131, 135 and
  // 139; 139 then jumps by 151 to 290, which is 128 + 159 + 3.
  for (std::size_t link = 128 + 3; link < whole.size(); link += link % 159 == 139 ? 151 : 4) {
    // 1, 4 and 9 can be numbers of real entries and so may form loops, while 100 is beyond the
    // nine entries.
    for (const char number : {'\x1', '\x4', '\x9', '\x64'}) {
      std::string damaged = whole;
      damaged[link] = number;
      use(damaged);
    }
  }
}

}  // namespace
