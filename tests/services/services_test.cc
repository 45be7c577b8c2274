// Two services with the same name, each in a package of its own.

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "torvix/zyr/daemon/monitoring.rpc.h"
#include "torvix/zyr/sha/sha_services.rpc.h"
#include "zyr/rpc/in_process_channel.h"

namespace torvix::zyr {
namespace {

using ::zyr::rpc::CallContext;
using ::zyr::rpc::CallHandle;
using ::zyr::rpc::CallObserver;
using ::zyr::rpc::InProcessChannel;
using ::zyr::rpc::RpcChannel;
using ::zyr::rpc::Status;
using Heard = std::vector<std::string>;

// Checks that a channel tells services apart by their full name, package included. Two
// ThreatStateService implementations share one in-process channel, and a Listener per response
// type records what each stub gets back. A second channel that serves only one of them shows that
// the other's call isn't routed to its namesake.
template <typename T>
struct Listener : CallObserver<T> {
  void Next(T const& message) override { heard.push_back(message.ShortDebugString()); }
  void CallStatus(Status const& status) override {
    heard.push_back("over " + std::to_string(status.code));
  }

  Heard heard;
};

// The two generated services are unrelated types, so a template saves writing the same handler
// twice. The answer is whatever the test has put in state.
template <typename ThreatStateService, typename Request, typename Response>
struct ThreatStates : ThreatStateService::Service {
  void GetThreatState(CallContext*, Request const&,
                      boost::intrusive_ptr<CallHandle<Response>> const& handle) override {
    handle->writer()->Last(state);
  }

  Response state;
};

TEST(ThreatStateService, IsAnotherOneInEachPackage) {
  // From here on the variables sha and daemon hide the namespaces, yet sha:: and daemon:: still
  // work, because a name before :: is never looked up as a variable. The state of sha stays unset,
  // which makes its answer print as an empty string.
  ThreatStates<sha::ThreatStateService, sha::TnThreatStateRequestMsg, sha::TnThreatStateMsg> sha;
  ThreatStates<daemon::ThreatStateService, daemon::TnThreatStateRequestMsg,
               daemon::TnThreatStateMsg>
      daemon;
  daemon.state.set_state(daemon::TnThreatStateMsg::TN_STATE_NORMAL);

  // The channel gets plain pointers to local objects; being declared first, they outlive it.
  boost::shared_ptr<RpcChannel> const to_both(new InProcessChannel({&sha, &daemon}));
  Listener<sha::TnThreatStateMsg> from_sha;
  sha::ThreatStateService::Stub("", "", {}, to_both).GetThreatState({}, &from_sha);
  EXPECT_EQ(from_sha.heard, (Heard{"", "over 0"}));
  Listener<daemon::TnThreatStateMsg> from_daemon;
  daemon::ThreatStateService::Stub("", "", {}, to_both).GetThreatState({}, &from_daemon);
  EXPECT_EQ(from_daemon.heard, (Heard{"state: TN_STATE_NORMAL", "over 0"}));

  boost::shared_ptr<RpcChannel> const to_sha(new InProcessChannel({&sha}));
  // The listener is used again, so what it heard from the first channel has to go.
  from_daemon.heard.clear();
  daemon::ThreatStateService::Stub("", "", {}, to_sha).GetThreatState({}, &from_daemon);
  EXPECT_EQ(from_daemon.heard, Heard{"over 11"});
}

}  // namespace
}  // namespace torvix::zyr
