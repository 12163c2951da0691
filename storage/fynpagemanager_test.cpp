/*
 * Runs a page manager against a simulated disk and checks both what its calls return and the bytes
 * they leave in the file. A test creates or opens a file, starts a transaction, allocates and
 * fills pages, and ends with readyCommit() followed by commit(), or with abort(). It can then read
 * the stored bytes, compare them with the pages it still holds through accountForPages(), or
 * overwrite fields to imitate damage. Several managers on one file share the disk, which is how
 * other readers, other writers and killed writers are played. Errors arrive as chains of messages
 * that codes() flattens, so an empty list stands for success.
 */
#include "storage/fynpagemanager.h"

#include <chrono>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <string>

#include "platform/testing/silence.h"
#include "resources/iss.h"
#include "storage/testing/fynpageaccounting.h"
#include "storage/testing/simulateddisk.h"

namespace {

using namespace std::string_literals;

// The codes from a message down to its first cause.
std::vector<std::int32_t> codes(VykMsg* message) {
  // A null message gives an empty list, so a comparison with Codes() asserts success. The
  // outermost code comes first: a wrong version reads as ISS_PGMNGR_READ_HEADER_FAILURE, then
  // ISS_PGMNGR_VERSION_MISMATCH.
  std::vector<std::int32_t> result;
  for (; message; message = message->previous()) result.push_back(message->errorCode());
  return result;
}
using Codes = std::vector<std::int32_t>;

// GoogleTest builds a new fixture for each test, so no file outlives the test that made it. The
// managers are locals of the test bodies and are therefore destroyed before the disk they work on.
class PageManager : public testing::Test {
 protected:
  static constexpr const char* name = "storage.db";

  // The constructor that takes a layout creates the file and fails if there is one already. A test
  // that makes a second file must empty the disk first with replaceFiles({}).
  std::unique_ptr<FynPageManager> make(const FynPageManagerLayout& layout, std::uint32_t extendKB = 0) {
    auto file = std::make_unique<FynPageManager>(name, layout, extendKB);
    EXPECT_EQ(codes(file->ctError()), Codes());
    return file;
  }
  std::unique_ptr<FynPageManager> open(FynMode mode = fynWrite) {
    auto file = std::make_unique<FynPageManager>(name, mode, 0);
    EXPECT_EQ(codes(file->ctError()), Codes());
    return file;
  }
  // The two steps are checked apart because commit() is refused unless readyCommit() has succeeded
  // before it.
  static void commit(FynPageManager& file) {
    EXPECT_EQ(codes(file.readyCommit()), Codes());
    EXPECT_EQ(codes(file.commit()), Codes());
  }
  // Needs a running write transaction. The page may be larger than the content, and only
  // content.size() bytes of it are written, so compare no more than that when reading back.
  static FynPageId put(FynPageManager& file, const std::string& content) {
    FynPageId page;
    EXPECT_EQ(codes(file.allocate(static_cast<std::uint32_t>(content.size()), page)), Codes());
    EXPECT_EQ(codes(file.put(page, 0, content.data(), static_cast<std::uint32_t>(content.size()))), Codes());
    return page;
  }
  // Free pages, with used ones on both sides of each.
  static std::vector<FynPageId> leaveGaps(FynPageManager& file, std::uint32_t size, int count) {
    // With count 1 the file gets pages a, b, c and then loses b; with count 2 it gets a, b, a, b,
    // c and loses both b pages. The used neighbours keep the gaps from being joined with each
    // other or with room behind them.
    std::vector<FynPageId> gaps;
    EXPECT_EQ(file.start(fynWrite), qoTransSuccess);
    for (; count > 0; --count) {
      put(file, std::string(size, 'a'));
      gaps.push_back(put(file, std::string(size, 'b')));
    }
    put(file, std::string(size, 'c'));
    commit(file);
    // The gaps are freed in a transaction of their own, so that they are pages of a committed
    // state and get into the stored lists of free pages.
    EXPECT_EQ(file.start(fynWrite), qoTransSuccess);
    for (const FynPageId& gap : gaps) EXPECT_EQ(codes(file.deallocate(gap)), Codes());
    commit(file);
    return gaps;
  }
  static std::string get(FynPageManager& file, const FynPageId& page, std::uint32_t length) {
    std::string content(length, '\0');
    EXPECT_EQ(codes(file.get(page, 0, content.data(), length)), Codes());
    return content;
  }

  SimulatedDisk disk;
};

std::string u32(std::uint32_t value) {
  std::string bytes(4, '\0');
  // Highest byte first, whatever the byte order of the machine: 315 is 0x13B and becomes 00 00 01
  // 3B.
  for (char& byte : bytes) byte = static_cast<char>(value >> 24), value <<= 8;
  return bytes;
}
// File offsets take five bytes. The highest is zero here, which is enough for the offsets below 4
// GB that the tests use.
std::string offset5(std::uint32_t value) {
  return '\0' + u32(value);
}
// Nine bytes, the offset before the size. pageId(0, 0) is the form of a page that is not there.
std::string pageId(std::uint32_t offset, std::uint32_t size) {
  return offset5(offset) + u32(size);
}
// Fills up with zero bytes. It would also cut a longer string, so the size has to be at least that
// of the bytes.
std::string padded(std::string bytes, std::size_t size) {
  bytes.resize(size);
  return bytes;
}

// A file after its first transaction, which set one named record, byte for byte.
TEST_F(PageManager, StoresPagesInThisForm) {
  auto file = make({.pageSets = {1024, 512}, .freeTableCapacity = 22});
  // 315 bytes of file header, then the header page with 321 fixed bytes and 4 for each page set:
  // 321 + 2 * 4 = 329.
  EXPECT_EQ(disk[name].size(), 315 + 329u);
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  EXPECT_EQ(codes(file->setKey("a\0"s, "123456789", 9)), Codes());
  commit(*file);

  const std::string& stored = disk[name];
  // The first header page keeps its 512 bytes at 315. Behind it come the new header page at 827,
  // the named records at 1339, the directory of free pages at 1851 and one list of free pages at
  // 2363, 512 bytes each, so the file ends at 2363 + 512 = 2875.
  ASSERT_EQ(stored.size(), 2875u);
  // These values differ from run to run, so they are taken from the file and only put back into
  // the expected bytes. The header page must repeat two of them, the time of the commit and the
  // number at 115.
  const std::string created = stored.substr(64, 4), committed = stored.substr(68, 4),
                    number = stored.substr(115, 4);
  EXPECT_GT(committed, created);
  const std::string header = u32(315) + padded("VYK Storage Manager V2.0", 60) + created + committed +
                             u32(0) + u32(22) + u32(512) + u32(0) + offset5(0) + pageId(827, 512) + u32(329) +
                             pageId(0, 0) + number + std::string(196, '\0');
  EXPECT_EQ(stored.substr(0, 315), header);
  const std::string interop = std::string(256, '\0') + committed + u32(1) + u32(512) + u32(1) +
                              pageId(1339, 512) + u32(0) + offset5(0) + offset5(2875) + pageId(1851, 512) +
                              pageId(0, 0) + number + u32(2) + u32(512) + u32(1024);
  EXPECT_EQ(stored.substr(827, 329), interop);
  // A record begins with its whole length: three fields of 4 bytes, 2 bytes of key and 9 of data
  // make 23.
  EXPECT_EQ(stored.substr(1339, 23), u32(23) + u32(2) + u32(9) + "a\0"s + "123456789");
  // The directory has 14 bytes for each page set: two offsets of lists and the number of free
  // pages. Only the 512-byte set has a list, and the entry for 1024 stays zero.
  EXPECT_EQ(stored.substr(1851, 28), offset5(2363) + offset5(2363) + u32(1) + std::string(14, '\0'));
  // The one free page is 315, the place of the header page that this commit replaced. The fields
  // are the number of entries, the offset of the next list, and the entries.
  EXPECT_EQ(stored.substr(2363, 512), padded(u32(1) + offset5(0) + offset5(315), 512));
}

TEST_F(PageManager, PlacesHeadersOnTheAlignment) {
  // The last number of each case is where the header page starts plus its 321 + 4 * n bytes for n
  // page sets, as in 315 + 337 for four. With 64 KB asked for at the start, the file is 65536
  // bytes at once.
  const struct {
    FynPageManagerLayout layout;
    std::uint32_t headerLength, tablePage, interopPage;
    std::size_t fileSize;
  } cases[] = {
      {{.pageSets = {64, 128, 256, 512}}, 315, 128, 512, 315 + 337},
      {{.pageSets = {512, 1024, 4096}, .alignment = 4096, .initialKB = 64}, 4096, 4096, 4096, 65536},
      // No page set is as large as the alignment: the next one that holds a block.
      {{.pageSets = {512, 1024, 8192}, .alignment = 4096}, 4096, 8192, 8192, 4096 + 333},
      {{.pageSets = {}, .alignment = 512}, 512, 512, 512, 512 + 321},
      {{}, 315, 0, 321, 315 + 321},
  };
  for (const auto& [layout, headerLength, tablePage, interopPage, fileSize] : cases) {
    SCOPED_TRACE(fileSize);
    disk.replaceFiles({});
    // The manager is gone at the end of this statement, so the checks below see what a closed file
    // holds.
    make(layout);
    const std::string& stored = disk[name];
    EXPECT_EQ(stored.size(), fileSize);
    EXPECT_EQ(stored.substr(0, 4), u32(headerLength));
    EXPECT_EQ(stored.substr(80, 4), u32(tablePage));
    EXPECT_EQ(stored.substr(93, 9), pageId(headerLength, interopPage));
    // Opening the file again shows that the placement can be read back and that a first commit
    // works on it.
    auto file = open();
    ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
    commit(*file);
    EXPECT_GE(disk[name].size(), std::max<std::size_t>(fileSize, file->length().magnitude()));
  }
}

TEST_F(PageManager, RefusesLayoutsThatCannotWork) {
  // 3072 neither divides the block of 4096 nor is a multiple of it. Page sets that end at 1024
  // hold no block of 4096, and 128 is too small for a header page of 321 + 2 * 4 = 329 bytes. An
  // alignment of 3000 is no power of two; 65536 is one, but too large.
  const struct {
    FynPageManagerLayout layout;
    Codes failure;
  } cases[] = {
      {{.pageSets = {512, 3072}, .alignment = 4096}, {ISS_PGMNGR_INVALID_PAGESET}},
      {{.pageSets = {0, 512}}, {ISS_PGMNGR_INVALID_PAGESET}},
      {{.pageSets = {512, 1024}, .alignment = 4096}, {ISS_PGMNGR_NOT_IN_PAGESET}},
      {{.pageSets = {64, 128}}, {ISS_PGMNGR_NOT_IN_PAGESET}},
      {{.pageSets = {3000}, .alignment = 3000}, {ISS_INVALID_PAGE_SIZE}},
      {{.pageSets = {65536}, .alignment = 65536}, {ISS_INVALID_PAGE_SIZE}},
  };
  for (const auto& [layout, failure] : cases) {
    EXPECT_EQ(codes(FynPageManager(name, layout, 0).ctError()), failure);
    EXPECT_NE(disk.exists(name), nullptr);
  }
  // Creating must not touch a file that is there. Its eight bytes are also too few for a header,
  // hence the end of file as the first cause below.
  disk[name] = "precious";
  EXPECT_EQ(codes(FynPageManager(name, FynPageManagerLayout(), 0).ctError()), Codes{ISS_PGMNGR_FILE_EXISTS});
  EXPECT_EQ(disk[name], "precious");
  EXPECT_EQ(codes(FynPageManager(name, fynRead, 0).ctError()),
            (Codes{ISS_PGMNGR_READ_HEADER_FAILURE, ISS_PGMNGR_FILE_READ_FAILURE, VYK_EOF}));
  // The 1000 bytes are enough for a whole header, so that the version is what fails and not the
  // length.
  disk[name] = padded(u32(315) + "VYK Storage Manager V2.1", 1000);
  EXPECT_EQ(codes(FynPageManager(name, fynRead, 0).ctError()),
            (Codes{ISS_PGMNGR_READ_HEADER_FAILURE, ISS_PGMNGR_VERSION_MISMATCH}));
}

// Sizes and places are computed from these fields: no page may reach the file header or another page.
TEST_F(PageManager, RefusesHeadersThatCannotBeTrue) {
  make({.pageSets = {512, 1024}, .freeTableCapacity = 22});
  const std::string sound = disk[name];
  constexpr std::size_t interop = 315;
  // Each case spoils one field of a sound file. A list of 22 entries takes 4 + 5 + 22 * 5 = 119
  // bytes, so a page of 118 is one too small. The header page covers 315 to 827, so an end at 400
  // lies inside it. And 0x40000002 page sets of 4 bytes come to 8 in 32 bits, which is the length
  // of the two real ones.
  const struct {
    const char* what;
    std::size_t place;
    std::string bytes;
  } cases[] = {
      {"header length", 0, u32(0)},
      {"free-table capacity", 76, u32(0)},
      {"free-table page too small", 80, u32(118)},
      {"free-table page larger than all", 80, u32(2048)},
      {"alignment", 84, u32(3000)},
      {"interop length", 102, u32(0xF0000000)},
      {"end of the file within the header page", interop + 290, offset5(400)},
      {"end of the file beyond it", interop + 290, offset5(100000)},
      {"number of page sets", interop + 317, u32(0x40000002)},
      {"page sets out of order", interop + 321, u32(1024) + u32(512)},
      {"page set of no size", interop + 321, u32(0)},
  };
  for (const auto& [what, place, bytes] : cases) {
    disk[name] = std::string(sound).replace(place, bytes.size(), bytes);
    EXPECT_EQ(codes(FynPageManager(name, fynRead, 0).ctError()),
              (Codes{ISS_PGMNGR_READ_HEADER_FAILURE, ISS_PGMNGR_INTOP_FAILURE}))
        << what;
  }
}

// Whoever reads a page of such a file would take memory for 4 GB.
TEST_F(PageManager, RefusesPagesFarLargerThanTheFile) {
  make({});
  // Both fields are changed together, so that they agree with each other and only the real size of
  // the file contradicts them.
  std::string& stored = disk[name];
  stored.replace(93, 9, pageId(315, 0xF0000000));           // the header page
  stored.replace(315 + 290, 5, offset5(315 + 0xF0000000));  // the end of the file
  EXPECT_EQ(codes(FynPageManager(name, fynRead, 0).ctError()),
            (Codes{ISS_PGMNGR_READ_HEADER_FAILURE, ISS_PGMNGR_INTOP_FAILURE}));
}

TEST_F(PageManager, GivesTheSmallestPageThatHoldsARequest) {
  auto file = make({.pageSets = {512, 1024, 4096}, .alignment = 4096});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  // A request for nothing still gets the smallest page, an exact fit is not rounded up, and one
  // byte more than 512 moves on to 1024.
  for (const auto& [size, given] : {std::pair(0u, 512u), {512, 512}, {513, 1024}, {4096, 4096}}) {
    FynPageId page;
    std::uint32_t expected = 0;
    EXPECT_EQ(codes(file->allocate(size, page)), Codes());
    // pageSetSize() has to foretell the size that allocate() gives for the same request.
    EXPECT_EQ(codes(file->pageSetSize(size, expected)), Codes());
    EXPECT_EQ(page.size, given);
    EXPECT_EQ(expected, given);
  }
  FynPageId page;
  EXPECT_EQ(codes(file->allocate(4097, page)), Codes{ISS_PGMNGR_NOT_IN_PAGESET});
  EXPECT_TRUE(page.isNull());
}

TEST_F(PageManager, CutsSmallPagesFromOneBlock) {
  auto file = make({.pageSets = {512, 1024, 4096}, .alignment = 4096});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  const VykFileOffset end = file->length();  // the header page took a block
  // Both pages have to come from room that the file already has: its end stays where it is, and
  // the free bytes fall by 1024 + 512 = 1536.
  const std::uint32_t free = file->freeBytes();
  const FynPageId first = put(*file, std::string(1024, 'a')), second = put(*file, std::string(512, 'b'));
  EXPECT_EQ(file->length(), end);
  EXPECT_EQ(second.offset, first.end());
  EXPECT_EQ(file->freeBytes(), free - 1536);
}

TEST_F(PageManager, GivesAPageOfTheCommittedStateOnlyAfterTheNextCommit) {
  auto file = make({.pageSets = {512, 4096}});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  const FynPageId old = put(*file, std::string(4096, 'a'));
  FynPageId again;
  EXPECT_EQ(codes(file->deallocate(old)), Codes());
  EXPECT_EQ(codes(file->allocate(4096, again)), Codes());
  EXPECT_EQ(again, old);  // nobody else has seen it
  commit(*file);

  // From here on the page belongs to a committed state, which readers may still see and which an
  // abort must bring back. Freed in this transaction, it can be given out in the next one at the
  // earliest.
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  EXPECT_EQ(codes(file->deallocate(old)), Codes());
  EXPECT_EQ(codes(file->allocate(4096, again)), Codes());
  EXPECT_NE(again, old);
  commit(*file);
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  EXPECT_EQ(codes(file->allocate(4096, again)), Codes());
  EXPECT_EQ(again, old);
}

TEST_F(PageManager, RefusesAccessOutsideAPageAndOutsideTransactions) {
  auto file = make({.pageSets = {512, 4096}, .alignment = 4096});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  const FynPageId page = put(*file, std::string(512, 'a'));
  put(*file, std::string(4096, 'b'));
  char bytes[1024];
  // The shifts round the offset down to its block of 4096. A page of 512 bytes that begins 4000
  // bytes into the block would reach 416 bytes into the next one.
  const FynPageId header{100, 512}, beyond{file->length(), 512},
      across{(page.offset >> 12 << 12) + 4000, 512};
  EXPECT_EQ(codes(file->get(page, 511, bytes, 1)), Codes());
  // Offset 512 is the end of the page. Reading nothing there is allowed, while two bytes from 511
  // are one too many.
  EXPECT_EQ(codes(file->get(page, 512, bytes, 0)), Codes());
  EXPECT_EQ(codes(file->get(page, 511, bytes, 2)), Codes{ISS_PGMNGR_EOP});
  // In 32 bits 0xFFFFFFFF + 2 is 1, so a bounds check that adds offset and length without care
  // would let this through.
  EXPECT_EQ(codes(file->put(page, 0xFFFFFFFF, bytes, 2)), Codes{ISS_PGMNGR_EOP});
  for (const FynPageId& wrong : {header, beyond, FynPageId()}) {
    EXPECT_EQ(codes(file->get(wrong, 0, bytes, 1)), Codes{ISS_PGMNGR_INVALID_PAGEID});
    EXPECT_EQ(codes(file->put(wrong, 0, bytes, 1)), Codes{ISS_PGMNGR_INVALID_PAGEID});
    EXPECT_EQ(codes(file->deallocate(wrong)), Codes{ISS_PGMNGR_INVALID_PAGEID});
  }
  EXPECT_EQ(codes(file->get(across, 0, bytes, 512)), (Codes{ISS_PGMNGR_READ_FAILURE, ISS_ENDOF_PAGE}));
  commit(*file);

  // With no transaction running, everything that changes the file is refused, but committed pages
  // can still be read.
  const Codes idle{ISS_PGMNGR_INVALID_TRANS_STATE};
  FynPageId none;
  EXPECT_EQ(codes(file->allocate(1, none)), idle);
  EXPECT_EQ(codes(file->deallocate(page)), idle);
  EXPECT_EQ(codes(file->put(page, 0, bytes, 1)), idle);
  EXPECT_EQ(codes(file->setKey("key", bytes, 1)), idle);
  EXPECT_EQ(get(*file, page, 1), "a");
}

TEST_F(PageManager, KeepsNamedRecords) {
  auto file = make({.pageSets = {512, 1024}});
  char data[8];
  // The length goes in as the room in data and comes back as the size of the record, so it has to
  // be set again before the next call.
  std::uint32_t length = sizeof data;
  // As long as the file has no record at all the answer is ISS_PGMNGR_NO_KEY. Once there are some,
  // an unknown key gives ISS_PGMNGR_KEY_NOT_FOUND.
  EXPECT_EQ(codes(file->getKey("a", data, length)), Codes{ISS_PGMNGR_NO_KEY});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  EXPECT_EQ(codes(file->setKey("ab", "1", 1)), Codes());
  EXPECT_EQ(codes(file->setKey("a", "22", 2)), Codes());  // not a beginning of another key
  // A record can be overwritten with data of the same length only, so "3" may replace "1" but "33"
  // may not.
  EXPECT_EQ(codes(file->setKey("ab", "3", 1)), Codes());
  EXPECT_EQ(codes(file->setKey("ab", "33", 2)), Codes{ISS_PGMNGR_INVALID_REQUEST});
  EXPECT_EQ(codes(file->setKey("large", std::string(600, 'x').data(), 600)), Codes());  // moves the page
  commit(*file);

  file = open(fynRead);
  EXPECT_EQ(codes(file->getKey("ab", data, length)), Codes());
  EXPECT_EQ(std::string(data, length), "3");
  // The length is still 1 from the record before, and this one has two bytes.
  EXPECT_EQ(codes(file->getKey("a", data, length)), Codes{ISS_PGMNGR_INVALID_REQUEST});  // no room
  length = sizeof data;
  EXPECT_EQ(codes(file->getKey("a", data, length)), Codes());
  EXPECT_EQ(std::string(data, length), "22");
  EXPECT_EQ(codes(file->getKey("b", data, length)), Codes{ISS_PGMNGR_KEY_NOT_FOUND});
  VykString key;
  std::vector<unsigned char> bytes;
  // Records are counted from 0 in the order in which they were first set: ab, a, large.
  EXPECT_EQ(codes(file->getKeyAt(2, key, bytes)), Codes());
  EXPECT_EQ(key, "large");
  EXPECT_EQ(bytes.size(), 600u);
  EXPECT_EQ(codes(file->getKeyAt(3, key, bytes)), Codes{ISS_PGMNGR_KEY_NOT_FOUND});
  EXPECT_EQ(accountForPages(disk[name], {}), "");
}

TEST_F(PageManager, NeverTakesTheFileHeaderForNamedRecords) {
  auto file = make({.pageSets = {512, 1024}});
  // The 13 bytes at 268 of the header page are the number of records and the id of their page,
  // which now points at offset 0. The file is changed while it is open, so the manager has to pick
  // this up when the transaction starts.
  disk[name].replace(315 + 268, 4 + 9, u32(1) + pageId(0, 512));
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  EXPECT_EQ(codes(file->setKey("key", "a", 1)), Codes{ISS_PGMNGR_PROTECTED_PAGE_ACCESS_DENIED});
}

TEST_F(PageManager, OnlyAppendsWithoutPageSets) {
  auto file = make({}, 5);
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  // Without page sets a page is exactly as large as the request, and the next one begins right at
  // its end.
  const FynPageId first = put(*file, std::string(100, 'a')), second = put(*file, "b");
  EXPECT_EQ(first.size, 100u);
  EXPECT_EQ(second.offset, first.end());
  EXPECT_EQ(codes(file->deallocate(first)), Codes());
  // The file grows by the 5 KB given to make(), ahead of what is used. The commit cuts it back to
  // its real length, as checked below.
  EXPECT_GT(disk[name].size(), 5000u);
  std::uint32_t time = 0;
  EXPECT_TRUE(file->headerChanged(time));
  commit(*file);
  EXPECT_EQ(disk[name].size(), file->length().magnitude());
  // headerChanged() compares the stored time of the commit with the one passed in and replaces the
  // latter, so a second call with the same variable finds nothing new.
  EXPECT_TRUE(file->headerChanged(time));
  EXPECT_FALSE(file->headerChanged(time));
  EXPECT_EQ(get(*open(fynRead), second, 1), "b");
}

TEST_F(PageManager, ResizesOnlyTheLastPage) {
  auto file = make({.pageSets = {512, 4096, 8192}, .alignment = 4096});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  FynPageId first = put(*file, std::string(4096, 'a')), last = put(*file, std::string(4096, 'b'));
  std::uint32_t size = 0;
  EXPECT_FALSE(file->isLastPage(first, size));
  EXPECT_TRUE(file->isLastPage(last, size));
  EXPECT_EQ(codes(file->resizeLastPage(first, 5000)), Codes{ISS_PGMNGR_NOT_LAST_PAGE});
  // The new size is rounded up to a page set like any request: 5000 becomes 8192, and 1 becomes
  // 512. The page keeps its offset and the content that still fits.
  EXPECT_EQ(codes(file->resizeLastPage(last, 5000)), Codes());
  EXPECT_EQ(last.size, 8192u);
  EXPECT_EQ(codes(file->resizeLastPage(last, 1)), Codes());
  EXPECT_EQ(last.size, 512u);
  EXPECT_EQ(get(*file, last, 1), "b");
  commit(*file);
  EXPECT_EQ(accountForPages(disk[name], {first, last}), "");
}

TEST_F(PageManager, TakesTheStepsOfATransactionInOrder) {
  auto file = make({.pageSets = {512, 1024}}), other = open();
  // Each step is tried too early first: commit() without a transaction, and further down commit()
  // without readyCommit().
  EXPECT_EQ(codes(file->commit()), Codes{ISS_PGMNGR_INVALID_TRANS_STATE});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  EXPECT_EQ(file->start(fynRead), qoTransThisProcessExist);
  EXPECT_EQ(codes(file->setKey("key", "a", 1)), Codes());
  EXPECT_EQ(codes(file->commit()), Codes{ISS_PGMNGR_INVALID_TRANS_STATE});

  // Another object can read, and cannot disturb the writer.
  EXPECT_EQ(other->start(fynWrite), qoTransExternalWriteExist);
  // The failed start gave this object no transaction, so its abort() has nothing to undo and must
  // leave the writer's alone.
  EXPECT_EQ(codes(other->abort()), Codes());
  EXPECT_EQ(other->start(fynRead), qoTransSuccess);
  EXPECT_EQ(codes(other->abort()), Codes());
  EXPECT_EQ(codes(other->restore()), (Codes{ISS_PGMNGR_RESTORE_FAILURE, ISS_PGMNGR_HAS_TRANS_FAILURE}));
  EXPECT_EQ(other->transState(), qoTransExternalWriteExist);

  EXPECT_EQ(codes(file->readyCommit()), Codes());
  // A second readyCommit() after a successful one does no harm; a failed one, in contrast, leaves
  // nothing but abort().
  EXPECT_EQ(codes(file->readyCommit()), Codes());
  EXPECT_EQ(other->transState(), qoTransReadyCommitExist);
  EXPECT_EQ(codes(file->commit()), Codes());
  // The commit is complete, so nothing is left that could be rolled forward.
  EXPECT_EQ(codes(other->recover()), Codes{ISS_PGMNGR_GET_TRANSSTATE_FAILURE});
  EXPECT_EQ(other->start(fynWrite), qoTransSuccess);
  EXPECT_EQ(codes(other->abort()), Codes());
  EXPECT_EQ(accountForPages(disk[name], {}), "");
}

// Blocks that two objects share, changed in turn, many times within a second.
TEST_F(PageManager, SeesEveryCommitOfAnother) {
  auto first = make({.pageSets = {512, 4096}, .alignment = 4096}), second = open();
  std::uint32_t time = 0;
  second->headerChanged(time);
  // One object writes and the other reads, and then they change places, so each must drop what it
  // remembers of blocks that the other has written since.
  for (char i = 'a'; i < 'z'; ++i) {
    ASSERT_EQ(first->start(fynWrite), qoTransSuccess);
    EXPECT_EQ(codes(first->setKey("key", &i, 1)), Codes());
    EXPECT_EQ(codes(first->setName(VykString(i, 1))), Codes());
    commit(*first);
    EXPECT_TRUE(second->headerChanged(time)) << i;
    // Every other round calls refresh(), and the rest rely on start() alone to notice the commit.
    EXPECT_TRUE(i % 2 == 0 || second->refresh());
    ASSERT_EQ(second->start(fynRead), qoTransSuccess);
    char found = 0;
    std::uint32_t length = 1;
    EXPECT_EQ(codes(second->getKey("key", &found, length)), Codes());
    EXPECT_EQ(found, i);
    EXPECT_EQ(codes(second->commit()), Codes());
    std::swap(first, second);
    // Zero makes the call below fetch the time that the new reader finds now, against which the
    // next commit is compared.
    time = 0;
    second->headerChanged(time);
  }
}

// What a killed writer had made ready is a commit like any other once it is rolled forward.
TEST_F(PageManager, TellsOfACommitThatWasRecovered) {
  auto file = make({.pageSets = {512, 4096}}), other = open();
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  EXPECT_EQ(codes(file->setKey("key", "a", 1)), Codes());
  EXPECT_EQ(codes(file->readyCommit()), Codes());
  // Destroying the object after readyCommit() leaves the file as a writer killed between the two
  // steps would.
  file.reset();
  std::uint32_t time = 0;
  EXPECT_TRUE(other->headerChanged(time));
  // The rolled-forward commit must differ in time from the state that the other object saw before,
  // or it would go on using old content.
  EXPECT_EQ(codes(open()->recover()), Codes());
  EXPECT_TRUE(other->headerChanged(time));
}

// Whatever a crash has left of the pending header, the file can be rolled back.
TEST_F(PageManager, TakesADamagedTransactionForAnInterruptedOne) {
  auto file = make({.pageSets = {512, 4096}});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  EXPECT_EQ(codes(file->readyCommit()), Codes());
  file.reset();
  const std::string ready = disk[name];
  FynPackedBuffer stored(disk[name].data(), FynPageManagerHeader::storedSize);
  FynPageManagerHeader header;
  header.restoreFrom(stored);
  // The pending header lies in the shadow page, and the stored file header tells where that is.
  const std::size_t page = header.shadowPage.offset.magnitude();
  // Both numbers take four bytes with the lowest last. The state starts at 260, so its low byte is
  // at 263; the number of page sets starts at 317, so 320 turns 2 into 9.
  for (const std::size_t place : {page + 263, page + 320}) {  // the state, the number of page sets
    // Each round needs the untouched bytes again, because restore() has changed the file in the
    // round before.
    disk[name] = ready;
    disk[name][place] = 9;
    auto other = open();
    EXPECT_EQ(other->transState(), qoTransExternalWriteExist);
    EXPECT_EQ(codes(other->restore()), Codes());
    EXPECT_EQ(other->start(fynWrite), qoTransSuccess);
  }
}

// A commit between the start of a transaction and a look at the header is not part of what the transaction
// sees.
TEST_F(PageManager, TellsTheTimeOfTheStateThatItSees) {
  auto file = make({.pageSets = {512, 4096}}), other = open();
  // ASSERT_EQ returns from the lambda only, so a failed start here does not end the test itself.
  const auto commitOnce = [](FynPageManager& writer) {
    ASSERT_EQ(writer.start(fynWrite), qoTransSuccess);
    commit(writer);
  };
  ASSERT_EQ(file->start(fynRead), qoTransSuccess);
  const FynCommit seen = file->seenCommit();
  commitOnce(*other);
  EXPECT_EQ(file->seenCommit(), seen);
  EXPECT_EQ(codes(file->commit()), Codes());
  commitOnce(*file);
  const FynCommit own = file->seenCommit();
  EXPECT_GT(own, other->seenCommit());
  commitOnce(*other);
  // headerChanged() brings the time of the newer commit, but what the object itself has seen stays
  // the same until its next start().
  std::uint32_t latest = own.time;
  EXPECT_TRUE(file->headerChanged(latest));
  EXPECT_EQ(file->seenCommit(), own);
  ASSERT_EQ(file->start(fynRead), qoTransSuccess);
  EXPECT_EQ(file->seenCommit().time, latest);
}

// A database may be rebuilt with other page sizes while somebody has it open.
TEST_F(PageManager, FollowsACopyWithAnotherLayout) {
  make({.pageSets = {512, 1536}, .alignment = 512});
  const std::string copy = disk[name];
  disk.replaceFiles({});
  auto file = make({.pageSets = {512, 1024, 4096}, .alignment = 4096});
  // The bytes are exchanged under an open manager, which has to take over the page sets and the
  // alignment from the file when the transaction starts.
  disk[name] = copy;
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  std::vector<FynPageId> pages;
  // The old layout would give 4096 bytes for such a request; in the copy 1536 is a page set of its
  // own.
  for (char i = 'a'; i < 'k'; ++i) pages.push_back(put(*file, std::string(1536, i)));
  commit(*file);
  EXPECT_EQ(accountForPages(disk[name], pages), "");
  for (char i = 'a'; const FynPageId& page : pages) EXPECT_EQ(get(*file, page, 1536), std::string(1536, i++));
}

TEST_F(PageManager, LeavesTheHeaderAloneWhenNamedInAReadTransaction) {
  auto file = make({.pageSets = {512, 4096}});
  const std::string before = disk[name];
  ASSERT_EQ(file->start(fynRead), qoTransSuccess);
  // The call succeeds, but the name is not written: the file is the same byte for byte after the
  // commit.
  EXPECT_EQ(codes(file->setName("copy")), Codes());
  EXPECT_EQ(codes(file->commit()), Codes());
  EXPECT_EQ(disk[name], before);
}

TEST_F(PageManager, TakesNoNameThatItsHeaderCannotHold) {
  auto file = make({.pageSets = {512, 4096}});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  // 239 characters and the closing zero byte make 240, the most that the header holds. The refused
  // longer name leaves this one in place.
  EXPECT_EQ(codes(file->setName(std::string(239, 'n').c_str())), Codes());
  EXPECT_EQ(codes(file->setName(std::string(240, 'm').c_str())), Codes{ISS_PGMNGR_SAVE_SHADOWHEADER_FAILURE});
  commit(*file);
  EXPECT_NE(disk[name].find(std::string(239, 'n') + '\0'), std::string::npos);
}

// There are files without a page set of the alignment's size, whose first header page took one block.
TEST_F(PageManager, NeverReusesAHeaderPageThatIsTooSmall) {
  make({.pageSets = {512, 8192}, .alignment = 4096});
  std::string& stored = disk[name];
  // A new file with these page sets would use 8192 for both. The three fields are changed
  // together, so that the header is consistent: a page of 4096 at 4096 ends at 8192.
  stored.replace(80, 4, u32(4096));              // table pages
  stored.replace(93, 9, pageId(4096, 4096));     // the header page
  stored.replace(4096 + 290, 5, offset5(8192));  // the end of the file
  auto file = open();
  std::vector<FynPageId> pages;
  // Each commit replaces the header page. The old one of 4096 bytes fits no page set, so several
  // rounds are needed to show that it does not turn up again as a page of 8192.
  for (char i = 0; i < 5; ++i) {
    ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
    pages.push_back(put(*file, std::string(8192, i)));
    commit(*file);
    EXPECT_EQ(accountForPages(disk[name], pages), "");
  }
  EXPECT_EQ(get(*file, pages[0], 8192), std::string(8192, 0));
}

// Blocks that an aborted transaction changed may be another writer's by now.
TEST_F(PageManager, WritesNothingOfATransactionOnceItIsAborted) {
  auto file = make({.pageSets = {512, 4096}, .alignment = 4096});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  std::vector<FynPageId> pages;
  // 64 pages of 512 bytes fill the room of eight blocks, so the page of the aborted transaction
  // shares a block with others.
  for (char i = 0; i < 64; ++i) pages.push_back(put(*file, std::string(512, i)));
  commit(*file);
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  put(*file, "aborted");
  EXPECT_EQ(codes(file->abort()), Codes());
  // Whatever the disk is asked to write from here on would be a late write of the aborted
  // transaction, so the count at the end has to be zero.
  disk.settle();
  for (char i = 0; i < 64; ++i)
    EXPECT_EQ(get(*file, pages[static_cast<std::size_t>(i)], 1), std::string(1, i));
  EXPECT_EQ(disk.operations(), 0u);
}

// What a transaction needs of the disk; a fifth sync or a growing number of writes would cost every commit.
TEST_F(PageManager, WaitsFourTimesForATransaction) {
  auto file = make({.pageSets = {512, 1024, 4096}, .alignment = 4096});
  for (char i = 0; i < 20; ++i) {
    // The counters are looked at for one transaction at a time; the limit on operations below
    // holds for the last one, after the file has been through nineteen others.
    disk.settle();
    ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
    EXPECT_EQ(codes(file->setKey("key", &i, 1)), Codes());
    commit(*file);
    EXPECT_EQ(disk.syncs(), 4u);
  }
  EXPECT_LE(disk.operations(), 16u);
  // Less than one block for each commit, so the blocks that earlier commits gave up must have been
  // used again.
  EXPECT_LT(disk[name].size(), 20u * 4096);
}

// A list of free pages that cannot be read is dropped, with the room that it lists.
TEST_F(PageManager, GoesOnWithoutAnUnreadableListOfFreePages) {
  const Silence silence;
  auto file = make({.pageSets = {512, 4096}, .freeTableCapacity = 22});
  const FynPageId page = leaveGaps(*file, 4096, 1)[0];
  std::vector<FynPageStats> stats;
  EXPECT_EQ(codes(file->pageSetStats(stats)), Codes());
  ASSERT_EQ(stats.size(), 2u);
  EXPECT_EQ(stats[1].size, 4096u);
  // The gap is the one free page of 4096 bytes, and the page of 512 bytes that lists it counts as
  // overhead.
  EXPECT_EQ(stats[1].free, 1u);
  EXPECT_EQ(stats[1].overhead, 512u);

  const std::string sound = disk[name];
  // The list is found by its content: one entry, no next list, and the offset of the gap.
  const std::size_t list =
      sound.find(u32(1) + offset5(0) + offset5(static_cast<std::uint32_t>(page.offset.magnitude())));
  // The first damage claims 23 entries where 22 is the most; the second names the page of the list
  // itself as free.
  const std::string damages[] = {u32(23), u32(1) + offset5(0) + offset5(static_cast<std::uint32_t>(list))};
  for (const std::string& damage : damages) {
    disk[name] = std::string(sound).replace(list, damage.size(), damage);
    file = open();
    // The dropped room must stay dropped in later commits too, not only in the one that met the
    // damage.
    for (int i = 0; i < 3; ++i) {
      ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
      EXPECT_NE(put(*file, std::string(4096, 'd')), page);
      commit(*file);
    }
  }
}

// The links and counts of such lists may say anything: no page is given twice, and no walk goes on for ever.
TEST_F(PageManager, FollowsADamagedListOfFreePagesNoFurtherThanItGoes) {
  const Silence silence;
  auto file = make({.pageSets = {512, 4096}, .freeTableCapacity = 22});
  const FynPageId second = leaveGaps(*file, 4096, 2)[1];
  const std::string sound = disk[name];
  const std::size_t list =
      sound.find(u32(2) + offset5(0) + offset5(static_cast<std::uint32_t>(second.offset.magnitude())));
  const std::string none = offset5(0), self = offset5(static_cast<std::uint32_t>(list));
  // The directory entry of this page set has the same list as its first and its last, followed by
  // the number of free pages.
  const std::size_t directoryEntry = sound.find(self + self + u32(2));
  ASSERT_NE(directoryEntry, std::string::npos);
  const struct {
    const char* what;
    std::string next, top;
    std::uint32_t total;
  } cases[] = {
      {"a list that leads back to itself", self, self, 2},
      {"a list that is longer than the directory says", self, self, 1},
      {"free pages without a list", none, none, 2},
  };
  for (const auto& [what, next, top, total] : cases) {
    SCOPED_TRACE(what);
    disk[name] = sound;
    // The link to the next list stands behind the four bytes of the count. Every piece is replaced
    // by one of the same length, so the offsets found in the sound file stay valid.
    disk[name].replace(list + 4, 5, next).replace(directoryEntry, 14, top + self + u32(total));
    file = open();
    std::vector<FynPageStats> stats;
    EXPECT_EQ(codes(file->pageSetStats(stats)), Codes());
    ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
    std::map<char, FynPageId> pages;
    // Four pages are more than the two free ones, and each has its own fill: if a page were given
    // twice, the later fill would show in the earlier page.
    for (const char fill : {'c', 'd', 'e', 'f'}) pages[fill] = put(*file, std::string(4096, fill));
    commit(*file);
    for (const auto& [fill, page] : pages) EXPECT_EQ(get(*file, page, 4096), std::string(4096, fill));
  }
}

// Its last commit looks like none.
TEST_F(PageManager, WritesToAFileThatLostTheTimeOfItsCommit) {
  make({.pageSets = {512}, .freeTableCapacity = 22});
  // The four bytes at 68 are the time of the last commit.
  disk[name].replace(68, 4, u32(0));
  auto file = open();
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  const FynPageId page = put(*file, "a");
  commit(*file);
  EXPECT_EQ(accountForPages(disk[name], {page}), "");
}

// A damaged page id must not become a free page that overlaps two others.
TEST_F(PageManager, TakesNoPageThatLiesAcrossOthers) {
  auto file = make({.pageSets = {512, 1024, 4096, 8192}, .alignment = 4096});
  // With one gap the file holds a, the gap and c, so the page right behind the gap is in use.
  const FynPageId page = leaveGaps(*file, 8192, 1)[0], next{page.end(), 8192};
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  // The first id covers the end of the gap and 512 bytes of its neighbour, and the second
  // straddles the border between them. The third asks for 513 bytes, which take a page of 1024,
  // and from 600 bytes before the end that reaches 424 bytes too far.
  const FynPageId across{page.offset + 512, 8192}, ofTwoBlocks{next.offset - 512, 1024},
      pastTheEnd{next.end() - 600, 513};
  for (const FynPageId& wrong : {across, ofTwoBlocks, pastTheEnd}) {
    EXPECT_EQ(codes(file->deallocate(wrong)), Codes{ISS_PGMNGR_INVALID_PAGEID});
  }
  EXPECT_EQ(codes(file->abort()), Codes());

  const Silence silence;
  const auto offset = static_cast<std::uint32_t>(page.offset.magnitude());
  std::string& stored = disk[name];
  stored.replace(stored.find(offset5(offset)), 5, offset5(offset + 512));
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  put(*file, std::string(8192, 'c'));
  EXPECT_EQ(get(*file, next, 8192), std::string(8192, 'c'));
}

// Both would be given to somebody.
TEST_F(PageManager, CommitsNothingThatFreesAPageTwice) {
  auto file = make({.pageSets = {512, 4096}, .freeTableCapacity = 22});
  const FynPageId page = leaveGaps(*file, 4096, 1)[0];
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  // Freeing a page that is already in the committed lists goes unnoticed here. It is found when
  // readyCommit() puts the lists together, and after that only abort() is left.
  EXPECT_EQ(codes(file->deallocate(page)), Codes());
  EXPECT_EQ(codes(file->readyCommit()), Codes{ISS_PGMNGR_INVALID_PAGEID});
  EXPECT_EQ(codes(file->readyCommit()), Codes{ISS_PGMNGR_INVALID_TRANS_STATE});
  EXPECT_EQ(codes(file->abort()), Codes());
}

// Room that was given up in small pages serves large ones, and the other way round.
TEST_F(PageManager, JoinsAndCutsFreePages) {
  for (const std::uint32_t alignment : {0U, 4096U}) {
    SCOPED_TRACE(alignment);
    disk.replaceFiles({});
    auto file = make({.pageSets = {512, 1024, 4096, 32768}, .freeTableCapacity = 22, .alignment = alignment});
    ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
    std::vector<FynPageId> pages;
    for (int i = 0; i < 1000; ++i) pages.push_back(put(*file, std::string(512, 'a')));
    commit(*file);
    const VykFileOffset length = file->length();
    for (const std::uint32_t size : {32768U, 1024U, 4096U, 512U}) {
      // Freeing and allocating need two transactions, because pages of a committed state are not
      // given out before the next commit.
      ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
      for (const FynPageId& page : pages) EXPECT_EQ(codes(file->deallocate(page)), Codes());
      commit(*file);
      ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
      // For each size this takes just over 400000 bytes, such as 13 pages of 32768 or 782 of 512.
      // That is less than the 512000 of the first thousand pages, so the file has no reason to
      // grow beyond the small margin below.
      pages.clear();
      while (pages.size() * size < 400000) pages.push_back(put(*file, std::string(size, 'b')));
      commit(*file);
      EXPECT_EQ(accountForPages(disk[name], pages), "");
      EXPECT_LT(file->length(), length + 65536);
    }
  }
}

// The pages that list the free ones come from these: for some numbers of them one page is too few, and with
// one more there is one too many.
TEST_F(PageManager, ListsAnyNumberOfFreePagesAtOnce) {
  auto file = make({.pageSets = {512}, .freeTableCapacity = 22});
  // 5000 free pages need 228 lists of 22, and the lists take pages of the same size from the very
  // room that they describe.
  leaveGaps(*file, 512, 5'000);
  const auto begin = std::chrono::steady_clock::now();
  // Each round uses up a page more, and 23 rounds are one more than a list has entries, so the
  // number of free pages passes through many different remainders.
  for (int pages = 0; pages < 23; ++pages) {
    ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
    put(*file, "a");
    commit(*file);
  }
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
}

// Lists that grow move to larger pages again and again, and leave smaller ones behind.
TEST_F(PageManager, StaysSmallWhileListsGrow) {
  auto file = make({.pageSets = {64, 128, 256, 512, 1024, 2048, 4096, 8192, 16384, 32768, 65536, 131072},
                    .freeTableCapacity = 512,
                    .alignment = 4096},
                   64);
  // A size of 0 marks a list that has no page yet. The length is what the list needs and may be
  // less than its page.
  struct List {
    FynPageId page;
    std::uint32_t length = 0;
  };
  std::vector<List> lists(500);
  // The fixed seed gives the same sizes in every run, so the limit at the end is tested with the
  // same load.
  std::mt19937 random(1);
  std::uint64_t used = 0;
  for (int commits = 0; commits < 100; ++commits) {
    ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
    for (std::uint32_t rank = 0; rank < lists.size(); ++rank) {
      List& list = lists[rank];
      // The growth falls with the rank: up to 1999 bytes a commit for the first list, at most 3
      // for the last. The first one gets to about 100000 bytes in 100 commits, below the largest
      // page set of 131072, so more commits or faster growth would need a larger one.
      list.length += static_cast<std::uint32_t>(random() % 2000 / (rank + 1));
      if (list.length <= list.page.size) continue;
      FynPageId larger;
      // The larger page is taken before the old one is freed, as a move that copies the content
      // has to do.
      ASSERT_EQ(codes(file->allocate(list.length, larger)), Codes());
      ASSERT_EQ(codes(list.page.size > 0 ? file->deallocate(list.page) : nullptr), Codes());
      used += larger.size - list.page.size;
      list.page = larger;
    }
    commit(*file);
  }
  // The sum counts only the pages that the lists have now, so everything left behind, together
  // with the headers and lists of free pages, may add at most a third.
  EXPECT_LT(file->length().magnitude(), used * 4 / 3);
}

TEST_F(PageManager, RandomRunsKeepEveryPageAccountedFor) {
  // The capacities of 2 to 4 make even a few free pages fill several lists, so that the links
  // between them are exercised as well.
  const FynPageManagerLayout layouts[] = {
      {.pageSets = {512, 1024, 2048, 4096}, .freeTableCapacity = 22, .alignment = 0},
      {.pageSets = {512, 1024, 2048, 4096, 8192}, .freeTableCapacity = 3, .alignment = 4096},
      {.pageSets = {64, 128, 512, 2048}, .freeTableCapacity = 2, .alignment = 512},
      {.pageSets = {512, 8192}, .freeTableCapacity = 4, .alignment = 4096},
  };
  for (const FynPageManagerLayout& layout : layouts) {
    SCOPED_TRACE(layout.alignment);
    disk.replaceFiles({});
    auto file = make(layout, 16), other = open();
    std::mt19937 random(1);
    // This is the expected state, by offset: pages follows the running transaction, and committed
    // is what an abort goes back to. Each page is kept with the byte that fills it.
    std::map<std::uint64_t, std::pair<FynPageId, char>> committed, pages;
    for (int transaction = 0; transaction < 200; ++transaction) {
      // Either object may be the next writer, so each has to take up what the other has committed.
      if (random() % 3 == 0) file.swap(other);
      ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
      for (auto changes = random() % 40; changes > 0; --changes) {
        // In turns of twenty transactions, 65 and then 35 of 100 changes are allocations, so the
        // file fills up and empties again. Without any page the only possible change is an
        // allocation.
        if (pages.empty() || random() % 100 < (transaction % 40 < 20 ? 65 : 35)) {
          const auto fill = static_cast<char>(random());
          const FynPageId page = put(*file, std::string(1 + random() % layout.pageSets.back(), fill));
          // The insertion fails if the offset is in use already, which would mean that a page was
          // given twice.
          ASSERT_TRUE(pages.emplace(page.offset.magnitude(), std::pair(page, fill)).second);
        } else {
          // Takes the first page at or behind a random place in the file, and the first of all if
          // there is none. Pages of this transaction and of committed ones are both chosen.
          auto victim = pages.lower_bound(random() % file->length().magnitude());
          if (victim == pages.end()) victim = pages.begin();
          ASSERT_EQ(codes(file->deallocate(victim->second.first)), Codes());
          pages.erase(victim);
        }
      }
      if (random() % 4 == 0) {
        ASSERT_EQ(codes(file->abort()), Codes());
        pages = committed;
      } else {
        commit(*file);
        committed = pages;
      }
      std::vector<FynPageId> used;
      for (const auto& [offset, page] : pages) {
        used.push_back(page.first);
        EXPECT_EQ(get(*file, page.first, 1), std::string(1, page.second));
      }
      // Checked after aborts too. A failure ends the run at once, since later transactions would
      // build on a broken file, and the number tells at which transaction it happened.
      ASSERT_EQ(accountForPages(disk[name], used), "") << "transaction " << transaction;
    }
  }
}

}  // namespace
