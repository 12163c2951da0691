// Searches through the whole C API, ranked, up to the tenth hit, beside the same in SQLite's full-text index;
// and what else an application does all day.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <memory>
#include <ratio>
#include <vector>

#include "benchmarks/benchdatabase.h"

namespace {

// Both with all texts in them.
class Library {
 public:
  Library() {
    database = client.create("");
    change(database, [](sTRANStag* transaction) {
      for (const std::string& file : texts().files) sAddFileDB(transaction, file.c_str());
    });
    fts.execute("begin");
    int number = 0;
    for (const std::string& file : texts().files) fts.insert(++number, contentOf(file));
    fts.execute("commit");
  }

  Client client{numberListsLine, "0"};
  sDatabase* database;
  Fts5 fts;
};

const Library& library() {
  static const Library library;
  return library;
}

void search(benchmark::State& state, const char* query) {
  const Library& in = library();
  int hits = 0, searches = 0;
  for (auto _ : state) {
    hits = sSearchDB(in.database, query, 1);
    unsigned docid = 0;
    for (int i = 0; i < 10 && sGetHitDocidDB(in.database, &docid); ++i) continue;
    if (++searches % 1000 != 0) continue;
    state.PauseTiming();
    sClearHistory(in.client.environment());
    state.ResumeTiming();
  }
  state.counters["hits"] = hits;
}

void searchFts5(benchmark::State& state, const char* query) {
  sqlite3_stmt* statement = nullptr;
  sqlite3_prepare_v2(library().fts.database(),
                     "select rowid from texts where text match ? order by rank limit 10", -1, &statement,
                     nullptr);
  sqlite3_bind_text(statement, 1, query, -1, SQLITE_STATIC);
  for (auto _ : state) {
    while (sqlite3_step(statement) == SQLITE_ROW) continue;
    sqlite3_reset(statement);
  }
  sqlite3_finalize(statement);
}

#define SEARCH(name, query, ftsQuery)                                                           \
  BENCHMARK_CAPTURE(search, name, query)->Name("Search/" #name)->Unit(benchmark::kMicrosecond); \
  BENCHMARK_CAPTURE(searchFts5, name, ftsQuery)->Name("Search/" #name "/FTS5")->Unit(benchmark::kMicrosecond)

SEARCH(no such word, "nosuchword", "nosuchword");
SEARCH(a common word, "kernel", "kernel");
SEARCH(two common words, "kernel file", "kernel AND file");
SEARCH(words that begin alike, "device*", "device*");
SEARCH(words with one first letter, "s*", "s*");
SEARCH(a phrase, "\"device driver\"", "\"device driver\"");
SEARCH(a rare word and a common one, "ext4 kernel", "ext4 AND kernel");

// From the first to the last, which puts them in order.
void readHits(benchmark::State& state) {
  const Library& in = library();
  int hits = 0;
  for (auto _ : state) {
    state.PauseTiming();
    sClearHistory(in.client.environment());
    hits = sSearchDB(in.database, "kernel", 1);
    state.ResumeTiming();
    int read = 0;
    for (unsigned docid = 0; sGetHitDocidDB(in.database, &docid);) ++read;
    if (read != hits) stop("Not all hits can be read.\n");
  }
  state.counters["hits"] = hits;
}
BENCHMARK(readHits)->Name("Search/all hits")->Unit(benchmark::kMicrosecond);

void open(benchmark::State& state) {
  const Client client(numberListsLine, "0");
  sDatabase* database = client.create("");
  change(database, [](sTRANStag* transaction) {
    for (const std::string& file : texts().files) sAddFileDB(transaction, file.c_str());
  });
  for (auto _ : state) {
    state.PauseTiming();
    sCloseDB(database);
    state.ResumeTiming();
    client.open();
  }
}
BENCHMARK(open)->Name("Database/open")->Unit(benchmark::kMicrosecond);

const std::string& longestText() {
  static const std::string& longest = *std::ranges::max_element(
      texts().files, {}, [](const std::string& file) { return std::filesystem::file_size(file); });
  return longest;
}

void readLines(benchmark::State& state) {
  const Library& in = library();
  int docid = 0;
  for (const std::string& file : texts().files) {
    ++docid;
    if (file == longestText()) break;
  }
  char line[300];
  for (auto _ : state) {
    if (!sSeekToDocDB(in.database, docid, nullptr)) stop("The document can't be read.\n");
    while (sGetDocLineDB(in.database, 0, line, sizeof line) > 0) continue;
  }
}
BENCHMARK(readLines)->Name("Document/lines")->Unit(benchmark::kMicrosecond);

void readLinesC(benchmark::State& state) {
  char line[300];
  for (auto _ : state) {
    std::FILE* file = std::fopen(longestText().c_str(), "rb");
    while (std::fgets(line, sizeof line, file)) continue;
    std::fclose(file);
  }
}
BENCHMARK(readLinesC)->Name("Document/lines/fgets")->Unit(benchmark::kMicrosecond);

const std::string smallText =
    "A letter of a few words about nothing in particular, to be found again soon.\n";

// Who waits for a commit notices the slowest one.
template <typename Commit>
void measureEach(benchmark::State& state, Commit&& commit) {
  using Clock = std::chrono::steady_clock;
  std::vector<double> times;
  for (auto _ : state) {
    const auto start = Clock::now();
    commit();
    times.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count());
  }
  std::ranges::sort(times);
  state.counters["median"] = times[times.size() / 2];
  state.counters["slowest"] = times.back();
}

void commit(benchmark::State& state) {
  const TemporaryDirectory directory;
  const std::string file = directory.write("letter.txt", smallText);
  library();
  measureEach(state, [&] {
    change(library().database, [&](sTRANStag* transaction) { sAddFileDB(transaction, file.c_str()); });
  });
}
BENCHMARK(commit)
    ->Name("Commit/one small document")
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime()
    ->Iterations(2000);

void commitFts5(benchmark::State& state) {
  int number = 1'000'000;
  measureEach(state, [&] { library().fts.insert(++number, smallText); });
}
BENCHMARK(commitFts5)
    ->Name("Commit/one small document/FTS5")
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime()
    ->Iterations(2000);

}  // namespace
