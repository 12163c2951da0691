/*
 * Checks the list of names, each test once with the index and once without. The fixture makes a
 * file whose write transaction has already started, so a test can add names at once; later steps
 * go through commit and begin, and reopen builds the object anew from what is stored. Tests of
 * damage and of the old format go round the class: they set named records through the page manager
 * or alter bytes of the disk, then look at what the class answers.
 */
#include "storage/fyncontnrlistfile.h"

#include <optional>
#include <string>

#include "storage/testing/btreepages.h"
#include "storage/testing/collectiontest.h"

using namespace std::string_literals;

namespace {

// With and without an index.
class NameFile : public CollectionTest<FynContnrListFile>, public testing::WithParamInterface<bool> {
 protected:
  NameFile() { make(file, "Names"); }
  void make(std::optional<FynContnrListFile>& made, const char* name) {
    made.emplace(client.handler(), &pages, name, std::uint16_t{100}, std::uint16_t{512}, std::uint16_t{512},
                 0, GetParam());
    EXPECT_TRUE(made->created() && made->isOpen());
    EXPECT_TRUE(made->start(fynWrite, false));
  }
  // Emplacing destroys the object before, then uses the constructor for existing files, which is
  // told nothing of an index: whether there is one must come from what is stored. Changes have to
  // be committed first, and a later write needs a new transaction.
  void reopen() {
    file.emplace(client.handler(), &pages, "Names", 0);
    EXPECT_TRUE(file->open(fynWrite));
  }
  std::string nameOf(std::uint32_t n) {
    std::string_view name;
    return file->getName(n, name) ? std::string(name) : "none";
  }
};

INSTANTIATE_TEST_SUITE_P(Index, NameFile, testing::Bool());

TEST_P(NameFile, AnswersBothWays) {
  EXPECT_EQ(file->lookup("abc"), 0);
  EXPECT_EQ(file->add("abc", 1), 1);
  EXPECT_EQ(file->add("ab", -7), 2);
  EXPECT_EQ(file->add(std::string(100, 'x'), 3), 3);
  EXPECT_EQ(file->lookup("abc"), 1);
  EXPECT_EQ(file->lookup("ab"), 2);
  EXPECT_EQ(file->lookup("AB"), 0);
  EXPECT_EQ(file->value(2), -7);
  // Number 4 was never given. A stored value of -1 would look the same.
  EXPECT_EQ(file->value(4), -1);
  EXPECT_TRUE(file->setValue(1, 5));

  commit();
  reopen();
  EXPECT_EQ(file->recordSize(), 100);
  EXPECT_EQ(file->count(), 3u);
  EXPECT_EQ(file->value(1), 5);
  EXPECT_EQ(nameOf(1), "abc");
  EXPECT_EQ(file->lookup(std::string(100, 'x')), 3);
  EXPECT_EQ(client.take(), "");

  // Too long for the file.
  begin();
  // One byte above the limit of 100. Such a name is surely absent, so the answer is 0 and not -1,
  // which would say that the search failed.
  EXPECT_EQ(file->lookup(std::string(101, 'x')), 0);
  EXPECT_EQ(file->add(std::string(101, 'x'), 1), 0);
  EXPECT_FALSE(file->rename(1, std::string(101, 'x')));
  EXPECT_FALSE(file->setValue(9, 1));
  EXPECT_FALSE(file->remove(9));
  EXPECT_EQ(file->count(), 3u);
}

TEST_P(NameFile, FindsNamesWithZerosBehindThem) {
  // Numbers rise from 1 in this order, so the three forms of "ab" get 3, 4 and 5. The suffix s
  // keeps the zeros, at which a plain literal would end.
  for (const std::string& name : {"a"s, "ab c"s, "ab\0"s, "ab"s, "ab\0\0"s, "abc"s})
    EXPECT_GT(file->add(name, 1), 0);
  std::vector<std::uint32_t> numbers;
  EXPECT_TRUE(file->lookupPadded("ab", numbers));
  std::ranges::sort(numbers);
  EXPECT_EQ(numbers, (std::vector<std::uint32_t>{3, 4, 5}));
  // Numbers are appended, so the three from the search before must still be the only ones. Finding
  // nothing is a success too.
  for (const char* name : {"aa", "abcd"}) EXPECT_TRUE(file->lookupPadded(name, numbers));
  EXPECT_EQ(numbers.size(), 3U) << "none of these names";
}

TEST_P(NameFile, KeepsItsChangesWhenItIsOpenedAnew) {
  EXPECT_EQ(file->add("a", 1), 1);
  // The pages are neither committed nor aborted here, so the added name has to survive. The file
  // then needs a start of its own before the next change.
  EXPECT_TRUE(file->open(fynWrite));
  EXPECT_EQ(file->lookup("a"), 1);
  EXPECT_TRUE(file->start(fynWrite, false));
  EXPECT_EQ(file->add("b", 1), 2);
  commit();
  reopen();
  EXPECT_EQ(file->lookup("a"), 1);
  EXPECT_EQ(file->lookup("b"), 2);
}

TEST_P(NameFile, StaysClosedWhenItCannotBeOpenedWhole) {
  commit();
  EXPECT_EQ(pages.start(fynWrite), qoTransSuccess);
  const std::string tree = GetParam() ? "Names Value AM 1.0\0"s : "Names\0"s;
  // With an index the names themselves stay intact, yet isOpen, which asks only them, must answer
  // false: they may not remain open when the index fails.
  EXPECT_EQ(pages.setKey(tree, std::string(24, '\0').data(), 24), nullptr);
  file.emplace(client.handler(), &pages, "Names", 0);
  EXPECT_FALSE(file->open(fynWrite));
  EXPECT_FALSE(file->isOpen());
  EXPECT_TRUE(file->close());
}

TEST_P(NameFile, UsesNoNumberTwiceInATransaction) {
  EXPECT_EQ(file->add("a", 1), 1);
  EXPECT_EQ(file->add("b", 1), 2);
  EXPECT_TRUE(file->remove(2));
  EXPECT_EQ(file->lookup("b"), 0);
  // Number 2 is free again but was used in this transaction, so the next is 3.
  EXPECT_EQ(file->add("c", 1), 3);
  EXPECT_EQ(file->lastNumber(), 3);
  EXPECT_TRUE(file->remove(3));
  commit();
  begin();
  // The new transaction goes on from the highest number left, 1, so 2 may come back.
  EXPECT_EQ(file->add("d", 1), 2);
}

TEST_P(NameFile, RenamesOnlyToFreeNames) {
  EXPECT_EQ(file->add("a", 1), 1);
  EXPECT_EQ(file->add("b", 2), 2);
  EXPECT_FALSE(file->rename(1, "b"));
  EXPECT_EQ(nameOf(1), "a");
  EXPECT_EQ(file->lookup("a"), 1);
  EXPECT_EQ(file->lookup("b"), 2);
  // Its own name is no clash, since no other number has it.
  EXPECT_TRUE(file->rename(1, "a"));
  EXPECT_TRUE(file->rename(1, "a longer name"));
  EXPECT_EQ(file->lookup("a longer name"), 1);
  EXPECT_EQ(file->lookup("a"), 0);
  EXPECT_EQ(file->value(1), 1);
}

TEST_P(NameFile, TakesBackWhatIsAborted) {
  EXPECT_EQ(file->add("a", 1), 1);
  commit();
  begin();
  EXPECT_TRUE(file->setValue(1, 2));
  EXPECT_EQ(file->add("b", 1), 2);
  // The pages go back first, so that the file finds the old state when it aborts in turn.
  EXPECT_EQ(pages.abort(), nullptr);
  EXPECT_TRUE(file->abort());
  EXPECT_EQ(file->value(1), 1);
  EXPECT_EQ(file->lookup("b"), 0);
}

// One part that cannot be read again must not leave the others with changes that never were.
TEST_P(NameFile, TakesBackAllThatItCan) {
  EXPECT_EQ(file->add("a", 5), 1);
  commit();
  begin();
  EXPECT_EQ(file->add("b", 1), 2);
  std::string& damaged = disk["storage.db"];
  const std::string key = "Names FynContnrListFile Ver 3.0";  // behind the length of its record
  // Each copy of the key gets the length 8, less than its own 31 characters, so the flags cannot
  // be read back.
  for (std::size_t at = 0; (at = damaged.find(key, at)) != std::string::npos; ++at) damaged[at - 1] = 8;
  EXPECT_EQ(pages.abort(), nullptr);
  EXPECT_FALSE(file->abort());
  EXPECT_EQ(file->lookup("b"), 0);
  EXPECT_EQ(file->value(1), 5);
}

// Files of old hold their values in little-endian order and have no named record.
TEST_P(NameFile, TurnsTheValuesOfOldFilesOnce) {
  // An indexed file of today has both flags, 1 + 2 = 3; without an index only the 1 for big-endian
  // is left.
  const std::string key = "Names FynContnrListFile Ver 3.0\0"s, flags = GetParam() ? "\3" : "\1";
  const auto header = [&] {
    char data[16];
    std::uint32_t length = sizeof data;
    EXPECT_EQ(pages.getKey(key, data, length), nullptr);
    return std::string(data, length);
  };
  // Gives the bytes as they are stored, which value() would hide by putting them in order.
  const auto record = [&](std::uint32_t n) {
    FynRelativeFile records(client.handler(), &pages, "Names", 0);
    std::string_view stored;
    EXPECT_TRUE(records.open(fynRead) && records.find(n, stored));
    return std::string(stored);
  };
  EXPECT_EQ(file->add("one", 0x01020304), 1);
  EXPECT_EQ(file->add("two", 2), 2);
  commit();
  EXPECT_EQ(header(), "\0\0\0\3\0\0\0\1"s + flags);
  EXPECT_EQ(record(1), "\1\2\3\4one");

  EXPECT_EQ(pages.start(fynWrite), qoTransSuccess);
  // Takes away the big-endian flag alone; that of the index has to stay, or the names would be
  // searched one by one.
  const std::string old = "\0\0\0\3\0\0\0\1"s + (GetParam() ? "\2"s : "\0"s);
  EXPECT_EQ(pages.setKey(key, old.data(), 9), nullptr);
  {
    // Stores 0x01020304 as 4 3 2 1, in records of 7 bytes: four of value, three of name. The block
    // closes this file before the pages commit.
    FynRelativeFile records(client.handler(), &pages, "Names", 0);
    EXPECT_TRUE(records.open(fynWrite) && records.start(fynWrite, false));
    EXPECT_TRUE(records.put(1, "\4\3\2\1one", 7) && records.put(2, "\2\0\0\0two", 7) && records.commit());
  }
  EXPECT_EQ(pages.readyCommit(), nullptr);
  EXPECT_EQ(pages.commit(), nullptr);

  reopen();
  FynContnrListFile other(client.handler(), &pages, "Names", 0);
  EXPECT_TRUE(other.open(fynRead));
  // A reading transaction must not turn anything, so the right value has to come from the old
  // order.
  EXPECT_TRUE(file->start(fynRead, false));
  EXPECT_EQ(file->value(1), 0x01020304);
  EXPECT_TRUE(file->commit());
  // The first round turns the values and the second must leave them alone: turned twice, value 1
  // would be stored as 4 3 2 1 again.
  for (int time = 0; time < 2; ++time) {
    begin();
    EXPECT_EQ(file->value(1), 0x01020304);
    EXPECT_EQ(file->value(2), 2);
    commit();
    EXPECT_EQ(header(), "\0\0\0\3\0\0\0\1"s + flags);
    EXPECT_EQ(record(1), "\1\2\3\4one");
  }
  // Who had it open before learns of the turn.
  EXPECT_TRUE(other.start(fynRead, true));
  // With the flags from before the turn, the bytes 1 2 3 4 would give 0x04030201.
  EXPECT_EQ(other.value(1), 0x01020304);
}

// A commit would store some values turned and others not, and nothing that tells them apart.
TEST_P(NameFile, RefusesToWriteToAnOldFileThatItCannotTurnWhole) {
  // Names and values take 341 + 200 = 541 bytes, more than one block of 512, so the damage below
  // hits only some of them.
  for (int n = 1; n <= 50; ++n) EXPECT_EQ(file->add("name " + std::to_string(n), n), n);
  const std::string flags = "\0\0\0\3\0\0\0\1"s + (GetParam() ? "\2"s : "\0"s);
  EXPECT_EQ(pages.setKey("Names FynContnrListFile Ver 3.0\0"s, flags.data(), 9), nullptr);
  commit();
  const FynPageId leaf = pagesOfBTree(pages, "Names").back();
  disk["storage.db"].replace(leaf.offset.magnitude() + 508, 2, "\xFF\xFF");
  // Opening still succeeds; it is the start for writing, where the values would be turned, that
  // has to refuse.
  reopen();
  EXPECT_EQ(pages.start(fynWrite), qoTransSuccess);
  EXPECT_FALSE(file->start(fynWrite, false));
}

TEST_P(NameFile, CopiesItself) {
  for (int n = 1; n <= 50; ++n) EXPECT_EQ(file->add("name " + std::to_string(n), n), n);
  // The gap shows that a copy keeps the numbers: "name 50" stays 50 among 49 names, and the next
  // one gets 51.
  EXPECT_TRUE(file->remove(20));
  std::optional<FynContnrListFile> copy;
  make(copy, "Copy");
  EXPECT_TRUE(file->copyInto(*copy));
  EXPECT_EQ(copy->count(), 49u);
  EXPECT_EQ(copy->lookup("name 50"), 50);
  EXPECT_EQ(copy->value(30), 30);
  EXPECT_EQ(copy->add("another", 1), 51);
}

// A name that cannot be looked up may be there: the caller must not add it.
TEST_P(NameFile, SaysWhenANameCannotBeLookedUp) {
  EXPECT_EQ(file->add("a", 1), 1);
  commit();
  // The damage goes to the tree that a lookup searches, the index or the names.
  const FynPageId leaf = pagesOfBTree(pages, GetParam() ? "Names Value AM 1.0" : "Names").back();
  disk["storage.db"].replace(leaf.offset.magnitude() + 508, 2, "\xFF\xFF");
  // A page manager of its own has to read the damaged disk, whatever pages the first one still
  // holds.
  FynPageManager damaged("storage.db", fynRead, 0);
  FynContnrListFile names(client.handler(), &damaged, "Names", 0);
  EXPECT_TRUE(names.open(fynRead));
  EXPECT_EQ(names.lookup("b"), -1);
}

}  // namespace
