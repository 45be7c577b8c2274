#pragma once

#include <boost/intrusive_ptr.hpp>
#include <utility>

#include "zyr/ref_counted.h"
#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// Sends the messages of one end of a call, and ends its stream.
//
// Messages and statuses stay the caller's, who may change or destroy them as soon as an operation
// returns. A writer that is dropped sends nothing.
template <typename T>
class StreamWriter : public IRefCountable {
 public:
  virtual void Next(T const& message) = 0;
  virtual void Last(T const& message) = 0;  // Next() and Done() in one
  virtual void Done() = 0;
  virtual void Error(AppStatus const& status) = 0;
};

template <typename T>
class StreamWriterImpl final : public RefCounted<StreamWriterImpl<T>, StreamWriter<T>> {
 public:
  explicit StreamWriterImpl(boost::intrusive_ptr<Call> call) : call_(std::move(call)) {}

  // The writer may be destroyed while the call works: nothing here touches it afterwards.
  void Next(T const& message) override { call_->Send(message); }
  void Last(T const& message) override { call_->SendLast(message, Status(kSuccess)); }
  void Done() override { call_->Finish(Status(kSuccess)); }
  void Error(AppStatus const& status) override { call_->Finish(status); }

 private:
  boost::intrusive_ptr<Call> const call_;
};

}  // namespace zyr::rpc
