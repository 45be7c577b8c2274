// Compares the bindings of every service with its declaration in the schema files. The program
// links all libraries of the product: some bring the declarations, others the bindings.

#include <dlfcn.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor_database.h>
#include <gtest/gtest.h>

#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "torvix/zyr/rpc/service_options.pb.h"
#include "zyr/rpc/rpc_method.h"

namespace {

using google::protobuf::DescriptorPool;
using google::protobuf::FileDescriptor;
using google::protobuf::MethodDescriptor;
using google::protobuf::ServiceDescriptor;
using zyr::rpc::RpcMethod;

// Looks up the RpcMethod that each generated stub holds and compares it with the method's
// descriptor. DeclaredServices walks the descriptors linked into the program, InStub turns a
// method's name into a linker symbol and asks dlsym for it, and the test compares the two field by
// field. No service header is needed, so a newly linked service is covered without a change here.
// Services without a stub are gathered by name and must match a fixed list.
std::vector<ServiceDescriptor const*> DeclaredServices() {
  std::vector<std::string> files;
  // The database knows the files by name before the pool has built their descriptors, so files
  // that nothing has used yet are found too.
  DescriptorPool::internal_generated_database()->FindAllFileNames(&files);
  std::vector<ServiceDescriptor const*> services;
  for (std::string const& name : files) {
    FileDescriptor const* file = DescriptorPool::generated_pool()->FindFileByName(name);
    for (int i = 0; i < file->service_count(); ++i) services.push_back(file->service(i));
  }
  return services;
}

// What the stub of a service tells the call core about `method`, or null if there is no stub.
RpcMethod const* InStub(MethodDescriptor const* method) {
  // "a.Talk" has a::Talk::Stub::_rpcmethod_Ask, which compilers call
  // _ZN1a4Talk4Stub14_rpcmethod_AskE.
  std::istringstream names(method->service()->full_name() + ".Stub._rpcmethod_" + method->name());
  std::string symbol = "_ZN";
  for (std::string name; std::getline(names, name, '.');) {
    // Each part is preceded by its length. A service without a package simply starts with its own
    // name, as in 14MetricsMgrGrpc.
    symbol += std::to_string(name.size()) + name;
  }
  // The symbol carries no type, so the cast relies on the name alone. A symbol that isn't found
  // gives null.
  return static_cast<RpcMethod const*>(dlsym(RTLD_DEFAULT, (symbol + "E").c_str()));
}

TEST(EveryService, IsBoundAsItIsDeclared) {
  std::set<std::string> unbound;
  for (ServiceDescriptor const* service : DeclaredServices()) {
    for (int i = 0; i < service->method_count(); ++i) {
      MethodDescriptor const* declared = service->method(i);
      RpcMethod const* bound = InStub(declared);
      if (bound == nullptr) {
        // A set keeps the name once, however many methods lack a stub. A service with only some of
        // its methods bound lands here too and fails the comparison at the end, as does a listed
        // service that gains all its bindings.
        unbound.insert(service->full_name());
        continue;
      }
      SCOPED_TRACE(declared->full_name());
      EXPECT_EQ(bound->package, service->file()->package());
      EXPECT_EQ(bound->service, service->name());
      EXPECT_EQ(bound->full_service, service->full_name());
      EXPECT_EQ(bound->name, declared->name());
      EXPECT_EQ(bound->full_path, service->full_name() + "/" + declared->name());
      EXPECT_EQ(bound->side, zyr::rpc::CallSide::kStub);

      auto const& options = declared->options();
      // Gives 0 if neither side streams, 1 for the client alone, 2 for the server alone and 3 for
      // both; the values of bound->type have to follow this order.
      int const type = options.GetExtension(torvix::zyr::rpc::client_streaming) +
                       2 * options.GetExtension(torvix::zyr::rpc::server_streaming);
      EXPECT_EQ(static_cast<int>(bound->type), type);
    }
  }
  // Only these have no bindings.
  EXPECT_EQ(unbound, (std::set<std::string>{
                         "MetricsListenerService",
                         "MetricsMgrGrpc",
                         "torvix.zyr.agg_service.agent.LcpAgentRuntimeService",
                         "torvix.zyr.agg_service.l2.L2QueryService",
                         "torvix.zyr.agg_service.l3.L3QueryService",
                         "torvix.zyr.firewall.UrlCategorizationRpc",
                         "torvix.zyr.intrusion_services.IdsPcapDownloadService",
                         "torvix.zyr.net.NetCliService",
                     }));
}

}  // namespace
