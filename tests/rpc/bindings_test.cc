// What the bindings ask of a call core and what they answer it, without one.

#include <google/protobuf/descriptor.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "odd_names.rpc.h"
#include "talk.h"
#include "zyr/logger.h"
#include "zyr/rpc/library_log_level.h"
#include "zyr/rpc/message_consumer.h"
#include "zyr/rpc/method_handler.h"

namespace torvix::zyr::test {
namespace {

using ::zyr::Logger;
using ::zyr::rpc::ClientContext;
using ::zyr::rpc::library_log_level;
using ::zyr::rpc::MessageConsumer;
using ::zyr::rpc::MethodHandler;
using ::zyr::rpc::RpcCall;
using ::zyr::rpc::RpcMethod;
using ::zyr::rpc::RpcServiceMethod;
using ::zyr::rpc::ServerContext;
using Payload = ::zyr::array_view<unsigned char>;
using Log = std::vector<std::string>;

// Writes down what is asked of it.
class Call : public RpcCall {
 public:
  // The log must outlive the call, since even the destructor writes to it.
  explicit Call(Log* log) : log_(log) {}
  ~Call() override { log_->push_back("destroyed"); }

  void Start(ClientContext const& context,
             boost::shared_ptr<MessageConsumer> const& consumer) override {
    log_->push_back("start");
    // Only the address is kept, so that tests can tell which context was passed, not what was in
    // it.
    started_with = &context;
    this->consumer = consumer;
  }
  void Send(google::protobuf::Message const& message) override {
    log_->push_back("send " + message.ShortDebugString());
  }
  void SendLast(google::protobuf::Message const& message, Status const& status) override {
    log_->push_back("send last " + message.ShortDebugString() + Text(status));
  }
  void Finish(Status const& status) override { log_->push_back("finish" + Text(status)); }
  void Cancel() override { log_->push_back("cancel"); }
  void SetStatusCallback(boost::function<void(Status const&)> const& callback) override {
    log_->push_back(callback ? "callback" : "no callback");
  }
  // A fixed answer that no other method gives, so a test can tell that a handle asks the call for
  // its status.
  Status status() override { return Status(3, "so far"); }

  ClientContext const* started_with = nullptr;
  boost::shared_ptr<MessageConsumer> consumer;

 private:
  static std::string Text(Status const& status) {
    return " " + std::to_string(status.code) + " '" + status.message + "'";
  }

  Log* const log_;
};

class Channel : public ::zyr::rpc::RpcChannel {
 public:
  boost::intrusive_ptr<RpcCall> CreateCall(RpcMethod const& method) override {
    log.push_back(method.full_path);
    // The reference in last_call keeps the call alive after the stub lets go of it, and a test
    // that watches for its end has to reset this one first.
    return last_call = new Call(&log);
  }

  // Declared before last_call, and so destroyed after it: a call that is released with the channel
  // still writes "destroyed" here.
  Log log;
  boost::intrusive_ptr<Call> last_call;
};

class Stub : public testing::Test {
 protected:
  boost::shared_ptr<Channel> const channel{new Channel};
  ClientContext const context{};
  Talk::Stub stub{"", "", context, channel};
  Listener client;
};

TEST_F(Stub, SendsTheOnlyRequestAtOnce) {
  Handle const handle = stub.Ask(Word("hello"), &client);
  // The request goes out within Ask itself. As nothing can follow it, the handle has no writer.
  EXPECT_EQ(channel->log, (Log{"torvix.zyr.test.Talk/Ask", "start", "send text: \"hello\""}));
  EXPECT_EQ(handle->writer(), nullptr);
  EXPECT_EQ(handle->status().message, "so far");
}

TEST_F(Stub, LeavesAStreamOfRequestsToTheWriter) {
  Handle const handle = stub.Chat(&client);
  EXPECT_EQ(channel->log, (Log{"torvix.zyr.test.Talk/Chat", "start"}));
  // Drops the lines of the start, so that what follows shows only what the writer and the handle
  // ask for. Last passes its message and status 0 to the call in one step, while Done and Error
  // finish without a message.
  channel->log.clear();
  handle->writer()->Next(Word("a"));
  handle->writer()->Last(Word("b"));
  handle->writer()->Done();
  handle->writer()->Error(AppStatus(5, "sorry"));
  handle->Cancel();
  EXPECT_EQ(channel->log, (Log{"send text: \"a\"", "send last text: \"b\" 0 ''", "finish 0 ''",
                               "finish 5 'sorry'", "cancel"}));
}

TEST_F(Stub, PassesTheCallersContextOrItsOwn) {
  ClientContext const other{};
  stub.Ask(other, Word("hello"), &client);
  EXPECT_EQ(channel->last_call->started_with, &other);
  stub.Tell(other, &client);
  EXPECT_EQ(channel->last_call->started_with, &other);
  stub.Tell(&client);
  // Without a context of the caller's, the call starts with the one that the stub holds, not with
  // a new one.
  EXPECT_EQ(channel->last_call->started_with, &stub.context());
}

TEST_F(Stub, ForgetsTheObserverAfterTheLastEvent) {
  stub.Ask(Word("hello"), &client);
  // The reference stays valid because the call owns the consumer and the channel owns the call.
  MessageConsumer& consumer = *channel->last_call->consumer;
  EXPECT_EQ(consumer.CallStatus(Status(0)).code, 0);
  // The first final status reaches the client and ends its part. The second is answered with 12
  // and the client hears nothing of it, so it may be gone by then.
  EXPECT_EQ(consumer.CallStatus(Status(0)).code, 12);
  EXPECT_EQ(client.heard, Log{"over 0"});
}

TEST_F(Stub, ACallLivesAsLongAsItsHandleOrWriter) {
  Handle handle = stub.Tell(&client);
  boost::intrusive_ptr<::zyr::rpc::StreamWriter<WordMsg>> writer(handle->writer());
  // Lets go of the test's own reference, which would otherwise keep the call alive whatever the
  // handle and the writer do.
  channel->last_call.reset();
  channel->log.clear();
  handle.reset();
  // The handle is gone, but the writer still reaches the call. Only when the writer goes, too, is
  // "destroyed" logged.
  writer->Next(Word("still here"));
  writer.reset();
  EXPECT_EQ(channel->log, (Log{"send text: \"still here\"", "destroyed"}));
}

TEST_F(Stub, NeedsNoPackage) {
  // The leading colons pick the global message type, as Stub alone names the fixture here. Without
  // a package, the path starts with the service's name and has no dot before it.
  Letters::Stub("", "", context, channel).Send(::Stub(), nullptr);
  EXPECT_EQ(channel->log.front(), "Letters/Send");
}

// ---- The server's side

TEST(ServiceTable, FollowsTheSchema) {
  Server server;
  ::zyr::rpc::RpcServiceTable* const table = server.service();
  // Each request for the table has to give the same one, as the tests below change nothing but the
  // server's own members between calls.
  EXPECT_EQ(server.service(), table);
  RpcMethod const* const stubs[] = {&Talk::Stub::_rpcmethod_Ask, &Talk::Stub::_rpcmethod_Tell,
                                    &Talk::Stub::_rpcmethod_Listen, &Talk::Stub::_rpcmethod_Chat};
  auto const* const schema =
      google::protobuf::DescriptorPool::generated_pool()->FindServiceByName(table->service_name);
  ASSERT_EQ(table->methods.size(), 4);
  for (int i = 0; i < 4; ++i) {
    SCOPED_TRACE(schema->method(i)->name());
    // The server's table and the constants of the stub are separate objects, so both are held
    // against the schema.
    for (RpcMethod const* method : {static_cast<RpcMethod const*>(&table->methods[i]), stubs[i]}) {
      EXPECT_EQ(method->package, schema->file()->package());
      EXPECT_EQ(method->service, schema->name());
      EXPECT_EQ(method->full_service, schema->full_name());
      EXPECT_EQ(method->name, schema->method(i)->name());
      EXPECT_EQ(method->full_path, schema->full_name() + "/" + schema->method(i)->name());
      // Works because Talk declares its methods in the order of the call types: Ask is 0, Tell 1,
      // Listen 2 and Chat 3.
      EXPECT_EQ(static_cast<int>(method->type), i);
    }
    EXPECT_EQ(table->methods[i].side, ::zyr::rpc::CallSide::kServer);
    EXPECT_EQ(stubs[i]->side, ::zyr::rpc::CallSide::kStub);
  }
}

class Handlers : public testing::Test {
 protected:
  // Both levels are shared by the whole process, so a test that lowers them would otherwise
  // silence those after it.
  ~Handlers() override { library_log_level = Logger::logLevel = 2; }

  RpcServiceMethod& Method(int i) { return server.service()->methods[i]; }

  Status Run(MethodHandler* handler, Payload const& payload) {
    // The context lives only as long as this function, and the test's reference to the call ends
    // with the statement that runs the handler.
    ServerContext context;
    context.entries["known"] = "to the core";
    return handler->RunHandler({new Call(&log), context, payload});
  }

  Server server;
  Log log;
  std::string const word = Word("hello").SerializeAsString();
  // Only a view of the bytes in `word`, which therefore has to be declared before it and stay
  // unchanged.
  Payload const hello{reinterpret_cast<unsigned char const*>(word.data()), word.size()};
  Payload const nothing{nullptr, 0};
};

TEST_F(Handlers, AreSharedUnlessTheClientStreams) {
  // The shared handler belongs to the method and must not be deleted. A method whose client
  // streams gives a new one each time, which the caller owns, hence the unique_ptr.
  EXPECT_EQ(Method(0).handler(), Method(0).handler());
  std::unique_ptr<MethodHandler> const one(Method(1).handler());
  std::unique_ptr<MethodHandler> const other(Method(1).handler());
  EXPECT_NE(one, other);
}

TEST_F(Handlers, AnswerEventsThatNobodyObserves) {
  testing::internal::CaptureStderr();
  std::unique_ptr<MethodHandler> const unobserved(Method(1).handler());
  std::unique_ptr<MethodHandler> const finished(Method(1).handler());
  Listener listener;
  server.on_stream = [&](CallContext*, Handle const&) { return &listener; };
  // One handler gets an observer and loses it again through the final status. It then has to
  // answer like the two that never ran: 12 to each event, and nothing in the log.
  EXPECT_EQ(Run(finished.get(), nothing).code, 0);
  EXPECT_EQ(finished->RunObserverCallStatus(Status(0)).code, 0);
  for (MethodHandler* handler : {Method(0).handler(), unobserved.get(), finished.get()}) {
    EXPECT_EQ(handler->RunObserverNext(nothing).code, 12);
    EXPECT_EQ(handler->RunObserverRemoteStatus(Status(0, "")).code, 12);
    EXPECT_EQ(handler->RunObserverCallStatus(Status(0, "")).code, 12);
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_F(Handlers, TellTheImplementationWhatTheCoreKnows) {
  Listener listener;
  Log told;
  server.on_request = [&](CallContext* context, std::string const&, Handle const&) {
    told.push_back(context->server_context.entries["known"]);
  };
  server.on_stream = [&](CallContext* context, Handle const&) {
    told.push_back(context->server_context.entries["known"]);
    return &listener;
  };
  std::unique_ptr<MethodHandler> const stream(Method(1).handler());
  Run(Method(0).handler(), hello);
  Run(stream.get(), nothing);
  // The parentheses matter: this is a list of two equal strings, one from each kind of handler.
  EXPECT_EQ(told, Log(2, "to the core"));
}

TEST_F(Handlers, HandOverTheStatusCallbackOnlyAfterTheImplementationReturns) {
  server.on_request = [](CallContext*, std::string const&, Handle const&) {};
  EXPECT_EQ(Run(Method(0).handler(), hello).code, 0);
  server.on_request = [this](CallContext* context, std::string const&, Handle const&) {
    context->status_callback = [this](Status const&) { log.push_back("called"); };
  };
  EXPECT_EQ(Run(Method(0).handler(), hello).code, 0);
  // The exception becomes status 15, and the call is never given a callback. So the third run
  // leaves only "destroyed" in the log, where the others first say whether there was one. "called"
  // is missing because the callback is handed over, not run.
  server.on_request = [](CallContext*, std::string const&, Handle const&) { throw 1; };
  EXPECT_EQ(Run(Method(0).handler(), hello).code, 15);
  EXPECT_EQ(log, (Log{"no callback", "destroyed", "callback", "destroyed", "destroyed"}));
}

TEST_F(Handlers, LogFailuresUnlessALevelKeepsThemBack) {
  // The tens are the level of the library, the units that of the logger: 12 means 1 and 2. The
  // status is 14 each time, but the message appears only if both are 2.
  for (int const levels : {22, 12, 21}) {
    library_log_level = levels / 10;
    Logger::logLevel = levels % 10;
    testing::internal::CaptureStderr();
    EXPECT_EQ(Run(Method(0).handler(), nothing).code, 14);
    EXPECT_EQ(testing::internal::GetCapturedStderr().find("RPC400") != std::string::npos,
              levels == 22);
  }
}

TEST_F(Handlers, RefusePayloadsTooLargeForTheParser) {
  // Cut to the 32 bits that the parser takes, this is the size of a word.
  Payload const large(hello.data(), (std::uint64_t{1} << 32) + hello.size());
  testing::internal::CaptureStderr();
  EXPECT_EQ(Run(Method(0).handler(), large).code, 14);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("(4294967303 bytes)"), std::string::npos);
}

TEST(ServerContextTest, ACopyStandsAlone) {
  auto original = std::make_unique<ServerContext>();
  original->text = "text";
  original->entries["key"] = "value";
  // Long enough to be stored outside the string object. The views point into that storage, so a
  // copy has to aim its own views at its own buffer.
  original->buffer = "a buffer that is too long for the string itself";
  boost::string_ref const buffer(original->buffer);
  original->view1 = buffer.substr(2, 6);
  original->view2 = buffer.substr(9, 4);
  original->view3 = buffer.substr(17, 3);
  original->view4 = buffer.substr(21, 4);
  original->value16 = 16;
  // Declared before the copies, so that it still exists when the last of them releases the call.
  Log log;
  original->object_ref = new Call(&log);
  original->bytes32.emplace().fill(32);

  ServerContext const constructed(*original);
  ServerContext assigned;
  // The target starts with a buffer and a view of its own, to show that assignment replaces both.
  assigned.buffer = "another buffer that is too long for the string itself";
  assigned.view1 = assigned.buffer;
  assigned = *original;
  // From here on, views that still pointed into the original would dangle. The empty log shows
  // that the call, which the copies share rather than duplicate, is still alive.
  original.reset();
  EXPECT_EQ(log, Log{});
  for (ServerContext const* copy : {&constructed, &static_cast<ServerContext const&>(assigned)}) {
    EXPECT_EQ(copy->text, "text");
    EXPECT_EQ(copy->entries.at("key"), "value");
    EXPECT_EQ(copy->view1, "buffer");
    EXPECT_EQ(copy->view2, "that");
    EXPECT_EQ(copy->view3, "too");
    EXPECT_EQ(copy->view4, "long");
    EXPECT_EQ(copy->value16, 16);
    EXPECT_EQ(copy->object_ref, constructed.object_ref);
    EXPECT_EQ(copy->bytes32.value().back(), 32);
  }
  EXPECT_NE(constructed.object_ref, nullptr);
}

TEST(ServerContextTest, AnEmptyOneReplacesAnother) {
  ServerContext context;
  context.buffer = "buffer";
  context.view1 = context.buffer;
  context.bytes32.emplace();
  // What is unset in the source has to be cleared in the target, not left as it was: a view that
  // stayed would point into a buffer that has been replaced.
  context = ServerContext();
  EXPECT_TRUE(context.view1.empty());
  EXPECT_FALSE(context.bytes32.has_value());
}

}  // namespace
}  // namespace torvix::zyr::test
