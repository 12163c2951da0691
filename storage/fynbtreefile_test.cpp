/*
 * Tests a B-tree of key-value pairs in a storage file, on a simulated disk, by its answers, its
 * cursor and its stored bytes. The fixture opens a page manager and starts a write transaction;
 * `make` puts a tree into it, and `begin`, `commit` and `abort` keep the order of calls that tree
 * and page manager need between them. Contents are compared with a `std::map`, and `check` goes
 * over the tree and the pages of the file between transactions. Later tests let writes fail, let
 * memory run out or change bytes on the disk, and look at what the tree still answers and saves.
 */
#include "storage/fynbtreefile.h"

#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "platform/testing/randomdata.h"
#include "resources/iss.h"
#include "storage/testing/btreepages.h"
#include "storage/testing/fynpageaccounting.h"
#include "storage/testing/simulateddisk.h"

using namespace std::string_literals;

namespace {

using Pairs = std::map<std::string, std::string>;

// The leaf and node sizes that the tests ask for, 512, 1024 and 4096, are among these page sizes;
// the larger ones leave room for nodes to grow.
const FynPageManagerLayout layout = {.pageSets = {512, 1024, 2048, 4096, 8192, 16384, 32768, 65536},
                                     .alignment = 4096};
// Far less than some tests store: 5'000 leaves of 512 bytes are 2'560'000 bytes, so pages have to
// leave memory and be read again.
constexpr std::int32_t leastMemory = 40'000;

// Leading zeros make the order of the bytes that of the numbers: 99 becomes 000099 and comes
// before 000100. `n` must stay below 1'000'000, because the count of zeros is unsigned and would
// wrap at a seventh digit.
std::string number(std::uint32_t n) {
  const std::string digits = std::to_string(n);
  return std::string(6 - digits.size(), '0') + digits;
}

// The transaction that the constructor starts still runs when a test begins, so a test goes
// through `make` and `commit` before its first `begin`.
class BTreeFile : public testing::Test {
 protected:
  static constexpr const char* name = "storage.db";

  BTreeFile() : pages(std::make_unique<FynPageManager>(name, layout, 0)) {
    EXPECT_EQ(pages->ctError(), nullptr);
    EXPECT_EQ(pages->start(fynWrite), qoTransSuccess);
  }

  // In the transaction that runs.
  void make(std::uint16_t keySize = 255, std::uint16_t valueSize = 255, std::uint16_t blockSize = 512,
            std::uint16_t nodeSize = 512, std::int32_t memory = 0) {
    // The tree is started after the page manager, whose transaction the constructor or `begin` has
    // started already.
    tree.emplace("Tree", pages.get(), keySize, valueSize, blockSize, nodeSize, memory);
    EXPECT_EQ(tree->ctError(), nullptr);
    EXPECT_EQ(tree->start(fynWrite, false), nullptr);
  }
  // Reads the tree from the file with nothing left in memory. The old tree must go first: it
  // refers to the old page manager, and its destructor still saves through it if a write
  // transaction runs. No transaction is started here.
  void reopen() {
    tree.reset();
    pages = std::make_unique<FynPageManager>(name, fynWrite, 0);
    tree.emplace("Tree", pages.get(), 0);
    EXPECT_EQ(tree->ctError(), nullptr);
  }
  // Without `reload` the tree trusts the state it has in memory, which is enough as long as no
  // other writer has committed.
  void begin(bool reload = false) {
    EXPECT_EQ(pages->start(fynWrite), qoTransSuccess);
    EXPECT_EQ(tree->start(fynWrite, reload), nullptr);
  }
  // The tree has to write its pages and its record while the page manager's transaction is still
  // open, hence first.
  void commit() {
    EXPECT_EQ(tree->commit(), nullptr);
    EXPECT_EQ(pages->readyCommit(), nullptr);
    EXPECT_EQ(pages->commit(), nullptr);
  }
  // The other way round than `commit`: the tree reads its stored state again, which is the old one
  // only after the page manager has dropped the changes.
  void abort() {
    EXPECT_EQ(pages->abort(), nullptr);
    EXPECT_EQ(tree->abort(), nullptr);
  }
  // A failed assertion ends only this function, not the test that calls it.
  void load(std::uint32_t first, std::uint32_t end) {
    for (std::uint32_t n = first; n < end; ++n) ASSERT_EQ(tree->insert(number(n), "value"), nullptr);
  }
  // Between transactions: the tree holds together, and every page of the file has one use.
  void check() {
    EXPECT_EQ(tree->verify(true, true), nullptr);
    EXPECT_EQ(accountForPages(disk[name], pagesOfBTree(*pages, "Tree")), "");
  }

  // Any message from `current` counts as "none", be the tree empty or the cursor behind the last
  // pair.
  static std::string keyOf(FynBTreeFile& tree) {
    std::string_view key, value;
    return tree.current(key, value) ? "none" : std::string(key);
  }
  // Walks the tree from its first pair and so moves the cursor, which ends behind the last one.
  static Pairs pairsOf(FynBTreeFile& tree) {
    Pairs pairs;
    std::string_view key, value;
    VykMsg* end = tree.seek(0, 0);
    if (!end) end = tree.current(key, value);
    for (; !end; end = tree.next(key, value)) pairs.emplace(key, value);
    // The walk has to end with the answer for an empty tree or for its end; any other message,
    // such as that of an unreadable page, fails here and isn't taken for a short tree.
    EXPECT_EQ(end->errorCode(), pairs.empty() ? ISS_DICT_EMPTY : ISS_BTREENODE_EOT);
    return pairs;
  }

  // Members are destroyed in reverse order: the tree first, which may still save into the page
  // manager, then the manager, and last the disk below both.
  SimulatedDisk disk;
  std::unique_ptr<FynPageManager> pages;
  std::optional<FynBTreeFile> tree;
};

// The longest key and value bound the random texts only; the tree takes 255 bytes of each in every
// shape. Keys of at most 2 bytes meet known ones often, long ones make the index deep in entries.
struct Shape {
  std::uint16_t blockSize, nodeSize;
  std::uint32_t longestKey, longestValue;
  std::int32_t memory;
};

class BTreeShape : public BTreeFile, public testing::WithParamInterface<Shape> {};

// Does the same random steps on the tree and on a map. The seed depends on the shape alone, so a
// failure can be repeated.
TEST_P(BTreeShape, BehavesLikeAMap) {
  const auto [blockSize, nodeSize, longestKey, longestValue, memory] = GetParam();
  RandomData data(longestKey + longestValue);
  make(255, 255, blockSize, nodeSize, memory);
  commit();
  begin();
  Pairs model, committed;
  for (int step = 0; step < 20'000; ++step) {
    std::string key = data.text(longestKey);
    const auto successor = model.lower_bound(key);
    const bool known = successor != model.end() && successor->first == key;
    std::string_view value;
    // Phases of 4'000 steps take turns: in the first, third and fifth the choice is among 0 to 3
    // and nothing is removed, in the others 4, 5 and 6 lead to `default`, so that three steps in
    // seven remove a pair and pages empty again.
    switch (data.below(step / 4000 % 2 ? 7 : 4)) {
      case 0: {
        const std::string added = data.text(longestValue);
        ASSERT_EQ(VykResultCode(tree->insert(key, added)), known ? ISS_NO_DUPS : 0);
        // `emplace` leaves a known key's value alone, just as the refused `insert` does. The
        // cursor must stand on the key in both cases.
        model.emplace(key, added);
        ASSERT_EQ(keyOf(*tree), key);
        break;
      }
      case 1:
      case 2: {
        const std::string changed = data.text(longestValue);
        ASSERT_EQ(tree->replace(key, changed), nullptr);
        model[key] = changed;
        break;
      }
      case 3: {
        const std::int32_t absent = model.empty() ? ISS_BTREENODE_EMPTY : ISS_NO_SUCH_KEY;
        ASSERT_EQ(VykResultCode(tree->find(key, value)), known ? 0 : absent);
        if (known) {
          ASSERT_EQ(value, successor->second);
        }
        // Found or not, the cursor stands on the first pair that is not below the key, which is
        // what `lower_bound` gives. Its distance from the beginning is the number of pairs that
        // `tell` has to count.
        if (successor != model.end()) {
          std::uint32_t position = 0;
          ASSERT_EQ(keyOf(*tree), successor->first);
          ASSERT_EQ(tree->tell(position), nullptr);
          ASSERT_EQ(position, std::distance(model.begin(), successor));
        }
        break;
      }
      default:
        // Takes the next key that exists, as a random long key would hardly ever hit one. Only a
        // key above all others stays absent.
        if (successor != model.end()) key = successor->first;
        ASSERT_EQ(VykResultCode(tree->remove(key)), successor != model.end() ? 0
                                                    : model.empty()          ? ISS_BTREENODE_EMPTY
                                                                             : ISS_NO_SUCH_KEY);
        if (successor != model.end()) {
          const auto next = model.erase(successor);
          const std::string current = keyOf(*tree);
          // The cursor moves on within its leaf but falls back when it was on the leaf's last
          // pair. The map doesn't know where leaves end, so either neighbour will do.
          ASSERT_TRUE(model.empty() || (next != model.end() && current == next->first) ||
                      (next != model.begin() && current == std::prev(next)->first));
        }
    }
    ASSERT_EQ(tree->numKeys(), model.size());
    // About one step in 500 ends the transaction, some 40 times in a run; two in three of these
    // commit, the others go back to the pairs of the last commit.
    if (data.below(500) != 0) continue;
    if (data.below(3) != 0) {
      commit();
      committed = model;
    } else {
      abort();
      model = committed;
    }
    check();
    ASSERT_EQ(pairsOf(*tree), model);
    // Reloading must make no difference here, since nobody else writes.
    begin(data.below(2));
  }
}

// The sizes of leaf and node differ in both directions, and small memory is paired with small and
// with large leaves.
INSTANTIATE_TEST_SUITE_P(All, BTreeShape,
                         testing::Values(Shape{512, 512, 2, 20, leastMemory}, Shape{512, 4096, 255, 200, 0},
                                         Shape{1024, 512, 30, 255, leastMemory}, Shape{4096, 4096, 2, 255, 0},
                                         Shape{4096, 512, 255, 255, leastMemory}));

// Pins the bytes of the records and pages, because files that exist must stay readable. Numbers
// are stored with the high byte first.
TEST_F(BTreeFile, IsStoredInFixedForms) {
  make(10, 20);
  ASSERT_EQ(tree->insert("b", "two"), nullptr);
  ASSERT_EQ(tree->insert("a", "1"), nullptr);
  commit();

  const auto record = [&](const std::string& key) {
    char data[64];
    std::uint32_t length = sizeof data;
    // A record's name is stored with a zero byte at its end, so it has to be part of the key.
    EXPECT_EQ(pages->getKey(key + '\0', data, length), nullptr);
    return std::string(data, length);
  };
  const auto stored = [](const FynPageId& id) {
    std::string bytes(FynPageId::storedSize, '\0');
    FynPackedBuffer buffer(bytes.data(), bytes.size());
    qoPackPutPageId(buffer, id);
    return bytes;
  };
  const auto page = [&](const FynPageId& id) { return disk[name].substr(id.offset.magnitude(), 512); };
  const std::vector<FynPageId> ids = pagesOfBTree(*pages, "Tree");  // root, node, leaf
  ASSERT_EQ(ids.size(), 3u);

  // The suffix `s` keeps the zero bytes; without it the string would end at the first one.
  const std::string version = "\0\0\0\3\0\0\0\0"s;
  // The escapes are octal: `\12` is 10 and `\24` is 20, the sizes given to `make`, and `\2\0` is
  // the leaf size of 512.
  EXPECT_EQ(record("Tree"), version + "\0\0\0\2\0\0\0\12\0\0\0\24\0\0\2\0"s);
  EXPECT_EQ(record("Tree FynBTreeNodes Ver 3.0"),
            version + "\0\0\0\1\0\0\0\12\0\0\0\13"s + stored(ids[0]) + "\0\0\2\0\0\0\2\0"s);
  // Data fills a page from its start and slots from its end, with zeros between them.
  const auto expectPage = [&](std::size_t i, const std::string& data, const std::string& slots) {
    EXPECT_EQ(page(ids[i]), data + std::string(512 - data.size() - slots.size(), '\0') + slots);
  };
  expectPage(0, "b" + stored(ids[1]), "\1\11\0\0\0\1\0\0"s);
  // A node's entry has two bytes more than the root's, here 2, as many as the leaf has pairs. This
  // makes its value 11 bytes long instead of 9.
  expectPage(1, "b" + stored(ids[2]) + "\0\2"s, "\1\13\0\0\0\1\0\0"s);
  // The pairs lie as they came, `b` before `a`; only the slots are in key order, counted from the
  // end of the page. `\1\1\0\4` belongs to `a1`: a key of 1 byte, a value of 1, at offset 4.
  expectPage(2, "btwoa1", "\1\3\0\0\1\1\0\4\0\2\0\0"s);
}

// An empty tree answers cursor calls with one code and `find` with another, and callers may meet
// either.
TEST_F(BTreeFile, MovesItsCursorByPairs) {
  make();
  std::uint32_t position = 0;
  std::string_view key, value;
  EXPECT_EQ(VykResultCode(tree->seek(0, 0)), ISS_DICT_EMPTY);
  EXPECT_EQ(VykResultCode(tree->tell(position)), ISS_DICT_EMPTY);
  EXPECT_EQ(VykResultCode(tree->current(key, value)), ISS_DICT_EMPTY);
  EXPECT_EQ(VykResultCode(tree->next(key, value)), ISS_DICT_EMPTY);
  EXPECT_EQ(VykResultCode(tree->find("a", value)), ISS_BTREENODE_EMPTY);

  constexpr std::int32_t count = 3000;
  load(0, count);
  // Each row sets the cursor to `from`, seeks, and names the answer and the place afterwards.
  // Place 3000 is behind the last pair: reaching it from the front is ISS_BTREENODE_EOT, while
  // asking for it from the end, with offset 0, is no failure. The last three rows are refused and
  // must leave the cursor at 5.
  const struct {
    std::int32_t from, offset;
    std::uint32_t whence;
    std::int32_t code;
    std::uint32_t position;
  } cases[] = {
      {0, 0, 0, 0, 0},
      {0, 1234, 0, 0, 1234},
      {0, count - 1, 0, 0, count - 1},
      {0, count, 0, ISS_BTREENODE_EOT, count},
      {5, 1, 1, 0, 6},
      {5, 2000, 1, 0, 2005},
      {2005, -2000, 1, 0, 5},
      {count, -1, 1, 0, count - 1},
      {count, 0, 1, ISS_BTREENODE_EOT, count},
      {5, -6, 1, ISS_BTREENODE_BOT, 0},
      {5, count, 1, ISS_BTREENODE_EOT, count},
      {5, 0, 2, 0, count},
      {5, 1, 2, 0, count - 1},
      {5, count, 2, 0, 0},
      {5, count + 1, 2, ISS_BTREENODE_BOT, 0},
      {5, -1, 0, ISS_DICT_INVALID_SEEK, 5},
      {5, -1, 2, ISS_DICT_INVALID_SEEK, 5},
      {5, 0, 3, ISS_DICT_INVALID_SEEK, 5},
  };
  for (const auto& [from, offset, whence, code, to] : cases) {
    SCOPED_TRACE(std::to_string(from) + " " + std::to_string(offset) + " " + std::to_string(whence));
    // For `from` equal to `count` this answers ISS_BTREENODE_EOT but still puts the cursor behind
    // the last pair, which is the start that those rows want.
    static_cast<void>(tree->seek(from, 0));
    EXPECT_EQ(VykResultCode(tree->seek(offset, whence)), code);
    EXPECT_EQ(VykResultCode(tree->tell(position)), to == count ? ISS_DICT_EOD : 0);
    EXPECT_EQ(keyOf(*tree), to == count ? "none" : number(to));
  }

  // Behind the last pair it stays.
  EXPECT_EQ(VykResultCode(tree->find("x", value)), ISS_NO_SUCH_KEY);
  EXPECT_EQ(VykResultCode(tree->next(key, value)), ISS_BTREENODE_EOT);
  EXPECT_EQ(VykResultCode(tree->next(key, value)), ISS_BTREENODE_EOT);
  EXPECT_EQ(tree->seek(-1, 1), nullptr);
  EXPECT_EQ(keyOf(*tree), number(count - 1));

  // A tree that was opened begins at the first pair.
  commit();
  FynBTreeFile other("Tree", pages.get(), 0);
  EXPECT_EQ(keyOf(other), number(0));
}

TEST_F(BTreeFile, StandsBesideAPairThatWasRemoved) {
  make(255, 255, 512, 512);
  const std::string value(200, 'v');  // two pairs fill a leaf
  // A pair takes 1 + 200 bytes and a slot of 4, so two fit into the 508 bytes beside the page's
  // last 4, and three don't. The leaves are a b, c d and e.
  for (const char* key : {"a", "b", "c", "d", "e"}) ASSERT_EQ(tree->insert(key, value), nullptr);
  const struct {
    const char *removed, *current;
  } cases[] = {{"a", "b"}, {"d", "c"}, {"c", "e"}, {"e", "b"}, {"b", "none"}};
  for (const auto& [removed, current] : cases) {
    EXPECT_EQ(tree->remove(removed), nullptr);
    EXPECT_EQ(keyOf(*tree), current) << removed;
  }
  commit();
  check();
}

// Keys so long that every pair has a leaf and a node of its own.
TEST_F(BTreeFile, StandsBesideANodeThatWasRemoved) {
  make(255, 255, 512, 512);
  // With keys of 251 bytes a pair takes 260 bytes in a leaf and its entry 266 in a node, slots
  // included, so a page of 512 holds one of either.
  const std::string tail(250, 'k');
  for (const char* key : {"a", "b", "c", "d", "e"}) ASSERT_EQ(tree->insert(key + tail, "value"), nullptr);
  const struct { const char *removed, *current; } cases[] = {{"c", "d"}, {"a", "b"}, {"e", "d"}};
  for (const auto& [removed, current] : cases) {
    EXPECT_EQ(tree->remove(removed + tail), nullptr);
    EXPECT_EQ(keyOf(*tree), current + tail) << removed;
  }
}

// A pair takes 6 + 5 bytes and a slot of 4, and 508 / 15 gives 33. A node's entry takes 6 + 11 +
// 4, and 508 / 21 gives 24, so the 40 leaves need two nodes. Each leaf has 13 bytes left over.
TEST_F(BTreeFile, FillsItsPagesWithAscendingKeys) {
  make(255, 255, 512, 512);
  load(0, 33 * 40);  // of 15 bytes each: 33 to a leaf; 24 leaves to a node
  FynBTreeFile::Space space;
  ASSERT_EQ(tree->spaceStats(space), nullptr);
  EXPECT_EQ(space[0].keys, 2u);
  EXPECT_EQ(space[1].keys, 40u);
  EXPECT_EQ(space[1].pageBytes, 2 * 512u);
  EXPECT_EQ(space[2].keys, 33 * 40u);
  EXPECT_EQ(space[2].pageBytes, 40 * 512u);
  EXPECT_EQ(space[2].freeBytes, 40 * (512u - 4 - 33 * 15));
  EXPECT_EQ(space[2].keyBytes, 33 * 40 * 6u);
  EXPECT_EQ(space[2].valueBytes, 33 * 40 * 5u);
}

TEST_F(BTreeFile, RefusesWhatItCannotHold) {
  make(10, 20, 512, 512);
  EXPECT_EQ(VykResultCode(tree->insert(std::string(11, 'k'), "")), ISS_BLOCK_FULL);
  EXPECT_EQ(VykResultCode(tree->replace("k", std::string(21, 'v'))), ISS_BLOCK_FULL);
  EXPECT_EQ(tree->numKeys(), 0u);
  // Exactly the longest key and value are still taken.
  EXPECT_EQ(tree->insert(std::string(10, 'k'), std::string(20, 'v')), nullptr);
  commit();

  // A value of 255 bytes beside a key of as many has no room in a page of 512.
  begin();
  FynBTreeFile small("Small", pages.get(), 255, 255, 512, 512, 0);
  // The pair would need 255 + 255 + 4 for its slot + 4 for the page, which is 518 bytes. With a
  // value of 249 it is 512, and the page is full to the last byte.
  EXPECT_EQ(VykResultCode(small.insert(std::string(255, 'k'), std::string(255, 'v'))), ISS_BLOCK_FULL);
  EXPECT_EQ(small.insert(std::string(255, 'k'), std::string(249, 'v')), nullptr);
  commit();

  FynBTreeFile absent("Absent", pages.get(), 0);
  EXPECT_EQ(VykResultCode(absent.ctError()), ISS_DICT_STATUS_READ_FAILURE);

  begin();
  // The literal has 23 bytes written out, and its closing zero is the 24th: the leaf size is 512
  // here, and 0 in the record further down. The version in this one is 2.
  ASSERT_EQ(pages->setKey("Tree\0"s, "\0\0\0\2\0\0\0\0\0\0\0\1\0\0\0\12\0\0\0\24\0\0\2", 24), nullptr);
  FynBTreeFile old("Tree", pages.get(), 0);
  ASSERT_NE(old.ctError(), nullptr);
  // The cause is the message before; the outer one only says that the tree could not be opened.
  EXPECT_EQ(VykResultCode(old.ctError()->previous()), ISS_DICT_VERSION_MISMATCH);
  ASSERT_EQ(pages->setKey("Tree\0"s, "\0\0\0\3\0\0\0\0\0\0\0\1\0\0\0\12\0\0\0\24\0\0\0", 24), nullptr);
  const FynBTreeFile withoutLeaves("Tree", pages.get(), 0);
  EXPECT_EQ(VykResultCode(withoutLeaves.ctError()), ISS_DICT_STATUS_READ_FAILURE);
}

// The least memory is met from both sides: 9216 bytes are taken without a word, one byte less
// gives a warning and the tree goes on with 9216.
TEST_F(BTreeFile, TakesTheMemoryThatItNeeds) {
  testing::internal::CaptureStderr();
  const FynBTreeFile enough("Enough", pages.get(), 255, 255, 512, 1024, 9216);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  testing::internal::CaptureStderr();
  make(255, 255, 512, 1024, 9215);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("<9215 bytes> is not enough. Using <9216 bytes>"),
            std::string::npos);
  // 5'000 pairs fill 152 leaves, 77'824 bytes, so the tree has to work with a small part of them
  // in memory.
  load(0, 5000);
  commit();
  check();
}

// With keys of this length a root has room for 240 nodes, and each of these for one leaf at first.
TEST_F(BTreeFile, GetsLargerNodesWhenItsRootIsFull) {
  make(255, 255, 512, 512, leastMemory);
  RandomData random(1);
  Pairs pairs;
  // Each pair needs a leaf of its own, as 255 + 5 + 4 bytes go only once into 508. With 240 nodes
  // at most, 5'000 leaves mean 21 or more in some node, which no page of 512 bytes can hold.
  // Random keys may repeat, hence `replace` and a loop on the size of the map.
  while (pairs.size() < 5'000) {
    const std::string key = number(random.below(1'000'000)) + std::string(249, 'k');
    ASSERT_EQ(tree->replace(key, "value"), nullptr);
    pairs[key] = "value";
  }
  commit();
  check();
  reopen();
  EXPECT_EQ(pairsOf(*tree), pairs);
}

// A change that fails half-way must not reach the disk, whatever the caller does.
TEST_F(BTreeFile, SavesNothingOnceItIsFull) {
  make(255, 255, 512, 512);
  const auto longKey = [](std::uint32_t n) { return number(n) + std::string(249, 'k'); };
  ASSERT_EQ(tree->insert(longKey(0), "first"), nullptr);
  commit();
  begin();
  VykMsg* failure = nullptr;
  // Key 0 is stored already, so `n` is also the number of pairs before each insert. The insert
  // that fails has counted it up once more, which is the 1 in the sum below. The limit of the loop
  // only ends a tree that never gets full.
  std::uint32_t n = 1;
  while (!failure && n < 100'000) failure = tree->insert(longKey(n++), "next");
  EXPECT_EQ(n, 1 + 240u * 238);  // 64511 / 268 nodes, each with 64511 / 270 leaves, of one pair
  ASSERT_EQ(VykResultCode(failure), ISS_DICT_BTNODES_INSERT);
  EXPECT_EQ(VykResultCode(failure->previous()), ISS_BTREENODE_FULL);
  // The failed insert has left the tree unfit to be saved, and only `abort` gets it out of that
  // state.
  EXPECT_EQ(VykResultCode(tree->commit()), ISS_DICT_SAVE_FAILURE);
  abort();
  EXPECT_EQ(pairsOf(*tree), (Pairs{{longKey(0), "first"}}));
  check();
}

TEST_F(BTreeFile, SeesWhatAnotherWriterCommitted) {
  make(255, 255, 512, 512);
  load(0, 10);
  commit();
  FynPageManager otherPages(name, fynWrite, 0);
  FynBTreeFile other("Tree", &otherPages, 0);
  // Starts without reloading, which holds because `tree` changes no pair until the last of these
  // calls is over.
  const auto change = [&](auto work) {
    ASSERT_EQ(otherPages.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(other.start(fynWrite, false), nullptr);
    work();
    ASSERT_EQ(other.commit(), nullptr);
    ASSERT_EQ(otherPages.readyCommit(), nullptr);
    ASSERT_EQ(otherPages.commit(), nullptr);
  };

  // After two commits a leaf may be back in its old place.
  Pairs expected = pairsOf(*tree);
  // Three commits, so that a page may be used again for the same leaf: the place of a page can't
  // tell whether its content is still the one in memory.
  for (const char* value : {"once", "twice", "three times"}) {
    change([&] { ASSERT_EQ(other.replace(number(3), value), nullptr); });
    expected[number(3)] = value;
  }
  begin(true);
  EXPECT_EQ(pairsOf(*tree), expected);
  commit();

  // A root that grew is read in its new size, and one whose growth was taken back in the old one.
  const std::string tail(200, 'x');
  change([&] {
    // Each pair takes 410 bytes and so a leaf, two leaves go to a node, and a root of 512 bytes
    // has room for two nodes at these key lengths. Fifty pairs make it grow.
    for (std::uint32_t n = 0; n < 50; ++n) {
      ASSERT_EQ(other.insert(number(n) + tail, tail), nullptr);
      expected[number(n) + tail] = tail;
    }
  });
  begin(true);
  EXPECT_EQ(pairsOf(*tree), expected);
  for (std::uint32_t n = 50; n < 150; ++n) ASSERT_EQ(tree->insert(number(n) + tail, tail), nullptr);
  // Takes back the growth by 100 more pairs. `abort` has read the stored state again, so the next
  // `begin` need not reload.
  abort();
  begin();
  EXPECT_EQ(pairsOf(*tree), expected);
  ASSERT_EQ(tree->insert("z", ""), nullptr);
  commit();
  check();
}

TEST_F(BTreeFile, WritesOnlyInsideATransaction) {
  make();
  load(0, 100);
  commit();
  begin();
  load(100, 200);
  tree.reset();  // saves
  // The helper `commit` would call the tree, which is gone, so the page manager is finished by
  // hand.
  ASSERT_EQ(pages->readyCommit(), nullptr);
  ASSERT_EQ(pages->commit(), nullptr);
  tree.emplace("Tree", pages.get(), 0);
  EXPECT_EQ(tree->numKeys(), 200u);

  // What is refused outside does not harm the next transaction.
  EXPECT_NE(tree->insert("x", ""), nullptr);
  EXPECT_NE(tree->replace(number(5), "other"), nullptr);
  EXPECT_NE(tree->remove(number(5)), nullptr);
  begin();
  EXPECT_EQ(tree->remove(number(5)), nullptr);
  commit();
  check();
  EXPECT_EQ(tree->numKeys(), 199u);

  begin();
  load(200, 300);
  // Only the page manager aborts; the tree still has its 100 new pairs in memory. Its destructor
  // finds no write transaction and must drop them without touching the disk.
  ASSERT_EQ(pages->abort(), nullptr);
  disk.settle();
  tree.reset();
  EXPECT_EQ(disk.operations(), 0u);
}

// Whichever write fails, the transaction ends with a failure and leaves what was there.
TEST_F(BTreeFile, SurvivesFailingWrites) {
  make(255, 255, 512, 512, leastMemory);
  load(0, 2000);
  commit();
  const Pairs before = pairsOf(*tree);
  std::size_t failures = 0;
  // Round `n` lets one disk operation fail, the one that is `n` places after the start of the
  // transaction. The rounds go on until the transaction ends before that place is reached.
  for (std::size_t n = 0;; ++n) {
    begin();
    const std::size_t failing = disk.operations() + n;
    disk.failFrom(failing, 1);
    bool good = true;
    for (std::uint32_t i = 0; good && i < 2000; i += 7) good = !tree->replace(number(i), "another value");
    // A commit that failed must fail again when it is repeated, or a caller who tries twice would
    // save a part.
    if (good && tree->commit()) {
      good = false;
      ASSERT_NE(tree->commit(), nullptr);
    }
    good = good && !pages->readyCommit() && !pages->commit();
    // The failure was never met, so this round has committed as usual and there are no further
    // operations to try.
    if (disk.operations() <= failing) break;
    ASSERT_FALSE(good);
    ++failures;
    disk.failFrom(0, 0);
    abort();
    ASSERT_EQ(pairsOf(*tree), before);
    check();
  }
  // Guards against a test that passes because hardly any write was reached.
  EXPECT_GT(failures, 20u);
}

// Memory runs out under a change or a search, and the caller goes on all the same.
TEST_F(BTreeFile, SavesNoHalfChangeWhenMemoryRanOut) {
  make(255, 255, 512, 512, leastMemory);
  load(0, 2000);
  commit();
  std::size_t refused = 0;
  for (std::size_t n = 1; n < 60; ++n) {
    begin();
    disk.exhaustMemoryAt(disk.operations() + n);
    for (std::uint32_t i = 0; i < 2000; i += 7) {
      try {
        // Odd numbers are moved by 1'000, so the keys run 0, 1007, 14, 1021: each step goes to
        // another leaf, with a search that can run out of memory before the change does. The
        // value's length is `n`, so leaves change in size from round to round.
        static_cast<void>(tree->replace(number((i + 1000 * (i % 2)) % 2000), std::string(n, 'v')));
      } catch (const std::bad_alloc&) {
        // Memory is there again from here on, and the loop goes on as a careless caller would.
        disk.exhaustMemoryAt(0);
      }
    }
    disk.exhaustMemoryAt(0);
    // Where only a search was hit, the tree is whole and may be saved; where a change was hit, it
    // has to refuse.
    if (tree->commit()) {
      ++refused;
      abort();
    } else {
      commit();
    }
    check();
    // The helpers only note a failure, so this stops at the first bad round and names it.
    ASSERT_FALSE(HasFailure()) << n;
  }
  EXPECT_GT(refused, 3u);
}

TEST_F(BTreeFile, CopiesItselfIntoAnotherTree) {
  make();
  load(0, 500);
  // The copy takes keys of 6 and values of 5 bytes, just what `load` writes, and has leaves of
  // another size, so pages can't simply be taken over.
  FynBTreeFile copy("Copy", pages.get(), 6, 5, 1024, 512, 0);
  ASSERT_EQ(tree->copyInto(copy), nullptr);
  EXPECT_EQ(pairsOf(copy), pairsOf(*tree));
  EXPECT_EQ(VykResultCode(tree->copyInto(copy)), ISS_NO_DUPS);

  // A part is no copy.
  commit();
  const FynPageId lastLeaf = pagesOfBTree(*pages, "Tree").back();
  // Overwrites the number of slots, which stands 4 bytes before the end of the page, with one that
  // no leaf can have.
  disk[name].replace(lastLeaf.offset.magnitude() + 510 - 2, 2, "\xFF\xFF");
  // A second tree with a cache of its own, so that the leaf is read from the disk.
  FynBTreeFile damaged("Tree", pages.get(), 0);
  ASSERT_EQ(pages->start(fynWrite), qoTransSuccess);
  FynBTreeFile part("Part", pages.get(), 6, 5, 1024, 512, 0);
  EXPECT_EQ(VykResultCode(damaged.copyInto(part)), ISS_DICT_PAGE_LOAD_FAILURE);
  EXPECT_EQ(VykResultCode(damaged.verify(false, true)), ISS_DICT_PAGE_LOAD_FAILURE);
}

TEST_F(BTreeFile, TakesViewsOfItsOwnPairs) {
  make();
  load(0, 200);
  std::string_view key, value;
  ASSERT_EQ(tree->seek(100, 0), nullptr);
  ASSERT_EQ(tree->current(key, value), nullptr);
  // `key` points into the tree's own leaf, and that leaf is full: 33 pairs leave 13 bytes, and the
  // value grows by 195. The pair has to be moved while its key is still being read.
  ASSERT_EQ(tree->replace(key, std::string(200, 'x')), nullptr);
  ASSERT_EQ(tree->find(number(100), value), nullptr);
  EXPECT_EQ(value, std::string(200, 'x'));
  ASSERT_EQ(tree->current(key, value), nullptr);
  // Again a view into the page from which the pair is being taken out.
  ASSERT_EQ(tree->remove(key), nullptr);
  EXPECT_EQ(VykResultCode(tree->find(number(100), value)), ISS_NO_SUCH_KEY);
}

// After a failed search the cursor's leaf must not be taken for the one that the index stands on.
TEST_F(BTreeFile, StaysWholeBesideAPageThatCannotBeRead) {
  make();
  load(0, 2000);
  commit();
  const std::vector<FynPageId> used = pagesOfBTree(*pages, "Tree");  // the root, then three nodes
  std::string& content = disk[name];
  // The second node leads to leaves 24 to 47, which are pairs 792 to 1583, and so to key 1200 but
  // not to key 5.
  const std::string good = content.substr(used[2].offset.magnitude(), 512);
  content.replace(used[2].offset.magnitude() + 508, 2, "\xFF\xFF");

  reopen();
  begin();
  std::string_view value;
  ASSERT_EQ(tree->find(number(5), value), nullptr);
  ASSERT_EQ(VykResultCode(tree->find(number(1200), value)), ISS_BTREENODE_NODE_FAILURE);
  // This key belongs right behind 000005, in the leaf where the cursor stood before the failed
  // search. The index must be led back there, or the entry of another leaf would be changed.
  ASSERT_EQ(tree->insert(number(5) + "+", "new"), nullptr);
  commit();
  // The node gets its old bytes back so that the whole tree can be checked; the insert had no
  // reason to change it.
  disk[name].replace(used[2].offset.magnitude(), 512, good);

  reopen();
  EXPECT_EQ(tree->numKeys(), 2001u);
  check();
}

TEST_F(BTreeFile, MissesNoKeyWhereNodesHaveChangedPlaces) {
  make();
  load(0, 2000);
  commit();
  const std::vector<FynPageId> used = pagesOfBTree(*pages, "Tree");
  char* const content = disk[name].data();
  // Both nodes are well formed but in each other's place, so the damage shows only when a node is
  // compared with what the root says of it.
  std::swap_ranges(content + used[1].offset.magnitude(), content + used[1].offset.magnitude() + 512,
                   content + used[2].offset.magnitude());
  reopen();
  std::string_view value;
  for (int i = 0; i < 2000; i += 10) {
    // Finding the key or reporting a failure are both fine; saying that it isn't there would be a
    // wrong answer.
    EXPECT_NE(VykResultCode(tree->find(number(i), value)), ISS_NO_SUCH_KEY) << i;
  }
}

TEST_F(BTreeFile, TellsWhatIsWrongWithIt) {
  make();
  load(0, 120);
  commit();
  const FynPageId leaf = pagesOfBTree(*pages, "Tree").back();  // from pair 99 on
  // Changes one byte of the last leaf, verifies through a page manager and a tree opened for this
  // alone, and puts the byte back, so that the cases don't add up.
  const auto verified = [&](std::size_t at, char character) {
    const std::size_t place = leaf.offset.magnitude() + at;
    const char before = std::exchange(disk[name][place], character);
    FynPageManager damaged(name, fynRead, 0);
    FynBTreeFile file("Tree", &damaged, 0);
    const std::int32_t code = VykResultCode(file.verify(true, true));
    disk[name][place] = before;
    return code;
  };
  // Writes the byte that is there already, which shows that the method itself causes no failure.
  EXPECT_EQ(verified(0, '0'), 0);
  // The first pair takes 11 bytes, so this is the start of 000100, which becomes 900100 and is
  // then above the key behind it.
  EXPECT_EQ(verified(11, '9'), ISS_BTFILE_OUTOF_ORDER);       // in the second key
  // The character `/` comes just before `0`, so 000099 falls below 000098, the last key of the
  // leaf before. Within its own leaf the order still holds.
  EXPECT_EQ(verified(0, '/'), ISS_BTFILE_KEY_VERIFY_FAILED);  // the first key, now below the leaf before
  EXPECT_EQ(
      tree->header(),
      "% FynBTreeFile::header: {majorVersion = 3; minorVersion = 0; numKeys = 120; keySize = 255; "
      "valueSize = 255; blockSize  = 512};\n% FynBTreeNodes::header: {majorVersion = 3;\tminorVersion = 0; "
      "totalKeys = 4; maxKeySize = 255; maxValueSize = 11; rootPage = " +
          std::string(qoPageIdText(pagesOfBTree(*pages, "Tree")[0])) +
          "; rootNodeSize = 512; nodeSize = 512;}\n\n");
}

// Messages are fine, crashes and endless walks are not.
TEST_F(BTreeFile, WithstandsDamage) {
  make(255, 255, 512, 512, leastMemory);
  RandomData data(5);
  for (int i = 0; i < 300; ++i) ASSERT_EQ(tree->replace(data.text(20), data.text(30)), nullptr);
  commit();
  const std::vector<FynPageId> used = pagesOfBTree(*pages, "Tree");
  tree.reset();
  pages.reset();
  // Taken after tree and page manager are closed, as the state from which each round starts.
  const SimulatedDisk::Files good = disk.after(disk.operations(), SimulatedDisk::Cut::process);

  for (int round = 0; round < 3000; ++round) {
    disk.replaceFiles(good);
    for (std::uint32_t n = 1 + data.below(4); n > 0; --n) {
      // Even rounds keep to the first ten pages, which begin with the root and the nodes, as
      // damage there leads the search astray; odd ones take any page.
      const FynPageId& page = used[data.below(static_cast<std::uint32_t>(round % 2 ? used.size() : 10))];
      // Half of the changes fall into the last 112 bytes, where the slots and their number are.
      const std::uint32_t from = data.below(2) ? 0 : 400;
      disk[name][page.offset.magnitude() + from + data.below(512 - from)] =
          static_cast<char>(data.below(256));
    }
    FynPageManager damaged(name, fynWrite, 0);
    // A file that is refused when it is opened has been dealt with well enough; the round ends
    // there.
    if (damaged.ctError() || damaged.start(fynWrite) != qoTransSuccess) continue;
    FynBTreeFile file("Tree", &damaged, leastMemory);
    if (file.ctError()) continue;
    std::string_view key, value;
    int steps = 0;
    // The file holds at most 300 pairs, so 100'000 steps mean that the walk goes in circles.
    for (VykMsg* end = file.seek(0, 0); !end && ++steps < 100'000;) end = file.next(key, value);
    EXPECT_LT(steps, 100'000);
    // The answers don't matter here. Changes, seeks from all three origins and removals only have
    // to return, also when the page they meet contradicts the index.
    for (int step = 0; step < 30; ++step) {
      static_cast<void>(file.replace(data.text(20), data.text(30)));
      static_cast<void>(file.seek(static_cast<std::int32_t>(data.below(300)), step % 3));
      if (!file.current(key, value)) static_cast<void>(file.remove(key));
    }
  }
}

}  // namespace
