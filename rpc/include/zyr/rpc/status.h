#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace zyr::rpc {

// How a step, a stream or a call ended. Peers know the codes as
// torvix.zyr.rpc.RpcStatusMsg.StatusCode; the RpcStatusMsg of the core types has others. Where a
// remark says so, the bindings and the call core give a code by themselves.
enum StatusCode : std::int32_t {
  kSuccess = 0,
  kUnknown = 1,  // the call isn't over yet
  kInvalidArgument = 2,
  kNotFound = 3,
  kAlreadyExists = 4,
  kPermissionDenied = 5,
  kUnauthenticated = 6,
  kResourceExhausted = 7,  // memory ran out
  kFailedPrecondition = 8,
  kAborted = 9,  // one end cancelled, or the client dropped the call before all was sent
  kOutOfRange = 10,
  kUnimplemented = 11,     // nobody serves the method
  kInternal = 12,          // an event came that nobody observes
  kUnavailable = 13,       // the connection to the other process broke
  kDataLoss = 14,          // a message didn't parse
  kApplicationError = 15,  // an application threw, or the service gave no observer or no ending
};

struct Status {
  explicit Status(std::int32_t code, std::string message = {})
      : code(code), message(std::move(message)) {}

  std::int32_t code;
  std::string message;
};

// A status that an application gives, not the bindings or the call core. Take its code from
// StatusCode, too: another one may reach peers in other processes changed.
struct AppStatus : Status {
  using Status::Status;
};

}  // namespace zyr::rpc
