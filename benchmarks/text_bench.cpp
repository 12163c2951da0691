// Reading a text file line by line from the system's cache, beside the C library's buffered stream.
#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <unistd.h>

#include "platform/vyktextfile.h"

namespace {

constexpr std::size_t fileSize = 64 * 1024 * 1024;

// Lines of 20 to 139 characters, which is what documents have; gone with the object.
struct TextFile {
  TextFile() {
    std::FILE* file = ::fdopen(::mkstemp(name), "w");
    for (std::size_t written = 0, i = 0; written < fileSize; ++i) {
      const std::string line(20 + i * 37 % 120, static_cast<char>('a' + i % 26));
      std::fprintf(file, "%s\n", line.c_str());
      written += line.size() + 1;
    }
    std::fclose(file);
  }
  ~TextFile() { ::unlink(name); }
  char name[32] = "/tmp/text_benchXXXXXX";
};

const char* textFile() {
  static const TextFile file;
  return file.name;
}

void getLine(benchmark::State& state) {
  const char* name = textFile();
  char line[256];
  for (auto _ : state) {
    VykPointer<VykTextFile> file;
    if (VykTextFileOpenRead(name, file, 65536, 4096)) state.SkipWithError("not opened");
    std::size_t length = 0;
    while (!file->getLine(line, sizeof line, length)) benchmark::DoNotOptimize(line);
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * fileSize));
}

void cLibrary(benchmark::State& state) {
  const char* name = textFile();
  char line[256];
  for (auto _ : state) {
    std::FILE* file = std::fopen(name, "r");
    std::setvbuf(file, nullptr, _IOFBF, 65536);
    while (std::fgets(line, sizeof line, file)) benchmark::DoNotOptimize(line);
    std::fclose(file);
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * fileSize));
}

BENCHMARK(getLine)->Name("Text/lines")->Unit(benchmark::kMillisecond);
BENCHMARK(cLibrary)->Name("Text/lines, fgets")->Unit(benchmark::kMillisecond);

}  // namespace
