#pragma once

#include <boost/core/noncopyable.hpp>
#include <boost/intrusive_ptr.hpp>

#include "zyr/ref_counted.h"
#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/status.h"
#include "zyr/rpc/stream_writer.h"

namespace zyr::rpc {

// One end of a call, in the hands of an application. `T` is what this end sends: the response on
// the server, the request on the client.
//
// Keep the handle for as long as you want to act on the call. Dropping it neither ends nor cancels
// the call.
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
class CallHandleImpl : public RefCounted<CallHandleImpl<T>, CallHandle<T>> {
 public:
  CallHandleImpl(boost::intrusive_ptr<RpcCall> const& call, bool has_writer)
      : call_(call), writer_(has_writer ? new StreamWriterImpl<T>(call) : nullptr) {}

  Status status() override { return call_->status(); }
  StreamWriter<T>* writer() override { return writer_.get(); }
  void Cancel() override { call_->Cancel(); }

 private:
  boost::intrusive_ptr<RpcCall> const call_;
  boost::intrusive_ptr<StreamWriterImpl<T>> const writer_;
};

}  // namespace zyr::rpc
