// Payloads of any bytes, and calls whose ends do anything in any order.

#include <google/protobuf/stubs/logging.h>

#include <cstdlib>
#include <iostream>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "choices.h"
#include "talk.h"
#include "zyr/logger.h"
#include "zyr/rpc/client/stream_consumer.h"
#include "zyr/rpc/method_handler.h"

namespace torvix::zyr::test {
namespace {

using ::zyr::rpc::MethodHandler;
using ::zyr::rpc::RpcMethodType;

// Hands the same bytes to all that parses what a call brings, for a method of each kind.
void Deliver(::zyr::array_view<unsigned char> const& payload) {
  Conversation talk;
  Listener listener;
  talk.server.on_request = [](CallContext*, std::string const&, Handle const&) {};
  talk.server.on_stream = [&](CallContext*, Handle const&) { return &listener; };
  for (::zyr::rpc::RpcServiceMethod& method : talk.server.service()->methods) {
    MethodHandler* const handler = method.handler();
    bool const is_new = method.type == RpcMethodType::kClientStreaming ||
                        method.type == RpcMethodType::kBidirectional;
    std::unique_ptr<MethodHandler> const own(is_new ? handler : nullptr);
    handler->RunHandler({talk.channel->CreateCall(method), ::zyr::rpc::ServerContext(), payload});
    handler->RunObserverNext(payload);
    ::zyr::rpc::client::detail::StreamConsumer<WordMsg>(&listener, method).Next(payload);
  }
}

// Clients and servers that call, answer, cancel and drop calls as it is chosen, also while they
// hear of others. Some of their words don't parse. Every call has to end.
class Crowd {
 public:
  explicit Crowd(Choices const& choices) : choices_(choices) {
    talk_.server.on_request = [this](CallContext* context, std::string const&,
                                     Handle const& handle) { Serve(context, handle); };
    talk_.server.on_stream = [this](CallContext* context, Handle const& handle) -> Observer* {
      Serve(context, handle);
      return choices_.Below(8) == 1 ? nullptr : new Ear(this);
    };
  }

  void Run() {
    while (!choices_.are_over()) Act();
    while (!ends_.empty()) Drop(0);
    if (ears_ == 0) return;
    std::cerr << ears_ << " observers haven't heard how their calls ended\n";
    std::abort();
  }

 private:
  // Hears one call, and is gone when that is over.
  struct Ear : Observer {
    explicit Ear(Crowd* crowd) : crowd(crowd) { ++crowd->ears_; }
    ~Ear() override { --crowd->ears_; }

    void Next(WordMsg const&) override { crowd->React(); }
    void RemoteStatus(Status const&) override { crowd->React(); }
    void CallStatus(Status const&) override {
      std::unique_ptr<Ear> const last_event(this);
      crowd->React();
    }

    Crowd* const crowd;
  };

  void Serve(CallContext* context, Handle const& handle) {
    ends_.push_back(handle);
    if (choices_.Below(2) == 1) context->status_callback = [this](Status const&) { React(); };
    React();
  }

  void React() {
    for (std::size_t acts = choices_.Below(4); acts > 0; --acts) Act();
    if (choices_.Below(16) == 1) throw std::runtime_error("no more");
  }

  void Act() {
    switch (choices_.Below(8)) {
      case 1:
        return ends_.push_back(talk_.stub.Ask(AnyWord(), new Ear(this)));
      case 2:
        return ends_.push_back(talk_.stub.Tell(new Ear(this)));
      case 3:
        return ends_.push_back(talk_.stub.Listen(AnyWord(), new Ear(this)));
      case 4:
        return ends_.push_back(talk_.stub.Chat(new Ear(this)));
    }
    if (ends_.empty()) return;
    std::size_t const chosen = choices_.Below(ends_.size());
    ::zyr::rpc::CallHandle<WordMsg>* const end = ends_[chosen].get();  // may be dropped as it acts
    switch (choices_.Below(end->writer() != nullptr ? 7 : 3)) {
      case 1:
        return Drop(chosen);
      case 2:
        return end->Cancel();
      case 3:
        return end->writer()->Next(AnyWord());
      case 4:
        return end->writer()->Last(AnyWord());
      case 5:
        return end->writer()->Done();
      case 6:
        return end->writer()->Error(AppStatus(5, "enough"));
    }
  }

  void Drop(std::size_t chosen) {
    Handle const dropped = std::move(ends_[chosen]);
    ends_.erase(ends_.begin() + chosen);
  }

  WordMsg AnyWord() {
    std::size_t const length = choices_.Below(8);
    return length == 1 ? WordMsg() : Word(std::string(length * length * length * 8, 'a'));
  }

  Choices choices_;
  Conversation talk_;
  std::vector<Handle> ends_;  // of calls, on either side
  int ears_ = 0;
};

}  // namespace
}  // namespace torvix::zyr::test

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size) {
  google::protobuf::SetLogHandler(nullptr);  // payloads that don't parse are no news here
  zyr::Logger::logLevel = 1;
  torvix::zyr::test::Deliver({data, size});
  torvix::zyr::test::Crowd(Choices(data, size)).Run();
  return 0;
}
