// Calls in a row, within one another, and on several threads at once.

#include <gtest/gtest.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "talk.h"

namespace torvix::zyr::test {
namespace {

// On the stack of 512 KiB used below, 20,000 nested calls would have about 26 bytes each. Any
// recursion from call to call overflows it long before the end.
constexpr int kManyCalls = 20'000;

// Runs `work` on a thread whose stack would soon be full if calls that follow from one another
// piled up on it.
void OnSmallStack(std::function<void()> work) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // The reason for using pthreads directly: std::thread offers no way to set the size of the
  // stack.
  pthread_attr_setstacksize(&attributes, 512 * 1024);
  pthread_t thread;
  auto const run = [](void* work) -> void* {
    (*static_cast<std::function<void()>*>(work))();
    return nullptr;
  };
  // Passing the address of `work` is fine because the thread is joined before this function
  // returns.
  ASSERT_EQ(pthread_create(&thread, &attributes, run, &work), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

TEST(CallsInARow, EachStartsWhenTheOneBeforeEnds) {
  Conversation talk;
  Listener server;
  talk.server.on_request = [](CallContext*, std::string const& text, Handle const& handle) {
    handle->writer()->Last(Word(text));
  };
  talk.server.on_stream = [&](CallContext*, Handle const& handle) {
    // Each stream replaces the handler, and with it the handle, of the stream before, which is
    // over by then.
    server.on_remote = [handle](Status const&) { handle->writer()->Done(); };
    return &server;
  };
  int calls = 0;
  Listener client;
  client.on_over = [&](Status const& status) {
    ASSERT_EQ(status.code, 0);
    // Ends the chain. The first Ask() makes this 1, which starts a Tell(); its end makes it 2,
    // which starts an Ask(), and so on until 20,000.
    if (++calls == kManyCalls) return;
    if (calls % 2 == 0) {
      talk.stub.Ask(Word("next"), &client);
    } else {
      talk.stub.Tell(&client)->writer()->Last(Word("next"));
    }
  };
  // The whole chain runs on the small thread before Ask() returns there, so the count can be
  // checked right after the join.
  OnSmallStack([&] { talk.stub.Ask(Word("first"), &client); });
  EXPECT_EQ(calls, kManyCalls);
}

// Each request makes the server ask itself again and answer when that answer is in. The 20,001st
// request finds 20,000 askers and answers directly; the text then travels back through all of them
// to the client.
TEST(CallsWithinCalls, EachWaitsForTheNextOne) {
  Conversation talk;
  struct Asker : Listener {
    Handle answer;
  };
  std::vector<std::unique_ptr<Asker>> askers;
  talk.server.on_request = [&](CallContext*, std::string const&, Handle const& handle) {
    if (askers.size() == kManyCalls) return handle->writer()->Last(Word("that's all"));
    // Held by pointer, so that an asker keeps its address when the vector grows: the pending calls
    // and the lambda below refer to it.
    askers.push_back(std::make_unique<Asker>());
    Asker* const asker = askers.back().get();
    asker->answer = handle;
    asker->on_next = [asker](std::string const& text) {
      asker->answer->writer()->Last(Word(text));
    };
    talk.stub.Ask(Word("go on"), asker);
  };
  Listener client;
  OnSmallStack([&] { talk.stub.Ask(Word("go on"), &client); });
  EXPECT_EQ(client.heard, (std::vector<std::string>{"next that's all", "remote 0", "over 0"}));
}

TEST(CallsWithinCalls, MayBeDroppedWhileTheirEventsWait) {
  // Covers depths on both sides of 16, where the tests below expect a call to wait, so that the
  // same steps are tried with and without waiting events.
  for (int depth = 14; depth < 19; ++depth) {
    SCOPED_TRACE(depth);
    Conversation talk;
    Listener client;
    Listener server;
    talk.server.on_request = [](CallContext*, std::string const&, Handle const&) {};
    talk.server.on_stream = [&](CallContext*, Handle const&) { return &server; };
    Handle request = talk.stub.Ask(Word("hello"), &client);
    Handle stream = talk.stub.Tell(&client);
    AtDepth(depth, [&] {
      request->Cancel();
      // A second Cancel(), then dropping the handle at once: events that still wait must neither
      // be doubled nor need the handle.
      request->Cancel();
      request.reset();
      stream->Cancel();
      stream->writer()->Next(Word("too late"));
      stream.reset();
      talk.stub.Ask(Word("never mind"), &client)->Cancel();
    });
    // Three calls were started, two before AtDepth() and one within, and each has to end once. The
    // status isn't compared, just the beginning of the event.
    EXPECT_EQ(std::count_if(client.heard.begin(), client.heard.end(),
                            [](std::string const& event) { return event.find("over") == 0; }),
              3);
  }
}

TEST(CallsWithinCalls, DontKeepOthersWaiting) {
  Conversation talk;
  Handle answer;
  talk.server.on_request = [&](CallContext*, std::string const& text, Handle const& handle) {
    if (text == "later") {
      answer = handle;
    } else {
      handle->writer()->Done();
    }
  };
  int calls = 0;
  Listener patient;
  // If the waiting event had to let the busy chain finish first, the count would be 20,000 here.
  patient.on_over = [&](Status const&) { EXPECT_LT(calls, 100); };
  talk.stub.Ask(Word("later"), &patient);
  Listener busy;
  busy.on_over = [&](Status const&) {
    if (++calls < kManyCalls) talk.stub.Ask(Word("next"), &busy);
  };
  AtDepth(16, [&] {
    // Comes before the busy chain is started, so this ending is the first in line when both have
    // to wait.
    answer->writer()->Error(AppStatus(3, "busy"));
    talk.stub.Ask(Word("first"), &busy);
  });
  EXPECT_EQ(patient.heard, (std::vector<std::string>{"remote 3: busy", "over 3: busy"}));
  EXPECT_EQ(calls, kManyCalls);
}

TEST(CallsWithinCalls, ABusyCallDoesntKeepOthersWaiting) {
  Conversation talk;
  Handle answer;
  Handle answers;
  Listener server;
  talk.server.on_request = [&](CallContext*, std::string const&, Handle const& handle) {
    answer = handle;
  };
  talk.server.on_stream = [&](CallContext*, Handle const& handle) {
    answers = handle;
    return &server;
  };
  Listener patient;
  talk.stub.Ask(Word("later"), &patient);
  Listener busy;
  Handle const requests = talk.stub.Chat(&busy);
  int words = 0;
  // Here a single call keeps itself busy: each word makes the server's observer send the next
  // request on the same stream.
  server.on_next = [&](std::string const&) {
    if (++words == 2) answer->writer()->Done();  // the first one that has waited
    if (words < kManyCalls) requests->writer()->Next(Word("next"));
  };
  patient.on_over = [&](Status const&) { EXPECT_LT(words, 100); };
  // One level less than in the test above, so that the first word is still delivered directly and
  // the second has to wait.
  AtDepth(15, [&] { requests->writer()->Next(Word("first")); });
  // The "remote" and the "over" of the patient call.
  EXPECT_EQ(patient.heard.size(), 2);
  EXPECT_EQ(words, kManyCalls);
}

// Counts what it hears; fails when two events come at once, or one after the last.
class Counter : public Observer {
 public:
  void Next(WordMsg const& word) override {
    Event event(this);
    ++words_;
    // A word is the letter of its writer and a number, which has to rise.
    int& last = last_[word.text().front() - 'a'];
    // For "c17" the letter picks last_[2] and the number is 17. Words of different writers may
    // mix, but those of one writer must keep their order.
    int const number = std::stoi(word.text().substr(1));
    EXPECT_GT(number, last);
    last = number;
  }
  void RemoteStatus(Status const&) override { Event event(this); }
  void CallStatus(Status const& status) override {
    Event event(this);
    is_over_ = true;
    code_ = status.code;
    // Stored last: a thread that sees is_over() as true also sees the code written before it.
    over_.store(true);
  }

  bool is_over() const { return over_; }
  int words() const { return words_; }
  int code() const { return code_; }

 private:
  // Marks the time an event takes. exchange() returns the old value, so a true means that another
  // event is still running. The plain members are protected by nothing but this promise that
  // events don't overlap.
  struct Event {
    explicit Event(Counter* counter) : counter(counter) {
      EXPECT_FALSE(counter->runs_.exchange(true)) << "two events at once";
      EXPECT_FALSE(counter->is_over_) << "an event after the last";
    }
    ~Event() { counter->runs_ = false; }
    Counter* const counter;
  };

  std::atomic<bool> runs_{false};
  std::atomic<bool> over_{false};
  bool is_over_ = false;
  int code_ = -1;
  int words_ = 0;
  // Starts at 0, so writers have to count from 1.
  int last_[26] = {};
};

void OnThreads(int count, std::function<void(int)> const& work) {
  std::vector<std::thread> threads;
  // Each thread gets its own copy of `work`; what the threads share is what `work` captured by
  // reference.
  for (int i = 0; i < count; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
}

// Each holder leaves a mark, which the destructor has to find.
struct Shared : ::zyr::RefCounted<Shared, ::zyr::IRefCountable> {
  explicit Shared(std::atomic<int>* found) : found(found) {}
  // Adds 2 when both marks are visible to the thread that destroys the object. Relaxed order is
  // enough for the sum, as it is read after the threads are joined.
  ~Shared() override { found->fetch_add(marks[0] + marks[1], std::memory_order_relaxed); }
  std::atomic<int>* const found;
  mutable int marks[2] = {};
};

TEST(ReferencesOnThreads, TheLastOneDestroysTheObject) {
  constexpr int kObjects = 20'000;
  std::atomic<int> found{0};
  std::vector<boost::intrusive_ptr<Shared>> references[2];
  for (int n = 0; n < kObjects; ++n) references[0].emplace_back(new Shared(&found));
  // Gives each object a second reference, one for each thread.
  references[1] = references[0];
  OnThreads(2, [&](int i) {
    for (boost::intrusive_ptr<Shared>& reference : references[i]) {
      // A plain write before the reference is given up. The release has to make it visible to the
      // other thread in case that one runs the destructor.
      reference->marks[i] = 1;
      reference.reset();
    }
  });
  // 40,000 in all. A mark not seen, or an object never destroyed, would make it less.
  EXPECT_EQ(found, 2 * kObjects);
}

TEST(CallsOnThreads, SeveralWriteToOneCall) {
  constexpr int kWriters = 4;
  constexpr int kWords = 5'000;
  Conversation talk;
  Counter client;
  Counter server;
  Handle answers;
  talk.server.on_stream = [&](CallContext*, Handle const& handle) {
    answers = handle;
    return &server;
  };
  Handle const requests = talk.stub.Chat(&client);
  OnThreads(kWriters, [&](int i) {
    // A letter for each writer, used in both directions, so that Counter can check the order
    // within each writer's words.
    std::string const letter(1, static_cast<char>('a' + i));
    for (int n = 1; n <= kWords; ++n) {
      requests->writer()->Next(Word(letter + std::to_string(n)));
      answers->writer()->Next(Word(letter + std::to_string(n)));
    }
  });
  // After the join, because a word written after Done() would be ignored and missing from the
  // count of 20,000.
  requests->writer()->Done();
  answers->writer()->Done();
  EXPECT_EQ(client.words(), kWriters * kWords);
  EXPECT_EQ(server.words(), kWriters * kWords);
  EXPECT_EQ(client.code(), 0);
  EXPECT_EQ(server.code(), 0);
}

TEST(CallsOnThreads, NoRequestIsServedAfterTheEnd) {
  Conversation talk;
  // Waiting at this depth, the request is cancelled before the server has seen it, so the method
  // must not run at all.
  talk.server.on_request = [](CallContext*, std::string const&, Handle const&) { FAIL(); };
  talk.server.on_stream = [](CallContext*, Handle const&) -> Observer* {
    ADD_FAILURE();
    return nullptr;
  };
  Listener client;
  AtDepth(16, [&] {
    Handle const request = talk.stub.Ask(Word("hello"), &client);  // waits
    Handle const stream = talk.stub.Tell(&client);
    stream->writer()->Next(Word("hello"));
    // Joined inside AtDepth(), so that both calls are cancelled while their requests still wait.
    std::thread([&] {
      request->Cancel();
      stream->Cancel();
    }).join();
    EXPECT_EQ(client.heard, std::vector<std::string>(2, "over 9"));
  });
  // Leaving the depth lets waiting events run; none of them may add to the two endings.
  EXPECT_EQ(client.heard.size(), 2);
}

// Clients and servers end the same calls at the same time, each in its own way.
TEST(CallsOnThreads, EveryCallEndsOnce) {
  constexpr int kClients = 4;
  constexpr int kCalls = 2'000;
  auto const end = [](int way, Handle const& handle) {
    switch (way % 5) {
      case 0:
        return handle->writer()->Done();
      case 1:
        return handle->writer()->Last(Word("z1"));
      case 2:
        return handle->writer()->Error(AppStatus(5, "enough"));
      case 3:
        return handle->Cancel();
      default:
        return;  // and drop the handle
    }
  };

  Conversation talk;
  // Sized in advance, so that threads can fill different slots without a lock and no slot moves.
  std::vector<std::unique_ptr<Counter>> servers(kClients * kCalls);
  std::vector<std::unique_ptr<Counter>> clients(kClients * kCalls);
  std::atomic<int> served{0};
  std::mutex mutex;
  std::vector<Handle> unanswered;
  talk.server.on_stream = [&](CallContext*, Handle const& handle) {
    std::unique_ptr<Counter>& server = servers[served++];
    server = std::make_unique<Counter>();
    std::lock_guard<std::mutex> const lock(mutex);
    // From here on another thread can answer and end the call, even before this method has
    // returned its observer.
    unanswered.push_back(handle);
    return server.get();
  };

  std::atomic<int> answered{0};
  OnThreads(2 * kClients, [&](int i) {
    if (i < kClients) {
      // Client 1 takes 1, 5, 9 and so on, so that the four clients together use each of the 8,000
      // slots once.
      for (int n = i; n < kClients * kCalls; n += kClients) {
        clients[n] = std::make_unique<Counter>();
        Handle const requests = talk.stub.Chat(clients[n].get());
        requests->writer()->Next(Word("a1"));
        end(n / 5, requests);
        requests->status();  // perhaps while the server ends the call
      }
    } else {
      while (answered < kClients * kCalls) {
        Handle answers;
        {
          std::lock_guard<std::mutex> const lock(mutex);
          if (unanswered.empty()) continue;
          // Swapping leaves no second handle behind in the vector. The way that just drops the
          // handle depends on this one being the last.
          answers.swap(unanswered.back());
          unanswered.pop_back();
        }
        answers->writer()->Next(Word("a1"));
        end(answered++, answers);
      }
    }
  });
  for (auto const& client : clients) EXPECT_TRUE(client->is_over());
  for (auto const& server : servers) EXPECT_TRUE(server->is_over());
}

// Whoever hears the last answer may drop the call under the thread that still writes it.
TEST(CallsOnThreads, AreDroppedWhileTheirLastAnswerReturns) {
  for (int n = 0; n < 200; ++n) {
    Conversation talk;
    Handle answers;
    talk.server.on_request = [&](CallContext*, std::string const&, Handle const& handle) {
      answers = handle;
    };
    std::atomic<bool> is_over{false};
    std::atomic<bool> is_dropped{false};
    Listener client;
    // In even rounds the event holds the writing thread until the handle is dropped, so the two
    // are sure to overlap. In odd rounds it returns at once.
    client.on_over = [&](Status const&) {
      is_over = true;
      while (n % 2 == 0 && !is_dropped) std::this_thread::yield();  // or after it returned
    };
    talk.stub.Ask(Word("hello"), &client);
    // Captures the writer and not the handle, so the reset below drops the last handle the server
    // side has, possibly while Done() is still running.
    std::thread writer([writer = answers->writer()] { writer->Done(); });
    while (!is_over) std::this_thread::yield();
    answers.reset();
    is_dropped = true;
    writer.join();
  }
}

// One thread's implementation hands the callback over while another thread ends the call.
TEST(CallsOnThreads, TheStatusCallbackRunsOnce) {
  constexpr int kCalls = 5'000;
  // Has no state, since the same observer serves calls that may end on either thread.
  struct Client : Observer {
    void Next(WordMsg const&) override {}
    void CallStatus(Status const&) override {}
  } client;
  Conversation talk;
  std::atomic<Handle*> unanswered{nullptr};
  std::atomic<int> told{0};
  talk.server.on_request = [&](CallContext* context, std::string const&, Handle const& handle) {
    // Set before the handle is published below, so the other thread can end the call while this
    // method is still returning with the callback in place.
    context->status_callback = [&](Status const&) { ++told; };
    while (unanswered != nullptr) std::this_thread::yield();
    unanswered = new Handle(handle);
  };
  std::thread answerer([&] {
    for (int n = 0; n < kCalls; ++n) {
      while (unanswered == nullptr) std::this_thread::yield();
      // Empties the slot, which lets the next request publish its handle, and takes ownership of
      // the one allocated there.
      std::unique_ptr<Handle> const handle(unanswered.exchange(nullptr));
      (*handle)->writer()->Done();
    }
  });
  for (int n = 0; n < kCalls; ++n) talk.stub.Ask(Word("hello"), &client);
  answerer.join();
  // A callback that was skipped would make the sum too small, one that ran on both threads too
  // large.
  EXPECT_EQ(told, kCalls);
}

}  // namespace
}  // namespace torvix::zyr::test
