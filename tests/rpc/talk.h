#pragma once

#include <boost/intrusive_ptr.hpp>
#include <boost/shared_ptr.hpp>
#include <functional>
#include <string>
#include <vector>

#include "talk.rpc.h"
#include "zyr/rpc/in_process_channel.h"

// Both ends of a conversation, for tests that say in a few lines what each of them does.

namespace torvix::zyr::test {

using ::zyr::rpc::AppStatus;
using ::zyr::rpc::CallContext;
using ::zyr::rpc::Status;
using Observer = ::zyr::rpc::CallObserver<WordMsg>;
using Handle = boost::intrusive_ptr<::zyr::rpc::CallHandle<WordMsg>>;

inline WordMsg Word(std::string const& text) {
  WordMsg word;
  word.set_text(text);
  return word;
}

// Writes down what it hears: "next hello", "remote 0", "over 5: enough". A test may add what
// happens then.
struct Listener : Observer {
  std::vector<std::string> heard;
  std::function<void(std::string const&)> on_next;
  std::function<void(Status const&)> on_remote;
  std::function<void(Status const&)> on_over;

  void Next(WordMsg const& word) override {
    heard.push_back("next " + word.text());
    if (on_next) on_next(word.text());
  }
  void RemoteStatus(Status const& status) override {
    heard.push_back("remote " + Text(status));
    if (on_remote) on_remote(status);
  }
  void CallStatus(Status const& status) override {
    heard.push_back("over " + Text(status));
    if (on_over) on_over(status);
  }

 private:
  static std::string Text(Status const& status) {
    return std::to_string(status.code) + (status.message.empty() ? "" : ": " + status.message);
  }
};

// Serves all methods as the test says.
struct Server : Talk::Service {
  std::function<void(CallContext*, std::string const&, Handle const&)> on_request;  // Ask, Listen
  std::function<Observer*(CallContext*, Handle const&)> on_stream;                  // Tell, Chat

  void Ask(CallContext* context, WordMsg const& word, Handle const& handle) override {
    on_request(context, word.text(), handle);
  }
  void Listen(CallContext* context, WordMsg const& word, Handle const& handle) override {
    on_request(context, word.text(), handle);
  }
  Observer* Tell(CallContext* context, Handle const& handle) override {
    return on_stream(context, handle);
  }
  Observer* Chat(CallContext* context, Handle const& handle) override {
    return on_stream(context, handle);
  }
};

struct Conversation {
  Server server;
  boost::shared_ptr<::zyr::rpc::RpcChannel> channel{new ::zyr::rpc::InProcessChannel({&server})};
  Talk::Stub stub{"", "", ::zyr::rpc::ClientContext(), channel};
};

// Runs `work` within so many events, one within another. From 16 on, what it causes has to wait.
inline void AtDepth(int depth, std::function<void()> const& work) {
  Conversation talk;
  Listener client;
  talk.server.on_request = [&](CallContext*, std::string const&, Handle const& handle) {
    if (--depth > 0) {
      talk.stub.Ask(Word("deeper"), &client);
    } else {
      work();
    }
    handle->writer()->Done();
  };
  talk.stub.Ask(Word("deeper"), &client);
}

}  // namespace torvix::zyr::test
