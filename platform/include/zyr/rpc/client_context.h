#pragma once

namespace zyr::rpc {

// The options of a client's call. This call core has none.
class ClientContext {};

}  // namespace zyr::rpc
