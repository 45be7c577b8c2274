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
class InProcessCall final : public IRefCountable {
 public:
  // The client's end of a new call. `service_method` is null when no service has the method.
  static boost::intrusive_ptr<RpcCall> Create(RpcMethod const& method,
                                              RpcServiceMethod* service_method);

 private:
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
    Side(InProcessCall* call, CallSide side) : EventLine(call), call_(call), side_(side) {}

   private:
    void Hear(Event const& event) noexcept override {
      side_ == CallSide::kStub ? call_->HearOnClient(event) : call_->HearOnServer(event);
    }

    InProcessCall* const call_;
    CallSide const side_;
  };

  InProcessCall(RpcMethod const& method, RpcServiceMethod* service_method);

  void AddRef() const override { users_.fetch_add(1, std::memory_order_relaxed); }
  void Release() const override;

  // What the ends do.
  void Start(boost::shared_ptr<MessageConsumer> const& consumer);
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
  void ReceiveRequest(Event const& event);
  void HearConclusion();
  void Refuse(Event::Kind kind, Status const& status);

  bool const has_client_stream_;
  RpcServiceMethod* const service_method_;

  mutable std::atomic<int> users_{2};  // the two ends, and the events that wait

  // Two flags: the call is over, which it also is before Start(), and the server's side wants to
  // hear of it. Whoever sets the second of them tells it.
  enum : int { kIsOver = 1, kServerListens = 2 };
  std::atomic<int> state_{kIsOver};
  bool is_over() const { return state_.load(std::memory_order_acquire) & kIsOver; }

  // The client's side.
  Side client_side_{this, CallSide::kStub};
  boost::shared_ptr<MessageConsumer> consumer_;
  std::atomic<bool> is_cancelled_{false};
  Status conclusion_{kUnknown};

  // The server's side.
  Side server_side_{this, CallSide::kServer};
  bool is_started_ = false;
  bool is_deaf_ = false;  // to what else the client sends
  std::unique_ptr<MethodHandler> handler_;
  StatusCallback status_callback_;
  Status refusal_{kUnknown};

  // Room for the events that must not fail for want of memory. Each comes once at most.
  EventLine::Waiting cancelled_;
  EventLine::Waiting client_gone_;
  EventLine::Waiting server_gone_;
  EventLine::Waiting concluded_;
  EventLine::Waiting refused_;

  std::aligned_storage_t<sizeof(End), alignof(End)> client_end_memory_;
  std::aligned_storage_t<sizeof(End), alignof(End)> server_end_memory_;
  boost::intrusive_ptr<RpcCall> server_end_;  // until the handler takes it over
};

}  // namespace zyr::rpc
