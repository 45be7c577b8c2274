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
  using Payload = array_view<unsigned char>;
  using StatusCallback = boost::function<void(Status const&)>;

  // What is destroyed last of an end: tells the call that nobody holds it any more.
  struct Hold {
    InProcessCall* const call;
    CallSide const side;
    ~Hold() { side == CallSide::kStub ? call->DropClientEnd() : call->DropServerEnd(); }
  };

  class End final : private Hold, public RpcCall {
   public:
    End(InProcessCall* call, CallSide side) : Hold{call, side} {}
    static void operator delete(void*) {}  // the memory is the call's

    void Send(google::protobuf::Message const& message) override;
    void SendLast(google::protobuf::Message const& message, Status const& status) override;
    void Finish(Status const& status) override { call->Send(side, nullptr, &status); }
    void Cancel() override { call->Cancel(); }
    void Start(ClientContext const&, boost::shared_ptr<MessageConsumer> const& consumer) override {
      call->Start(consumer);
    }
    void SetStatusCallback(StatusCallback const& callback) override {
      if (!callback.empty()) call->SetStatusCallback(callback);
    }
    Status status() override { return call->status(); }
  };

  class Side final : public EventLine {
   public:
    Side(InProcessCall* call, CallSide side) : call_(call), side_(side) {}

   private:
    bool Hear(Event const& event) noexcept override {
      return side_ == CallSide::kStub ? call_->HearOnClient(event) : call_->HearOnServer(event);
    }
    void Done() override { call_->Release(); }

    InProcessCall* const call_;
    CallSide const side_;
  };

  InProcessCall(RpcMethod const& method, RpcServiceMethod* service_method);

  // What the ends do.
  void Start(boost::shared_ptr<MessageConsumer> const& consumer);
  void Send(CallSide from, Payload const* message, Status const* ending);
  void Cancel();
  void SetStatusCallback(StatusCallback const& callback);
  Status status() const;
  void DropClientEnd();
  void DropServerEnd();

  // What the client's side does.
  bool HearOnClient(Event const& event);
  void ReceiveAnswer(Event const& event);
  void Conclude(Status const& status);
  void TellServer();

  // What the server's side does.
  bool HearOnServer(Event const& event);
  void RunHandler(Payload const& request);
  void ReceiveRequest(Event const& event);
  void HearConclusion();
  void Refuse(Event::Kind kind, Status const& status);

  void Release();

  bool const has_client_stream_;
  RpcServiceMethod* const service_method_;

  // The call is freed when each side has heard that the other end is gone, and the server's side
  // how the call ended if it wants to.
  std::atomic<int> users_{2};

  // The client's side.
  Side client_side_{this, CallSide::kStub};
  boost::shared_ptr<MessageConsumer> consumer_;
  bool server_wants_conclusion_;
  std::atomic<bool> is_over_{true};  // before Start() and after the end, when nobody hears anything
  Status conclusion_{kUnknown};

  // The server's side.
  Side server_side_{this, CallSide::kServer};
  bool is_started_ = false;
  bool is_deaf_ = false;  // to what else the client sends
  std::unique_ptr<MethodHandler> handler_;
  StatusCallback status_callback_;
  Status refusal_{kUnknown};

  // The events that must not fail for want of memory.
  EventLine::Waiting client_gone_;
  EventLine::Waiting server_gone_;
  EventLine::Waiting concluded_;
  EventLine::Waiting refused_;

  std::aligned_storage_t<sizeof(End), alignof(End)> client_end_memory_;
  std::aligned_storage_t<sizeof(End), alignof(End)> server_end_memory_;
  boost::intrusive_ptr<RpcCall> server_end_;  // until the handler takes it over
};

}  // namespace zyr::rpc
