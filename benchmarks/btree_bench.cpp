// A B-tree file beside the same work on a SQLite table: 1,000,000 pairs with keys of 16 and values of 8
// bytes. Both write to real files with the same durability and may keep the same number of bytes in
// memory, about half of the data. The time shown is the B-tree's; "ratio" says how many times as long
// SQLite took in the same run.
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <random>
#include <sqlite3.h>
#include <string>
#include <string_view>
#include <vector>

#include "platform/testing/temporarydirectory.h"
#include "storage/fynbtreefile.h"

namespace {

// Runs one workload on a Tree and then on a Table, both new and in the same temporary directory,
// and reports the tree's time with the ratio of the two. The two classes share the method names
// load, find and replace, so that compare can drive either through the same generic lambdas.
// Preparation, such as loading the pairs before a search, stays outside the measured time. A call
// that fails ends the process through check.
constexpr std::uint32_t pairCount = 1'000'000;
constexpr std::uint32_t replaceCount = 100'000;
constexpr std::int32_t cacheBytes = 16 << 20;

// The number is padded with zeros to 16 digits, so that the order of the bytes is the order of the
// numbers: 9 comes before 10. The 17th byte holds the zero that snprintf writes and is left out of
// the view.
struct Key {
  char bytes[17];
  explicit Key(std::uint32_t n) { std::snprintf(bytes, sizeof bytes, "%016u", n); }
  operator std::string_view() const { return {bytes, 16}; }
};

std::vector<Key> ascendingKeys() {
  std::vector<Key> keys;
  for (std::uint32_t n = 0; n < pairCount; ++n) keys.emplace_back(n);
  return keys;
}

// The count is also the seed, so a run repeats the same keys. Keys may occur twice, but they stay
// below pairCount, so each one is found in a store loaded with ascendingKeys.
std::vector<Key> randomKeys(std::uint32_t count) {
  std::mt19937 random(count);
  std::vector<Key> keys;
  for (std::uint32_t n = 0; n < count; ++n)
    keys.emplace_back(static_cast<std::uint32_t>(random() % pairCount));
  return keys;
}

void check(bool good, const char* what) {
  if (good) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::exit(1);
}
void check(VykMsg* failure) {
  // A null message means success. The string made from a failure lives until the end of this full
  // expression, long enough for check to print it.
  check(!failure, failure ? VykResultMessage(failure, "", ": ", "").c_str() : "");
}

class Tree {
 public:
  explicit Tree(const TemporaryDirectory& directory)
      : pages_(VykString(directory.path("pages")),
               {{512, 1024, 2048, 4096, 8192, 16384, 32768, 65536}, 512, 4096, 64}, 1024) {
    check(pages_.ctError());
    // The tree is made and started inside this transaction, which stays open after the
    // constructor. The commit at the end of load closes it, so load needs no begin of its own,
    // while replace does.
    begin();
    tree_ = std::make_unique<FynBTreeFile>("Bench", &pages_, 16, 8, 4096, 4096, cacheBytes);
    check(tree_->ctError());
    check(tree_->start(fynWrite, false));
  }
  void begin() { check(pages_.start(fynWrite) == qoTransSuccess, "start"); }
  void commit() {
    // The tree commits to the page manager first; only then does the page manager prepare and
    // finish its own commit.
    check(tree_->commit());
    check(pages_.readyCommit());
    check(pages_.commit());
  }
  void load(const std::vector<Key>& keys, std::string_view value) {
    for (const Key& key : keys) check(tree_->insert(key, value));
    commit();
  }
  void find(const std::vector<Key>& keys) {
    std::string_view value;
    for (const Key& key : keys) check(tree_->find(key, value));
    benchmark::DoNotOptimize(value);
  }
  void replace(const std::vector<Key>& keys, std::string_view value) {
    begin();
    check(tree_->start(fynWrite, false));
    for (const Key& key : keys) check(tree_->replace(key, value));
    commit();
  }

 private:
  // Declared before tree_, which keeps its address, so that the tree is destroyed first.
  FynPageManager pages_;
  std::unique_ptr<FynBTreeFile> tree_;
};

class Table {
 public:
  explicit Table(const TemporaryDirectory& directory) {
    check(sqlite3_open(directory.path("table").c_str(), &database_) == SQLITE_OK, "open");
    // The page size takes effect only while the database is still empty, so it is set before the
    // table is made. Exclusive locking spares SQLite from taking the file lock again for each
    // transaction.
    run("PRAGMA synchronous=FULL; PRAGMA locking_mode=EXCLUSIVE; PRAGMA page_size=4096;");
    // A negative size counts KiB instead of pages: 16,777,216 / 1024 gives -16384.
    run(("PRAGMA cache_size=-" + std::to_string(cacheBytes / 1024)).c_str());
    // WITHOUT ROWID keeps the pairs in one B-tree ordered by key, instead of a table with a
    // separate index, which matches the work of a single tree.
    run("CREATE TABLE pairs (key BLOB PRIMARY KEY, value BLOB) WITHOUT ROWID");
    prepare("INSERT INTO pairs VALUES (?, ?)", insert_);
    prepare("SELECT value FROM pairs WHERE key = ?", select_);
    prepare("REPLACE INTO pairs VALUES (?, ?)", replace_);
  }
  ~Table() {
    for (sqlite3_stmt* statement : {insert_, select_, replace_}) sqlite3_finalize(statement);
    sqlite3_close(database_);
  }
  void load(const std::vector<Key>& keys, std::string_view value) { write(insert_, keys, value); }
  void replace(const std::vector<Key>& keys, std::string_view value) { write(replace_, keys, value); }
  void find(const std::vector<Key>& keys) {
    // One transaction around the searches saves starting and ending a read for each key.
    run("BEGIN");
    for (const Key& key : keys) {
      bind(select_, 1, key);
      check(sqlite3_step(select_) == SQLITE_ROW, "select");
      benchmark::DoNotOptimize(sqlite3_column_blob(select_, 0));
      sqlite3_reset(select_);
    }
    run("COMMIT");
  }

 private:
  void run(const char* sql) {
    check(sqlite3_exec(database_, sql, nullptr, nullptr, nullptr) == SQLITE_OK, sql);
  }
  void prepare(const char* sql, sqlite3_stmt*& statement) {
    check(sqlite3_prepare_v3(database_, sql, -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr) == SQLITE_OK,
          sql);
  }
  static void bind(sqlite3_stmt* statement, int place, std::string_view bytes) {
    sqlite3_bind_blob(statement, place, bytes.data(), static_cast<int>(bytes.size()), SQLITE_STATIC);
  }
  void write(sqlite3_stmt* statement, const std::vector<Key>& keys, std::string_view value) {
    run("BEGIN");
    // Bindings survive sqlite3_reset, so the value is bound once and only the key changes in the
    // loop.
    bind(statement, 2, value);
    for (const Key& key : keys) {
      bind(statement, 1, key);
      check(sqlite3_step(statement) == SQLITE_DONE, "write");
      sqlite3_reset(statement);
    }
    run("COMMIT");
  }

  sqlite3* database_ = nullptr;
  sqlite3_stmt *insert_ = nullptr, *select_ = nullptr, *replace_ = nullptr;
};

// Times the same work on a new tree and a new table.
template <typename Prepare, typename Work>
void compare(benchmark::State& state, std::uint32_t count, Prepare prepare, Work work) {
  double ours = 0, theirs = 0;
  const auto time = [&](auto& store) {
    prepare(store);
    const auto start = std::chrono::steady_clock::now();
    work(store);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  for (auto _ : state) {
    // Made first and so destroyed last, after both stores have closed their files.
    const TemporaryDirectory directory;
    Tree tree(directory);
    const double seconds = time(tree);
    // UseManualTime takes the time from here, so neither the preparation nor SQLite's part counts.
    state.SetIterationTime(seconds);
    ours += seconds;
    Table table(directory);
    theirs += time(table);
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations()) * count);
  // Above 1 the tree was faster: 3 seconds for SQLite against 2 for the tree give 1.5.
  state.counters["ratio"] = theirs / ours;
}

void loadAscending(benchmark::State& state) {
  const std::vector<Key> keys = ascendingKeys();
  compare(
      state, pairCount, [](auto&) {}, [&](auto& store) { store.load(keys, "12345678"); });
}

void findRandom(benchmark::State& state) {
  const std::vector<Key> keys = ascendingKeys(), wanted = randomKeys(pairCount);
  compare(
      state, pairCount, [&](auto& store) { store.load(keys, "12345678"); },
      [&](auto& store) { store.find(wanted); });
}

void replaceRandom(benchmark::State& state) {
  const std::vector<Key> keys = ascendingKeys(), wanted = randomKeys(replaceCount);
  compare(
      state, replaceCount, [&](auto& store) { store.load(keys, "12345678"); },
      [&](auto& store) { store.replace(wanted, "87654321"); });
}

BENCHMARK(loadAscending)
    ->Name("BTree/load ascending")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond)
    ->Iterations(3);
BENCHMARK(findRandom)
    ->Name("BTree/find random")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond)
    ->Iterations(3);
BENCHMARK(replaceRandom)
    ->Name("BTree/replace random")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond)
    ->Iterations(3);

}  // namespace
