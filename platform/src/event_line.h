#pragma once

#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "zyr/array_view.h"
#include "zyr/rpc/rpc_method.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// What one side of a call hears.
struct Event {
  enum Kind {
    kStart,   // the call comes in, with its request if the method takes a single one
    kStream,  // the other side sends: a message, the ending of its stream, or both
    kListen,  // the other side wants to hear when the call is over
    kOver,    // the call ends
  };

  Kind kind;
  array_view<unsigned char> const* message;
  Status const* status;
};

// An event that waits for its turn, or room for one.
struct WaitingEvent {
  Event event;
  WaitingEvent* next;
  bool is_copy;
};

// Runs the events of one side of a call: one at a time, in the order in which they came, each on
// the thread that brings it. While one runs, the next ones wait, and its thread comes to them
// later. No lock is held meanwhile, so an event may bring others, to any side of any call.
//
// The lines on which events wait take turns, an event each, so that a busy call doesn't keep the
// others waiting. They may take them within an event that still runs: that one, and its line, then
// wait for all of them.
//
// The line is a part of its call, which has to live until the line is left. An event that waits
// holds the call. One that runs at once doesn't: it comes from an end of the call, and if that end
// is dropped meanwhile, the news of it waits on this very line.
template <typename Call>
class EventLine {
 public:
  EventLine(Call* call, CallSide side) : call_(call), side_(side) {}

  void Run(Event const& event) {
    Thread& thread = this_thread_;
    int none = 0;
    if (thread.depth == kMaxDepth || !events_.compare_exchange_strong(none, 1)) {
      return WaitAsCopy(event);
    }
    ++thread.depth;
    Hear(event);
    --thread.depth;
    Leave();
    if (thread.first_line != nullptr) Work();
  }

  // For an event that must not fail for want of memory: it has `room` to wait in, and its message
  // and status live until it has run. It always holds the call, so anybody may bring it.
  void Run(Event const& event, WaitingEvent* room) {
    *room = {event, nullptr, false};
    Wait(room);
  }

  // For an event that may run beside others: it saves a twentieth of a short call to take no turn.
  void RunAlone(Event const& event) {
    Thread& thread = this_thread_;
    if (thread.depth == kMaxDepth) return WaitAsCopy(event);
    ++thread.depth;
    Hear(event);
    --thread.depth;
    if (thread.first_line != nullptr) Work();
  }

  bool is_idle() const { return events_ == 0; }

 private:
  // Events run within events: the answer within the request, the next request within the answer.
  // From this depth on they wait until the thread has come back up, so that any number of calls can
  // follow from one another.
  static constexpr int kMaxDepth = 16;

  struct Thread {
    int depth = 0;  // how many events run on it, one within another
    // Its lines on which events wait. The next one to have a turn comes first.
    EventLine* first_line = nullptr;
    EventLine* last_line = nullptr;
  };

  // An event with copies of its message and status.
  struct Copy : WaitingEvent {
    explicit Copy(Event const& original) : WaitingEvent{original, nullptr, true} {
      if (original.message != nullptr) {
        unsigned char const* const data = original.message->data();
        bytes.assign(data, data + original.message->size());
        message = {bytes.data(), bytes.size()};
        event.message = &message;
      }
      if (original.status != nullptr) {
        status = *original.status;
        event.status = &status;
      }
    }

    std::vector<unsigned char> bytes;
    array_view<unsigned char> message{nullptr, 0};
    Status status{kSuccess};
  };

  void Hear(Event const& event) noexcept {
    side_ == CallSide::kStub ? call_->HearOnClient(event) : call_->HearOnServer(event);
  }

  void WaitAsCopy(Event const& event) { Wait(new Copy(event)); }

  void Wait(WaitingEvent* event) {
    call_->AddRef();
    {
      std::lock_guard<std::mutex> const lock(mutex_);
      (first_ != nullptr ? last_->next : first_) = event;
      last_ = event;
      if (events_++ > 0) return;  // the thread that has the line comes to this event
    }
    Queue();
    if (this_thread_.depth < kMaxDepth) Work();
  }

  WaitingEvent* TakeFirst() {
    std::lock_guard<std::mutex> const lock(mutex_);
    return std::exchange(first_, first_->next);
  }

  // After an event. If no other waits, the call may be gone when this returns.
  void Leave() {
    if (--events_ > 0) Queue();
  }

  void Queue() {
    Thread& thread = this_thread_;
    (thread.first_line != nullptr ? thread.last_line->next_line_ : thread.first_line) = this;
    thread.last_line = this;
  }

  // Runs the events that wait on the thread's lines.
  static void Work() {
    Thread& thread = this_thread_;
    ++thread.depth;
    while (EventLine* const line = thread.first_line) {
      thread.first_line = std::exchange(line->next_line_, nullptr);
      WaitingEvent* const event = line->TakeFirst();
      line->Hear(event->event);
      if (event->is_copy) delete static_cast<Copy*>(event);
      Call* const call = line->call_;
      line->Leave();
      call->Release();
    }
    --thread.depth;
  }

  inline static thread_local Thread this_thread_;

  Call* const call_;
  CallSide const side_;

  // The events that wait, and the one that runs. The line is a thread's as long as there are any.
  std::atomic<int> events_{0};
  EventLine* next_line_ = nullptr;  // of that thread: its turn comes after this one's

  std::mutex mutex_;  // guards the events that wait
  WaitingEvent* first_ = nullptr;
  WaitingEvent* last_ = nullptr;
};

}  // namespace zyr::rpc
