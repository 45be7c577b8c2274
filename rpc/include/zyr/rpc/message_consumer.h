#pragma once

#include "zyr/array_view.h"
#include "zyr/rpc/context.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// Where the call core delivers the events of a client's call: on any thread, but one at a time, and
// in the order in which they are declared here.
//
// An answer other than success means that the event was lost: the core ends the call with that
// status, or the loss would pass for success. They throw only when memory runs out, which is such a
// loss, too.
class MessageConsumer {
 public:
  // Once. The bindings don't look at the context.
  virtual Status Prepare(BaseContext const& context) = 0;
  virtual Status Next(array_view<unsigned char> const& payload) = 0;
  // How the answers ended. Only comes if the server ended them or failed, not after a cancel.
  virtual Status RemoteStatus(Status const& status) = 0;
  // How the call ended. Always comes, once: with kUnavailable if the connection breaks.
  virtual Status CallStatus(Status const& status) = 0;
  virtual ~MessageConsumer() = default;
};

}  // namespace zyr::rpc
