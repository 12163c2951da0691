// A small transaction, beside the same on SQLite with its rollback journal: both wait for the disk. And the
// start and end of a read transaction, which every search pays.
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <sqlite3.h>
#include <string>

#include "storage/fynpagemanager.h"

namespace {

struct TemporaryFile {
  explicit TemporaryFile(const char* file)
      : name(std::filesystem::temp_directory_path().string() + "/" + file) {
    std::filesystem::remove(name);
  }
  ~TemporaryFile() { std::filesystem::remove(name); }
  const std::string name;
};

// Each counts one up and commits.
class PageManagerCounter {
 public:
  bool count() {
    ++value_;
    return file_.start(fynWrite) == qoTransSuccess && !file_.setKey("value", &value_, sizeof value_) &&
           !file_.readyCommit() && !file_.commit();
  }

 private:
  TemporaryFile place_{"transaction_bench.fyn"};
  FynPageManager file_{place_.name.c_str(),
                       {.pageSets = {512, 1024, 2048, 4096, 8192, 65536}, .alignment = 4096, .initialKB = 64},
                       1024};
  std::uint32_t value_ = 0;
};

class SqliteCounter {
 public:
  SqliteCounter() {
    sqlite3_open(place_.name.c_str(), &database_);
    sqlite3_exec(database_,
                 "PRAGMA synchronous = FULL;"
                 "CREATE TABLE records (name TEXT PRIMARY KEY, value INTEGER) WITHOUT ROWID;"
                 "INSERT INTO records VALUES ('value', 0)",
                 nullptr, nullptr, nullptr);
    sqlite3_prepare_v2(database_, "UPDATE records SET value = value + 1 WHERE name = 'value'", -1, &update_,
                       nullptr);
  }
  ~SqliteCounter() {
    sqlite3_finalize(update_);
    sqlite3_close(database_);
  }
  bool count() { return sqlite3_step(update_) == SQLITE_DONE && sqlite3_reset(update_) == SQLITE_OK; }

 private:
  TemporaryFile place_{"transaction_bench.sqlite"};
  sqlite3* database_ = nullptr;
  sqlite3_stmt* update_ = nullptr;
};

void smallTransaction(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  PageManagerCounter ours;
  SqliteCounter theirs;
  std::chrono::duration<double> ourTime{}, theirTime{};
  for (auto _ : state) {
    const auto start = Clock::now();
    const bool first = ours.count();
    const auto middle = Clock::now();
    if (!first || !theirs.count()) {
      state.SkipWithError("no transaction");
      break;
    }
    ourTime += middle - start;
    theirTime += Clock::now() - middle;
    state.SetIterationTime(std::chrono::duration<double>(middle - start).count());
  }
  state.counters["times SQLite"] = ourTime / theirTime;
}

void readTransaction(benchmark::State& state) {
  const TemporaryFile place("read_bench.fyn");
  FynPageManager file(place.name.c_str(), {.pageSets = {512, 4096}, .alignment = 4096}, 1024);
  for (auto _ : state) {
    if (file.start(fynRead) != qoTransSuccess || file.commit()) state.SkipWithError("no transaction");
  }
}

BENCHMARK(readTransaction)->Name("Transaction/read");
BENCHMARK(smallTransaction)->Name("Transaction/small")->Unit(benchmark::kMicrosecond)->UseManualTime();

}  // namespace
