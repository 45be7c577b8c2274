// Calls while memory runs out, at each allocation in turn.

#include <gtest/gtest.h>

#include <cstddef>
#include <cstdlib>
#include <functional>
#include <new>
#include <string>

#include "talk.h"
#include "zyr/logger.h"

namespace {

int allocations_left = -1;  // how many succeed before one fails; none fails below 0

}  // namespace

__attribute__((noinline)) void* operator new(std::size_t size) {
  if (allocations_left-- == 0) throw std::bad_alloc();
  if (void* const memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
__attribute__((noinline)) void operator delete(void* memory) noexcept { std::free(memory); }
__attribute__((noinline)) void operator delete(void* memory, std::size_t) noexcept {
  std::free(memory);
}

namespace torvix::zyr::test {
namespace {

// Hears without memory.
struct Counter : Observer {
  int ends = 0;
  int code = -1;
  std::function<void()> on_remote;

  void Next(WordMsg const&) override {}
  void RemoteStatus(Status const&) override {
    if (on_remote) on_remote();
  }
  void CallStatus(Status const& status) override {
    ++ends;
    code = status.code;
  }
};

class WithoutMemory : public testing::TestWithParam<int> {
 protected:
  WithoutMemory() { ::zyr::Logger::logLevel = 1; }
  ~WithoutMemory() override { ::zyr::Logger::logLevel = 2; }
};

TEST_P(WithoutMemory, EveryCallEndsAndNoneSucceeds) {
  std::string const text = "a text that is too long for the string itself";
  WordMsg const word = Word(text);
  AppStatus const error(5, text);
  using Call = std::function<void(Talk::Stub&, Observer*, bool* is_started)>;
  Call const calls[] = {
      [&](Talk::Stub& stub, Observer* client, bool* is_started) {
        Handle const handle = stub.Listen(word, client);
        *is_started = true;
      },
      [&](Talk::Stub& stub, Observer* client, bool* is_started) {
        Handle const handle = stub.Chat(client);
        *is_started = true;
        handle->writer()->Next(word);
        handle->writer()->Error(error);
      },
  };
  for (Call const& call : calls) {
    bool ran_out = true;
    for (int n = 0; ran_out; ++n) {
      SCOPED_TRACE(n);
      Conversation talk;
      Counter client;
      Counter server;
      talk.server.on_request = [&](CallContext*, std::string const&, Handle const& handle) {
        handle->writer()->Next(word);
        handle->writer()->Error(error);
      };
      talk.server.on_stream = [&](CallContext*, Handle const& handle) {
        server.on_remote = [handle, &error] { handle->writer()->Error(error); };
        return &server;
      };
      bool is_started = false;
      AtDepth(GetParam(), [&] {
        allocations_left = n;
        try {
          call(talk.stub, &client, &is_started);
        } catch (std::bad_alloc const&) {
        }
        ran_out = allocations_left < 0;
        allocations_left = -1;
      });
      server.on_remote = nullptr;
      EXPECT_LE(client.ends, 1);
      EXPECT_LE(server.ends, 1);
      if (is_started) {
        EXPECT_EQ(client.ends, 1);
      }
      EXPECT_NE(client.code, 0);
    }
  }
}

// Where events run at once, where they begin to wait, and where all of them do.
INSTANTIATE_TEST_SUITE_P(AtDepth, WithoutMemory, testing::Values(1, 15, 16));

TEST(Log, IsWrittenWithoutMemory) {
  testing::internal::CaptureStderr();
  allocations_left = 0;
  ::zyr::Logger(::zyr::LibraryLogLevel(2)).s2comp("zyr-rpc").tag("errorCode:RPC101").put("%d", 1);
  allocations_left = -1;
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "zyr-rpc errorCode:RPC101 1\n");
}

}  // namespace
}  // namespace torvix::zyr::test
