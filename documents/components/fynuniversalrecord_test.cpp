// Universal records and the map of their fields.
#include <filesystem>
#include <gtest/gtest.h>
#include <string>

#include "documents/components/fynfieldmap.h"
#include "documents/components/testing/readerstest.h"
#include "documents/components/testing/universalrecord.h"
#include "platform/testing/silence.h"

namespace {

using namespace std::string_literals;

// Each test writes a record into the file `records`, opens it and compares what comes out field by
// field. The field map lies beside the database and decides which field an id leads to.
class UniversalRecordTest : public ReadersTest {
 protected:
  // The map leads 7 to BODY, 1 to TITLE and 3 to AUTHOR, which are fields 2, 1 and 3 by their
  // place in the list. It mixes separators, lower case, words behind a name and a name the
  // database lacks, and must load all the same.
  UniversalRecordTest() {
    database_.fieldList = {{"TITLE"}, {"BODY"}, {"AUTHOR"}};
    directory_.write("books.db.fmp", "# our fields\n\n7,body of it\n1\ttitle\n3 author\n9 unknown\n");
  }

  Fields fields(const std::string& record, std::uint32_t start = 0) {
    directory_.write("records", std::string(start, '?') + record);
    const FynView reader = open(keysOf("records", start));
    if (!reader) return {};
    const Fields found = fieldsOf(reader, 1000);
    // Small pieces split texts in the middle and must still give what one large piece gave.
    for (const int pieceSize : {2, 3, 5, 16}) EXPECT_EQ(fieldsOf(reader, pieceSize), found) << pieceSize;
    return found;
  }
};

TEST_F(UniversalRecordTest, GivesEachFieldItsText) {
  // Ids 2 and 9 lead to no field, so their texts are dropped, and the two texts of id 7 are
  // joined.
  const Fields expected = {{1, "Moby Dick"}, {2, "Call me Ishmael"}, {3, "Melville"}};
  const std::vector<std::pair<std::uint32_t, std::string>> content = {
      {1, "Moby Dick"}, {2, "nobody's"}, {7, "Call me"}, {9, "unknown"},
      {3, "Melville"},  {7, " Ishmael"}, {7, ""}};
  for (const bool isLittleEndian : {false, true}) {
    const std::string record = makeUniversalRecord(content, 0xFDFF, isLittleEndian);
    for (const std::uint32_t start : {0U, 512U}) EXPECT_EQ(fields(record, start), expected);
    // The last round above left the record at 512. These keys give its length as 0, and the reader
    // fills in the real one.
    FynRecordKeys keys = keysOf("records", 512);
    ASSERT_TRUE(open(keys).as<FynRecordMixin>()->getStorageKeys(keys));
    EXPECT_EQ(keys.recordClass(), "VykLatinReader");
    EXPECT_EQ(keys.app(), "VykUniversal Records");
    EXPECT_EQ(keys.recNumber(0), 512U);
    EXPECT_EQ(keys.recNumber(1), record.size());
  }
  // "Call me" has 7 bytes and " Ishmael" has 8.
  EXPECT_EQ(open(keysOf("records", 512)).as<FynVykRecordMixin>()->size(2), 15);
}

TEST_F(UniversalRecordTest, OrdersTheBytesOfWideCharacters) {
  EXPECT_EQ(fields(makeUniversalRecord({{1, "\0a\0b\0c"s}}, 0xFEFF, false)), (Fields{{1, "a\0b\0c\0"s}}));
  EXPECT_EQ(fields(makeUniversalRecord({{1, "a\0b\0c\0"s}}, 0xFEFF, true)), (Fields{{1, "a\0b\0c\0"s}}));
}

TEST_F(UniversalRecordTest, TrustsNoOffset) {
  const std::string record = makeUniversalRecord({{1, "one"}, {7, "two"}, {3, "three"}});
  std::string changed = record;
  // Three entries of 6 bytes follow the 18 of the header, so the texts start at 36, 39 and 42.
  // With 0 for 39, the first text ends before it starts and is empty, and the second runs from 0
  // to 42.
  changed[18 + 6 + 5] = 0;  // the second text starts before the first one
  EXPECT_EQ(fields(changed), (Fields{{2, changed.substr(0, 42)}, {3, "three"}}));
  changed = record;
  // This is the offset's highest byte. The first text now ends with the record and the second is
  // empty.
  changed[18 + 6 + 2] = 1;  // ... and behind the record
  EXPECT_EQ(fields(changed), (Fields{{1, "onetwothree"}, {3, "three"}}));
  changed = record;
  // The count goes from 3 to 0x0103, which is 259 entries in a record of 47 bytes.
  changed[16] = 1;  // more fields than there is room for
  FynRecordKeys keys = keysOf("records");
  directory_.write("records", changed);
  FynRecordClass::FindRecordClass(&database_, keys);
  EXPECT_EQ(keys.recordClass(), "FynAsciiRecord");
}

TEST_F(UniversalRecordTest, NamesTheLineOfAFaultyFieldMap) {
  const std::string path = directory_.path("books.db.fmp");
  const struct {
    const char *content, *expected;
  } cases[] = {
      {"1 title\n# comment\n 7 body\n", "Missing field id at line 3 in file %1.  Line: \" 7 body\"."},
      {"0 title\n", "Missing field id at line 1 in file %1.  Line: \"0 title\"."},
      {"\n1\n", "Missing field name at line 2 in file %1.  Line: \"1\"."},
  };
  for (const auto& c : cases) {
    directory_.write("books.db.fmp", c.content);
    FynFieldMap fieldMap;
    VykMsg* message = fieldMap.load(path.c_str());
    ASSERT_NE(message, nullptr) << c.expected;
    EXPECT_EQ(message->text(), VykString(c.expected, {path}));
  }

  // The loop leaves its last faulty map in place for the first open; the second finds no map.
  const Silence silence;
  directory_.write("records", makeUniversalRecord({{1, "one"}}));
  EXPECT_FALSE(open(keysOf("records"))) << "nothing is read that would go to the wrong field";
  std::filesystem::remove(path);
  EXPECT_FALSE(open(keysOf("records")));
}

}  // namespace
