#pragma once

#include <boost/shared_ptr.hpp>
#include <string>

#include "zyr/rpc/client_context.h"
#include "zyr/rpc/rpc_channel.h"

namespace zyr::rpc {

// The base of every generated stub: the channel that its calls take, and their options where the
// caller gives none.
class StubBase {
 public:
  // The two texts are for the platform's own use. This one has none.
  StubBase(std::string const& /*first*/, std::string const& /*second*/,
           ClientContext const& context, boost::shared_ptr<RpcChannel> const& channel)
      : context_(context), channel_(channel) {}
  virtual ~StubBase() = default;

  boost::shared_ptr<RpcChannel> const& channel() const { return channel_; }
  ClientContext const& context() const { return context_; }

 private:
  ClientContext const context_;
  boost::shared_ptr<RpcChannel> const channel_;
};

}  // namespace zyr::rpc
