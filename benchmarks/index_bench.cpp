// Documents into a database, through the whole C API, beside SQLite's full-text index of the same files.
// Neither stems words, and neither keeps the texts; ours also notes each document with its place on the disk.
#include <benchmark/benchmark.h>

#include "benchmarks/benchdatabase.h"

namespace {

namespace fs = std::filesystem;

constexpr std::int64_t megabyte = 1'000'000;

void index(benchmark::State& state, const char* definition) {
  Client client(numberListsLine, "0");  // without lists of numbers
  std::int64_t size = 0;
  for (auto _ : state) {
    sDatabase* database = client.create(definition);
    change(database, [](sTRANStag* transaction) {
      for (const std::string& file : texts().files) {
        if (!sAddFileDB(transaction, file.c_str())) stop("A file was refused.\n");
      }
    });
    state.PauseTiming();
    size = client.fileSize();
    client.remove(database);
    state.ResumeTiming();
  }
  state.SetBytesProcessed(state.iterations() * texts().bytes);
  state.counters["MB"] = static_cast<double>(size) / megabyte;
}

void indexFts5(benchmark::State& state) {
  const TemporaryDirectory directory;
  const std::string path = directory.path("bench");
  std::int64_t size = 0;
  for (auto _ : state) {
    sqlite3* database = nullptr;
    sqlite3_open(path.c_str(), &database);
    execute(database, "create virtual table texts using fts5(text, content=''); begin");
    sqlite3_stmt* insert = nullptr;
    sqlite3_prepare_v2(database, "insert into texts(rowid, text) values (?, ?)", -1, &insert, nullptr);
    int number = 0;
    for (const std::string& file : texts().files) {
      const std::string text = contentOf(file);
      sqlite3_bind_int(insert, 1, ++number);
      sqlite3_bind_text(insert, 2, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
      if (sqlite3_step(insert) != SQLITE_DONE) stop(sqlite3_errmsg(database));
      sqlite3_reset(insert);
    }
    sqlite3_finalize(insert);
    execute(database, "commit");
    state.PauseTiming();
    sqlite3_close(database);
    size = static_cast<std::int64_t>(fs::file_size(path));
    fs::remove(path);
    state.ResumeTiming();
  }
  state.SetBytesProcessed(state.iterations() * texts().bytes);
  state.counters["MB"] = static_cast<double>(size) / megabyte;
}

// All texts in one file, whose parts can be documents too.
class PartsOfTexts {
 public:
  PartsOfTexts() {
    for (const std::string& file : texts().files) text_ += contentOf(file);
    directory_.write("texts", text_);
  }
  // Adds documents of 250 bytes each; the first has the number `from`.
  void add(sTRANStag* transaction, std::int64_t from, std::int64_t count) const {
    constexpr std::int64_t size = 250;
    sSTORAGEKEYtag keys{};
    keys.classLength = std::snprintf(keys.className, sizeof keys.className, "FynAsciiRecord");
    keys.appLength = std::snprintf(keys.app, sizeof keys.app, "ASCII File");
    keys.cntnrLength = std::snprintf(keys.cntnr, sizeof keys.cntnr, "%s", directory_.path("texts").c_str());
    keys.recLength = 8;
    for (std::int64_t i = from; i < from + count; ++i) {
      const std::int64_t start = i * size % (static_cast<std::int64_t>(text_.size()) - size);
      for (int byte = 0; byte < 4; ++byte) {
        keys.rec[byte] = static_cast<char>(start >> (24 - 8 * byte));
        keys.rec[4 + byte] = static_cast<char>(size >> (24 - 8 * byte));
      }
      if (!sAddRecordDB(transaction, &keys)) stop("A document was refused.\n");
    }
  }

 private:
  TemporaryDirectory directory_;
  std::string text_;
};

const PartsOfTexts& parts() {
  static const PartsOfTexts parts;
  return parts;
}

void indexMany(benchmark::State& state) {
  Client client(numberListsLine, "1");
  parts();
  for (auto _ : state) {
    sDatabase* database = client.create("");
    change(database, [&](sTRANStag* transaction) { parts().add(transaction, 0, state.range(0)); });
    state.PauseTiming();
    client.remove(database);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

void indexOneMore(benchmark::State& state) {
  Client client(numberListsLine, "1");
  sDatabase* database = client.create("");
  change(database, [&](sTRANStag* transaction) { parts().add(transaction, 0, state.range(0)); });
  std::int64_t next = state.range(0);
  for (auto _ : state) {
    change(database, [&](sTRANStag* transaction) { parts().add(transaction, next++, 1); });
  }
  client.remove(database);
}

BENCHMARK_CAPTURE(index, positions, "Index_Size = Standard")
    ->Name("Index/with positions")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(index, paragraphs, "Index_Size = Full")
    ->Name("Index/with positions and paragraphs")
    ->Unit(benchmark::kMillisecond);
BENCHMARK(indexFts5)->Name("Index/FTS5")->Unit(benchmark::kMillisecond);
BENCHMARK(indexMany)->Name("Index/small documents")->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);
BENCHMARK(indexOneMore)
    ->Name("Index/one more small document")
    ->Arg(1'000)
    ->Arg(100'000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
