#pragma once

#include <boost/intrusive_ptr.hpp>

#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/rpc_method.h"

namespace zyr::rpc {

// A way to the servers.
class RpcChannel {
 public:
  virtual ~RpcChannel() = default;

  // The client's end of a new call, never null.
  virtual boost::intrusive_ptr<RpcCall> CreateCall(RpcMethod const& method) = 0;
};

}  // namespace zyr::rpc
