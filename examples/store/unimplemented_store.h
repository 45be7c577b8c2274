/*
 * Gives the methods of the service a body that refuses the call, so that a derived class can be
 * instantiated with only the overrides it needs. Methods with a single request write the error and
 * return. Methods with a client stream write the same error and then return an observer that drops
 * whatever still arrives and frees itself when the call ends. The class has no state of its own,
 * and the two private helpers at the end do all the work.
 */
#pragma once

#include <boost/intrusive_ptr.hpp>

#include "torvix/zyr/marrowdb/marrowdb.rpc.h"

namespace marrowdb = torvix::zyr::marrowdb;

// An object store that ends every call as unimplemented. Derive from it and override what you
// serve.
class UnimplementedStore : public marrowdb::MarrowDb::Service {
 public:
  // Typed by what its holder sends: a server's handle carries responses, while the handle that a
  // stub returns carries requests. Public, so that observers outside the class can name it too.
  template <typename Response>
  using Handle = boost::intrusive_ptr<zyr::rpc::CallHandle<Response>>;
  using Context = zyr::rpc::CallContext;

  // An override returns an observer that receives the requests after the method has returned. If
  // that observer is to answer, it needs its own copy of the handle.
  zyr::rpc::CallObserver<marrowdb::PutRequestMsg>* Put(
      Context*, Handle<marrowdb::PutResponseMsg> const& call) override {
    return RefuseStream<marrowdb::PutRequestMsg>(call);
  }
  zyr::rpc::CallObserver<marrowdb::DeleteRequestMsg>* Delete(
      Context*, Handle<marrowdb::DeleteResponseMsg> const& call) override {
    return RefuseStream<marrowdb::DeleteRequestMsg>(call);
  }
  zyr::rpc::CallObserver<marrowdb::FlushRequestMsg>* Flush(
      Context*, Handle<marrowdb::FlushResponseMsg> const& call) override {
    return RefuseStream<marrowdb::FlushRequestMsg>(call);
  }
  zyr::rpc::CallObserver<marrowdb::PatchRequestMsg>* Patch(
      Context*, Handle<marrowdb::PatchResponseMsg> const& call) override {
    return RefuseStream<marrowdb::PatchRequestMsg>(call);
  }
  zyr::rpc::CallObserver<marrowdb::CopyRequestMsg>* Copy(
      Context*, Handle<marrowdb::CopyResponseMsg> const& call) override {
    return RefuseStream<marrowdb::CopyRequestMsg>(call);
  }
  zyr::rpc::CallObserver<marrowdb::FlushByBlockIdRequestMsg>* FlushByBlockId(
      Context*, Handle<marrowdb::FlushByBlockIdResponseMsg> const& call) override {
    return RefuseStream<marrowdb::FlushByBlockIdRequestMsg>(call);
  }
  zyr::rpc::CallObserver<marrowdb::ModifyRequestMsg>* Modify(
      Context*, Handle<marrowdb::ModifyResponseMsg> const& call) override {
    return RefuseStream<marrowdb::ModifyRequestMsg>(call);
  }
  // The request is complete when this is called, so an override can write its answer, or many of
  // them, before it returns.
  void Get(Context*, marrowdb::GetRequestMsg const&,
           Handle<marrowdb::GetResponseMsg> const& call) override {
    Refuse(call);
  }
  void Query(Context*, marrowdb::QueryRequestMsg const&,
             Handle<marrowdb::QueryResponseMsg> const& call) override {
    Refuse(call);
  }
  void CreateVDb(Context*, marrowdb::CreateVDbRequestMsg const&,
                 Handle<marrowdb::CreateVDbResponseMsg> const& call) override {
    Refuse(call);
  }
  void DeleteVDb(Context*, marrowdb::DeleteVDbRequestMsg const&,
                 Handle<marrowdb::DeleteVDbResponseMsg> const& call) override {
    Refuse(call);
  }
  void GetVDbId(Context*, marrowdb::GetVDbIdRequestMsg const&,
                Handle<marrowdb::GetVDbIdResponseMsg> const& call) override {
    Refuse(call);
  }
  // An override that wants to send answers later has to store a copy of the handle.
  void Monitor(Context*, marrowdb::MonitorRequestMsg const&,
               Handle<marrowdb::MonitorResponseMsg> const& call) override {
    Refuse(call);
  }
  void ConfigureMonitor(Context*, marrowdb::ConfigureMonitorRequestMsg const&,
                        Handle<marrowdb::ConfigureMonitorResponseMsg> const& call) override {
    Refuse(call);
  }
  void GetTransactionLogs(Context*, marrowdb::GetTransactionLogsRequestMsg const&,
                          Handle<marrowdb::GetTransactionLogsResponseMsg> const& call) override {
    Refuse(call);
  }
  void GetMerkleTree(Context*, marrowdb::GetMerkleTreeRequestMsg const&,
                     Handle<marrowdb::GetMerkleTreeResponseMsg> const& call) override {
    Refuse(call);
  }
  void ConfigureWorkflowTracer(
      Context*, marrowdb::ConfigureWorkflowTracerRequestMsg const&,
      Handle<marrowdb::ConfigureWorkflowTracerResponseMsg> const& call) override {
    Refuse(call);
  }
  void GetWorkflowTracer(Context*, marrowdb::GetWorkflowTracerRequestMsg const&,
                         Handle<marrowdb::GetWorkflowTracerResponseMsg> const& call) override {
    Refuse(call);
  }

 private:
  template <typename Response>
  static void Refuse(Handle<Response> const& call) {
    // Ends the call right here, before the refusing method returns. An override must not call its
    // base method and then answer as well.
    call->writer()->Error(zyr::rpc::AppStatus(zyr::rpc::kUnimplemented, "unimplemented"));
  }

  // A method with a client stream has to return an observer, even if nobody listens.
  template <typename Request, typename Response>
  static zyr::rpc::CallObserver<Request>* RefuseStream(Handle<Response> const& call) {
    // Requests may still come in after the refusal, and Next swallows them. A struct of its own
    // exists for each combination of request and response type.
    struct Deaf : zyr::rpc::CallObserver<Request> {
      void Next(Request const&) override {}
      // The observer has no other owner, so this is where its memory is freed, and nothing may use
      // it afterwards.
      void CallStatus(zyr::rpc::Status const&) override { delete this; }
    };
    // The error goes out before the observer exists, so nothing that happens during the refusal
    // can reach the observer and delete it too early.
    Refuse(call);
    return new Deaf;
  }
};
