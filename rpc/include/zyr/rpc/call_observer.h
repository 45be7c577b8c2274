#pragma once

#include "zyr/rpc/status.h"

namespace zyr::rpc {

// Receives the events of one call, one at a time; an application implements it. On the client, `T`
// is the response; on the server of a method with a client stream, the request.
//
// An observer belongs to the application, which keeps it alive until CallStatus() is called. Events
// may come on any thread, and on the client before the stub's method has returned. Never block one
// until another one comes: it may need the same thread.
//
// A call is over when the server has ended its answers, when either end cancels, or when something
// fails. There is no time limit: as long as the server keeps its handle and does nothing, neither
// end hears CallStatus().
//
// A stub's method throws when memory runs out. That doesn't tell whether its call had begun:
// CallStatus() may have come, may still come, or never will.
template <typename T>
class CallObserver {
 public:
  // The message is gone when this returns: copy what you need later.
  virtual void Next(T const& message) = 0;

  // How the other end ended its stream. If the client did so with an error, the call ends with it,
  // too, unless the server ends or drops the call before this returns. A server that has ended the
  // call doesn't hear this any more.
  virtual void RemoteStatus(Status const& /*status*/) {}

  // How the call ended. Nothing follows, so the observer may delete itself here.
  virtual void CallStatus(Status const& status) = 0;

  virtual ~CallObserver() = default;
};

}  // namespace zyr::rpc
