// How long it takes to recognise a document in a file of its own, to read it, and to tell its storage keys,
// beside reading the same files and nothing else.
#include <benchmark/benchmark.h>
#include <cstdint>
#include <fcntl.h>
#include <string>
#include <unistd.h>
#include <vector>

#include "documents/components/fynregisterreaders.h"
#include "documents/components/testing/testdatabase.h"
#include "documents/framework/fynrecordclass.h"
#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"
#include "platform/testing/temporarydirectory.h"

namespace {

// Reads 2,000 small files through the document classes, and the same files with plain system calls
// for comparison. Files writes them to a temporary directory, acts as environment and host for the
// readers, and does the whole path for one document in read. readAll repeats that over the
// documents and adds up the bytes returned. Making the files happens before the timed loop.
constexpr int documents = 2000;

class Files : public sEnvironment, private FynHost {
 public:
  Files() : sEnvironment(&handler_) {
    // The host is in place before the readers are registered; the destructor undoes both in
    // reverse order.
    FynHost::install(this);
    FynRegisterReaders(this);
    std::string text;
    while (text.size() < 5000) text += "It was the best of times, it was the worst of times\n";
    // The text is 97 lines of 52 bytes, 5,044 in all. Each number gets a plain file and a second
    // one with the same text between tags; names and paths list only the plain one.
    for (int n = 0; n < documents; ++n) {
      names.push_back("letter" + std::to_string(n) + ".txt");
      paths.push_back(directory_.write(names.back(), text));
      directory_.write("tagged" + names.back(), "-TEXT-" + text + "-ENDDOC-\n");
    }
  }
  ~Files() override {
    FynUnregisterReaders(this);
    FynHost::install(nullptr);
  }

  std::int64_t read(const std::string& name) {
    FynRecordKeys keys;
    keys.setCntnr(name);
    FynRecordClass::FindRecordClass(&database_, keys);
    const FynView reader = FynRecordClass::MakeInstance(keys, &database_, 1, nullptr);
    // Field and position carry the place from one call of read to the next, so they are set to
    // zero just once for a document.
    std::int32_t field = 0;
    std::uint32_t position = 0;
    std::int64_t bytes = 0;
    while (reader.as<FynVykRecordMixin>()->read(piece_, field, position) > 0) bytes += piece_.length();
    reader.as<FynRecordMixin>()->getStorageKeys(keys);
    return bytes;
  }

  std::vector<std::string> names, paths;

 private:
  // The end tag matches the one written in the constructor; lines not named here are empty.
  VykString systemString(FynSystemLine line) const override {
    return line == formatsLine  ? "FynAsciiRecord FynStddoc FynVykUniversalRecord FynWordPerfect5_1 FynMSWord"
           : line == endTagLine ? "ENDDOC"
                                : "";
  }

  FynErrorHandler handler_{nullptr, nullptr, nullptr};
  // Must come before database_, whose path is taken from it.
  TemporaryDirectory directory_;
  TestDatabase database_{directory_.path("test.db"), {{"TEXT"}}};
  FynTextBuffer piece_{8192};
};

template <typename Read>
void readAll(benchmark::State& state, const Read& read) {
  std::int64_t bytes = 0;
  for (auto _ : state) {
    for (int n = 0; n < documents; ++n) bytes += read(static_cast<std::size_t>(n));
  }
  // The bytes were added up over all iterations already, while the items still need multiplying.
  state.SetBytesProcessed(bytes);
  state.SetItemsProcessed(state.iterations() * documents);
}

void ReadTextDocuments(benchmark::State& state) {
  Files files;
  readAll(state, [&](std::size_t n) { return files.read(files.names[n]); });
}
BENCHMARK(ReadTextDocuments)->Name("Documents/text documents")->Unit(benchmark::kMillisecond);

void ReadStandardDocuments(benchmark::State& state) {
  Files files;
  readAll(state, [&](std::size_t n) { return files.read("tagged" + files.names[n]); });
}
BENCHMARK(ReadStandardDocuments)->Name("Documents/documents with fields")->Unit(benchmark::kMillisecond);

void ReadFilesAlone(benchmark::State& state) {
  Files files;
  std::vector<char> buffer(65536);
  readAll(state, [&](std::size_t n) {
    const int file = ::open(files.paths[n].c_str(), O_RDONLY);
    // The buffer is larger than any of these files, so one call is enough.
    const ssize_t bytes = ::read(file, buffer.data(), buffer.size());
    ::close(file);
    return bytes;
  });
}
BENCHMARK(ReadFilesAlone)->Name("Documents/the files alone")->Unit(benchmark::kMillisecond);

}  // namespace
