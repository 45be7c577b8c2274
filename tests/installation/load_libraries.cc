// Loads the shared libraries that it is given as agents do: each alone in a process that has loaded
// nothing else, and all into one process, in two orders. Each is closed and opened again.

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>
#include <string>
#include <vector>

namespace {

using Libraries = std::vector<std::string>;

bool Load(Libraries const& libraries) {
  for (std::string const& library : libraries) {
    for (int time = 0; time < 2; ++time) {
      void* handle = dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
      if (handle == nullptr) {
        std::cerr << dlerror() << "\n";
        return false;
      }
      dlclose(handle);
    }
  }
  return true;
}

// This program links nothing of the product, so a child of it starts clean.
bool LoadInNewProcess(Libraries const& libraries) {
  pid_t const child = fork();
  if (child == 0) _exit(Load(libraries) ? 0 : 1);
  int status = -1;
  return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

}  // namespace

int main(int argc, char* argv[]) {
  Libraries const libraries(argv + 1, argv + argc);
  int failures = libraries.empty() ? 1 : 0;
  for (std::string const& library : libraries) {
    if (!LoadInNewProcess({library})) {
      std::cerr << library << " doesn't load alone\n";
      ++failures;
    }
  }
  Libraries const backwards(libraries.rbegin(), libraries.rend());
  for (Libraries const& all : {libraries, backwards}) {
    if (!LoadInNewProcess(all)) {
      std::cerr << "The libraries don't load together, from " << all.front() << " on\n";
      ++failures;
    }
  }
  std::cout << libraries.size() << " libraries, " << failures << " failures\n";
  return failures == 0 ? 0 : 1;
}
