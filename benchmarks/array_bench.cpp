// Sorting hits in a paged array, beside qsort on the same hits in plain memory.
#include <array>
#include <benchmark/benchmark.h>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <random>
#include <vector>

#include "platform/testing/temporarydirectory.h"
#include "storage/fyndiskcache.h"
#include "storage/fyndynarray.h"

namespace {

// Times two in-place sorts of the same million hits with the same compareHits, so that the
// difference lies in how the two stores are reached. hits() builds the unsorted input once, and
// both benchmarks copy it afresh while the clock is paused. The paged array needs the disk cache
// first and must be gone before that cache is released.
constexpr std::int32_t hitCount = 1'000'000;

// Document, flag, score.
using Hit = std::array<unsigned char, 7>;

std::uint16_t scoreOf(const void* hit) {
  std::uint16_t score;
  // The score fills bytes 5 and 6, behind four bytes of document and one of flag; memcpy is needed
  // because that place need not be aligned.
  std::memcpy(&score, static_cast<const unsigned char*>(hit) + 5, sizeof score);
  return score;
}

std::uint32_t documentOf(const void* hit) {
  std::uint32_t document;
  std::memcpy(&document, hit, sizeof document);
  return document;
}

// The best score first, then the latest document.
int compareHits(const void* a, const void* b) {
  if (scoreOf(a) != scoreOf(b)) return scoreOf(a) > scoreOf(b) ? -1 : 1;
  return documentOf(a) == documentOf(b) ? 0 : documentOf(a) > documentOf(b) ? -1 : 1;
}

// As a search finds them: documents in order, scores at random.
const std::vector<Hit>& hits() {
  static const std::vector<Hit> result = [] {
    std::mt19937 random(1);
    std::vector<Hit> made(hitCount);
    for (std::int32_t i = 0; i < hitCount; ++i) {
      // Documents fall from 1,000,000 to 1, so hits of equal score already stand in their final
      // order among themselves.
      const std::int32_t document = hitCount - i;
      const auto score = static_cast<std::uint16_t>(random() % 1000);
      Hit& hit = made[static_cast<std::size_t>(i)];
      std::memcpy(hit.data(), &document, sizeof document);
      std::memcpy(hit.data() + 5, &score, sizeof score);
    }
    return made;
  }();
  return result;
}

void flatCopy(benchmark::State& state) {
  std::vector<Hit> copy;
  for (auto _ : state) {
    state.PauseTiming();
    // Without a fresh copy, qsort would get its own sorted result from the second iteration on.
    copy = hits();
    state.ResumeTiming();
    std::qsort(copy.data(), copy.size(), sizeof(Hit), compareHits);
  }
}

void pagedArray(benchmark::State& state) {
  const TemporaryDirectory directory;
  if (!FynDiskCache::create(directory.path("overflow").c_str()))
    return state.SkipWithError("no overflow file");
  {
    FynDynArrayPointer array;
    for (auto _ : state) {
      state.PauseTiming();
      // A block of 1,000,000 hits holds the whole array; blocks of 20,000 make fifty.
      array = qoDynArrayCreate(sizeof(Hit), hitCount, static_cast<std::int32_t>(state.range(0)));
      for (std::int32_t i = 0; i < hitCount; ++i)
        qoDynArrayPut(*array, &hits()[static_cast<std::size_t>(i)], i);
      state.ResumeTiming();
      if (qoDynArraySort(*array, compareHits, 0) < 0) state.SkipWithError("not sorted");
    }
  }
  FynDiskCache::release();
}

BENCHMARK(flatCopy)->Name("Array/sort 1000000 hits, qsort")->Unit(benchmark::kMillisecond);
BENCHMARK(pagedArray)
    ->Name("Array/sort 1000000 hits, block of")
    ->Arg(hitCount)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
