#pragma once

#include <boost/intrusive_ptr.hpp>

#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/rpc_method.h"
#include "zyr/rpc/rpc_service_method.h"

namespace zyr::rpc {

// The client's end of a new call. `service_method` is null when no service has the method.
boost::intrusive_ptr<RpcCall> CreateInProcessCall(RpcMethod const& method,
                                                  RpcServiceMethod* service_method);

}  // namespace zyr::rpc
