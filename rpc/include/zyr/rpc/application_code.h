#pragma once

#include <google/protobuf/message_lite.h>

#include <cstdint>
#include <exception>
#include <limits>
#include <string>

#include "zyr/array_view.h"
#include "zyr/rpc/call_observer.h"
#include "zyr/rpc/log.h"
#include "zyr/rpc/rpc_method.h"
#include "zyr/rpc/status.h"

// How a call reaches the code of an application, on either end: payloads are parsed, and whatever
// fails becomes a status and a log line.
namespace zyr::rpc::detail {

inline bool Parse(array_view<unsigned char> const& payload, RpcMethod const& method,
                  google::protobuf::MessageLite& message) {
  constexpr std::uint64_t kLimit = std::numeric_limits<int>::max();  // the parser takes an int
  if (payload.size() <= kLimit &&
      message.ParseFromArray(payload.data(), static_cast<int>(payload.size()))) {
    return true;
  }
  Log("errorCode:RPC400", "Failed to parse payload (%zu bytes) for %s", payload.size(),
      method.full_path);
  return false;
}

// Logs the exception that is being handled. `failure` is the line's format; its %s is the method.
[[gnu::cold, gnu::noinline]] inline Status ReportException(RpcMethod const& method,
                                                           char const* failure) {
  try {
    throw;
  } catch (std::exception const& error) {
    Log("errorCode:RPC101", (std::string(failure) + ": %s").c_str(), method.full_path,
        error.what());
  } catch (...) {
    Log("errorCode:RPC101", failure, method.full_path);
  }
  return Status(kApplicationError);
}

// Runs code of the application.
template <typename Code>
Status Run(RpcMethod const& method, char const* failure, Code const& code) {
  try {
    code();
  } catch (...) {
    return ReportException(method, failure);
  }
  return Status(kSuccess);
}

// The events of an observer. One that is missing, or has had its last event, is left alone.

template <typename T>
Status RunNext(CallObserver<T>* observer, RpcMethod const& method,
               array_view<unsigned char> const& payload) {
  if (observer == nullptr) return Status(kInternal);
  T message;
  if (!Parse(payload, method, message)) return Status(kDataLoss);
  return Run(method, "Exception occurred in Observer::Next for %s",
             [&] { observer->Next(message); });
}

template <typename T>
Status RunRemoteStatus(CallObserver<T>* observer, RpcMethod const& method, Status const& status) {
  if (observer == nullptr) return Status(kInternal);
  return Run(method, "Exception occurred in Observer::RemoteStatus for %s",
             [&] { observer->RemoteStatus(status); });
}

template <typename T>
Status RunCallStatus(CallObserver<T>* observer, RpcMethod const& method, Status const& status) {
  if (observer == nullptr) return Status(kInternal);
  return Run(method, "Exception occurred in Observer::CallStatus for %s",
             [&] { observer->CallStatus(status); });
}

}  // namespace zyr::rpc::detail
