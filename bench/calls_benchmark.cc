// Times calls over the in-process channel, and the same messages encoded and parsed by hand. To
// compare the two on a busy machine, use call_cost.

#include <benchmark/benchmark.h>

#include <string>

#include "exchanges.h"

int main(int argc, char* argv[]) {
  benchmark::Initialize(&argc, argv);
  for (Exchange const& exchange : Exchanges()) {
    for (auto const& [suffix, run] :
         {std::pair(": call", exchange.call), std::pair(": by hand", exchange.by_hand)}) {
      benchmark::RegisterBenchmark((std::string(exchange.name) + suffix).c_str(),
                                   [run = run](benchmark::State& state) {
                                     for (auto _ : state) run();
                                   });
    }
  }
  benchmark::RunSpecifiedBenchmarks();
}
