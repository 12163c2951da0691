// Documents into a database, through the whole C API, beside SQLite's full-text index of the same files.
// Neither stems words, and neither keeps the texts; ours also notes each document with its place on the disk.
#include <benchmark/benchmark.h>

#include "benchmarks/benchdatabase.h"

namespace {

// Measures adding and removing documents in whole databases, ours through Client and SQLite's
// through Fts5. forEachText splits the texts over a number of transactions for both, and the two
// addTexts supply what a transaction and an addition mean for each side. The benchmarks of small
// documents use PartsOfTexts instead, which addresses pieces of one large file. Sizes are taken
// after the commit and before the database is removed, with the clock paused.
constexpr std::int64_t megabyte = 1'000'000;

// Calls `add` with the number of each text, from 1 on, and its file, in so many transactions of `change`.
template <typename Change, typename Add>
void forEachText(std::size_t commits, Change&& change, Add&& add) {
  const std::vector<std::string>& files = texts().files;
  // Kept outside the loop, so that a transaction goes on where the last one ended.
  std::size_t next = 0;
  for (std::size_t commit = 1; commit <= commits; ++commit) {
    // The parameter pack lets one body serve both sides: change passes a transaction, while the
    // FTS5 variant passes nothing.
    change([&](auto&&... transaction) {
      // Multiplying before dividing spreads the remainder and ends exactly at the last file: 10
      // files in 3 commits end at 3, 6 and 10. With more commits than files, some transactions are
      // empty.
      for (const std::size_t end = files.size() * commit / commits; next < end; ++next) {
        add(transaction..., static_cast<int>(next + 1), files[next]);
      }
    });
  }
}

void addTexts(sDatabase* database, std::size_t commits) {
  forEachText(
      commits, [&](auto&& add) { change(database, add); },
      [](sTRANStag* transaction, int, const std::string& file) {
        // The number goes unused here. removeSome later counts on the documents having the numbers
        // 1, 2, 3 and so on in the order they were added.
        if (!sAddFileDB(transaction, file.c_str())) stop("A file was refused.\n");
      });
}

void addTexts(const Fts5& fts, std::size_t commits) {
  forEachText(
      commits,
      [&](auto&& add) {
        fts.execute("begin");
        add();
        fts.execute("commit");
      },
      [&](int number, const std::string& file) { fts.insert(number, contentOf(file)); });
}

void report(benchmark::State& state, std::int64_t size) {
  // Throughput is measured in bytes of source text, not in bytes of the database; the size
  // reported beside it is that of the last iteration.
  state.SetBytesProcessed(state.iterations() * texts().bytes);
  state.counters["MB"] = static_cast<double>(size) / megabyte;
}

void index(benchmark::State& state, const char* definition, std::size_t commits) {
  Client client(numberListsLine, "0");  // without lists of numbers
  std::int64_t size = 0;
  for (auto _ : state) {
    sDatabase* database = client.create(definition);
    addTexts(database, commits);
    // Removing the database is left out of the time, but it must happen in the loop because the
    // next create uses the same name.
    state.PauseTiming();
    size = client.fileSize();
    client.remove(database);
    state.ResumeTiming();
  }
  report(state, size);
}

void indexFts5(benchmark::State& state, std::size_t commits) {
  std::int64_t size = 0;
  for (auto _ : state) {
    const Fts5 fts;
    addTexts(fts, commits);
    state.PauseTiming();
    size = fts.fileSize();
    state.ResumeTiming();
  }
  report(state, size);
}

// One text of seven.
constexpr int removedStep = 7;

void removeSome(benchmark::State& state) {
  Client client(numberListsLine, "0");
  std::int64_t size = 0;
  for (auto _ : state) {
    state.PauseTiming();
    sDatabase* database = client.create("");
    addTexts(database, 1);
    state.ResumeTiming();
    change(database, [](sTRANStag* transaction) {
      // Takes the documents 1, 8, 15 and so on, which is 729 of 5,100.
      for (int id = 1; id <= static_cast<int>(texts().files.size()); id += removedStep) {
        if (!sDelRecordDB(transaction, id)) stop("A document stayed.\n");
      }
    });
    state.PauseTiming();
    size = client.fileSize();
    client.remove(database);
    state.ResumeTiming();
  }
  report(state, size);
}

void removeSomeFts5(benchmark::State& state) {
  std::int64_t size = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const Fts5 fts;
    addTexts(fts, 1);
    state.ResumeTiming();
    fts.execute("begin");
    // Indexes 0, 7, 14 become the numbers 1, 8, 15, the same texts as in removeSome. Reading them
    // again is part of the measured work, since FTS5 needs the text to delete it.
    for (std::size_t i = 0; i < texts().files.size(); i += removedStep) {
      fts.remove(static_cast<int>(i + 1), contentOf(texts().files[i]));
    }
    fts.execute("commit");
    state.PauseTiming();
    size = fts.fileSize();
    state.ResumeTiming();
  }
  report(state, size);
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
    // The record key is eight bytes: the start of the part in the file, then its size, four bytes
    // each.
    keys.recLength = 8;
    for (std::int64_t i = from; i < from + count; ++i) {
      // The start wraps before a part could run past the end: with 1,000 bytes of text the modulus
      // is 750, so the starts are 0, 250, 500 and then 0 again. The texts together must be longer
      // than 250 bytes.
      const std::int64_t start = i * size % (static_cast<std::int64_t>(text_.size()) - size);
      for (int byte = 0; byte < 4; ++byte) {
        // The highest byte comes first: a start of 1,000 is stored as 00 00 03 E8, the size 250 as
        // 00 00 00 FA.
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
  // Builds the shared file now, so that the first iteration isn't charged for it.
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
    // The database grows by one document per iteration, each in a transaction of its own. Counting
    // on from the documents already there makes each addition the next part of the file.
    change(database, [&](sTRANStag* transaction) { parts().add(transaction, next++, 1); });
  }
  client.remove(database);
}

BENCHMARK_CAPTURE(index, positions, "Index_Size = Standard", 1)
    ->Name("Index/with positions")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(index, paragraphs, "Index_Size = Full", 1)
    ->Name("Index/with positions and paragraphs")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(indexFts5, all, 1)->Name("Index/FTS5")->Unit(benchmark::kMillisecond);
// With about 5,100 files, each of the 80 transactions takes 63 or 64 of them.
BENCHMARK_CAPTURE(index, commits, "Index_Size = Standard", 80)
    ->Name("Index/in 80 commits")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(indexFts5, commits, 80)->Name("Index/in 80 commits/FTS5")->Unit(benchmark::kMillisecond);
BENCHMARK(removeSome)->Name("Index/remove a seventh")->Unit(benchmark::kMillisecond);
BENCHMARK(removeSomeFts5)->Name("Index/remove a seventh/FTS5")->Unit(benchmark::kMillisecond);
BENCHMARK(indexMany)->Name("Index/small documents")->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);
BENCHMARK(indexOneMore)
    ->Name("Index/one more small document")
    ->Arg(1'000)
    ->Arg(100'000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
