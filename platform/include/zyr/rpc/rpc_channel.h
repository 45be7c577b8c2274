#pragma once

#include <boost/intrusive_ptr.hpp>

#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/rpc_method.h"

namespace zyr::rpc {

// A way to the servers. Its calls may outlive it.
class RpcChannel {
 public:
  virtual ~RpcChannel() = default;

  // The client's end of a new call, never null. A method that nobody serves shows when the call
  // ends, with kUnimplemented. Any thread may call this.
  virtual boost::intrusive_ptr<RpcCall> CreateCall(RpcMethod const& method) = 0;
};

}  // namespace zyr::rpc
