#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace zyr::rpc {

// The codes that the bindings and the call core give by themselves. They are those of
// torvix.zyr.rpc.RpcStatusMsg.StatusCode, which has the others too.
enum StatusCode : std::int32_t {
  kSuccess = 0,
  kUnknown = 1,
  kResourceExhausted = 7,
  kAborted = 9,
  kUnimplemented = 11,
  kInternal = 12,
  kDataLoss = 14,
  kApplicationError = 15,
};

// How a step, a stream or a call ended.
struct Status {
  explicit Status(std::int32_t code, std::string message = {})
      : code(code), message(std::move(message)) {}

  std::int32_t code;
  std::string message;
};

// A status that an application gives, not the bindings or the call core.
struct AppStatus : Status {
  using Status::Status;
};

}  // namespace zyr::rpc
