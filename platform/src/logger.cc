/*
 * Writes a component, a tag and a printf-style text as one line to stderr; the constructor ignores
 * its level, so filtering is up to the caller.
 */
#include "zyr/logger.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "zyr/rpc/library_log_level.h"

namespace zyr {

int rpc::library_log_level = 2;
int Logger::logLevel = 2;

Logger::Logger(LibraryLogLevel /*level*/) {}

Logger& Logger::s2comp(char const* component) {
  component_ = component;
  return *this;
}

Logger& Logger::tag(char const* tag) {
  tag_ = tag;
  return *this;
}

void Logger::put(char const* format, ...) {
  char* text = nullptr;
  std::va_list arguments;
  va_start(arguments, format);
  bool const has_text = vasprintf(&text, format, arguments) >= 0;
  va_end(arguments);
  // When vasprintf fails, text is undefined, so the bare format is printed and nothing is freed.
  std::fprintf(stderr, "%s %s %s\n", component_, tag_, has_text ? text : format);
  if (has_text) std::free(text);
}

}  // namespace zyr
