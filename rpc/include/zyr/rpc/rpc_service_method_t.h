/*
 * Adapts the function behind a service's method to the events of the call core. RunHandler() comes
 * first: it wraps the call in a handle with a writer, copies the context and runs the function.
 * With a single request, one shared handler parses the payload for this. With a client stream,
 * each call gets a handler of its own, which keeps the observer that the function returns and
 * passes the later events to it. Handlers only borrow the service, the method and its function, so
 * these have to outlive them.
 */
#pragma once

#include <boost/function.hpp>
#include <boost/intrusive_ptr.hpp>
#include <utility>

#include "zyr/array_view.h"
#include "zyr/rpc/application_code.h"
#include "zyr/rpc/call_handle.h"
#include "zyr/rpc/call_observer.h"
#include "zyr/rpc/context.h"
#include "zyr/rpc/method_handler.h"
#include "zyr/rpc/rpc_method.h"
#include "zyr/rpc/rpc_service_method.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {
namespace detail {

// `S` is the generated class of the service, `M` the generated description of the method.
template <typename S, typename M, bool has_client_stream>
class RpcServiceMethod;

// A method that takes a single request.
template <typename S, typename M>
class RpcServiceMethod<S, M, false> : public rpc::RpcServiceMethod {
 public:
  using Service = typename S::Service;
  using Request = typename M::Request;
  using Response = typename M::Response;
  using Function = boost::function<void(Service*, CallContext*, Request const&,
                                        boost::intrusive_ptr<CallHandle<Response>> const&)>;

  // Has no state that changes after construction. That lets one object serve several calls at
  // once: what belongs to a call lives in the locals of RunHandler().
  class Handler : public MethodHandler {
   public:
    Handler(Service* service, RpcMethod const* method, Function const* function)
        : service_(service), method_(method), function_(function) {}

    // Inlined as a whole, which the compiler gives up in a library of many methods: it makes short
    // calls nearly a tenth faster.
    [[gnu::flatten]] Status RunHandler(Parameters const& parameters) override {
      Request request;
      // Checked before there is a handle or a context: bytes that don't parse never reach the
      // implementation.
      if (!Parse(parameters.payload, *method_, request)) return Status(kDataLoss);
      // This local reference keeps the handle until the function has returned. An implementation
      // that answers later has to copy the pointer; the request and the context are gone by then.
      boost::intrusive_ptr<CallHandle<Response>> const handle(
          new CallHandleImpl<Response>(parameters.call, true));
      CallContext context(parameters.context);
      return Run(*method_, "Exception occurred in service implementation for %s", [&] {
        (*function_)(service_, &context, request, handle);
        // Must follow the function, which sets the callback in its context while it runs. If the
        // function throws, this is skipped and the callback isn't registered.
        parameters.call->SetStatusCallback(context.status_callback);
      });
    }

    // The client sends no stream that could have events.
    Status RunObserverNext(array_view<unsigned char> const&) override { return Status(kInternal); }
    Status RunObserverRemoteStatus(Status const&) override { return Status(kInternal); }
    Status RunObserverCallStatus(Status const&) override { return Status(kInternal); }

   private:
    Service* const service_;
    RpcMethod const* const method_;
    Function const* const function_;
  };

  RpcServiceMethod(char const* package, char const* service_name, char const* full_service_name,
                   char const* name, char const* full_path, RpcMethodType type, CallSide side,
                   Service* service, Function function)
      : rpc::RpcServiceMethod(package, service_name, full_service_name, name, full_path, type,
                              side),
        service_(service),
        function_(std::move(function)),
        shared_handler_(service_, this, &function_) {}

  MethodHandler* handler() override { return &shared_handler_; }

 private:
  Service* const service_;
  Function const function_;
  // Has to be declared after service_, which its constructor is given: members are initialised in
  // the order of their declaration. It also keeps the addresses of this method and of function_,
  // so the method has to stay where it was built.
  Handler shared_handler_;
};

// A method that takes a stream of requests: the implementation returns an observer for them.
template <typename S, typename M>
class RpcServiceMethod<S, M, true> : public rpc::RpcServiceMethod {
 public:
  using Service = typename S::Service;
  using Request = typename M::Request;
  using Response = typename M::Response;
  using Function = boost::function<CallObserver<Request>*(
      Service*, CallContext*, boost::intrusive_ptr<CallHandle<Response>> const&)>;

  class Handler : public MethodHandler {
   public:
    Handler(Service* service, RpcMethod const* method, Function const* function)
        : service_(service), method_(method), function_(function) {}

    Status RunHandler(Parameters const& parameters) override {
      boost::intrusive_ptr<CallHandle<Response>> const handle(
          new CallHandleImpl<Response>(parameters.call, true));
      CallContext context(parameters.context);
      Status const status =
          Run(*method_, "Exception occurred in service method implementation of %s", [&] {
            // Stays null if the function throws, since the assignment isn't reached then.
            observer_ = (*function_)(service_, &context, handle);
            parameters.call->SetStatusCallback(context.status_callback);
          });
      // A failed run keeps its own status. What gets past this line is a run that succeeded but
      // left no observer for the requests.
      if (status.code != kSuccess || observer_ != nullptr) return status;
      Log("errorCode:RPC106", "Service method implementation returned no observer for %s",
          method_->full_path);
      return Status(kApplicationError);
    }

    Status RunObserverNext(array_view<unsigned char> const& payload) override {
      return RunNext(observer_, *method_, payload);
    }
    Status RunObserverRemoteStatus(Status const& status) override {
      return RunRemoteStatus(observer_, *method_, status);
    }
    Status RunObserverCallStatus(Status const& status) override {
      // The member is cleared before the observer hears its last event, in which it may delete
      // itself. So no dangling pointer stays behind here.
      return RunCallStatus(std::exchange(observer_, nullptr), *method_, status);
    }

   private:
    Service* const service_;
    RpcMethod const* const method_;
    Function const* const function_;
    CallObserver<Request>* observer_ = nullptr;  // the application's; null after its last event
  };

  RpcServiceMethod(char const* package, char const* service_name, char const* full_service_name,
                   char const* name, char const* full_path, RpcMethodType type, CallSide side,
                   Service* service, Function function)
      : rpc::RpcServiceMethod(package, service_name, full_service_name, name, full_path, type,
                              side),
        service_(service),
        function_(std::move(function)) {}

  // The caller has to delete the result; nothing here keeps track of it.
  MethodHandler* handler() override { return new Handler(service_, this, &function_); }

 private:
  Service* const service_;
  Function const function_;
};

}  // namespace detail

// What a generated service puts into its table for each of its methods.
template <typename S, typename M>
class RpcServiceMethodT : public detail::RpcServiceMethod<S, M, M::kHasClientStream> {
 public:
  using detail::RpcServiceMethod<S, M, M::kHasClientStream>::RpcServiceMethod;
};

}  // namespace zyr::rpc
