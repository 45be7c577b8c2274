#pragma once

#include <google/protobuf/message.h>

#include <boost/function.hpp>
#include <boost/shared_ptr.hpp>

#include "zyr/ref_counted.h"
#include "zyr/rpc/client_context.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

class MessageConsumer;

// What one end of a call sends. Each operation is done with its arguments when it returns.
class Call : public IRefCountable {
 public:
  virtual void Send(google::protobuf::Message const& message) = 0;
  virtual void SendLast(google::protobuf::Message const& message, Status const& status) = 0;
  virtual void Finish(Status const& status) = 0;
};

// One end of a call. The client's and the server's end of the same call are two objects.
class RpcCall : public RefCounted<RpcCall, Call> {
 public:
  virtual void Cancel() = 0;

  // On the client's end, first of all: from here on the consumer gets the events of the call.
  virtual void Start(ClientContext const& context, boost::shared_ptr<MessageConsumer> consumer) = 0;

  // On the server's end, once the implementation of the method has returned: the callback, which
  // may be empty, gets the call's final status.
  virtual void SetStatusCallback(boost::function<void(Status const&)> const& callback) = 0;

  virtual Status status() = 0;
};

}  // namespace zyr::rpc
