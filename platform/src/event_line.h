#pragma once

#include <atomic>

#include "zyr/array_view.h"
#include "zyr/rpc/rpc_method.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

class InProcessCall;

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

// Runs the events of one side of a call: one at a time, in the order in which they came, each on
// the thread that brings it. While one runs, the next ones wait, and its thread goes on with them.
// Nobody waits for a lock, so an event may bring others, to any side of any call.
//
// The line is a part of its call, which has to live until the line is left. An event that waits
// holds the call. One that runs at once doesn't: it comes from an end of the call, and if that end
// is dropped meanwhile, the news of it waits on this very line.
class EventLine {
 public:
  // An event that waits, or room for one.
  struct Waiting {
    Event event;
    Waiting* next;
    bool is_copy;
  };

  EventLine(InProcessCall* call, CallSide side) : call_(call), side_(side) {}

  void Run(Event const& event);

  // For an event that must not fail for want of memory: it has `room` to wait in, and its message
  // and status live until it has run. It always holds the call, so anybody may bring it.
  void Run(Event const& event, Waiting* room) {
    *room = {event, nullptr, false};
    Wait(room);
  }

  // For an event that may run beside others.
  void RunAlone(Event const& event);

  bool is_idle() const { return last_.load(std::memory_order_acquire) == nullptr; }

 private:
  void Hear(Event const& event) noexcept;

  // Short calls do without these, so they are never compiled into them.
  [[gnu::noinline]] void WaitAsCopy(Event const& event);
  [[gnu::noinline]] void Wait(Waiting* event);
  [[gnu::noinline]] void Work();
  [[gnu::noinline]] static void WorkPostponed();
  Waiting* Leave();

  InProcessCall* const call_;
  CallSide const side_;

  // The youngest of the events that wait. While an event runs and none waits: &running. Else null.
  std::atomic<Waiting*> last_{nullptr};
  EventLine* next_postponed_ = nullptr;
};

}  // namespace zyr::rpc
