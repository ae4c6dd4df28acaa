// Measures how long a value takes on its way through events and behaviours.

#include <benchmark/benchmark.h>

#include "platform/sim/World.h"
#include "reactive/LkReactive.h"

namespace talvo {
namespace {

// Sends values from one source through graphs of growing width or depth and counts what reaches
// the end. Each benchmark first makes a Bench, whose members build on each other in their order:
// the world, a process in it, and the entry into its main universe. The graph is then built
// outside the timed loop, except in nodeMadeAndDropped, which times the making itself.
struct Bench {
  sim::World world;
  sim::SimulatedProcess& device = world.startProcess("bench", /*debug=*/false);
  Universe::Entered entered{device.main()};
};

void eventToSinks(benchmark::State& state) {
  Bench bench;
  SourceEvent source = LkReactive::sourceE();
  double total = 0;
  for (int64_t i = 0; i < state.range(0); i++) source->onDataE([&total](double x) { total += x; });
  for (auto _ : state) source->post(1);
  benchmark::DoNotOptimize(total);
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(eventToSinks)->Arg(1)->Arg(10)->Arg(100);

void valueThroughMaps(benchmark::State& state) {
  Bench bench;
  VariableBehavior source = LkReactive::variableB(0);
  Behavior last = source;
  // Each map hangs on the previous one, so the argument sets the depth of the chain.
  for (int64_t i = 0; i < state.range(0); i++) last = last->mapB([](double x) { return x + 1; });
  int64_t hits = 0;
  last->onDataE([&hits](Value) { ++hits; });
  double x = 0;
  // The value grows with each pass, so that each set is a real change.
  for (auto _ : state) source->set(++x);
  // More hits than passes are accepted, but fewer mean that a value didn't get to the end.
  if (hits < state.iterations()) state.SkipWithError("missed");
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(valueThroughMaps)->Arg(1)->Arg(10)->Arg(100);

// All inputs depend on the same source, so one set changes them all. The counter shows how often
// the sink hears of it: about 1 if the inputs are merged into one update, about 100 if each of 100
// inputs caused its own.
void valuesMergedIntoOne(benchmark::State& state) {
  Bench bench;
  VariableBehavior source = LkReactive::variableB(0);
  Values inputs;
  for (int64_t i = 0; i < state.range(0); i++)
    inputs.push(source->mapB([](double x) { return x + 1; }));
  int64_t hits = 0;
  LkReactive::callB(
      [](Args values) {
        double total = 0;
        for (const Value& value : values) total += value.number();
        return total;
      },
      inputs)
      ->onDataE([&hits](Value) { ++hits; });
  double x = 0;
  for (auto _ : state) source->set(++x);
  state.counters["hits/iter"] = static_cast<double>(hits) / state.iterations();
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(valuesMergedIntoOne)->Arg(2)->Arg(10)->Arg(100);

void nodeMadeAndDropped(benchmark::State& state) {
  Bench bench;
  VariableBehavior source = LkReactive::variableB(0);
  for (auto _ : state) {
    // The returned node is dropped at once, and housekeeping runs after each 1000 of them.
    for (int i = 0; i < 1000; i++) source->mapB([](double x) { return x + 1; });
    bench.device.main().runHousekeeping();
  }
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(nodeMadeAndDropped);

}  // namespace
}  // namespace talvo

BENCHMARK_MAIN();
