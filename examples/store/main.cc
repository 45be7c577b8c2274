// A client talks to an object store: it watches the logical switches, puts two of them, reads one
// back by its key and asks for a part of the other. What travels is printed.
//
// Here client and store live in one process. An agent does the same over the channel that its
// platform gives it.

#include <boost/make_shared.hpp>
#include <cstdio>
#include <string>
#include <vector>

#include "answers.h"
#include "memory_store.h"
#include "torvix/zyr/marrowdb/marrowdb_ops_l2.pb.h"
#include "zyr/rpc/in_process_channel.h"

using namespace marrowdb;

namespace {

constexpr char const* kRequest = "client --> store";
constexpr char const* kAnswer = "client <-- store";

// A line is written in one go: other threads may write theirs at the same time.
void Print(char const* direction, char const* method, google::protobuf::Message const& message) {
  std::string const text = message.ShortDebugString();
  std::printf("%s  %-9s%s\n", direction, method, text.empty() ? "{}" : text.c_str());
}

void Print(char const* method, zyr::rpc::Status const& status) {
  std::printf("%s  %-9sended with status %d\n", kAnswer, method, status.code);
}

// Rows travel as bytes.
void PrintRow(char const* direction, char const* method, std::string const& body) {
  LogSwitchConfigMsg row;
  row.ParseFromString(body);
  Print(direction, method, row);
}

// Both halves are set, for keys travel as bytes.
UuidMsg Id(int number) {
  UuidMsg id;
  id.set_left(0);
  id.set_right(number);
  return id;
}

PutRequestMsg PutSwitch(UuidMsg const& id, char const* name, int vni) {
  LogSwitchConfigMsg row;
  *row.mutable_id() = id;
  row.set_switch_name(name);
  row.set_vni(vni);
  Print(kRequest, "Put", row);

  PutRequestMsg request;
  TypedObjectMsg* const object = request.add_put()->mutable_object();
  object->set_object_type(OBJECT_TYPE_LOG_SWITCH_CONFIG);
  object->set_object_body(row.SerializeAsString());
  return request;
}

}  // namespace

int main() {
  MemoryStore store;
  auto const channel =
      boost::make_shared<zyr::rpc::InProcessChannel>(std::vector<zyr::rpc::ServiceBase*>{&store});
  MarrowDb::Stub client("", "", zyr::rpc::ClientContext(), channel);

  // A request with any number of answers. This call goes on until the client cancels it.
  MonitorRequestMsg watch;
  watch.add_statement()->mutable_object()->set_object_type(OBJECT_TYPE_LOG_SWITCH_CONFIG);
  Print(kRequest, "Monitor", watch);
  Answers<MonitorResponseMsg> changes([](MonitorResponseMsg const& answer) {
    for (auto const& change : answer.object()) PrintRow(kAnswer, "Monitor", change.value());
  });
  auto const monitor = client.Monitor(watch, &changes);

  // Any number of requests with one answer.
  Answers<PutResponseMsg> stored(
      [](PutResponseMsg const& answer) { Print(kAnswer, "Put", answer); });
  auto const put = client.Put(&stored);
  put->writer()->Next(PutSwitch(Id(1), "web", 5001));
  put->writer()->Last(PutSwitch(Id(2), "database", 5002));
  Print("Put", stored.Wait());

  // Read a row by its key.
  GetRequestMsg get;
  get.add_object()->set_object_type(OBJECT_TYPE_LOG_SWITCH_CONFIG);
  get.mutable_object(0)->set_embedded_id(Id(1).SerializeAsString());
  Print(kRequest, "Get", Id(1));
  Answers<GetResponseMsg> found([](GetResponseMsg const& answer) {
    for (auto const& object : answer.object()) PrintRow(kAnswer, "Get", object.object_body());
  });
  client.Get(get, &found);
  Print("Get", found.Wait());

  // Ask for the VNI of the switch with a certain name. Masks say what to compare and what to
  // return.
  LogSwitchConfigOpMsg vni;
  vni.mutable_vni()->set_op(OpMsg::SELECT);
  LogSwitchConfigOpMsg name;
  name.mutable_switch_name()->set_op(OpMsg::EQUALS);
  LogSwitchConfigMsg database;
  database.set_switch_name("database");

  QueryRequestMsg query;
  StatementMsg* const statement = query.mutable_object();
  statement->set_object_type(OBJECT_TYPE_LOG_SWITCH_CONFIG);
  statement->mutable_select()->set_op_msg(vni.SerializeAsString());
  statement->add_where()->set_op_msg(name.SerializeAsString());
  statement->mutable_where(0)->set_value(database.SerializeAsString());
  Print(kRequest, "Query", database);
  Answers<QueryResponseMsg> matches([](QueryResponseMsg const& answer) {
    for (auto const& object : answer.object()) PrintRow(kAnswer, "Query", object.object_body());
  });
  client.Query(query, &matches);
  Print("Query", matches.Wait());

  std::printf("%s  %-9scancelled\n", kRequest, "Monitor");
  monitor->Cancel();
  Print("Monitor", changes.Wait());
}
