#pragma once

#include "zyr/array_view.h"
#include "zyr/rpc/call_observer.h"
#include "zyr/rpc/call_observer_invoker.h"
#include "zyr/rpc/context.h"
#include "zyr/rpc/message_consumer.h"
#include "zyr/rpc/rpc_method.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc::client::detail {

// What the call core holds of a client's call: passes the events on to the caller's observer.
template <typename T>
class StreamConsumer final : public MessageConsumer, public CallObserverInvokerImpl<T> {
 public:
  StreamConsumer(CallObserver<T>* observer, RpcMethod const& method)
      : CallObserverInvokerImpl<T>(observer, method) {}

  Status Prepare(BaseContext const& /*context*/) override { return Status(kSuccess); }
  Status Next(array_view<unsigned char> const& payload) override { return this->RunNext(payload); }
  Status RemoteStatus(Status const& status) override { return this->RunRemoteStatus(status); }
  Status CallStatus(Status const& status) override { return this->RunCallStatus(status); }
};

}  // namespace zyr::rpc::client::detail
