#pragma once

#include <boost/intrusive_ptr.hpp>
#include <boost/make_shared.hpp>
#include <boost/shared_ptr.hpp>
#include <utility>

#include "zyr/rpc/call_handle.h"
#include "zyr/rpc/call_observer.h"
#include "zyr/rpc/client/stream_consumer.h"
#include "zyr/rpc/client_context.h"
#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/rpc_channel.h"
#include "zyr/rpc/rpc_method.h"

// How a stub's methods call the server. They don't wait for the answers: these come to the
// observer. But within one process the server's method mostly runs before they return. Calls may
// overtake one another.
namespace zyr::rpc::client {

// Calls a method that takes a single request.
template <typename Req, typename Resp>
boost::intrusive_ptr<CallHandle<Req>> AsyncSimpleCall(boost::shared_ptr<RpcChannel> const& channel,
                                                      RpcMethod const& method,
                                                      ClientContext const& context,
                                                      Req const& request,
                                                      CallObserver<Resp>* observer) {
  boost::intrusive_ptr<RpcCall> call = channel->CreateCall(method);
  call->Start(context, boost::make_shared<detail::StreamConsumer<Resp>>(observer, method));
  RpcCall* const started_call = call.get();  // the handle holds it from here on
  boost::intrusive_ptr<CallHandle<Req>> handle(new CallHandleImpl<Req>(std::move(call), false));
  started_call->Send(request);
  return handle;
}

// Calls a method that takes a stream of requests: the caller sends them with the handle's writer.
template <typename Req, typename Resp>
boost::intrusive_ptr<CallHandle<Req>> AsyncStreamingCall(
    boost::shared_ptr<RpcChannel> const& channel, RpcMethod const& method,
    ClientContext const& context, CallObserver<Resp>* observer) {
  boost::intrusive_ptr<RpcCall> call = channel->CreateCall(method);
  call->Start(context, boost::make_shared<detail::StreamConsumer<Resp>>(observer, method));
  return boost::intrusive_ptr<CallHandle<Req>>(new CallHandleImpl<Req>(call, true));
}

}  // namespace zyr::rpc::client
