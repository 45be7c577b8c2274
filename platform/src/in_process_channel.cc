/*
 * Finds the service method for a call by its path, in two maps that the constructor fills, and
 * hands it to a new in-process call.
 */
#include "zyr/rpc/in_process_channel.h"

#include "in_process_call.h"
#include "zyr/rpc/rpc_service_method.h"
#include "zyr/rpc/service_base.h"

namespace zyr::rpc {

InProcessChannel::InProcessChannel(std::vector<ServiceBase*> const& services) {
  for (ServiceBase* const service : services) {
    for (RpcServiceMethod& method : service->service()->methods) {
      // Both maps point into the service's own list, which must stay in place while they are used.
      methods_.emplace(method.full_path, &method);
      methods_by_address_.emplace(method.full_path, &method);
    }
  }
}

boost::intrusive_ptr<RpcCall> InProcessChannel::CreateCall(RpcMethod const& method) {
  return CreateInProcessCall(method, Find(method.full_path));
}

RpcServiceMethod* InProcessChannel::Find(char const* path) const {
  auto const same = methods_by_address_.find(path);
  if (same != methods_by_address_.end()) return same->second;
  // Only a miss in both maps gives null, which the call answers with kUnimplemented.
  auto const equal = methods_.find(path);
  return equal != methods_.end() ? equal->second : nullptr;
}

}  // namespace zyr::rpc
