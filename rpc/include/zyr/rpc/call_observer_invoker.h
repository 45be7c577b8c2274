#pragma once

#include <utility>

#include "zyr/array_view.h"
#include "zyr/rpc/application_code.h"
#include "zyr/rpc/call_observer.h"
#include "zyr/rpc/rpc_method.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// Hands the events of a client's call to its observer, and answers whether it took them in.
class CallObserverInvoker {
 public:
  virtual ~CallObserverInvoker() = default;
  virtual Status RunNext(array_view<unsigned char> const& payload) = 0;
  virtual Status RunRemoteStatus(Status const& status) = 0;
  virtual Status RunCallStatus(Status const& status) = 0;
};

template <typename T>
class CallObserverInvokerImpl : public CallObserverInvoker {
 public:
  CallObserverInvokerImpl(CallObserver<T>* observer, RpcMethod const& method)
      : observer_(observer), method_(method) {}

  Status RunNext(array_view<unsigned char> const& payload) override {
    return detail::RunNext(observer_, method_, payload);
  }

  Status RunRemoteStatus(Status const& status) override {
    return detail::RunRemoteStatus(observer_, method_, status);
  }

  Status RunCallStatus(Status const& status) override {
    return detail::RunCallStatus(std::exchange(observer_, nullptr), method_, status);
  }

 private:
  CallObserver<T>* observer_;  // the application's; null after its last event
  RpcMethod const& method_;
};

}  // namespace zyr::rpc
