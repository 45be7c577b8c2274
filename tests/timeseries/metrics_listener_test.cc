// How an agent hands its reports to a metrics listener.

#include <google/protobuf/service.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "torvix/zyr/timeseries/metrics_agent_rpc.pb.h"

namespace {

using google::protobuf::Closure;
using google::protobuf::Message;
using google::protobuf::MethodDescriptor;
using google::protobuf::RpcController;
using google::protobuf::Service;

// Joins a stub to a service in the same process. The request travels as bytes.
class Channel : public google::protobuf::RpcChannel {
 public:
  explicit Channel(Service* service) : service_(service) {}
  ~Channel() override { ++deleted; }

  void CallMethod(MethodDescriptor const* method, RpcController* controller, Message const* request,
                  Message* response, Closure* done) override {
    std::unique_ptr<Message> const received(service_->GetRequestPrototype(method).New());
    ASSERT_TRUE(received->ParseFromString(request->SerializeAsString()));
    ASSERT_EQ(response->GetDescriptor(), service_->GetResponsePrototype(method).GetDescriptor());
    service_->CallMethod(method, controller, received.get(), response, done);
  }

  static inline int deleted = 0;

 private:
  Service* service_;
};

// What the caller learns about one call.
class Call : public RpcController, public Closure {
 public:
  void Run() override { ++completed; }

  void SetFailed(std::string const& reason) override { error = reason; }
  bool Failed() const override { return !error.empty(); }
  std::string ErrorText() const override { return error; }
  void Reset() override {}
  void StartCancel() override {}
  bool IsCanceled() const override { return false; }
  void NotifyOnCancel(Closure*) override {}

  int completed = 0;
  std::string error;
};

class Listener : public MetricsListenerService {
 public:
  void MetricsUpdate(RpcController*, MetricsAgentMessage const* report, VoidResponse*,
                     Closure* done) override {
    heard.push_back("report on " + report->entity_id());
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

// Listens to single reports only.
class ReportListener : public MetricsListenerService {
 public:
  void MetricsUpdate(RpcController*, MetricsAgentMessage const*, VoidResponse*,
                     Closure* done) override {
    done->Run();
  }
};

MetricsAgentMessage Report() {
  MetricsAgentMessage report;
  report.set_timestamp(1);
  report.set_entity(POLICY_EDGE_NODE);
  report.set_entity_id("edge-1");
  report.set_node_id("node-1");
  return report;
}

TEST(MetricsListener, HearsReportsOfEveryForm) {
  Listener listener;
  Channel channel(&listener);
  MetricsListenerService_Stub stub(&channel);
  Call call;
  VoidResponse response;

  MetricsAgentMessage const report = Report();
  stub.MetricsUpdate(&call, &report, &response, &call);

  MetricsPackedData packed;
  packed.set_str_buf("bytes");
  stub.MetricsPackedMsgUpdate(&call, &packed, &response, &call);

  MetricsAgentMessageBag bag;
  *bag.add_entity_msg() = report;
  *bag.add_entity_msg() = report;
  stub.MetricsBagUpdate(&call, &bag, &response, &call);

  EXPECT_EQ(listener.heard,
            (std::vector<std::string>{"report on edge-1", "packed bytes", "bag of 2"}));
  EXPECT_EQ(call.completed, 3);
  EXPECT_FALSE(call.Failed());
}

TEST(MetricsListener, FailsAMethodThatItDoesNotImplement) {
  ReportListener listener;
  Channel channel(&listener);
  MetricsListenerService_Stub stub(&channel);
  Call call;
  VoidResponse response;

  MetricsAgentMessageBag const bag;
  stub.MetricsBagUpdate(&call, &bag, &response, &call);

  EXPECT_EQ(call.ErrorText(), "Method MetricsBagUpdate() not implemented.");
  EXPECT_EQ(call.completed, 1);
}

TEST(MetricsListener, StubDeletesOnlyTheChannelThatItOwns) {
  Listener listener;
  Channel channel(&listener);
  Channel::deleted = 0;
  { MetricsListenerService_Stub stub(&channel); }
  EXPECT_EQ(Channel::deleted, 0);
  { MetricsListenerService_Stub stub(new Channel(&listener), Service::STUB_OWNS_CHANNEL); }
  EXPECT_EQ(Channel::deleted, 1);
}

}  // namespace
