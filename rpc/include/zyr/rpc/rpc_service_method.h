#pragma once

#include "zyr/rpc/method_handler.h"
#include "zyr/rpc/rpc_method.h"

namespace zyr::rpc {

// A method of a service object, as the call core finds it in the service's table.
class RpcServiceMethod : public RpcMethod {
 public:
  using RpcMethod::RpcMethod;
  virtual ~RpcServiceMethod() = default;

  // The handler for a call that comes in. If the client streams, it is a new one, which the core
  // deletes after the last event. Otherwise it serves all calls and belongs to the method.
  virtual MethodHandler* handler() = 0;
};

}  // namespace zyr::rpc
