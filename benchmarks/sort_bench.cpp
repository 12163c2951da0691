// Sorting a million records in memory, beside the C library's qsort.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <random>
#include <vector>

#include "platform/qosort.h"

namespace {

constexpr unsigned count = 1'000'000;

enum Order { shuffled, ascending, descending, equal, fewValues };

std::uint32_t key(const void* record) {
  std::uint32_t value;
  std::memcpy(&value, record, sizeof value);
  return value;
}

int compare(const void* a, const void* b) {
  const std::uint32_t left = key(a), right = key(b);
  return left < right ? -1 : left > right;
}

std::vector<char> records(unsigned size, Order order) {
  std::mt19937 random(1);
  std::vector<char> result(std::size_t{count} * size);
  for (std::uint32_t i = 0; i < count; ++i) {
    const std::uint32_t keys[] = {static_cast<std::uint32_t>(random()), i, count - i, 7,
                                  static_cast<std::uint32_t>(random() % 16)};
    std::memcpy(&result[std::size_t{i} * size], &keys[order], sizeof keys[order]);
  }
  return result;
}

template <typename Sort>
void sortRecords(benchmark::State& state, Sort sort) {
  const auto size = static_cast<unsigned>(state.range(0));
  const std::vector<char> input = records(size, static_cast<Order>(state.range(1)));
  std::vector<char> work(input.size());
  for (auto _ : state) {
    state.PauseTiming();
    work = input;
    state.ResumeTiming();
    sort(work.data(), size);
  }
  state.SetItemsProcessed(state.iterations() * count);
}

void quickSort(benchmark::State& state) {
  sortRecords(state, [](void* base, unsigned size) { quickSortRecords(base, count, size, compare, count); });
}
void qsortOfTheCLibrary(benchmark::State& state) {
  sortRecords(state, [](void* base, unsigned size) { std::qsort(base, count, size, compare); });
}
void quickSortBestThousand(benchmark::State& state) {
  sortRecords(state, [](void* base, unsigned size) { quickSortRecords(base, count, size, compare, 999); });
}

void sizesAndOrders(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"size", "order"})->Unit(benchmark::kMillisecond);
  benchmark->ArgsProduct({{4, 7, 64}, {shuffled, ascending, descending, equal, fewValues}});
}

BENCHMARK(quickSort)->Apply(sizesAndOrders);
BENCHMARK(qsortOfTheCLibrary)->Apply(sizesAndOrders);
BENCHMARK(quickSortBestThousand)->Apply(sizesAndOrders);

}  // namespace
