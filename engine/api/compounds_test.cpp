// German databases: a compound is found by its words.
#include <gtest/gtest.h>

#include "engine/api/testing/apitest.h"

namespace {

// Indexes two small Latin-1 texts in a German database and checks which documents a query finds
// and which bytes of them are marked. The whole run is made twice, with STEMMING off and on,
// against one table of expected results, so stemming must change none of them. A hit on a part
// marks the entire compound: the query tür gives 1:4+7, the seven bytes of Haustür in document 1.
// After the table, the words of the latest search are also marked in strings that belong to no
// document.
TEST_F(ApiDatabaseTest, FindsAndMarksGermanCompoundsByTheirWords) {
  write("doors.txt", "Die Haust\xFCr klemmt.\nAn der Wand h\xE4ngt ein Bild.\n");
  write("flowers.txt", "Ein Blumentopf steht im Haus, rot ist die T\xFCr.\n");
  for (const std::string stemming : {"N", "Y"}) {
    SCOPED_TRACE(stemming);
    const std::string name = "german" + stemming;
    sDatabase* german =
        make(name, "text (DS)\nlanguage = german\nCharset = latin1\nSTEMMING = " + stemming + "\n");
    add(german, {"doors.txt", "flowers.txt"});
    // Closing and opening again makes the searches below work from what was stored. The old handle
    // ends here, so german has to take the new one from status.
    ASSERT_EQ(sCloseDB(german), 1);
    sDBSTATtag status{};
    ASSERT_EQ(sOpenDB(environment_, name.c_str(), nullptr, 0, &status), 1) << messages();
    german = status.handle;

    // Offsets count bytes from 0, and an umlaut is one byte in latin1. Between Blumentopf and Haus
    // stand two words, steht and im, so w/2 finds them and w/1 does not.
    const struct {
      const char* query;
      std::string found;  // documents and the marked bytes in them
    } cases[] = {
        {"t\xFCr", "1:4+7 2:42+3 "},
        {"HAUST\xDCR", "1:4+7 "},
        {"haus", "1:4+7 2:24+4 "},
        {"topf and t\xFCr", "2:4+10 2:42+3 "},
        {"\"blumentopf steht\"", "2:4+10 2:15+5 "},
        {"klemmt near haust\xFCr", "1:4+7 1:12+6 "},  // on either side of the whole word
        {"klemmt adj haust\xFCr", ""},
        {"wand near/3 haust\xFCr", "1:4+7 1:27+4 "},
        {"blumentopf w/2 haus", "2:4+10 2:24+4 "},  // from its last word
        {"blumentopf w/1 haus", ""},
        {"haus not haust\xFCr", "2:24+4 "},
        {"haust\xFCr notsame klemmt", ""},
        {"haust\xFCr notsame topf", "1:4+7 "},
        {"{haust\xFCr blumentopf}", "1:4+7 2:4+10 "},
        {"haus-t\xFCr", "1:4+7 "},
        {"Wo ist die Haust\xFCr?", "1:4+7 "},
        {"blume", ""},
        {"blument*", ""},
    };
    for (const auto& c : cases) {
      EXPECT_GE(sSearchDB(german, c.query, 0), 0) << messages();
      sHighlighter* const highlighter = sCreateHighlighterDB(german, c.query, 0);
      std::string found;
      for (unsigned docid; sGetHitDocidDB(german, &docid);) {
        sHIGHLIGHTtag marks[9];
        const int count = sGetDocHighlights(highlighter, static_cast<int>(docid), 0, marks, 0, 9);
        std::string marked;
        for (int i = 0; i < count; ++i) {
          marked += std::to_string(docid) + ":" + std::to_string(marks[i].fieldOffset) + "+" +
                    std::to_string(marks[i].length) + " ";
        }
        // Document 2 is handed out before document 1, so each new part goes in front to give the
        // ascending order of the table.
        found = marked + found;
      }
      EXPECT_EQ(found, c.found) << c.query;
      EXPECT_EQ(sFreeHighlighter(highlighter), 0);
    }
    EXPECT_EQ(sSearchDB(german, "t\xFCr", 0), 2);
    int start = 0, end = 0;
    EXPECT_EQ(sHighLightDB(german, "Keine Haust\xFCr", &start, &end), 1);
    EXPECT_EQ(std::pair(start, end), std::pair(6, 13));
    // Now the whole compound is searched, so Haus at 3 and Tür at 18 are passed over, and the
    // range is 26 to 33, with the end after the last byte.
    EXPECT_EQ(sSearchDB(german, "haust\xFCr", 0), 1);
    EXPECT_EQ(sHighLightDB(german, "Im Haus steht die T\xFCr der Haust\xFCr", &start, &end), 1);
    EXPECT_EQ(std::pair(start, end), std::pair(26, 33)) << "no other word with a part of it";
    EXPECT_EQ(sCloseDB(german), 1);
  }
}

}  // namespace
