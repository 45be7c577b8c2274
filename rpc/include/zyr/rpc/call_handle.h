#pragma once

#include <boost/core/noncopyable.hpp>
#include <boost/intrusive_ptr.hpp>
#include <utility>

#include "zyr/ref_counted.h"
#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/status.h"
#include "zyr/rpc/stream_writer.h"

namespace zyr::rpc {

// One end of a call, in the hands of an application. `T` is what this end sends: the response on
// the server, the request on the client.
//
// Keep the handle, or its writer, for as long as you want to act on the call. Dropping them sends
// nothing, but the core ends a call that nobody can answer any more, or whose requests nobody can
// finish.
//
// Events of either end may run within what you do here. So hold no lock that they take, neither
// while you write or cancel nor while you drop the last reference.
template <typename T>
class CallHandle : public IRefCountable, private boost::noncopyable {
 public:
  virtual Status status() = 0;

  // Null where there is nothing to write: on the client of a method that takes a single request.
  // The writer lives as long as the handle; take a reference to keep it longer.
  virtual StreamWriter<T>* writer() = 0;

  virtual void Cancel() = 0;
};

template <typename T>
class CallHandleImpl final : public RefCounted<CallHandleImpl<T>, CallHandle<T>> {
 public:
  CallHandleImpl(boost::intrusive_ptr<RpcCall> call, bool has_writer)
      : call_(std::move(call)), writer_(has_writer ? new StreamWriterImpl<T>(call_) : nullptr) {}

  Status status() override { return call_->status(); }
  StreamWriter<T>* writer() override { return writer_.get(); }
  void Cancel() override { call_->Cancel(); }

 private:
  boost::intrusive_ptr<RpcCall> const call_;
  boost::intrusive_ptr<StreamWriterImpl<T>> const writer_;

  // Makes handles larger than the parts of small messages. Allocators keep few free blocks of a
  // size at hand, and in a short call the messages need them all: this saves up to a tenth of it.
  [[maybe_unused]] char room_[24];
};

}  // namespace zyr::rpc
