// Prints what it costs a process to load all libraries, next to one library linked from the same
// objects. The two take turns, so that a busy machine slows both, and the medians count.

#include <dlfcn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace {

using Libraries = std::vector<std::filesystem::path>;

struct Cost {
  double milliseconds;
  double private_megabytes;
};

// What this process has written to. It shares all other pages with whoever loads the same files.
double PrivateMegabytes() {
  std::ifstream mappings("/proc/self/smaps_rollup");
  std::string word;
  while (mappings >> word && word != "Anonymous:") continue;
  double kilobytes = 0;
  mappings >> kilobytes;
  return kilobytes * 1024 / 1e6;
}

Cost Load(Libraries const& libraries) {
  double const memory = PrivateMegabytes();
  auto const start = std::chrono::steady_clock::now();
  for (auto const& library : libraries) {
    // Global, as if the program were linked with them.
    if (dlopen(library.c_str(), RTLD_NOW | RTLD_GLOBAL) == nullptr) {
      std::fprintf(stderr, "%s\n", dlerror());
      std::exit(1);
    }
  }
  std::chrono::duration<double, std::milli> const elapsed =
      std::chrono::steady_clock::now() - start;
  return {elapsed.count(), PrivateMegabytes() - memory};
}

// This program links none of the libraries, so a child of it starts without them.
Cost LoadInNewProcess(Libraries const& libraries) {
  static auto* const cost = static_cast<Cost*>(
      mmap(nullptr, sizeof(Cost), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  pid_t const child = fork();
  if (child == 0) {
    *cost = Load(libraries);
    _exit(0);
  }
  int status = 1;
  if (waitpid(child, &status, 0) != child || status != 0) std::exit(1);
  return *cost;
}

double Median(std::vector<Cost> const& costs, double Cost::*part) {
  std::vector<double> values;
  for (Cost const& cost : costs) values.push_back(cost.*part);
  std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
  return values[values.size() / 2];
}

double MegabytesOnDisk(Libraries const& libraries) {
  double bytes = 0;
  for (auto const& library : libraries) bytes += std::filesystem::file_size(library);
  return bytes / 1e6;
}

}  // namespace

int main() {
  constexpr int kTurns = 51;
  Libraries const all = {ALL_LIBRARIES};
  Libraries const one = {ONE_LIBRARY};
  std::vector<Cost> all_costs, one_costs;
  for (int i = 0; i < kTurns; ++i) {
    all_costs.push_back(LoadInNewProcess(all));
    one_costs.push_back(LoadInNewProcess(one));
  }

  std::printf("%-12s %4zu libraries %7s %7s\n", "", all.size(), "in one", "ratio");
  auto const print = [](char const* what, double cost, double floor) {
    std::printf("%-12s %14.1f %7.1f %7.2f\n", what, cost, floor, cost / floor);
  };
  print("time, ms", Median(all_costs, &Cost::milliseconds), Median(one_costs, &Cost::milliseconds));
  print("private, MB", Median(all_costs, &Cost::private_megabytes),
        Median(one_costs, &Cost::private_megabytes));
  print("on disk, MB", MegabytesOnDisk(all), MegabytesOnDisk(one));
}
