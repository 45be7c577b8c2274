#include "zyr/logger.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "zyr/rpc/library_log_level.h"

namespace zyr {

int rpc::library_log_level = 2;
int Logger::logLevel = 2;

Logger::Logger(LibraryLogLevel /*level*/) {}

Logger::~Logger() {
  line_ += '\n';
  std::fwrite(line_.data(), 1, line_.size(), stderr);
}

Logger& Logger::s2comp(char const* component) {
  line_.append(component).append(" ");
  return *this;
}

Logger& Logger::tag(char const* tag) {
  line_.append(tag).append(" ");
  return *this;
}

void Logger::put(char const* format, ...) {
  char* text = nullptr;
  std::va_list arguments;
  va_start(arguments, format);
  if (vasprintf(&text, format, arguments) >= 0) {
    line_ += text;
    std::free(text);
  }
  va_end(arguments);
}

}  // namespace zyr
