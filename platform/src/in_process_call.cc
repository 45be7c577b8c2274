#include "in_process_call.h"

#include <limits>
#include <new>
#include <utility>

#include "zyr/rpc/application_code.h"

namespace zyr::rpc {
namespace {

// The endings that the call core gives by itself.
Status const kCancelled(kAborted);
Status const kNoSuchMethod(kUnimplemented);
Status const kNoAnswer(kApplicationError);
Status const kOutOfMemory(kResourceExhausted);

BaseContext const kNoContext{};
array_view<unsigned char> const kNoPayload(nullptr, 0);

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
  array_view<unsigned char> const& payload() const { return payload_; }

 private:
  std::size_t const size_;
  unsigned char small_[1024];
  std::unique_ptr<unsigned char[]> const large_;
  array_view<unsigned char> const payload_;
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

}  // namespace

boost::intrusive_ptr<RpcCall> InProcessCall::Create(RpcMethod const& method,
                                                    RpcServiceMethod* service_method) {
  auto* const call = new InProcessCall(method, service_method);
  return new (&call->client_end_memory_) End(call, CallSide::kStub);
}

InProcessCall::InProcessCall(RpcMethod const& method, RpcServiceMethod* service_method)
    : has_client_stream_(method.type == RpcMethodType::kClientStreaming ||
                         method.type == RpcMethodType::kBidirectional),
      service_method_(service_method),
      server_end_(new (&server_end_memory_) End(this, CallSide::kServer)) {}

void InProcessCall::Release() {
  // The last user is alone with the call, and does without the atomic subtraction.
  if (users_.load(std::memory_order_acquire) == 1 ||
      users_.fetch_sub(1, std::memory_order_acq_rel) == 1) {
    delete this;
  }
}

// ---- What the ends do

// Compiled as a whole, except for what short calls do without: that makes them a tenth faster.
[[gnu::flatten]] void InProcessCall::Send(CallSide from, google::protobuf::Message const& message,
                                          Status const* ending) {
  Send(from, &Encoded(message).payload(), ending);
}

void InProcessCall::Start(boost::shared_ptr<MessageConsumer> consumer) {
  consumer_ = std::move(consumer);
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
  if (from == CallSide::kServer) {
    client_side_.Run({Event::kStream, message, ending});
  } else if (has_client_stream_) {
    server_side_.Run({Event::kStream, message, ending});
  } else if (message != nullptr && !is_started_) {
    server_side_.RunAlone({Event::kStart, message, nullptr});
    is_started_ = true;
  }
}

void InProcessCall::Cancel() {
  if (is_cancelled_.exchange(true)) return;
  client_side_.Run({Event::kOver, nullptr, &kCancelled}, &cancelled_);
}

void InProcessCall::SetStatusCallback(StatusCallback const& callback) {
  status_callback_ = callback;
  if (!has_client_stream_) {
    client_side_.Run({Event::kListen, nullptr, nullptr}, &server_listening_);
  }
}

Status InProcessCall::status() const { return is_over_ ? conclusion_ : Status(kUnknown); }

void InProcessCall::DropClientEnd() {
  if (!is_started_) {
    Cancel();
    server_end_.reset();
  } else if (has_client_stream_) {
    server_side_.Run({Event::kStream, nullptr, &kCancelled}, &client_gone_);
  }
}

void InProcessCall::DropServerEnd() {
  // Mostly the client's side has heard its last event by now, and its thread has left.
  if (is_over_ && client_side_.is_idle()) return;
  client_side_.Run({Event::kStream, nullptr, &kNoAnswer}, &server_gone_);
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
      return RunHandler(event.message != nullptr ? *event.message : kNoPayload);
    case Event::kStream:
      if (!is_deaf_ && !is_over_) ReceiveRequest(event);
      return;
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
  if (answer.code != kSuccess) Refuse(Event::kStream, answer);
}

void InProcessCall::ReceiveRequest(Event const& event) {
  if (event.message != nullptr) {
    Status const answer = Try([&] { return handler_->RunObserverNext(*event.message); });
    if (answer.code != kSuccess) return Refuse(Event::kStream, answer);
  }
  if (event.status != nullptr) {
    is_deaf_ = true;
    Status const answer = Try([&] { return handler_->RunObserverRemoteStatus(*event.status); });
    if (answer.code != kSuccess) return Refuse(Event::kStream, answer);
    // An error of the client ends the call, unless the server has answered it.
    if (event.status->code != kSuccess) Refuse(Event::kOver, *event.status);
  }
}

void InProcessCall::HearConclusion() {
  if (handler_) Try([&] { return handler_->RunObserverCallStatus(conclusion_); });
  if (status_callback_) {
    Try([&] {
      return detail::Run(*service_method_, "Exception occurred in status callback for %s",
                         [&] { status_callback_(conclusion_); });
    });
    status_callback_.clear();  // it may hold the server's end, and so this call
  }
}

// Ends the call from the server's side, where nothing else is heard then.
void InProcessCall::Refuse(Event::Kind kind, Status const& status) {
  is_deaf_ = true;
  try {
    client_side_.Run({kind, nullptr, &status});
  } catch (...) {
    client_side_.Run({kind, nullptr, &kOutOfMemory}, &refused_);
  }
}

}  // namespace zyr::rpc
