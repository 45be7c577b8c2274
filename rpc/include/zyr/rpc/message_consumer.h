#pragma once

#include "zyr/array_view.h"
#include "zyr/rpc/context.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// Where the call core delivers the events of a client's call: one at a time, CallStatus() last. An
// answer other than success means that the event was lost.
class MessageConsumer {
 public:
  virtual Status Prepare(BaseContext const& context) = 0;
  virtual Status Next(array_view<unsigned char> const& payload) = 0;
  virtual Status RemoteStatus(Status const& status) = 0;
  virtual Status CallStatus(Status const& status) = 0;
  virtual ~MessageConsumer() = default;
};

}  // namespace zyr::rpc
