#include "event_line.h"

#include <utility>
#include <vector>

#include "in_process_call.h"

namespace zyr::rpc {
namespace {

EventLine::Waiting running;

// Events run within events: the answer within the request, the next request within the answer. From
// this depth on they wait until the thread has come back up, so that any number of calls can follow
// from one another.
constexpr int kMaxDepth = 16;

struct Nesting {
  int depth = 0;  // how many events run on this thread, one within another
  // Lines that wait until there are fewer. The oldest comes first.
  EventLine* first_postponed = nullptr;
  EventLine* last_postponed = nullptr;
};
thread_local Nesting nesting __attribute__((tls_model("initial-exec")));  // found without a call

// An event with copies of its message and status.
struct Copy : EventLine::Waiting {
  explicit Copy(Event const& original) : Waiting{original, nullptr, true} {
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

}  // namespace

void EventLine::Hear(Event const& event) noexcept {
  side_ == CallSide::kStub ? call_->HearOnClient(event) : call_->HearOnServer(event);
}

void EventLine::RunAlone(Event const& event) {
  if (nesting.depth == kMaxDepth) return WaitAsCopy(event);
  ++nesting.depth;
  Hear(event);
  --nesting.depth;
  if (nesting.first_postponed != nullptr) WorkPostponed();
}

void EventLine::Run(Event const& event) {
  Waiting* last = nullptr;
  if (nesting.depth == kMaxDepth ||
      !last_.compare_exchange_strong(last, &running, std::memory_order_acquire)) {
    return WaitAsCopy(event);
  }
  ++nesting.depth;
  Hear(event);
  --nesting.depth;
  last = &running;
  if (!last_.compare_exchange_strong(last, nullptr, std::memory_order_release)) Work();
  if (nesting.first_postponed != nullptr) WorkPostponed();
}

void EventLine::WaitAsCopy(Event const& event) { Wait(new Copy(event)); }

void EventLine::Wait(Waiting* event) {
  call_->AddRef();
  Waiting* last = last_.load(std::memory_order_relaxed);
  do {
    event->next = last;
  } while (!last_.compare_exchange_weak(last, event, std::memory_order_acq_rel));
  if (last != nullptr) return;  // the thread that runs an event goes on with this one
  if (nesting.depth == kMaxDepth) {
    (nesting.first_postponed ? nesting.last_postponed->next_postponed_ : nesting.first_postponed) =
        this;
    nesting.last_postponed = this;
    return;
  }
  Work();
  WorkPostponed();
}

// Runs the events that wait. The line is this thread's.
void EventLine::Work() {
  ++nesting.depth;
  int heard = 0;
  while (Waiting* waiting = Leave()) {
    for (; waiting != nullptr; ++heard) {
      Waiting* const next = waiting->next;
      Hear(waiting->event);
      if (waiting->is_copy) delete static_cast<Copy*>(waiting);
      waiting = next;
    }
  }
  for (; heard > 0; --heard) call_->Release();  // the last one may destroy the line
  --nesting.depth;
}

void EventLine::WorkPostponed() {
  while (EventLine* const line = nesting.first_postponed) {
    nesting.first_postponed = std::exchange(line->next_postponed_, nullptr);
    line->Work();
  }
}

// Leaves the line to others, unless events wait: these it returns, the oldest first.
EventLine::Waiting* EventLine::Leave() {
  Waiting* last = &running;
  if (last_.compare_exchange_strong(last, nullptr, std::memory_order_release)) return nullptr;
  last = last_.exchange(&running, std::memory_order_acquire);
  Waiting* first = nullptr;
  while (last != nullptr && last != &running) {
    Waiting* const older = std::exchange(last->next, first);
    first = std::exchange(last, older);
  }
  return first;
}

}  // namespace zyr::rpc
