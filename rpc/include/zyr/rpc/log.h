#pragma once

#include "zyr/logger.h"
#include "zyr/rpc/library_log_level.h"

namespace zyr::rpc::detail {

// Writes a line of the bindings, unless one of the two log levels keeps it back.
template <typename... Arguments>
[[gnu::cold, gnu::noinline]] void Log(char const* tag, char const* format, Arguments... arguments) {
  if (library_log_level > 1 && Logger::logLevel > 1) {
    Logger(LibraryLogLevel(2)).s2comp("zyr-rpc").tag(tag).put(format, arguments...);
  }
}

}  // namespace zyr::rpc::detail
