#pragma once

#include <atomic>

#include "zyr/array_view.h"
#include "zyr/ref_counted.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// What one side of a call hears.
struct Event {
  enum Kind {
    kStart,   // the call comes in, with its request if the method takes a single one
    kStream,  // the other side sends: a message, the ending of its stream, or both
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

  explicit EventLine(IRefCountable const* call) : call_(call) {}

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

 protected:
  ~EventLine() = default;

  virtual void Hear(Event const& event) noexcept = 0;

 private:
  void Wait(Waiting* event);
  void Work(Event const* event);
  static void WorkPostponed();
  Waiting* Leave();

  IRefCountable const* const call_;

  // The youngest of the events that wait. While an event runs and none waits: &running. Else null.
  std::atomic<Waiting*> last_{nullptr};
  EventLine* next_postponed_ = nullptr;
};

}  // namespace zyr::rpc
