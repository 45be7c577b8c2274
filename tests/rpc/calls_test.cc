// Calls from a stub to a service, over the in-process channel.

#include <gtest/gtest.h>

#include <cctype>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <memory>
#include <new>
#include <ostream>
#include <stdexcept>
#include <string>
#include <vector>

#include "talk.h"
#include "zyr/logger.h"
#include "zyr/rpc/library_log_level.h"

namespace torvix::zyr::test {
namespace {

using Heard = std::vector<std::string>;

// The call has run to its end by the time Ask() returns, so the events can be compared at once.
// The listener notes "next" with the text of an answer, "remote" with the status the other side
// sent, and "over" with the final status; the last two append the status message when there is
// one.
TEST(Calls, AUnaryMethodAnswersOnce) {
  Conversation talk;
  talk.server.on_request = [](CallContext*, std::string const& text, Handle const& handle) {
    handle->writer()->Last(Word(text + "!"));
  };
  Listener client;
  Handle const handle = talk.stub.Ask(Word("hello"), &client);
  EXPECT_EQ(client.heard, (Heard{"next hello!", "remote 0", "over 0"}));
  // The handle outlives the call and still knows its status, but it has no writer now. The
  // streaming tests below do still get a writer after the end, and what they write to it is
  // ignored.
  EXPECT_EQ(handle->writer(), nullptr);
  EXPECT_EQ(handle->status().code, 0);
}

TEST(Calls, MessagesOfAnySizeArrive) {
  Conversation talk;
  talk.server.on_request = [](CallContext*, std::string const& text, Handle const& handle) {
    handle->writer()->Last(Word(text));
  };
  // The core keeps up to 1024 bytes on the stack, of which three say how long the text is.
  for (int const size : {0, 1'021, 1'022, 1'000'000}) {
    // With the three bytes for the length, 1021 characters fill the 1024 bytes exactly and 1022
    // need one byte more. Size 0 differs from a WordMsg() with nothing set: an empty text arrives
    // as "next ", while the bare message fails to parse in the endings below.
    std::string const text(size, 'x');
    Listener client;
    talk.stub.Ask(Word(text), &client);
    // EXPECT_TRUE keeps a failure from printing a million characters; the size is enough to find
    // the case.
    EXPECT_TRUE(client.heard.front() == "next " + text) << size;
  }
}

TEST(Calls, AServerStreamsItsAnswersAlsoWhenItsMethodHasReturned) {
  Conversation talk;
  Listener server;
  Handle kept;
  talk.server.on_request = [&](CallContext* context, std::string const&, Handle const& handle) {
    // A method that takes a single request returns no observer, so this callback is how the server
    // side learns of the end.
    context->status_callback = [&](Status const& status) { server.CallStatus(status); };
    handle->writer()->Next(Word("one"));
    // The copy keeps the call open after the method returns. Without it the last handle would go
    // and the call would end with kUnanswered after "next one".
    kept = handle;
  };
  Listener client;
  Handle const handle = talk.stub.Listen(Word("count"), &client);
  EXPECT_EQ(handle->status().code, 1);  // it runs
  // Checks that the status is already final while the client hears about the end, not just
  // afterwards.
  client.on_over = [&](Status const&) { EXPECT_EQ(handle->status().code, 0); };
  kept->writer()->Next(Word("two"));
  kept->writer()->Done();
  // Done() has fixed the outcome. Neither this text nor the error 5 after it reaches a side, and
  // the status stays 0.
  kept->writer()->Next(Word("too late"));
  kept->writer()->Error(AppStatus(5, ""));
  EXPECT_EQ(client.heard, (Heard{"next one", "next two", "remote 0", "over 0"}));
  EXPECT_EQ(kept->status().code, 0);
  EXPECT_EQ(server.heard, Heard{"over 0"});
}

TEST(Calls, AClientStreamsItsRequests) {
  Conversation talk;
  Listener server;
  Listener callback;
  // A streaming method has two ways to hear the end: the observer it returns and the status
  // callback. When both are set, both are told, so the two lists are checked apart.
  talk.server.on_stream = [&](CallContext* context, Handle const& handle) {
    context->status_callback = [&](Status const& status) { callback.CallStatus(status); };
    // The captured copy holds the call open until the client's stream ends, and the single answer
    // is sent from there.
    server.on_remote = [handle](Status const&) { handle->writer()->Last(Word("thanks")); };
    return &server;
  };
  Listener client;
  Handle const handle = talk.stub.Tell(&client);
  EXPECT_EQ(server.heard, Heard{});  // nothing is sent yet
  handle->writer()->Next(Word("a"));
  handle->writer()->Last(Word("b"));
  // Last() is a message and the ending in one, so the stream is closed and this word doesn't show
  // up at the server.
  handle->writer()->Next(Word("too late"));
  EXPECT_EQ(server.heard, (Heard{"next a", "next b", "remote 0", "over 0"}));
  EXPECT_EQ(client.heard, (Heard{"next thanks", "remote 0", "over 0"}));
  EXPECT_EQ(callback.heard, Heard{"over 0"});
}

TEST(Calls, BothStreamAsTheyLike) {
  Conversation talk;
  Listener server;
  Handle answers;
  talk.server.on_stream = [&](CallContext*, Handle const& handle) {
    answers = handle;
    // This captures the outer `answers` by reference and so adds no handle of its own to the call.
    server.on_next = [&](std::string const& text) { answers->writer()->Next(Word(text + "?")); };
    // An answer may be written before the method has returned its observer. It comes first at the
    // client, ahead of the echoes.
    handle->writer()->Next(Word("welcome"));
    return &server;
  };
  Listener client;
  Handle const requests = talk.stub.Chat(&client);
  requests->writer()->Next(Word("a"));
  answers->writer()->Next(Word("by the way"));
  requests->writer()->Next(Word("b"));
  // This closes the client's direction alone. The server hears "remote 0" but no "over" until it
  // ends its own answers, which it does two lines below.
  requests->writer()->Done();
  requests->writer()->Next(Word("too late"));
  answers->writer()->Done();
  EXPECT_EQ(server.heard, (Heard{"next a", "next b", "remote 0", "over 0"}));
  EXPECT_EQ(client.heard,
            (Heard{"next welcome", "next a?", "next by the way", "next b?", "remote 0", "over 0"}));
}

// A callback that holds the handle of its own call forms a cycle if the call keeps the callback.
// The test passes only if the callback is destroyed once the call is over.
TEST(Calls, AStatusCallbackMayHoldTheHandle) {
  Conversation talk;
  // The callback's copy of this pointer raises the count, so the count tells whether the callback
  // still exists. The lambda around it captures by reference and adds nothing.
  auto const resource = std::make_shared<int>();
  talk.server.on_request = [&](CallContext* context, std::string const&, Handle const& handle) {
    context->status_callback = [handle, resource](Status const&) {};
    handle->writer()->Done();
  };
  Listener client;
  talk.stub.Ask(Word("hello"), &client);
  // One owner is left, the local variable, although `talk` and its server are still alive.
  EXPECT_EQ(resource.use_count(), 1);
}

// ---- How calls end when something goes wrong

std::string const kUnanswered = "15: the server dropped the call before Last(), Done() or Error()";
// Like its neighbours this is written as the listener notes a status, code first, so that a row
// can append it to "remote " or "over ". A plain Cancel() gives 9 too, but without a text.
std::string const kUnfinished = "9: the client dropped its stream before Last(), Done() or Error()";
std::string const kNoMethod = "11: no service of the channel has this method";

// One row of the table: what to do, then what each side has to hear for it and what the log has to
// say.
struct Ending {
  char const* name;
  // Has to bring its calls to an end before it returns, since the lists are compared right after
  // it.
  std::function<void(Conversation&, Listener& client, Listener& server)> call;
  // Compared as a whole, so an event that is missing, doubled or out of order fails the row.
  Heard client;
  Heard server;  // the observer of the client's stream, or the status callback
  // A part of the expected output suffices. An empty text is stricter: then nothing at all may be
  // written to stderr.
  std::string log;
};

// GoogleTest finds this by argument-dependent lookup, which is why it stands in the namespace of
// Ending. Without it a failure would show the raw bytes of the struct.
void PrintTo(Ending const& ending, std::ostream* out) { *out << ending.name; }

class Endings : public testing::TestWithParam<Ending> {};

TEST_P(Endings, ReachBothSides) {
  Conversation talk;
  Listener client;
  Listener server;
  testing::internal::CaptureStderr();
  // Handles local to the row are gone when this returns, so endings that come from dropping a
  // handle are in the lists, and their log lines are in the captured text.
  GetParam().call(talk, client, server);
  std::string const log = testing::internal::GetCapturedStderr();
  EXPECT_EQ(client.heard, GetParam().client);
  EXPECT_EQ(server.heard, GetParam().server);
  if (GetParam().log.empty()) {
    EXPECT_EQ(log, "");
  } else {
    EXPECT_NE(log.find(GetParam().log), std::string::npos) << log;
    // The first and the last place of the prefix are the same when it occurs once. A second log
    // line for the same mishap would move the last one.
    EXPECT_EQ(log.find("zyr-rpc"), log.rfind("zyr-rpc")) << log;  // one line tells it
  }
}

// A single request, which `answer` gets to answer.
template <typename Answer>
auto Ask(Answer answer) {
  // Takes `answer` by value because the result is stored in the table and runs long after Ask()
  // has returned.
  return [answer](Conversation& talk, Listener& client, Listener& server) {
    talk.server.on_request = [&](CallContext* context, std::string const&, Handle const& handle) {
      // Set before `answer` runs, so that an ending made inside `answer` is told as well.
      context->status_callback = [&](Status const& status) { server.CallStatus(status); };
      // If this throws, the callback set above isn't run: the row for a throwing implementation
      // expects nothing on the server's side.
      answer(client, handle);
    };
    talk.stub.Ask(Word("hello"), &client);
  };
}

// A stream of requests that `requests` sends and `server` observes.
template <typename Requests>
auto Tell(Requests requests) {
  return [requests](Conversation& talk, Listener& client, Listener& server) {
    // Keeps the call open on the server's side while `requests` runs. The method fills it in
    // during stub.Tell(), and as it is passed by reference, `requests` sees the filled handle.
    Handle answers;
    talk.server.on_stream = [&](CallContext*, Handle const& handle) {
      answers = handle;
      return &server;
    };
    // The client's handle is a temporary that goes at the end of this statement, before `answers`
    // does. A client that never ends its stream therefore gets kUnfinished and not kUnanswered.
    requests(talk.stub.Tell(&client), answers, client, server);
  };
}

// After its name and action, a row lists the client's events, the server's events and the log. Who
// hears a "remote" tells where the ending came from: a side that ends the call itself, or fails on
// what it receives, hears just "over".
INSTANTIATE_TEST_SUITE_P(
    Calls, Endings,
    testing::Values(
        Ending{"the server answers with an error",
               Ask([](Listener&, Handle const& handle) {
                 // The client gets the error as the remote status and again as the final one; the
                 // server's callback hears the final one alone.
                 handle->writer()->Error(AppStatus(3, "no such word"));
               }),
               {"remote 3: no such word", "over 3: no such word"},
               {"over 3: no such word"},
               ""},
        Ending{"the implementation throws",
               Ask([](Listener&, Handle const&) { throw std::runtime_error("full"); }),
               {"remote 15", "over 15"},
               {},
               "zyr-rpc errorCode:RPC101 Exception occurred in service implementation for "
               "torvix.zyr.test.Talk/Ask: full\n"},
        Ending{"the implementation drops the call without an answer",
               Ask([](Listener&, Handle const&) {}),
               {"remote " + kUnanswered, "over " + kUnanswered},
               {"over " + kUnanswered},
               ""},
        Ending{"the server forgets to end its answers",
               Ask([](Listener&, Handle const& handle) { handle->writer()->Next(Word("fine")); }),
               {"next fine", "remote " + kUnanswered, "over " + kUnanswered},
               {"over " + kUnanswered},
               ""},
        Ending{"the request doesn't parse",
               [](Conversation& talk, Listener& client, Listener&) {
                 // A message with nothing set becomes a payload of 0 bytes, which the receiver
                 // refuses with 14. The service method isn't reached, so there is no callback to
                 // tell.
                 talk.stub.Ask(WordMsg(), &client);
               },
               {"remote 14", "over 14"},
               {},
               "zyr-rpc errorCode:RPC400 Failed to parse payload (0 bytes) for "
               "torvix.zyr.test.Talk/Ask\n"},
        Ending{"an answer doesn't parse",
               Ask([](Listener&, Handle const& handle) {
                 handle->writer()->Next(Word("fine"));
                 // This one fails at the client, so no "remote" precedes the client's "over 14".
                 // The call ends here, and the valid word after it is lost.
                 handle->writer()->Next(WordMsg());
                 handle->writer()->Last(Word("fine"));
               }),
               {"next fine", "over 14"},
               {"over 14"},
               "Failed to parse payload (0 bytes) for torvix.zyr.test.Talk/Ask\n"},
        Ending{"the client's observer throws",
               Ask([](Listener& client, Handle const& handle) {
                 // An int carries no text, so the log line ends after the method's path. The throw
                 // turns a call that had gone well into a 15 for both sides.
                 client.on_remote = [](Status const&) { throw 1; };
                 handle->writer()->Last(Word("fine"));
               }),
               {"next fine", "remote 0", "over 15"},
               {"over 15"},
               "Exception occurred in Observer::RemoteStatus for torvix.zyr.test.Talk/Ask\n"},
        Ending{"the client's observer throws at the end of the call",
               Ask([](Listener& client, Handle const& handle) {
                 // By now the outcome is settled: the exception is logged, but both sides keep
                 // their 0. Compare the row above, where the same mistake one event earlier
                 // changes the status.
                 client.on_over = [](Status const&) { throw std::runtime_error("full"); };
                 handle->writer()->Done();
               }),
               {"remote 0", "over 0"},
               {"over 0"},
               "Exception occurred in Observer::CallStatus for torvix.zyr.test.Talk/Ask: full\n"},
        Ending{"the server cancels",
               Ask([](Listener&, Handle const& handle) {
                 // The end is told on both sides as a bare 9, with no "remote" for the client, and
                 // the answer that follows is ignored.
                 handle->Cancel();
                 handle->writer()->Last(Word("too late"));
               }),
               {"over 9"},
               {"over 9"},
               ""},
        Ending{"no service has the method",
               [](Conversation& talk, Listener& client, Listener&) {
                 // A channel with an empty list of services. The stubs below are made anew because
                 // they have to use this channel.
                 talk.channel.reset(new ::zyr::rpc::InProcessChannel({}));
                 Talk::Stub("", "", {}, talk.channel).Ask(Word("hello"), &client);
                 // The second call shares the listener with the first, hence two pairs of events
                 // in one list. The stream's writer takes the word although the call has failed.
                 Talk::Stub("", "", {}, talk.channel).Chat(&client)->writer()->Next(Word("hello"));
               },
               {"remote " + kNoMethod, "over " + kNoMethod, "remote " + kNoMethod,
                "over " + kNoMethod},
               {},
               ""},
        Ending{"the implementation returns no observer",
               [](Conversation& talk, Listener& client, Listener& server) {
                 talk.server.on_stream = [&](CallContext* context, Handle const&) {
                   context->status_callback = [&](Status const& end) { server.CallStatus(end); };
                   // Unlike a throw, a missing observer leaves the callback in force: it hears the
                   // 15.
                   return nullptr;
                 };
                 talk.stub.Tell(&client)->writer()->Next(Word("hello"));
               },
               {"remote 15", "over 15"},
               {"over 15"},
               "zyr-rpc errorCode:RPC106 Service method implementation returned no observer for "
               "torvix.zyr.test.Talk/Tell\n"},
        Ending{"the implementation throws instead, and keeps the call",
               [](Conversation& talk, Listener& client, Listener& server) {
                 // Shows that the throw itself ends the call. Were it the loss of the last handle,
                 // this copy would hold the call open.
                 Handle kept;
                 // The return type has to be spelled out: the body has no return statement, and
                 // the lambda would otherwise return void.
                 talk.server.on_stream = [&](CallContext* context,
                                             Handle const& handle) -> Observer* {
                   context->status_callback = [&](Status const& end) { server.CallStatus(end); };
                   kept = handle;
                   throw std::runtime_error("full");
                 };
                 talk.stub.Tell(&client)->writer()->Next(Word("hello"));
               },
               {"remote 15", "over 15"},
               {},
               "zyr-rpc errorCode:RPC101 Exception occurred in service method implementation of "
               "torvix.zyr.test.Talk/Tell: full\n"},
        Ending{"the implementation ends the call before it returns an observer",
               [](Conversation& talk, Listener& client, Listener& server) {
                 talk.server.on_stream = [&](CallContext* context, Handle const& handle) {
                   context->status_callback = [&](Status const& end) { server.CallStatus(end); };
                   // The call is over before the server has an observer to be told through. The
                   // one returned afterwards still hears the end, but not the request that comes
                   // too late.
                   handle->writer()->Last(Word("closed"));
                   return &server;
                 };
                 talk.stub.Tell(&client)->writer()->Next(Word("too late"));
               },
               {"next closed", "remote 0", "over 0"},
               {"over 0", "over 0"},  // the observer and the callback
               ""},
        Ending{"a streamed request doesn't parse",
               Tell([](Handle const& requests, Handle const&, Listener&, Listener&) {
                 requests->writer()->Next(Word("fine"));
                 // The server can't read this one and ends the call, so the client hears the 14 as
                 // a remote status. The first word was delivered, the third is ignored.
                 requests->writer()->Next(WordMsg());
                 requests->writer()->Last(Word("too late"));
               }),
               {"remote 14", "over 14"},
               {"next fine", "over 14"},
               "Failed to parse payload (0 bytes) for torvix.zyr.test.Talk/Tell\n"},
        Ending{"the observer of the requests throws",
               Tell([](Handle const& requests, Handle const&, Listener&, Listener& server) {
                 // The listener notes the word before it calls on_next, so "next hello" is in the
                 // list. The end of the stream that Last() carries is no longer told.
                 server.on_next = [](std::string const&) { throw std::runtime_error("full"); };
                 requests->writer()->Last(Word("hello"));
               }),
               {"remote 15", "over 15"},
               {"next hello", "over 15"},
               "Exception occurred in Observer::Next for torvix.zyr.test.Talk/Tell: full\n"},
        Ending{"the observer of the requests throws at their end",
               Tell([](Handle const& requests, Handle const&, Listener&, Listener& server) {
                 // The client's stream ended well, which the server has noted as "remote 0", but
                 // the throw still makes the outcome 15.
                 server.on_remote = [](Status const&) { throw std::runtime_error("full"); };
                 requests->writer()->Done();
               }),
               {"remote 15", "over 15"},
               {"remote 0", "over 15"},
               "in Observer::RemoteStatus for torvix.zyr.test.Talk/Tell: full\n"},
        Ending{"the server refuses the last request",
               Tell([](Handle const& requests, Handle const& answers, Listener&, Listener& server) {
                 // The error is sent from within the event for the last request. The server hears
                 // "over 3" next and not the "remote 0" that Last() would have brought.
                 server.on_next = [&](std::string const&) {
                   answers->writer()->Error(AppStatus(3, ""));
                 };
                 requests->writer()->Last(Word("hello"));
               }),
               {"remote 3", "over 3"},
               {"next hello", "over 3"},
               ""},
        Ending{"the server ends the call at the last request while an answer comes in",
               Tell([](Handle const& requests, Handle const& answers, Listener& client,
                       Listener& server) {
                 server.on_next = [&](std::string const&) { answers->writer()->Last(Word("two")); };
                 // Answers and requests interlock here: "one" makes the client send its last
                 // request, and that makes the server send "two" before the event for "one" has
                 // returned. The test for "one" keeps "two" from sending yet another request.
                 client.on_next = [&](std::string const& word) {
                   if (word == "one") requests->writer()->Last(Word("hello"));
                 };
                 answers->writer()->Next(Word("one"));
               }),
               {"next one", "next two", "remote 0", "over 0"},
               {"next hello", "over 0"},
               ""},
        Ending{"the server drops the call at the last request while an answer comes in",
               [](Conversation& talk, Listener& client, Listener& server) {
                 // Written out instead of using Tell(), which hands `answers` over as const, while
                 // this row has to reset it.
                 Handle answers;
                 talk.server.on_stream = [&](CallContext*, Handle const& handle) {
                   answers = handle;
                   return &server;
                 };
                 Handle const requests = talk.stub.Tell(&client);
                 // Drops the one handle the server has kept, in the middle of the client's event
                 // for an answer written through that handle.
                 server.on_next = [&](std::string const&) { answers.reset(); };
                 client.on_next = [&](std::string const&) {
                   requests->writer()->Last(Word("hello"));
                 };
                 answers->writer()->Next(Word("one"));
               },
               {"next one", "remote " + kUnanswered, "over " + kUnanswered},
               {"next hello", "over " + kUnanswered},
               ""},
        Ending{"the answer to the last request is lost",
               Tell([](Handle const& requests, Handle const& answers, Listener&, Listener& server) {
                 // The client fails to read the answer, so it hears "over 14" alone. The server
                 // gets the same ending in place of the "remote 0" for a stream that was complete.
                 server.on_next = [&](std::string const&) { answers->writer()->Next(WordMsg()); };
                 requests->writer()->Last(Word("hello"));
               }),
               {"over 14"},
               {"next hello", "over 14"},
               "Failed to parse payload (0 bytes) for torvix.zyr.test.Talk/Tell\n"},
        Ending{"the client cancels while an answer comes in",
               Tell([](Handle const& requests, Handle const& answers, Listener& client, Listener&) {
                 client.on_next = [&](std::string const&) {
                   // Cancels from within an event of the same call. That event finishes, but after
                   // it neither the client's last word nor the server's "two" is delivered.
                   requests->Cancel();
                   requests->writer()->Last(Word("too late"));
                 };
                 answers->writer()->Next(Word("one"));
                 answers->writer()->Next(Word("two"));
               }),
               {"next one", "over 9"},
               {"over 9"},
               ""},
        Ending{"a request is lost while an answer comes in",
               Tell([](Handle const& requests, Handle const& answers, Listener& client, Listener&) {
                 client.on_next = [&](std::string const&) {
                   // The failure arises at the server while the client is still in its event for
                   // "one". The client hears of it afterwards, as a remote 14.
                   requests->writer()->Next(WordMsg());
                   requests->writer()->Next(Word("too late"));
                 };
                 answers->writer()->Next(Word("one"));
               }),
               {"next one", "remote 14", "over 14"},
               {"over 14"},
               "Failed to parse payload (0 bytes) for torvix.zyr.test.Talk/Tell\n"},
        Ending{"the client ends its stream with an error",
               Tell([](Handle const& requests, Handle const&, Listener&, Listener&) {
                 // The roles are swapped compared with a server's error: now the server hears the
                 // "remote" and the client just the "over".
                 requests->writer()->Error(AppStatus(5, "sorry"));
               }),
               {"over 5: sorry"},
               {"remote 5: sorry", "over 5: sorry"},
               ""},
        Ending{"the server answers the client's error",
               Tell([](Handle const& requests, Handle const& answers, Listener&, Listener& server) {
                 // The client's error doesn't settle the outcome while the server hears of it.
                 // This answer still gets through, and the call ends with 0 on both sides.
                 server.on_remote = [&](Status const&) { answers->writer()->Last(Word("pity")); };
                 requests->writer()->Error(AppStatus(5, ""));
               }),
               {"next pity", "remote 0", "over 0"},
               {"remote 5", "over 0"},
               ""},
        Ending{"the client drops its stream without an ending",
               Tell([](Handle const&, Handle const&, Listener&, Listener&) {}),
               {"over " + kUnfinished},
               {"remote " + kUnfinished, "over " + kUnfinished},
               ""}),
    [](auto const& info) {
      std::string name = info.param.name;
      for (char& c : name) {
        // GoogleTest allows letters, digits and underscores in these names, so "doesn't" becomes
        // "doesn_t". Two rows must not become equal this way. The cast is needed because isalnum()
        // is undefined for negative values.
        if (!std::isalnum(static_cast<unsigned char>(c))) c = '_';
      }
      return name;
    });

TEST(Calls, AStatusCallbackThatThrowsIsLogged) {
  Conversation talk;
  talk.server.on_request = [](CallContext* context, std::string const& text, Handle const& handle) {
    // Copies the text, because the callback may run when the method's argument is gone.
    context->status_callback = [text](Status const&) {
      // An exception without a message, to check that the log line then simply ends after the
      // path.
      if (text == "1") throw 1;
      throw std::runtime_error(text);
    };
    handle->writer()->Done();
  };
  Listener client;
  testing::internal::CaptureStderr();
  talk.stub.Ask(Word("full"), &client);
  talk.stub.Ask(Word("1"), &client);
  // Lowers one level at a time and leaves the other alone, so each has to hold the line back by
  // itself. The expected output has two lines for four calls.
  for (int* const level : {&::zyr::Logger::logLevel, &::zyr::rpc::library_log_level}) {
    *level = 1;
    talk.stub.Ask(Word("kept back"), &client);
    *level = 2;
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "zyr-rpc errorCode:RPC101 Exception occurred in status callback for "
            "torvix.zyr.test.Talk/Ask: full\n"
            "zyr-rpc errorCode:RPC101 Exception occurred in status callback for "
            "torvix.zyr.test.Talk/Ask\n");
  // Four calls, four good endings: what a status callback throws doesn't reach the client.
  EXPECT_EQ(client.heard, (Heard{"remote 0", "over 0", "remote 0", "over 0", "remote 0", "over 0",
                                 "remote 0", "over 0"}));
}

// What leaves a handler as an exception: there was no memory for the request, say.
struct Exhausted : ::zyr::rpc::ServiceBase {
  // Describes the method like any other but throws when asked for its handler, which is before any
  // service code could run.
  struct Method : ::zyr::rpc::RpcServiceMethod {
    using RpcServiceMethod::RpcServiceMethod;
    ::zyr::rpc::MethodHandler* handler() override { throw std::bad_alloc(); }
  };

  Exhausted() {
    ::zyr::rpc::RpcMethod const& ask = Talk::Stub::_rpcmethod_Ask;
    // Static, so that the pointer passed on below stays valid. As its address differs from that of
    // the stub's path, the method can be found only by comparing the characters.
    static std::string const path = ask.full_path;  // another binding than the stub's has its own
    table.methods.push_back(new Method(ask.package, ask.service, ask.full_service, ask.name,
                                       path.c_str(), ask.type, ::zyr::rpc::CallSide::kServer));
  }
  ::zyr::rpc::RpcServiceTable* service() override { return &table; }

  ::zyr::rpc::RpcServiceTable table;
};

TEST(Calls, AServerWithoutMemorySaysSo) {
  // Declared before the channel, which is given its bare address, so that it is destroyed after
  // it.
  Exhausted server;
  boost::shared_ptr<::zyr::rpc::RpcChannel> const channel(
      new ::zyr::rpc::InProcessChannel({&server}));
  Listener client;
  Talk::Stub("", "", {}, channel).Ask(Word("hello"), &client);
  EXPECT_EQ(client.heard, (Heard{"remote 7", "over 7"}));
}

// ---- While the process exits

void (*at_the_end)() = [] {};

// Registered before any library begins, this runs when all of them have destroyed their objects.
[[gnu::section(".preinit_array"), gnu::used]] void (*const kRegister)() = [] {
  // Exit handlers run in reverse order of registration, so the first one registered runs last. It
  // calls through the pointer, so that a test can choose the action later; by default it does
  // nothing. The dynamic linker honours this section in an executable, not in a shared library.
  on_exit([](int, void*) { at_the_end(); }, nullptr);
};

TEST(Calls, GoOnWhileTheProcessExits) {
  // Captures nothing, as it has to convert to a plain function pointer. It makes all it needs
  // itself, at a time when the program's static objects are gone.
  auto const call = [] {
    Conversation talk;
    talk.server.on_request = [](CallContext*, std::string const&, Handle const&) {};
    Listener client;
    talk.stub.Ask(Word("hello"), &client);
    std::cerr << client.heard.back();
  };
  // The assignment happens in the child process of the death test, so the action of the parent
  // stays empty. The child's stderr, written by the call, is matched against the pattern.
  EXPECT_EXIT((at_the_end = call, std::exit(0)), testing::ExitedWithCode(0),
              "^over 15: the server dropped the call");
}

}  // namespace
}  // namespace torvix::zyr::test
