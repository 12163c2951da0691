/*
 * Checks reading and writing of the database list through real files in a temporary directory.
 * Tests write a list, read it through the fixture, and compare the entries as flat text; messages
 * to the client are collected apart, so a skipped line can be told from a failed read.
 */
#include "engine/fyndatabaselistfile.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "platform/testing/clientmessages.h"
#include "platform/testing/temporarydirectory.h"

namespace {

using Entries = std::vector<FynDatabaseListEntry>;

// An empty definition file shows as a bar at the end of the line.
std::string show(const Entries& entries) {
  std::string text;
  for (const auto& [name, path, definitionFile] : entries) {
    text += std::string(name) + '|' + std::string(path) + '|' + std::string(definitionFile) + '\n';
  }
  return text;
}

class DatabaseListFile : public testing::Test {
 protected:
  std::string read() {
    Entries entries;
    EXPECT_EQ(FynReadDatabaseList(VykString(directory_.path("list")), *client_.handler(), entries), nullptr);
    return show(entries);
  }

  TemporaryDirectory directory_;
  ClientMessages client_;
};

// Covers a comment, an empty line, a name without a path, mixed white space, doubled quotes, a
// very long path and a last line without a line break.
TEST_F(DatabaseListFile, ReadsWhatPeopleWrite) {
  const std::string longPath(5000, 'p');
  directory_.write("list",
                   "# comment\r\n\n  letters\n"
                   "mail\t/data/mail mail.def\n"
                   "\"my mail\" \"/data/a \"\"b\"\"\"   \"my mail.def\"\n"
                   "long " +
                       longPath + "\nlast /data/last");
  EXPECT_EQ(read(), "letters|letters|\nmail|/data/mail|mail.def\nmy mail|/data/a \"b\"|my mail.def\nlong|" +
                        longPath + "|\nlast|/data/last|\n");
  EXPECT_EQ(client_.take(), "");
}

// The name a is read before its path fails, yet no part of that entry may remain, and the next
// line must still be read.
TEST_F(DatabaseListFile, PassesOverAnOpenQuote) {
  directory_.write("list", "a \"/data/a\nb /data/b\n");
  EXPECT_EQ(read(), "b|/data/b|\n");
  EXPECT_NE(client_.take(), "");
}

TEST_F(DatabaseListFile, MayBeMissing) {
  EXPECT_EQ(read(), "");
}

TEST_F(DatabaseListFile, GivesBackWhatWasWritten) {
  // The name #1 needs quotes so as not to start a comment, and a name that is a single quote is
  // written as four of them.
  const Entries entries = {{"letters", "/data/letters", ""},
                           {"#1", "/data/a \"quoted\" name", "its own.def"},
                           {"\"", "/data/\xfc", "x"}};
  const VykString name(directory_.path("list"));
  directory_.write("list", "old\n");
  ASSERT_EQ(FynWriteDatabaseList(name, entries), nullptr);
  EXPECT_EQ(read(), show(entries));

  // What cannot be replaced stays as it is.
  EXPECT_NE(FynWriteDatabaseList(VykString(directory_.path("missing/list")), entries), nullptr);
  // The failed write went to another path, in a directory that was not made; the first list must
  // be unchanged.
  EXPECT_EQ(read(), show(entries));
}

}  // namespace
