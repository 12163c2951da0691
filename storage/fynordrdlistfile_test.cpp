/*
 * Runs a record file through inserts, removals, commits and aborts, and checks what it then holds
 * and reports. Each test starts with a new file that is already open in a write transaction.
 * Messages gather in the client until take() is called, so a test that expects a failure empties
 * them before it checks that later calls are silent.
 */
#include "storage/fynordrdlistfile.h"

#include <string>

#include "storage/testing/collectiontest.h"

namespace {

class RecordFile : public CollectionTest<FynOrdrdListFile> {
 protected:
  // A failed expectation here doesn't stop the test, so its later failures may only follow from
  // this one.
  RecordFile() {
    file.emplace(client.handler(), &pages, "Location File 2.0", std::uint16_t{100}, std::uint16_t{512},
                 std::uint16_t{512}, 0);
    EXPECT_TRUE(file->created() && file->isOpen());
    EXPECT_TRUE(file->start(fynWrite, false));
  }
  bool insert(std::uint32_t n, const std::string& record = "record") {
    return file->insert(n, record.data(), static_cast<std::uint16_t>(record.size()));
  }
  // A record has at most 100 bytes, so the buffer holds whatever a test stores.
  std::string get(std::uint32_t n) {
    char record[100];
    std::uint16_t length = sizeof record;
    return file->get(n, record, length) ? std::string(record, length) : "none";
  }
  // First, last, highest.
  std::string numbers() {
    return std::to_string(file->firstNumber()) + " " + std::to_string(file->lastNumber()) + " " +
           std::to_string(file->highestNumber());
  }
};

TEST_F(RecordFile, KnowsItsLowestAndHighestNumbers) {
  EXPECT_EQ(numbers(), "0 0 0");
  EXPECT_TRUE(insert(5) && insert(3));
  EXPECT_EQ(numbers(), "3 5 5");
  // Removing the highest record lowers the last number to 3, but the highest number ever used
  // stays 5.
  EXPECT_TRUE(file->remove(5));
  EXPECT_EQ(numbers(), "3 3 5");
  EXPECT_TRUE(file->remove(3));
  EXPECT_EQ(numbers(), "0 0 5");
  // The low bytes of 7, 300 and 0x1000000 are 0x07, 0x2C and 0x00: an order that began with them
  // would put the largest number first.
  EXPECT_TRUE(insert(300) && insert(0x1000000) && insert(7));
  EXPECT_TRUE(file->put(0x1000001, "new", 3));
  EXPECT_EQ(numbers(), "7 16777216 16777216");

  commit();
  EXPECT_EQ(pages.start(fynWrite), qoTransSuccess);
  EXPECT_TRUE(file->start(fynWrite, true));
  EXPECT_EQ(numbers(), "7 16777217 16777217");
  // Takes away 300 and all above it, so only 7 is left; the abort below must bring them back.
  EXPECT_TRUE(file->removeFrom(300));
  EXPECT_EQ(numbers(), "7 7 16777217");
  EXPECT_EQ(pages.abort(), nullptr);
  EXPECT_TRUE(file->abort());
  EXPECT_EQ(numbers(), "7 16777217 16777217");
  EXPECT_EQ(client.take(), "");
}

// Also when nothing asked for the numbers before.
TEST_F(RecordFile, RemembersTheHighestNumberFromItsFirstChangeOn) {
  EXPECT_TRUE(file->open(fynWrite));
  EXPECT_TRUE(insert(5) && file->remove(5));
  EXPECT_EQ(numbers(), "0 0 5");
  // Here the remove is the first change after an open, with record 5 already in the file.
  EXPECT_TRUE(file->open(fynWrite) && insert(5) && file->open(fynWrite) && file->remove(5));
  EXPECT_EQ(numbers(), "0 0 5");
}

TEST_F(RecordFile, KeepsRecordsUnderTheirNumbers) {
  // 100 bytes is the record size that the file was made with: 100 fit, 101 below do not.
  EXPECT_TRUE(insert(1, "one") && insert(2, std::string(100, 'x')));
  EXPECT_FALSE(insert(1, "other"));
  EXPECT_NE(client.take(), "");
  EXPECT_FALSE(insert(3, std::string(101, 'x')));
  EXPECT_FALSE(file->remove(3));
  client.take();
  EXPECT_EQ(get(1), "one");
  EXPECT_EQ(get(3), "none");

  char record[100] = "untouched";
  // One byte less than record 2 has. The read must fail without a message and leave the buffer as
  // it was.
  std::uint16_t length = 99;
  EXPECT_FALSE(file->get(2, record, length));
  EXPECT_EQ(std::string(record), "untouched");
  EXPECT_EQ(client.take(), "");

  commit();
  EXPECT_TRUE(file->close());
  EXPECT_FALSE(file->isOpen());
  // No record size is given this time, so the 100 below must come from the stored file.
  file.emplace(client.handler(), &pages, "Location File 2.0", 0);
  EXPECT_TRUE(file->open(fynRead));
  EXPECT_EQ(file->recordSize(), 100);
  EXPECT_EQ(file->count(), 2u);
  EXPECT_EQ(numbers(), "1 2 2");
  EXPECT_EQ(get(2), std::string(100, 'x'));

  FynOrdrdListFile absent(client.handler(), &pages, "Absent", 0);
  EXPECT_FALSE(absent.open(fynRead));
  EXPECT_FALSE(absent.isOpen());
}

TEST_F(RecordFile, KeepsItsChangesWhenItIsOpenedAnew) {
  EXPECT_TRUE(insert(1, "one"));
  // Opening again inside the transaction must not lose the record that isn't committed yet.
  EXPECT_TRUE(file->open(fynWrite));
  EXPECT_EQ(get(1), "one");
  EXPECT_TRUE(file->start(fynWrite, false));
  EXPECT_TRUE(insert(2, "two"));
  commit();
  EXPECT_TRUE(file->open(fynRead));
  EXPECT_EQ(get(1) + get(2), "onetwo");
}

TEST_F(RecordFile, RefusesAllWorkWhileItIsClosed) {
  FynOrdrdListFile closed(client.handler(), &pages, "Location File 2.0", 0);
  FynBTreeFile::Space space;
  std::uint32_t found;
  EXPECT_FALSE(closed.start(fynWrite, false));
  // Joined by ||, so a single call that succeeds fails the expectation.
  EXPECT_FALSE(closed.insert(1, "a", 1) || closed.put(1, "a", 1) || closed.remove(1) || closed.removeFrom(1));
  EXPECT_FALSE(closed.seekRecord(1, 0, found) || closed.spaceStats(space));
  EXPECT_FALSE(closed.copyInto(*file) || file->copyInto(closed));
  EXPECT_FALSE(closed.commit() || closed.abort() || closed.inTransaction());
  EXPECT_EQ(closed.count(), 0u);
}

TEST_F(RecordFile, MarksDeletedRecordsWithinATransaction) {
  EXPECT_TRUE(file->markDeleted(4));
  EXPECT_TRUE(file->isDeleted(4));
  commit();
  // The commit dropped the mark, and outside a transaction no new one can be set. An abort drops
  // it too, as the end of the test shows.
  EXPECT_FALSE(file->isDeleted(4) || file->markDeleted(4));
  begin();
  EXPECT_FALSE(file->isDeleted(4));
  EXPECT_TRUE(file->markDeleted(4));
  EXPECT_EQ(pages.abort(), nullptr);
  EXPECT_TRUE(file->abort());
  EXPECT_FALSE(file->isDeleted(4));
}

TEST_F(RecordFile, StepsFromRecordToRecord) {
  EXPECT_TRUE(insert(3) && insert(7) && insert(9));
  const struct {
    std::uint32_t from;
    std::int32_t offset;
    std::uint32_t to;  // 0: there is none
    bool reported;
  } cases[] = {
      {3, 1, 7, false}, {7, 1, 9, false}, {9, -2, 3, false}, {7, 0, 7, false},
      {9, 1, 0, false}, {3, 5, 0, false}, {3, -1, 0, true},  {4, 1, 0, true},
  };
  for (const auto& [from, offset, to, reported] : cases) {
    SCOPED_TRACE(std::to_string(from) + " " + std::to_string(offset));
    // A failed step must leave `found` alone, so 0 serves as the expected value for those cases.
    std::uint32_t found = 0;
    testing::internal::CaptureStderr();
    EXPECT_EQ(file->seekRecord(from, offset, found), to != 0);
    EXPECT_EQ(found, to);
    // A message may go to stderr or to the client, so both are looked at. Running past the end is
    // silent; stepping before the first record, or starting from number 4, which isn't there, is
    // reported.
    EXPECT_EQ(!(testing::internal::GetCapturedStderr() + client.take()).empty(), reported);
  }
}

}  // namespace
