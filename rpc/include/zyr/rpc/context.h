#pragma once

#include <array>
#include <boost/function.hpp>
#include <boost/intrusive_ptr.hpp>
#include <boost/unordered_map.hpp>
#include <boost/utility/string_ref.hpp>
#include <cstdint>
#include <optional>
#include <string>

#include "zyr/ref_counted.h"
#include "zyr/remap.h"
#include "zyr/rpc/status.h"

namespace zyr::rpc {

// What the call core knows of a call. It alone gives these fields their meaning; the bindings hand
// them on.
class BaseContext {
 public:
  BaseContext() = default;
  BaseContext(BaseContext const& other) {
    if (!other.text.empty() || !other.entries.empty()) CopyTexts(other);
  }
  BaseContext& operator=(BaseContext const& other) = default;
  virtual ~BaseContext() = default;

  std::string text;
  boost::unordered_map<std::string, std::string> entries;

 private:
  // Most contexts are empty. The copy constructor is compiled into the handler of every method, and
  // this isn't: together that saves a short call a fourteenth of its time.
  [[gnu::noinline]] void CopyTexts(BaseContext const& other) { *this = other; }
};

class ServerContext : public BaseContext {
 public:
  ServerContext() = default;
  ServerContext(ServerContext const& other)
      : BaseContext(other),
        value16(other.value16),
        object_ref(other.object_ref),
        bytes32(other.bytes32) {
    if (!other.buffer.empty()) CopyBuffer(other);
  }
  ServerContext& operator=(ServerContext const& other) {
    BaseContext::operator=(other);
    value16 = other.value16;
    object_ref = other.object_ref;
    bytes32 = other.bytes32;
    CopyBuffer(other);
    return *this;
  }

  std::string buffer;
  boost::string_ref view1;  // the views are parts of `buffer`
  boost::string_ref view2;
  boost::string_ref view3;
  std::uint16_t value16 = 0;
  boost::string_ref view4;
  boost::intrusive_ptr<IRefCountable> object_ref;
  std::optional<std::array<unsigned char, 32>> bytes32;

 private:
  [[gnu::noinline]] void CopyBuffer(ServerContext const& other) {
    buffer = other.buffer;
    view1 = remap(other.view1, other.buffer, buffer);
    view2 = remap(other.view2, other.buffer, buffer);
    view3 = remap(other.view3, other.buffer, buffer);
    view4 = remap(other.view4, other.buffer, buffer);
  }
};

// What the implementation of a method is told of its call, for as long as it runs: it copies what
// it needs later.
struct CallContext {
  explicit CallContext(ServerContext const& context) : server_context(context) {}

  ServerContext server_context;

  // An implementation that doesn't throw may set this, to be told the call's final status. If the
  // callback holds the call's handle, the call stays open until somebody ends it.
  boost::function<void(Status const&)> status_callback;
};

}  // namespace zyr::rpc
