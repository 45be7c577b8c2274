#pragma once

#include <boost/intrusive_ptr.hpp>

#include "zyr/array_view.h"
#include "zyr/rpc/context.h"
#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// Where the call core delivers the events of an incoming call: on any thread, but one at a time,
// and in the order in which they are declared here. All but the first come only if the client
// streams.
//
// An answer other than success means that the event was lost: the core ends the call with that
// status, or the loss would pass for success. They throw only when memory runs out, which is such a
// loss, too.
class MethodHandler {
 public:
  struct Parameters {
    boost::intrusive_ptr<RpcCall> call;  // the server's end
    ServerContext context;
    array_view<unsigned char> const& payload;  // the request, unless the client streams
  };

  virtual ~MethodHandler() = default;

  // Runs the service's method, which may answer and end the call before this returns. The core may
  // leave it out if the call is over by then. Act on its answer before you let go of `call`, or the
  // call ends as one that nobody answers.
  virtual Status RunHandler(Parameters const& parameters) = 0;
  virtual Status RunObserverNext(array_view<unsigned char> const& payload) = 0;
  // How the requests ended. Only comes if the client ended or dropped them, not after a cancel or
  // once the server has ended the call.
  virtual Status RunObserverRemoteStatus(Status const& status) = 0;
  // How the call ended. Always comes, once, also when RunHandler() has failed.
  virtual Status RunObserverCallStatus(Status const& status) = 0;
};

}  // namespace zyr::rpc
