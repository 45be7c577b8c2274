#pragma once

#include <boost/intrusive_ptr.hpp>

#include "zyr/array_view.h"
#include "zyr/rpc/context.h"
#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// Where the call core delivers the events of an incoming call: RunHandler() first, then, if the
// client streams, the events of its stream. They come one at a time. An answer other than success
// means that the event was lost.
class MethodHandler {
 public:
  struct Parameters {
    boost::intrusive_ptr<RpcCall> call;
    ServerContext context;
    array_view<unsigned char> const& payload;  // the request, unless the client streams
  };

  virtual ~MethodHandler() = default;
  virtual Status RunHandler(Parameters const& parameters) = 0;
  virtual Status RunObserverNext(array_view<unsigned char> const& payload) = 0;
  virtual Status RunObserverRemoteStatus(Status const& status) = 0;
  virtual Status RunObserverCallStatus(Status const& status) = 0;
};

}  // namespace zyr::rpc
