#pragma once

namespace zyr {

// The weight of a record. The bindings write theirs, which are failures, at level 2.
enum class LibraryLogLevel : int {};

// A record of the log. This logger writes it as a line to the standard error output, also when
// memory has run out.
class Logger {
 public:
  static int logLevel;  // failures are logged from 2 on

  explicit Logger(LibraryLogLevel level);

  Logger& s2comp(char const* component);
  Logger& tag(char const* tag);
  void put(char const* format, ...) __attribute__((format(printf, 2, 3)));  // writes the line

 private:
  char const* component_ = "";
  char const* tag_ = "";
};

}  // namespace zyr
