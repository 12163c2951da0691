// The allocator beside the C library's, with the sizes of the objects that the engine makes most.
#include <array>
#include <benchmark/benchmark.h>
#include <cstdlib>

#include "platform/fynallocator.h"

namespace {

template <auto take, auto giveBack>
void oneBlock(benchmark::State& state) {
  qoAllocSetPools("16 32 64 128 256 512 1024");
  for (auto _ : state) {
    void* block = take(48);
    benchmark::DoNotOptimize(block);
    giveBack(block);
  }
}

// A thousand blocks of mixed sizes, given back in another order.
template <auto take, auto giveBack>
void manyBlocks(benchmark::State& state) {
  qoAllocSetPools("16 32 64 128 256 512 1024");
  std::array<void*, 1000> blocks;
  for (auto _ : state) {
    for (std::size_t i = 0; i < blocks.size(); ++i) blocks[i] = take(8 + i * 37 % 200);
    for (std::size_t i = 0; i < blocks.size(); ++i) giveBack(blocks[i * 7 % blocks.size()]);
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations() * blocks.size()));
}

BENCHMARK(oneBlock<qoAlloc, qoFree>)->Name("Allocator/one block");
BENCHMARK(oneBlock<std::malloc, std::free>)->Name("Allocator/one block, malloc");
BENCHMARK(manyBlocks<qoAlloc, qoFree>)->Name("Allocator/1000 blocks");
BENCHMARK(manyBlocks<std::malloc, std::free>)->Name("Allocator/1000 blocks, malloc");

}  // namespace
