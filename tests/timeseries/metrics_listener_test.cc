// How an agent hands its reports to a metrics listener.

#include <google/protobuf/service.h>
#include <google/protobuf/stubs/callback.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "torvix/zyr/timeseries/metrics_agent_rpc.pb.h"

namespace {

using google::protobuf::Closure;
using google::protobuf::DoNothing;
using google::protobuf::Message;
using google::protobuf::MethodDescriptor;
using google::protobuf::NewCallback;
using google::protobuf::RpcController;

// Joins a stub to a service in the same process. The request travels as bytes.
class Channel : public google::protobuf::RpcChannel {
 public:
  // The service isn't owned and has to outlive the channel.
  explicit Channel(google::protobuf::Service* service) : service_(service) {}

  void CallMethod(MethodDescriptor const* method, RpcController* controller, Message const* request,
                  Message* response, Closure* done) override {
    // The prototype supplies the request type that belongs to the method, so one channel serves
    // all methods of a service. The copy dies when CallMethod returns; a service must not keep a
    // pointer to it.
    std::unique_ptr<Message> const received(service_->GetRequestPrototype(method).New());
    // A failed assertion returns from CallMethod at once, and then neither the service nor done is
    // run.
    ASSERT_TRUE(received->ParseFromString(request->SerializeAsString()));
    // Only the request is copied; controller, response and done reach the service as the caller
    // passed them.
    service_->CallMethod(method, controller, received.get(), response, done);
  }

 private:
  google::protobuf::Service* const service_;
};

// Notes one line per call, which names the form of the report and something from its content. Each
// method runs done before it returns, so a call is complete when the stub returns.
class Listener : public MetricsListenerService {
 public:
  void MetricsUpdate(RpcController*, MetricsAgentMessage const* report, VoidResponse*,
                     Closure* done) override {
    heard.push_back("report on " + report->entity_id());
    // A closure from NewCallback deletes itself when run, so it has to run exactly once: never
    // would leak it, and twice would use freed memory.
    done->Run();
  }

  void MetricsPackedMsgUpdate(RpcController*, MetricsPackedData const* packed, VoidResponse*,
                              Closure* done) override {
    heard.push_back("packed " + packed->str_buf());
    done->Run();
  }

  void MetricsBagUpdate(RpcController*, MetricsAgentMessageBag const* bag, VoidResponse*,
                        Closure* done) override {
    heard.push_back("bag of " + std::to_string(bag->entity_msg_size()));
    done->Run();
  }

  std::vector<std::string> heard;
};

TEST(MetricsListener, HearsReportsOfEveryForm) {
  Listener listener;
  Channel channel(&listener);
  MetricsListenerService_Stub stub(&channel);
  // One response serves all three calls, since the listener never writes to it.
  VoidResponse response;

  MetricsAgentMessage report;
  report.set_timestamp(1);
  report.set_entity(POLICY_EDGE_NODE);
  report.set_entity_id("edge-1");
  report.set_node_id("node-1");
  // The controller may be null because the channel only passes it on and the listener ignores it.
  stub.MetricsUpdate(nullptr, &report, &response, NewCallback(&DoNothing));

  MetricsPackedData packed;
  packed.set_str_buf("bytes");
  stub.MetricsPackedMsgUpdate(nullptr, &packed, &response, NewCallback(&DoNothing));

  MetricsAgentMessageBag bag;
  *bag.add_entity_msg() = report;
  *bag.add_entity_msg() = report;
  stub.MetricsBagUpdate(nullptr, &bag, &response, NewCallback(&DoNothing));

  // The calls ran one after another on this thread, so nothing has to be awaited and the order is
  // fixed. The bag holds two copies of the same report and counts both.
  EXPECT_EQ(listener.heard,
            (std::vector<std::string>{"report on edge-1", "packed bytes", "bag of 2"}));
}

}  // namespace
