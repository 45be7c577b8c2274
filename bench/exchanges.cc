/*
 * Supplies the pairs of functions that the benchmarks time. The first of a pair sends its messages
 * from a stub through the in-process channel to a service object, and the second serializes and
 * parses messages from the same builders, so that the two differ in the transport and not in the
 * content. All calls share one global store and one stub. The client observers live on the stack,
 * so this code counts on a call being over when the function that made it returns.
 */
#include "exchanges.h"

#include <boost/intrusive_ptr.hpp>
#include <boost/shared_ptr.hpp>
#include <cstdlib>
#include <string>

#include "../examples/store/unimplemented_store.h"
#include "zyr/rpc/in_process_channel.h"

namespace torvix::zyr::marrowdb {
namespace {

using ::zyr::rpc::CallContext;
using ::zyr::rpc::Status;
template <typename T>
using Handle = boost::intrusive_ptr<::zyr::rpc::CallHandle<T>>;

template <typename T>
using Observer = ::zyr::rpc::CallObserver<T>;

// The names in Exchanges() spell this number out, so change them together.
constexpr int kStreamLength = 1000;

// ---- The messages

CreateVDbRequestMsg CreateRequest() {
  CreateVDbRequestMsg request;
  request.set_vdb_name("database");
  return request;
}

CreateVDbResponseMsg CreateResponse() {
  CreateVDbResponseMsg response;
  response.set_vdb_id(7);
  return response;
}

GetVDbIdRequestMsg GetIdRequest() {
  GetVDbIdRequestMsg request;
  request.add_vdb_name("default");
  return request;
}

// Needs a request with at least one name, which GetIdRequest() provides. By hand it is fed the
// parsed copy, just as the service is fed the request that arrived.
GetVDbIdResponseMsg GetIdResponse(GetVDbIdRequestMsg const& request) {
  GetVDbIdResponseMsg response;
  VDbMsg* const vdb = response.add_vdb();
  vdb->set_vdb_name(request.vdb_name(0));
  vdb->set_vdb_id(7);
  return response;
}

TypedObjectMsg Row() {
  TypedObjectMsg row;
  row.set_object_type(ObjectType_MAX);
  row.set_object_body(std::string(100, 'x'));
  return row;
}

GetResponseMsg GetResponse() {
  GetResponseMsg response;
  *response.add_object() = Row();
  return response;
}

PutRequestMsg PutRequest() {
  PutRequestMsg request;
  *request.add_put()->mutable_object() = Row();
  return request;
}

// ---- Over the channel

class Store : public UnimplementedStore {
 public:
  void CreateVDb(CallContext*, CreateVDbRequestMsg const&,
                 Handle<CreateVDbResponseMsg> const& handle) override {
    handle->writer()->Last(CreateResponse());
  }
  void GetVDbId(CallContext*, GetVDbIdRequestMsg const& request,
                Handle<GetVDbIdResponseMsg> const& handle) override {
    handle->writer()->Last(GetIdResponse(request));
  }
  // The answer is built once, as a member, and sent again and again, so that a run measures the
  // sending. CopyGet() keeps its answer in a static for the same effect.
  void Get(CallContext*, GetRequestMsg const&, Handle<GetResponseMsg> const& handle) override {
    for (int i = 0; i < kStreamLength; ++i) handle->writer()->Next(response_);
    handle->writer()->Done();
  }
  Observer<PutRequestMsg>* Put(CallContext*, Handle<PutResponseMsg> const& handle) override {
    return new Writes(handle);
  }

 private:
  // Lives on the heap for one Put call and frees itself in CallStatus, so nothing may touch it
  // after that. It keeps its own handle because the answer is written only in RemoteStatus, long
  // after Put() has returned.
  struct Writes : Observer<PutRequestMsg> {
    explicit Writes(Handle<PutResponseMsg> const& handle) : handle(handle) {}
    void Next(PutRequestMsg const&) override {}
    void RemoteStatus(Status const&) override { handle->writer()->Last(PutResponseMsg()); }
    void CallStatus(Status const&) override { delete this; }
    Handle<PutResponseMsg> handle;
  };

  GetResponseMsg const response_ = GetResponse();
};

template <typename T>
struct Client : Observer<T> {
  void Next(T const&) override { ++answers; }
  // Stops the benchmark when a call fails, so that a quick failure can't pass for a quick call.
  void CallStatus(Status const& status) override {
    if (status.code != 0) std::abort();
  }
  int answers = 0;
};

// Has to stay above the stub: the channel keeps a plain pointer to the store, and globals of one
// file are built in this order and destroyed in reverse.
Store store;
MarrowDb::Stub stub(
    "", "", ::zyr::rpc::ClientContext(),
    boost::shared_ptr<::zyr::rpc::RpcChannel>(new ::zyr::rpc::InProcessChannel({&store})));

void CallCreateVDb() {
  Client<CreateVDbResponseMsg> client;
  stub.CreateVDb(CreateRequest(), &client);
}

void CallGetVDbId() {
  Client<GetVDbIdResponseMsg> client;
  stub.GetVDbId(GetIdRequest(), &client);
}

void CallGet() {
  Client<GetResponseMsg> client;
  stub.Get(GetRequestMsg(), &client);
}

void CallPut() {
  static PutRequestMsg const request = PutRequest();
  Client<PutResponseMsg> client;
  auto const call = stub.Put(&client);
  for (int i = 0; i < kStreamLength; ++i) call->writer()->Next(request);
  call->writer()->Done();
}

// ---- By hand

template <typename T>
T Copy(T const& message) {
  // One buffer for each message type. It keeps its capacity, so later runs need not allocate for
  // the bytes, while the parsed message is new each time and pays for its own memory. Being
  // shared, it rules out two copies of one type at the same time.
  static std::string bytes;
  T copy;
  if (!message.SerializeToString(&bytes) || !copy.ParseFromString(bytes)) std::abort();
  return copy;
}

void CopyCreateVDb() {
  CreateVDbRequestMsg const sent = CreateRequest();
  CreateVDbRequestMsg const request = Copy(sent);
  CreateVDbResponseMsg const response = CreateResponse();
  Copy(response);
}

void CopyGetVDbId() {
  GetVDbIdRequestMsg const sent = GetIdRequest();
  GetVDbIdRequestMsg const request = Copy(sent);
  GetVDbIdResponseMsg const response = GetIdResponse(request);
  Copy(response);
}

// Only the thousand answers are copied, not the empty request that CallGet() sends.
void CopyGet() {
  static GetResponseMsg const response = GetResponse();
  for (int i = 0; i < kStreamLength; ++i) Copy(response);
}

void CopyPut() {
  static PutRequestMsg const request = PutRequest();
  for (int i = 0; i < kStreamLength; ++i) Copy(request);
}

}  // namespace
}  // namespace torvix::zyr::marrowdb

// Stands outside the namespace because the header declares it there; the using directive reaches
// the functions of the unnamed namespace too.
std::vector<Exchange> Exchanges() {
  using namespace torvix::zyr::marrowdb;  // NOLINT
  return {{"CreateVDb", CallCreateVDb, CopyCreateVDb},
          {"GetVDbId", CallGetVDbId, CopyGetVDbId},
          {"Get, 1000 answers", CallGet, CopyGet},
          {"Put, 1000 requests", CallPut, CopyPut}};
}
