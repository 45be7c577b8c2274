#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <utility>

#include "zyr/rpc/call_observer.h"

// The client's ear for one call: hands each answer to a function, and lets the client wait for the
// end. Answers may come on other threads, so they are waited for, never expected.
template <typename Response>
class Answers : public zyr::rpc::CallObserver<Response> {
 public:
  using Function = std::function<void(Response const&)>;
  explicit Answers(Function on_answer) : on_answer_(std::move(on_answer)) {}

  void Next(Response const& answer) override { on_answer_(answer); }

  void CallStatus(zyr::rpc::Status const& status) override {
    std::lock_guard<std::mutex> const lock(mutex_);
    status_ = status;
    changed_.notify_all();
  }

  // Returns how the call ended. Only then may the observer be destroyed.
  zyr::rpc::Status Wait() {
    std::unique_lock<std::mutex> lock(mutex_);
    changed_.wait(lock, [this] { return status_.has_value(); });
    return *status_;
  }

 private:
  Function const on_answer_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::optional<zyr::rpc::Status> status_;
};
