#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace zyr::rpc {

// The codes that the bindings and the call core give by themselves. They are those of
// torvix.zyr.rpc.RpcStatusMsg.StatusCode, which has the others too.
enum StatusCode : std::int32_t {
  kSuccess = 0,
  kUnknown = 1,            // the call isn't over yet
  kResourceExhausted = 7,  // memory ran out
  kAborted = 9,            // one end cancelled, or the client dropped the call before all was sent
  kUnimplemented = 11,     // nobody serves the method
  kInternal = 12,          // an event came that nobody observes
  kUnavailable = 13,       // the connection to the other process broke
  kDataLoss = 14,          // a message didn't parse
  kApplicationError = 15,  // an application threw, or the service gave no observer or no ending
};

// How a step, a stream or a call ended.
struct Status {
  explicit Status(std::int32_t code, std::string message = {})
      : code(code), message(std::move(message)) {}

  std::int32_t code;
  std::string message;
};

// A status that an application gives, not the bindings or the call core. Take its code from
// RpcStatusMsg, too: another one may reach peers in other processes changed.
struct AppStatus : Status {
  using Status::Status;
};

}  // namespace zyr::rpc
