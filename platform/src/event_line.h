#pragma once

#include <atomic>

#include "zyr/array_view.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// What one side of a call hears.
struct Event {
  enum Kind {
    kStart,   // the call comes in, with its request if the method takes a single one
    kStream,  // the other side sends: a message, the ending of its stream, or both
    kWatch,   // the other side wants to hear how the call ends
    kOver,    // the call ends
    kGone,    // nobody holds the other end any more
  };

  Kind kind;
  array_view<unsigned char> const* message = nullptr;
  Status const* status = nullptr;
};

// Runs the events of one side of a call: one at a time, in the order in which they came, each on
// the thread that brings it. While one runs, the next ones wait, and its thread goes on with them.
// Nobody waits for a lock, so an event may bring others, to any side of any call.
class EventLine {
 public:
  // An event that can wait: its message and status live until it has run.
  struct Waiting {
    Event event;
    Waiting* next = nullptr;
    bool is_copy = false;
  };

  void Run(Event const& event);
  void Run(Waiting* event);

  // For an event that may run beside others.
  void RunAlone(Event const& event);

  bool is_idle() const { return last_.load(std::memory_order_acquire) == nullptr; }

 protected:
  ~EventLine() = default;

  // Answers whether this was the last event that the line has to wait for. Then Done() follows, as
  // soon as the thread has left the line; that call may destroy it.
  virtual bool Hear(Event const& event) noexcept = 0;
  virtual void Done() = 0;

 private:
  void Work(Event const* event);
  static void WorkPostponed();
  Waiting* Leave();

  // The youngest of the events that wait. While an event runs and none waits: &running. Else null.
  std::atomic<Waiting*> last_{nullptr};
  EventLine* next_postponed_ = nullptr;
};

}  // namespace zyr::rpc
