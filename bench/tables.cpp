// Measures tables as documents use them: small records with texts as keys.

#include <benchmark/benchmark.h>

#include <random>

#include "core/Table.h"
#include "platform/sim/World.h"

namespace talvo {
namespace {

/// Returns names like those of a document's fields, in random order.
std::vector<std::string> names(int64_t count) {
  std::vector<std::string> names;
  // Every third name, from the first on, gets the long prefix. The factor and the prime modulus
  // keep the numbers distinct for counts up to 1,000,003, so no key overwrites another: i = 1
  // gives field7919, and i = 127 gives field5710, from 1,005,713 - 1,000,003.
  for (int64_t i = 0; i < count; i++)
    names.push_back((i % 3 ? "field" : "someLongerFieldName") + std::to_string(i * 7919 % 1000003));
  // The fixed seed gives the same order at each run, so results can be compared.
  std::shuffle(names.begin(), names.end(), std::mt19937_64(1));
  return names;
}

Table record(const std::vector<std::string>& names) {
  Table table;
  for (const std::string& name : names) table.set(name, 1);
  return table;
}

void build(benchmark::State& state) {
  sim::World world;
  Universe::Entered entered(world.startProcess("bench", /*debug=*/false).main());
  auto keys = names(state.range(0));
  // The keys are made before the loop, so an iteration measures filling a table and destroying it,
  // not formatting names.
  for (auto _ : state) benchmark::DoNotOptimize(record(keys));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(build)->Arg(4)->Arg(8)->Arg(16)->Arg(32)->Arg(1000)->Arg(100000);

void lookUp(benchmark::State& state) {
  sim::World world;
  Universe::Entered entered(world.startProcess("bench", /*debug=*/false).main());
  auto keys = names(state.range(0));
  Table table = record(keys);
  // Uses another seed than names(), so that the lookups don't follow the order in which the keys
  // were added.
  std::shuffle(keys.begin(), keys.end(), std::mt19937_64(2));
  for (auto _ : state)
    for (const std::string& key : keys) benchmark::DoNotOptimize(table[key].isAbsent());
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(lookUp)->Arg(4)->Arg(8)->Arg(16)->Arg(32)->Arg(1000)->Arg(100000);

// The key is a literal, not a std::string, and names the last of six fields. An iteration is one
// lookup, so no item count is set.
void lookUpLiteral(benchmark::State& state) {
  sim::World world;
  Universe::Entered entered(world.startProcess("bench", /*debug=*/false).main());
  Table table{{"id", 1}, {"title", 2}, {"created", 3}, {"type", 4}, {"width", 5}, {"height", 6}};
  for (auto _ : state) benchmark::DoNotOptimize(table["height"].isAbsent());
}
BENCHMARK(lookUpLiteral);

void iterate(benchmark::State& state) {
  sim::World world;
  Universe::Entered entered(world.startProcess("bench", /*debug=*/false).main());
  Table table = record(names(state.range(0)));
  for (auto _ : state)
    for (auto [key, value] : table) benchmark::DoNotOptimize(value.isAbsent());
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(iterate)->Arg(8)->Arg(1000);

}  // namespace
}  // namespace talvo

BENCHMARK_MAIN();
