#pragma once

#include <string>

namespace zyr {

// The weight of a record. The bindings write theirs, which are failures, at level 2.
enum class LibraryLogLevel : int {};

// A record of the log. This logger writes it as a line to the standard error output.
class Logger {
 public:
  static int logLevel;  // failures are logged from 2 on

  explicit Logger(LibraryLogLevel level);
  ~Logger();  // writes the line

  Logger& s2comp(char const* component);
  Logger& tag(char const* tag);
  void put(char const* format, ...) __attribute__((format(printf, 2, 3)));

 private:
  std::string line_;
};

}  // namespace zyr
