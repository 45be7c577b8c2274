#include "in_process_call.h"

#include <google/protobuf/message.h>

#include <atomic>
#include <boost/function.hpp>
#include <boost/shared_ptr.hpp>
#include <cstddef>
#include <exception>
#include <limits>
#include <memory>
#include <new>
#include <utility>

#include "event_line.h"
#include "zyr/array_view.h"
#include "zyr/logger.h"
#include "zyr/rpc/context.h"
#include "zyr/rpc/library_log_level.h"
#include "zyr/rpc/message_consumer.h"
#include "zyr/rpc/method_handler.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {
namespace {

using Payload = array_view<unsigned char>;
using StatusCallback = boost::function<void(Status const&)>;

// These are never destroyed: while the process exits, its other threads may still call.

// The endings that the call core gives by itself.
Status const& kCancelled = *new Status(kAborted);
Status const& kUnfinished =
    *new Status(kAborted, "the client dropped its stream before Last(), Done() or Error()");
Status const& kNoSuchMethod =
    *new Status(kUnimplemented, "no service of the channel has this method");
Status const& kUnanswered =
    *new Status(kApplicationError, "the server dropped the call before Last(), Done() or Error()");
Status const& kOutOfMemory = *new Status(kResourceExhausted);

BaseContext const& kNoContext = *new BaseContext;
Payload const kNoPayload(nullptr, 0);

// A message on its way.
class Encoded {
 public:
  explicit Encoded(google::protobuf::Message const& message)
      : size_(message.ByteSizeLong()),
        large_(size_ > sizeof small_ ? new unsigned char[size_] : nullptr),
        payload_(large_ ? large_.get() : small_, size_) {
    // 2 GiB can't be encoded, nor parsed: the other side sees by the size that this is lost.
    if (size_ > std::numeric_limits<int>::max()) return;
    message.SerializeWithCachedSizesToArray(large_ ? large_.get() : small_);
  }
  Payload const& payload() const { return payload_; }

 private:
  std::size_t const size_;
  unsigned char small_[1024];
  std::unique_ptr<unsigned char[]> const large_;
  Payload const payload_;
};

// Runs a step of the bindings. Whatever fails there becomes a status, unless memory runs out.
template <typename Step>
Status Try(Step const& step) {
  try {
    return step();
  } catch (...) {
    return kOutOfMemory;
  }
}

// A call between two applications in one process. Their handles and writers hold its two ends; what
// one end sends, the other side hears:
//
//   client's writer -> client's end -> server's side -> handler  -> implementation
//   server's writer -> server's end -> client's side -> consumer -> client's observer
//
// The client's side decides how the call ends, for it knows whether the answers arrived.
//
// Only this file knows the class, so the compiler puts together what an event passes through.
class InProcessCall {
 public:
  InProcessCall(RpcMethod const& method, RpcServiceMethod* service_method)
      : has_client_stream_(method.type == RpcMethodType::kClientStreaming ||
                           method.type == RpcMethodType::kBidirectional),
        service_method_(service_method),
        server_end_(new (&server_end_room_.end) End(this, CallSide::kServer)) {}

  // Called once.
  boost::intrusive_ptr<RpcCall> client_end() {
    return new (&client_end_room_.end) End(this, CallSide::kStub);
  }

 private:
  friend class EventLine<InProcessCall>;

  class End final : public RpcCall {
   public:
    End(InProcessCall* call, CallSide side) : call_(call), side_(side) {}

    // An end lies within its call. The call hears of it once the end is destroyed, and may go then.
    static void operator delete(void* end) {
      auto* const room =
          reinterpret_cast<EndRoom*>(static_cast<unsigned char*>(end) - offsetof(EndRoom, end));
      room->call->Drop(room->side);
    }

    void Start(ClientContext const&, boost::shared_ptr<MessageConsumer> const& consumer) override {
      call_->Start(consumer);
    }
    void Send(google::protobuf::Message const& message) override {
      call_->Send(side_, message, nullptr);
    }
    void SendLast(google::protobuf::Message const& message, Status const& status) override {
      call_->Send(side_, message, &status);
    }
    void Finish(Status const& status) override { call_->Send(side_, nullptr, &status); }
    void Cancel() override { call_->Cancel(); }
    void SetStatusCallback(StatusCallback const& callback) override {
      if (!callback.empty()) call_->SetStatusCallback(callback);
    }
    Status status() override { return call_->status(); }

   private:
    InProcessCall* const call_;
    CallSide const side_;
  };

  // Where an end lies, and what is known of it when it is gone.
  struct EndRoom {
    EndRoom(InProcessCall* call, CallSide side) : call(call), side(side) {}

    InProcessCall* const call;
    CallSide const side;
    alignas(End) unsigned char end[sizeof(End)];
  };

  void AddRef() { users_.fetch_add(1, std::memory_order_relaxed); }
  void Release() {
    // The last user is alone with the call, and does without the atomic subtraction.
    if (users_.load(std::memory_order_acquire) == 1 ||
        users_.fetch_sub(1, std::memory_order_acq_rel) == 1) {
      delete this;
    }
  }

  // What the ends do.
  void Start(boost::shared_ptr<MessageConsumer> const& consumer);
  void Send(CallSide from, google::protobuf::Message const& message, Status const* ending) {
    Send(from, &Encoded(message).payload(), ending);
  }
  void Send(CallSide from, Payload const* message, Status const* ending);
  void Cancel(Status const& status = kCancelled);
  void SetStatusCallback(StatusCallback const& callback);
  Status status() const { return is_over_ ? conclusion_ : Status(kUnknown); }
  void Drop(CallSide side);

  // What the client's side does.
  void HearOnClient(Event const& event);
  void Conclude(Status const& status);
  void TellServer();

  // What the server's side does.
  void HearOnServer(Event const& event);
  void RunHandler(Payload const& request);
  void ReceiveRequest(Event const& event);
  void HearConclusion();
  void RunStatusCallback();
  void TellClient(Event const& event);

  bool const has_client_stream_;
  RpcServiceMethod* const service_method_;

  std::atomic<int> users_{2};  // the two ends, and the events that wait

  // The client's side.
  EventLine<InProcessCall> client_side_{this, CallSide::kStub};
  boost::shared_ptr<MessageConsumer> consumer_;
  std::atomic<bool> is_over_{true};  // as it also is before Start()
  bool server_listens_ = false;      // for the end of the call
  std::atomic<bool> is_cancelled_{false};
  Status conclusion_{kUnknown};

  // The server's side.
  EventLine<InProcessCall> server_side_{this, CallSide::kServer};
  bool is_started_ = false;
  std::atomic<bool> is_deaf_{false};  // to what else the client sends
  std::unique_ptr<MethodHandler> handler_;
  StatusCallback status_callback_;

  // Room for the events that must not fail for want of memory. Each comes once at most.
  WaitingEvent cancelled_;
  WaitingEvent client_gone_;
  WaitingEvent server_gone_;
  WaitingEvent server_listening_;
  WaitingEvent concluded_;

  EndRoom client_end_room_{this, CallSide::kStub};
  EndRoom server_end_room_{this, CallSide::kServer};
  boost::intrusive_ptr<RpcCall> server_end_;  // until the handler takes it over
};

// ---- What the ends do

void InProcessCall::Start(boost::shared_ptr<MessageConsumer> const& consumer) {
  consumer_ = consumer;
  server_listens_ = has_client_stream_;
  is_over_.store(false, std::memory_order_relaxed);
  Status const answer = Try([&] { return consumer_->Prepare(kNoContext); });
  if (answer.code != kSuccess) return Conclude(answer);
  if (has_client_stream_) {
    server_side_.Run({Event::kStart, nullptr, nullptr});
    is_started_ = true;
  }
}

void InProcessCall::Send(CallSide from, Payload const* message, Status const* ending) {
  Event const event{Event::kStream, message, ending};
  if (from == CallSide::kServer) {
    TellClient(event);
  } else if (has_client_stream_) {
    server_side_.Run(event);
  } else if (message != nullptr && !is_started_) {
    server_side_.RunAlone({Event::kStart, message, nullptr});
    is_started_ = true;
  }
}

void InProcessCall::Cancel(Status const& status) {
  if (is_cancelled_.exchange(true)) return;
  client_side_.Run({Event::kOver, nullptr, &status}, &cancelled_);
}

void InProcessCall::SetStatusCallback(StatusCallback const& callback) {
  status_callback_ = callback;
  if (!has_client_stream_) {
    client_side_.Run({Event::kListen, nullptr, nullptr}, &server_listening_);
  }
}

void InProcessCall::Drop(CallSide side) {
  if (side == CallSide::kServer) {
    is_deaf_.store(true, std::memory_order_relaxed);
    // Mostly the client's side has heard its last event by now, and its thread has left. To see
    // that here saves a fifth of a short call.
    if (!is_over_ || !client_side_.is_idle()) {
      client_side_.Run({Event::kStream, nullptr, &kUnanswered}, &server_gone_);
    }
  } else if (!is_started_) {
    Cancel();
    server_end_.reset();
  } else if (has_client_stream_) {
    server_side_.Run({Event::kStream, nullptr, &kUnfinished}, &client_gone_);
  }
  Release();
}

// ---- What the client's side does

void InProcessCall::HearOnClient(Event const& event) {
  if (event.kind == Event::kListen) {
    server_listens_ = true;
    if (is_over_) TellServer();
    return;
  }
  if (is_over_) return;
  if (event.kind == Event::kOver) return Conclude(*event.status);
  if (event.message != nullptr) {
    Status const answer = Try([&] { return consumer_->Next(*event.message); });
    if (answer.code != kSuccess) return Conclude(answer);
  }
  if (event.status != nullptr) {
    Status const answer = Try([&] { return consumer_->RemoteStatus(*event.status); });
    Conclude(answer.code != kSuccess ? answer : *event.status);
  }
}

void InProcessCall::Conclude(Status const& status) {
  conclusion_.code = status.code;
  if (!status.message.empty()) conclusion_ = Try([&] { return status; });
  is_over_.store(true, std::memory_order_release);
  if (server_listens_) TellServer();
  Try([&] { return consumer_->CallStatus(conclusion_); });
}

void InProcessCall::TellServer() {
  server_side_.Run({Event::kOver, nullptr, &conclusion_}, &concluded_);
}

// ---- What the server's side does

void InProcessCall::HearOnServer(Event const& event) {
  switch (event.kind) {
    case Event::kStart:
      // Nobody wants the answer to a request that has waited until its call was over.
      if (is_over_) return server_end_.reset();
      return RunHandler(event.message != nullptr ? *event.message : kNoPayload);
    case Event::kStream:
      return ReceiveRequest(event);
    case Event::kListen:
      return;  // the client's side hears this
    case Event::kOver:
      return HearConclusion();
  }
}

void InProcessCall::RunHandler(Payload const& request) {
  MethodHandler::Parameters const parameters{std::move(server_end_), ServerContext(), request};
  Status const answer = Try([&] {
    if (service_method_ == nullptr) return kNoSuchMethod;
    MethodHandler* const handler = service_method_->handler();
    if (has_client_stream_) handler_.reset(handler);
    return handler->RunHandler(parameters);
  });
  if (answer.code != kSuccess) TellClient({Event::kStream, nullptr, &answer});
}

void InProcessCall::ReceiveRequest(Event const& event) {
  auto const is_heard = [&] { return !is_deaf_ && !is_cancelled_ && !is_over_; };
  if (event.message != nullptr && is_heard()) {
    Status const answer = Try([&] { return handler_->RunObserverNext(*event.message); });
    if (answer.code != kSuccess) return TellClient({Event::kStream, nullptr, &answer});
  }
  if (event.status != nullptr && is_heard()) {
    is_deaf_.store(true, std::memory_order_relaxed);
    Status const answer = Try([&] { return handler_->RunObserverRemoteStatus(*event.status); });
    if (answer.code != kSuccess) return TellClient({Event::kStream, nullptr, &answer});
    // An error of the client ends the call, unless the server has answered it.
    if (event.status->code != kSuccess) TellClient({Event::kOver, nullptr, event.status});
  }
}

void InProcessCall::HearConclusion() {
  if (handler_) Try([&] { return handler_->RunObserverCallStatus(conclusion_); });
  if (status_callback_) {
    RunStatusCallback();
    status_callback_.clear();  // it may hold the server's end, and so this call
  }
}

void InProcessCall::RunStatusCallback() {
  auto const log = [&](char const* separator, char const* what) {
    if (library_log_level <= 1 || Logger::logLevel <= 1) return;
    Logger(LibraryLogLevel(2))
        .s2comp("zyr-rpc")
        .tag("errorCode:RPC101")
        .put("Exception occurred in status callback for %s%s%s", service_method_->full_path,
             separator, what);
  };
  try {
    status_callback_(conclusion_);
  } catch (std::exception const& error) {
    log(": ", error.what());
  } catch (...) {
    log("", "");
  }
}

// After an ending the server hears nothing of the client but how the call ended.
void InProcessCall::TellClient(Event const& event) {
  if (event.status != nullptr) is_deaf_.store(true, std::memory_order_relaxed);
  try {
    client_side_.Run(event);
  } catch (...) {
    if (event.status == nullptr) throw;
    Cancel(kOutOfMemory);
  }
}

}  // namespace

boost::intrusive_ptr<RpcCall> CreateInProcessCall(RpcMethod const& method,
                                                  RpcServiceMethod* service_method) {
  return (new InProcessCall(method, service_method))->client_end();
}

}  // namespace zyr::rpc
