#pragma once

namespace zyr::rpc {

// How much the bindings log: failures from 2 on, if zyr::Logger::logLevel lets them through too.
extern int library_log_level;

}  // namespace zyr::rpc
