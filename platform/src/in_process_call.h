#pragma once

#include <google/protobuf/message.h>

#include <atomic>
#include <boost/function.hpp>
#include <boost/intrusive_ptr.hpp>
#include <boost/shared_ptr.hpp>
#include <memory>
#include <type_traits>

#include "event_line.h"
#include "zyr/array_view.h"
#include "zyr/rpc/message_consumer.h"
#include "zyr/rpc/method_handler.h"
#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/rpc_method.h"
#include "zyr/rpc/rpc_service_method.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// A call between two applications in one process. Their handles and writers hold its two ends; what
// one end sends, the other side hears:
//
//   client's writer -> client's end -> server's side -> handler  -> implementation
//   server's writer -> server's end -> client's side -> consumer -> client's observer
//
// The client's side decides how the call ends, for it knows whether the answers arrived.
class InProcessCall {
 public:
  // The client's end of a new call. `service_method` is null when no service has the method.
  static boost::intrusive_ptr<RpcCall> Create(RpcMethod const& method,
                                              RpcServiceMethod* service_method);

 private:
  friend class EventLine;
  using Payload = array_view<unsigned char>;
  using StatusCallback = boost::function<void(Status const&)>;

  // What is destroyed last of an end, for the call may go with it.
  struct Hold {
    InProcessCall* const call;
    CallSide const side;
    ~Hold() {
      side == CallSide::kStub ? call->DropClientEnd() : call->DropServerEnd();
      call->Release();
    }
  };

  class End final : private Hold, public RpcCall {
   public:
    End(InProcessCall* call, CallSide side) : Hold{call, side} {}
    static void operator delete(void*) {}  // the memory is the call's

    void Send(google::protobuf::Message const& message) override {
      call->Send(side, message, nullptr);
    }
    void SendLast(google::protobuf::Message const& message, Status const& status) override {
      call->Send(side, message, &status);
    }
    void Finish(Status const& status) override { call->Send(side, nullptr, &status); }
    void Cancel() override { call->Cancel(); }
    void Start(ClientContext const&, boost::shared_ptr<MessageConsumer> const& consumer) override {
      call->Start(consumer);
    }
    void Start(ClientContext const&, boost::shared_ptr<MessageConsumer>&& consumer) override {
      call->Start(std::move(consumer));
    }
    void SetStatusCallback(StatusCallback const& callback) override {
      if (!callback.empty()) call->SetStatusCallback(callback);
    }
    Status status() override { return call->status(); }
  };

  InProcessCall(RpcMethod const& method, RpcServiceMethod* service_method);

  void AddRef() { users_.fetch_add(1, std::memory_order_relaxed); }
  void Release();

  // What the ends do.
  void Start(boost::shared_ptr<MessageConsumer> consumer);
  void Send(CallSide from, google::protobuf::Message const& message, Status const* ending);
  void Send(CallSide from, Payload const* message, Status const* ending);
  void Cancel();
  void SetStatusCallback(StatusCallback const& callback);
  Status status() const;
  void DropClientEnd();
  void DropServerEnd();

  // What the client's side does.
  void HearOnClient(Event const& event);
  void Conclude(Status const& status);
  void TellServer();

  // What the server's side does.
  void HearOnServer(Event const& event);
  void RunHandler(Payload const& request);
  [[gnu::noinline]] void ReceiveRequest(Event const& event);
  [[gnu::noinline]] void HearConclusion();
  [[gnu::noinline]] void Refuse(Event::Kind kind, Status const& status);

  bool const has_client_stream_;
  RpcServiceMethod* const service_method_;

  std::atomic<int> users_{2};  // the two ends, and the events that wait

  // The client's side.
  EventLine client_side_{this, CallSide::kStub};
  boost::shared_ptr<MessageConsumer> consumer_;
  std::atomic<bool> is_over_{true};  // as it also is before Start()
  bool server_listens_ = false;      // for the end of the call
  std::atomic<bool> is_cancelled_{false};
  Status conclusion_{kUnknown};

  // The server's side.
  EventLine server_side_{this, CallSide::kServer};
  bool is_started_ = false;
  bool is_deaf_ = false;  // to what else the client sends
  std::unique_ptr<MethodHandler> handler_;
  StatusCallback status_callback_;

  // Room for the events that must not fail for want of memory. Each comes once at most.
  EventLine::Waiting cancelled_;
  EventLine::Waiting client_gone_;
  EventLine::Waiting server_gone_;
  EventLine::Waiting server_listening_;
  EventLine::Waiting concluded_;
  EventLine::Waiting refused_;

  std::aligned_storage_t<sizeof(End), alignof(End)> client_end_memory_;
  std::aligned_storage_t<sizeof(End), alignof(End)> server_end_memory_;
  boost::intrusive_ptr<RpcCall> server_end_;  // until the handler takes it over
};

}  // namespace zyr::rpc
