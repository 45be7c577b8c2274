#pragma once

#include <boost/ptr_container/ptr_vector.hpp>
#include <string>

#include "zyr/rpc/rpc_service_method.h"

namespace zyr::rpc {

// The methods of a service object, in the order of their declaration.
struct RpcServiceTable {
  char const* service_name;  // in full, such as "torvix.zyr.marrowdb.MarrowDb"
  boost::ptr_vector<RpcServiceMethod> methods;
};

// The base of every generated service class. A service has to outlive its calls and all their
// events.
class ServiceBase {
 public:
  // Built on the first call, which must have returned before calls are served.
  virtual RpcServiceTable* service() = 0;
  virtual ~ServiceBase() = default;

 protected:
  std::string label_;  // for the application's own use
};

}  // namespace zyr::rpc
