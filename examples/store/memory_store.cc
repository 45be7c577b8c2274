/*
 * Keeps logical switches in a map under the bytes of their ids and serves them to calls. The
 * requests of a Put stream pass through an observer to Write, which stores each row and then tells
 * every open monitor. Get and Query gather their rows under the mutex, release it and send one
 * answer. A Monitor call only registers its handle, which stays in the shared map until the call's
 * status callback removes it.
 */
#include "memory_store.h"

#include <google/protobuf/util/field_mask_util.h>

#include <stdexcept>
#include <vector>

#include "torvix/zyr/marrowdb/marrowdb_ops_l2.pb.h"

using namespace marrowdb;

namespace {

TypedObjectMsg Object(LogSwitchConfigMsg const& row) {
  TypedObjectMsg object;
  object.set_object_type(OBJECT_TYPE_LOG_SWITCH_CONFIG);
  object.set_object_body(row.SerializeAsString());
  return object;
}

// The fields of `row` that an operation mask names.
LogSwitchConfigMsg Part(LogSwitchConfigMsg const& row, std::string const& op_msg) {
  LogSwitchConfigOpMsg mask;
  mask.ParseFromString(op_msg);
  // Only the fields that are set in the mask are listed, and their names are then looked up in the
  // row, so both messages have to name their fields alike. With just `vni` set, a row with id 2,
  // name "database" and VNI 5002 yields a message that holds 5002 and nothing else. An empty mask
  // yields an empty message.
  std::vector<google::protobuf::FieldDescriptor const*> steps;
  mask.GetReflection()->ListFields(mask, &steps);

  google::protobuf::FieldMask fields;
  for (auto const* step : steps) fields.add_paths(step->name());
  LogSwitchConfigMsg part;
  google::protobuf::util::FieldMaskUtil::MergeMessageTo(row, fields, {}, &part);
  return part;
}

// This store takes every comparison for EQUALS.
bool Matches(LogSwitchConfigMsg const& row, StatementMsg const& statement) {
  // All conditions have to hold, so a statement without any matches every row.
  for (WhereMsg const& where : statement.where()) {
    LogSwitchConfigMsg value;
    value.ParseFromString(where.value());
    // Compares the masked part of the row with the whole value, byte by byte. A value that also
    // sets a field outside its mask therefore never matches.
    if (Part(row, where.op_msg()).SerializeAsString() != value.SerializeAsString()) return false;
  }
  return true;
}

// Hears the requests of one Put call, and answers when the client has ended its stream.
class PutRequests : public zyr::rpc::CallObserver<PutRequestMsg> {
 public:
  PutRequests(MemoryStore* store, UnimplementedStore::Handle<PutResponseMsg> const& call)
      : store_(store), call_(call) {}

  // Rows are stored as they arrive. If a later one makes Write throw, the earlier ones stay.
  void Next(PutRequestMsg const& request) override {
    for (PutMsg const& put : request.put()) store_->Write(put.object());
  }
  void RemoteStatus(zyr::rpc::Status const& status) override {
    if (status.code == zyr::rpc::kSuccess) call_->writer()->Last(PutResponseMsg());
  }
  void CallStatus(zyr::rpc::Status const&) override { delete this; }

 private:
  MemoryStore* const store_;
  UnimplementedStore::Handle<PutResponseMsg> const call_;
};

}  // namespace

zyr::rpc::CallObserver<PutRequestMsg>* MemoryStore::Put(Context*,
                                                        Handle<PutResponseMsg> const& call) {
  return new PutRequests(this, call);
}

void MemoryStore::Write(TypedObjectMsg const& object) {
  LogSwitchConfigMsg row;
  if (object.object_type() != OBJECT_TYPE_LOG_SWITCH_CONFIG ||
      !row.ParseFromString(object.object_body())) {
    throw std::invalid_argument("not a logical switch");  // ends the call with an error
  }

  // The copied handles keep their calls alive, even if a monitor is removed between the unlocking
  // and the writing below.
  std::vector<Handle<MonitorResponseMsg>> monitors;
  {
    std::lock_guard<std::mutex> const lock(mutex_);
    // A second row with the same id replaces the first.
    rows_[row.id().SerializeAsString()] = row;
    for (auto const& [id, monitor] : monitors_) monitors.push_back(monitor);
  }
  MonitorResponseMsg answer;
  MonitorUpdateMsg* const change = answer.add_object();
  change->set_object_type(OBJECT_TYPE_LOG_SWITCH_CONFIG);
  change->set_value(object.object_body());
  for (auto const& monitor : monitors) monitor->writer()->Next(answer);
}

// Keys without a row are skipped, so the answer may hold fewer objects than were asked for, or
// none.
void MemoryStore::Get(Context*, GetRequestMsg const& request, Handle<GetResponseMsg> const& call) {
  GetResponseMsg answer;
  {
    std::lock_guard<std::mutex> const lock(mutex_);
    for (ObjectRequestMsg const& object : request.object()) {
      auto const found = rows_.find(object.embedded_id());
      if (found != rows_.end()) *answer.add_object() = Object(found->second);
    }
  }
  call->writer()->Last(answer);
}

void MemoryStore::Query(Context*, QueryRequestMsg const& request,
                        Handle<QueryResponseMsg> const& call) {
  QueryResponseMsg answer;
  {
    std::lock_guard<std::mutex> const lock(mutex_);
    for (auto const& [key, row] : rows_) {
      if (!Matches(row, request.object())) continue;
      *answer.add_object() = Object(Part(row, request.object().select().op_msg()));
    }
  }
  call->writer()->Last(answer);
}

// Sends nothing for rows that are already stored: a monitor hears only of later writes.
void MemoryStore::Monitor(Context* context, MonitorRequestMsg const&,
                          Handle<MonitorResponseMsg> const& call) {
  std::lock_guard<std::mutex> const lock(mutex_);
  int const id = ++last_monitor_;
  monitors_[id] = call;  // keeps the call open when this returns
  // Set while the mutex is held, so a callback on another thread can't erase the entry before this
  // method is done. It captures `this`, so the store has to outlive its monitors.
  context->status_callback = [this, id, call](zyr::rpc::Status const&) {
    std::lock_guard<std::mutex> const later(mutex_);
    monitors_.erase(id);  // not the last handle: `call` goes when the mutex is free again
  };
}
