// Prints what calls over the in-process channel cost next to encoding and parsing their messages by
// hand. The two take turns, so that a busy machine slows both, and the median of the ratios counts.

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <new>
#include <vector>

#include "exchanges.h"

namespace {

int allocations = 0;

double Nanoseconds(std::function<void()> const& run, int times) {
  auto const start = std::chrono::steady_clock::now();
  for (int i = 0; i < times; ++i) run();
  std::chrono::duration<double, std::nano> const elapsed = std::chrono::steady_clock::now() - start;
  return elapsed.count() / times;
}

double Median(std::vector<double> values) {
  std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
  return values[values.size() / 2];
}

int Allocations(std::function<void()> const& run) {
  allocations = 0;
  run();
  return allocations;
}

}  // namespace

void* operator new(std::size_t size) {
  ++allocations;
  if (void* const memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

int main() {
  constexpr int kTurns = 500;
  std::printf("%-20s %10s %10s %7s %12s\n", "", "call", "by hand", "ratio", "allocations");
  for (Exchange const& exchange : Exchanges()) {
    // A turn takes about a quarter of a millisecond.
    int const times = std::max(1, static_cast<int>(250'000 / Nanoseconds(exchange.call, 10)));
    std::vector<double> call, by_hand, ratio;
    for (int i = 0; i < kTurns; ++i) {
      call.push_back(Nanoseconds(exchange.call, times));
      by_hand.push_back(Nanoseconds(exchange.by_hand, times));
      ratio.push_back(call.back() / by_hand.back());
    }
    std::printf("%-20s %7.0f ns %7.0f ns %7.2f %+12d\n", exchange.name, Median(call),
                Median(by_hand), Median(ratio),
                Allocations(exchange.call) - Allocations(exchange.by_hand));
  }
}
