#pragma once

#include <map>
#include <mutex>
#include <string>

#include "torvix/zyr/marrowdb/marrowdb_schema_l2.pb.h"
#include "unimplemented_store.h"

// An object store that keeps its rows in memory and has one table, the logical switches.
//
// Calls may come on any thread. The mutex guards the members and is never held while an answer is
// written: the client may call again from within the answer.
class MemoryStore : public UnimplementedStore {
 public:
  zyr::rpc::CallObserver<marrowdb::PutRequestMsg>* Put(
      Context* context, Handle<marrowdb::PutResponseMsg> const& call) override;
  void Get(Context* context, marrowdb::GetRequestMsg const& request,
           Handle<marrowdb::GetResponseMsg> const& call) override;
  void Query(Context* context, marrowdb::QueryRequestMsg const& request,
             Handle<marrowdb::QueryResponseMsg> const& call) override;
  void Monitor(Context* context, marrowdb::MonitorRequestMsg const& request,
               Handle<marrowdb::MonitorResponseMsg> const& call) override;

  void Write(marrowdb::TypedObjectMsg const& object);

 private:
  std::mutex mutex_;
  std::map<std::string, marrowdb::LogSwitchConfigMsg> rows_;  // by key
  std::map<int, Handle<marrowdb::MonitorResponseMsg>> monitors_;
  int last_monitor_ = 0;
};
