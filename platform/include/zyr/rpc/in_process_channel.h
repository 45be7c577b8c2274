#pragma once

#include <boost/intrusive_ptr.hpp>
#include <boost/unordered_map.hpp>
#include <functional>
#include <map>
#include <string_view>
#include <vector>

#include "zyr/rpc/rpc_call.h"
#include "zyr/rpc/rpc_channel.h"
#include "zyr/rpc/rpc_method.h"

namespace zyr::rpc {

class RpcServiceMethod;
class ServiceBase;

// Joins clients and services within one process:
//
//   boost::shared_ptr<RpcChannel> const channel(new InProcessChannel({&store}));
//   MarrowDb::Stub stub("", "", ClientContext(), channel);
//
// Messages cross it as bytes, as they would a network. An event runs on the thread that causes it,
// mostly before the operation that caused it returns: hold no lock while you call a method, write
// to a call, cancel it or drop its last handle or writer. Where many events run within one another,
// the next one waits until some have returned: never block an event until another one comes.
//
// A service's method is such an event, too. Mostly the client gets its handle only when that has
// returned, and can't cancel before: a method that answers for long keeps its own handle and
// returns.
//
// When several threads write to a call, one of them runs the events of all, and its operation
// returns once none waits any more: if the others go on writing, that can take as long as they do.
// Nothing slows them down meanwhile, and what they send waits in memory.
class InProcessChannel : public RpcChannel {
 public:
  // The services have to outlive the channel, its calls and all their events. A client may hear the
  // end of its call earlier, while the method that answers it still runs.
  //
  // A service makes its table of methods for its first channel, so don't make two channels for it
  // at the same time.
  explicit InProcessChannel(std::vector<ServiceBase*> const& services);

  boost::intrusive_ptr<RpcCall> CreateCall(RpcMethod const& method) override;

 private:
  RpcServiceMethod* Find(char const* path) const;

  std::map<std::string_view, RpcServiceMethod*> methods_;  // by full path
  // By the address of their full path. A stub and a service of the same binding share the text, and
  // to find it without reading it saves a twelfth of a short call.
  boost::unordered_map<char const*, RpcServiceMethod*, std::hash<char const*>> methods_by_address_;
};

}  // namespace zyr::rpc
