// Copying texts, and writing and reading them byte by byte, beside std::string.
#include <benchmark/benchmark.h>
#include <string>

#include "platform/fyntextbuffer.h"
#include "platform/vykstring.h"

namespace {

constexpr std::int32_t textSize = 1 << 20;

// A message text: too long for the space inside a std::string.
template <typename String>
void copy(benchmark::State& state) {
  const String text("Failed to open file /var/lib/documents/2026/catalogue.fyn");
  for (auto _ : state) {
    String copied(text);
    benchmark::DoNotOptimize(copied);
  }
}

void writeBuffer(benchmark::State& state) {
  for (auto _ : state) {
    FynTextBuffer text;
    for (std::int32_t i = 0; i < textSize; ++i) text.putByte(static_cast<char>(i));
    benchmark::DoNotOptimize(text.data());
  }
  state.SetBytesProcessed(state.iterations() * textSize);
}

void writeString(benchmark::State& state) {
  for (auto _ : state) {
    std::string text;
    for (std::int32_t i = 0; i < textSize; ++i) text.push_back(static_cast<char>(i));
    benchmark::DoNotOptimize(text.data());
  }
  state.SetBytesProcessed(state.iterations() * textSize);
}

void readBuffer(benchmark::State& state) {
  FynTextBuffer text{std::string_view(std::string(textSize, 'x'))};
  for (auto _ : state) {
    text.position(0);
    int sum = 0;
    for (char byte = 0; text.getByte(byte);) sum += byte;
    benchmark::DoNotOptimize(sum);
  }
  state.SetBytesProcessed(state.iterations() * textSize);
}

void tokens(benchmark::State& state) {
  std::string words;
  while (words.size() < textSize) words += "retrieval of \"full text\" by words, ";
  FynTextBuffer text{std::string_view(words)};
  for (auto _ : state) {
    text.position(0);
    for (VykString token; text.nextToken(token, nullptr, '"', '\\') > 0;) benchmark::DoNotOptimize(token);
  }
  state.SetBytesProcessed(state.iterations() * text.length());
}

BENCHMARK(copy<VykString>)->Name("String/copy");
BENCHMARK(copy<std::string>)->Name("String/copy, std::string");
BENCHMARK(writeBuffer)->Name("TextBuffer/write bytes")->Unit(benchmark::kMicrosecond);
BENCHMARK(writeString)->Name("TextBuffer/write bytes, std::string")->Unit(benchmark::kMicrosecond);
BENCHMARK(readBuffer)->Name("TextBuffer/read bytes")->Unit(benchmark::kMicrosecond);
BENCHMARK(tokens)->Name("TextBuffer/tokens")->Unit(benchmark::kMicrosecond);

}  // namespace
