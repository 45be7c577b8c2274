// Calls while memory runs out, at each allocation in turn.

#include <gtest/gtest.h>

#include <cstddef>
#include <cstdlib>
#include <functional>
#include <new>
#include <string>
#include <tuple>
#include <vector>

#include "talk.h"
#include "zyr/logger.h"

namespace {

// Makes chosen allocations fail by replacing the global operator new, and checks that calls
// between a client and an in-process server still end as they should. A test sets allocations_left
// just before the step it examines and puts it back to -1 right after, so that the setup and
// GoogleTest get their memory. The parameterized test repeats each call with 0, 1, 2 and more
// allocations granted until some are left over. Both variables are plain globals without a lock,
// so the count holds only while one thread allocates.
int allocations_left = -1;    // how many succeed before one fails; none fails below 0
bool fails_for_good = false;  // all that follow fail, too

}  // namespace

__attribute__((noinline)) void* operator new(std::size_t size) {
  if (allocations_left == 0) {
    // Going back to -1 before the throw makes this the single failure; otherwise the count stays
    // at 0 and the next allocation throws as well.
    if (!fails_for_good) allocations_left = -1;
    throw std::bad_alloc();
  }
  if (allocations_left > 0) --allocations_left;
  if (void* const memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
// GoogleTest sorts with it. A sanitizer's own isn't made for the ones below.
__attribute__((noinline)) void* operator new(std::size_t size, std::nothrow_t const&) noexcept {
  // Neither counts nor throws, so it works even while allocations_left is 0.
  return std::malloc(size);
}
// Both forms of new take their memory from malloc, so free is the match for either.
__attribute__((noinline)) void operator delete(void* memory) noexcept { std::free(memory); }
__attribute__((noinline)) void operator delete(void* memory, std::size_t) noexcept {
  std::free(memory);
}

namespace torvix::zyr::test {
namespace {

// Counts without memory. Only what it keeps of a status needs some.
struct Counter : Observer {
  int words = 0;
  int ends = 0;
  int code = -1;
  std::vector<std::string> reasons;
  std::function<void(Status const&)> on_remote;

  void Next(WordMsg const&) override { ++words; }
  void RemoteStatus(Status const& status) override {
    if (on_remote) on_remote(status);
    if (status.code != 0) reasons.push_back(status.message);
  }
  void CallStatus(Status const& status) override {
    // The count and the code come first because the copy of the message may throw, and the checks
    // need them even then.
    ++ends;
    code = status.code;
    reasons.push_back(status.message);
  }
};

class WithoutMemory : public testing::TestWithParam<std::tuple<int, bool>> {
 protected:
  WithoutMemory() {
    ::zyr::Logger::logLevel = 1;
    fails_for_good = std::get<bool>(GetParam());
  }
  ~WithoutMemory() override { ::zyr::Logger::logLevel = 2; }
};

TEST_P(WithoutMemory, EveryCallEndsAndNoLossPassesForSuccess) {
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
        // By now is_started is set, so if this write throws, the client still has to hear exactly
        // one end.
        handle->writer()->Next(word);
        handle->writer()->Error(error);
      },
      [&](Talk::Stub& stub, Observer* client, bool* is_started) {
        Handle const handle = stub.Chat(client);
        *is_started = true;
        handle->writer()->Next(word);
        handle->writer()->Done();
      },
  };
  for (Call const& call : calls) {
    bool ran_out = true;
    for (int n = 0; ran_out; ++n) {
      SCOPED_TRACE(n);
      Conversation talk;
      Counter client;
      Counter server;
      bool is_observed = false;  // the server has to hear the end
      talk.server.on_request = [&](CallContext* context, std::string const&, Handle const& handle) {
        context->status_callback = [&](Status const&) { ++server.ends; };
        handle->writer()->Next(word);
        handle->writer()->Done();
        // Comes last, so a handler that threw on the way isn't expected to hear an end.
        is_observed = true;
      };
      talk.server.on_stream = [&](CallContext* context, Handle const& handle) {
        context->status_callback = [text](Status const&) {};  // copies of it need memory
        // Holds a reference to the handle until on_remote is cleared, long after the handler has
        // returned.
        server.on_remote = [handle, &server, &word, &error](Status const& status) {
          if (status.code != 0) return handle->writer()->Error(error);
          // Echoes only a word that did arrive. If it was lost, the client gets no word, and an
          // end with code 0 then fails the check below.
          if (server.words == 1) handle->writer()->Next(word);
          handle->writer()->Done();
        };
        is_observed = true;
        return &server;
      };
      bool is_started = false;
      AtDepth(std::get<int>(GetParam()), [&] {
        allocations_left = n;
        try {
          call(talk.stub, &client, &is_started);
        } catch (std::bad_alloc const&) {
        }
        // Has to be read before the reset. A call that needs 3 allocations fails for n = 0, 1 and
        // 2; n = 3 leaves 0, which still counts as running out, and n = 4 leaves 1 and ends the
        // loop.
        ran_out = allocations_left <= 0;
        allocations_left = -1;
      });
      if (is_started) {
        EXPECT_EQ(client.ends, 1);  // although the server keeps its handle
      }
      server.on_remote = nullptr;
      EXPECT_LE(client.ends, 1);
      // The bool counts as 0 or 1: one end if the handler got through, none if it threw.
      EXPECT_EQ(server.ends, is_observed);
      if (client.code == 0) {
        EXPECT_EQ(client.words, 1);
      }
    }
  }
}

// Where events run at once, where they begin to wait, and where all of them do.
INSTANTIATE_TEST_SUITE_P(AtDepth, WithoutMemory,
                         testing::Combine(testing::Values(1, 15, 16), testing::Bool()));

TEST(Memory, EndsTheCallThatTheServerHasNoMemoryToEnd) {
  Conversation talk;
  Counter client, server;
  Handle answers;
  talk.server.on_stream = [&](CallContext*, Handle const& handle) {
    answers = handle;
    return &server;
  };
  Handle const requests = talk.stub.Chat(&client);
  AtDepth(16, [&] {  // where the ending has to wait
    allocations_left = 0;
    answers->writer()->Done();
    // Memory is back before the waiting events run, so only the attempt to queue the ending meets
    // the shortage.
    allocations_left = -1;
  });
  // Both codes start at -1, so a 7 also proves that this side heard an end at all.
  EXPECT_EQ(client.code, 7);
  EXPECT_EQ(server.code, 7);
}

TEST(Log, IsWrittenWithoutMemory) {
  testing::internal::CaptureStderr();
  // Set only after the capture has begun and undone before its text is fetched, since both of
  // these may allocate.
  allocations_left = 0;
  ::zyr::Logger(::zyr::LibraryLogLevel(2)).s2comp("zyr-rpc").tag("errorCode:RPC101").put("%d", 1);
  allocations_left = -1;
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "zyr-rpc errorCode:RPC101 1\n");
}

}  // namespace
}  // namespace torvix::zyr::test
