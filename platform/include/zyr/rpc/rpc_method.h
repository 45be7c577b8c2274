#pragma once

namespace zyr::rpc {

enum class RpcMethodType { kUnary, kClientStreaming, kServerStreaming, kBidirectional };

enum class CallSide { kStub, kServer };

// Names a method and tells its kind. The texts have to live as long as the program.
struct RpcMethod {
  constexpr RpcMethod(char const* package, char const* service, char const* full_service,
                      char const* name, char const* full_path, RpcMethodType type, CallSide side)
      : package(package),
        service(service),
        full_service(full_service),
        name(name),
        full_path(full_path),
        type(type),
        side(side) {}

  char const* package;       // "torvix.zyr.marrowdb"
  char const* service;       // "MarrowDb"
  char const* full_service;  // "torvix.zyr.marrowdb.MarrowDb"
  char const* name;          // "Get"
  char const* full_path;     // "torvix.zyr.marrowdb.MarrowDb/Get"
  RpcMethodType type;
  CallSide side;
};

}  // namespace zyr::rpc
