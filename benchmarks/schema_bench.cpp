// Reading a setting, beside one look-up in a hash table of the standard library.
#include <benchmark/benchmark.h>
#include <string>
#include <unordered_map>

#include "resources/schema.h"
#include "schema/fynschema.h"

namespace {

constexpr std::int32_t settings = 300;

// From a database's schema, which finds it `depth` layers above.
void readSetting(benchmark::State& state) {
  VykPointer<FynSchema> system(new FynSchema(nullptr)), client(new FynSchema(system.get())),
      database(new FynSchema(client.get()));
  FynSchema* const layers[] = {database.get(), client.get(), system.get()};
  for (std::int32_t i = 0; i < settings; ++i) {
    for (FynSchema* layer : layers) layer->setValue(VykString("Setting" + std::to_string(i)), i);
  }
  layers[state.range(0)]->setValue(FynSchemaKey(SCHEMA_KEY_PostMax), 1000);
  for (auto _ : state) benchmark::DoNotOptimize(database->postMax());
}

void lookUpInStandardTable(benchmark::State& state) {
  std::unordered_map<std::string, std::int32_t> table;
  for (std::int32_t i = 0; i < settings; ++i) table["Setting" + std::to_string(i)] = i;
  const std::string key = "PostMax";
  table[key] = 1000;
  for (auto _ : state) benchmark::DoNotOptimize(table.find(key)->second);
}

BENCHMARK(readSetting)->Name("Schema/read a setting")->ArgName("layers above")->Arg(0)->Arg(1)->Arg(2);
BENCHMARK(lookUpInStandardTable)->Name("Schema/std::unordered_map");

}  // namespace
