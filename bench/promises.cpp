// Measures a promise that is mapped or awaited several times, from its creation to its result.

#include <benchmark/benchmark.h>

#include "platform/sim/World.h"

namespace talvo {
namespace {

// Times chains of promises, where each link adds one, made either with mapDataP or with a
// coroutine that awaits the link before it. Each pass builds the whole chain on an unresolved
// promise, attaches a receiver to its end and only then resolves the start. The timing thus covers
// both the building and the passage of the value.
void mappedPromise(benchmark::State& state) {
  sim::World world;
  sim::SimulatedProcess& device = world.startProcess("bench", /*debug=*/false);
  Universe::Entered entered(device.main());
  auto maps = state.range(0);
  for (auto _ : state) {
    auto [promise, resolver] = LkPromises::promiseP();
    Promise end = std::move(promise);
    for (int64_t i = 0; i < maps; i++) end = end->mapDataP([](int x) { return x + 1; });
    int result = 0;
    end->whenResolvedDo([&](std::string_view, int x) { result = x; })->runUntilDone();
    // The 1 gains one at each map, so 10 maps deliver 11.
    resolver->resolve(Outcome::data(1));
    benchmark::DoNotOptimize(result);
  }
  state.SetItemsProcessed(state.iterations() * maps);
}
BENCHMARK(mappedPromise)->Arg(1)->Arg(10)->Arg(100);

// Takes the promise by value, so that the suspended coroutine keeps its own reference.
Promise<int> nextP(Promise<int> number) { co_return co_await number + 1; }

void awaitedPromise(benchmark::State& state) {
  sim::World world;
  sim::SimulatedProcess& device = world.startProcess("bench", /*debug=*/false);
  Universe::Entered entered(device.main());
  auto steps = state.range(0);
  for (auto _ : state) {
    auto [promise, resolver] = LkPromises::promiseP();
    Promise<int> end(promise);
    for (int64_t i = 0; i < steps; i++) end = nextP(end);
    int result = 0;
    end->whenResolvedDo(
           [&](const Outcome& outcome) { result = static_cast<int>(outcome[0].number()); })
        ->runUntilDone();
    resolver->resolve(Outcome::data(1));
    benchmark::DoNotOptimize(result);
  }
  // An item is one step, which makes chains of 1, 10 and 100 comparable.
  state.SetItemsProcessed(state.iterations() * steps);
}
BENCHMARK(awaitedPromise)->Arg(1)->Arg(10)->Arg(100);

}  // namespace
}  // namespace talvo

BENCHMARK_MAIN();
