// Stands in for a fuzzer: runs its target on inputs that are always the same ones.

#include <cstddef>
#include <cstdint>
#include <random>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size);

int main() {
  std::mt19937 random;
  std::vector<std::uint8_t> input;
  for (int run = 0; run < 10'000; ++run) {
    input.resize(random() % 1000);
    for (std::uint8_t& byte : input) byte = random();
    LLVMFuzzerTestOneInput(input.data(), input.size());
  }
}
