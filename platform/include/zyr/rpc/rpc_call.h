#pragma once

#include <google/protobuf/message.h>

#include <boost/function.hpp>
#include <boost/shared_ptr.hpp>

#include "zyr/ref_counted.h"
#include "zyr/rpc/client_context.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

class MessageConsumer;

// What one end of a call sends. The call core implements this; applications call it through their
// handles and writers, on any thread, several at a time, and also when the stream or the call has
// ended: then it does nothing.
//
// Each operation is done with its arguments when it returns. The end may lose its last reference
// while it runs, but a client holds its end through Start() and through the sending of a single
// request. When memory runs out it may throw, but a call that has started still ends.
class Call : public IRefCountable {
 public:
  // If the client doesn't stream, its one message is the whole request, and no ending follows.
  virtual void Send(google::protobuf::Message const& message) = 0;

  // Send() and Finish() in one.
  virtual void SendLast(google::protobuf::Message const& message, Status const& status) = 0;

  // Ends this end's stream. The server's ends the call as well: with this status, unless the client
  // loses an answer. So does an error of the client, unless the server has ended the call by the
  // time its observer has heard of it.
  virtual void Finish(Status const& status) = 0;
};

// One end of a call. The client's and the server's end of the same call are two objects.
//
// The references to an end are the application's. When the last one goes, nobody can finish its
// stream any more. If that is still open, the core has to end the call: the other side would wait
// for ever. So the core keeps no reference itself, and learns by the destructor that none is left.
class RpcCall : public RefCounted<RpcCall, Call> {
 public:
  // Ends the call for both sides, with kAborted. Messages that are still on their way may get lost.
  virtual void Cancel() = 0;

  // On the client's end, once and first of all: from here on the consumer gets the events of the
  // call, also before this returns. The core keeps it until the last one. If the client streams,
  // this calls the server's method, too: that doesn't wait for a message.
  virtual void Start(ClientContext const& context,
                     boost::shared_ptr<MessageConsumer> const& consumer) = 0;

  // On the server's end, when the implementation of the method has returned. The callback may be
  // empty. Otherwise it gets the call's final status, once, also if the call is over already. It
  // may throw, and it may hold this end: destroy it when it has run.
  virtual void SetStatusCallback(boost::function<void(Status const&)> const& callback) = 0;

  // The final status, or kUnknown as long as there is none.
  virtual Status status() = 0;
};

}  // namespace zyr::rpc
