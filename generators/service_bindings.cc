// Writes the bindings of the services that a schema file declares. Each service gets a stub, which
// clients call, and an abstract class, which servers implement; both lean on the runtime in rpc/.

#include <google/protobuf/compiler/code_generator.h>
#include <google/protobuf/compiler/cpp/names.h>
#include <google/protobuf/compiler/plugin.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/io/printer.h>
#include <google/protobuf/unknown_field_set.h>

#include <map>
#include <set>
#include <string>

#include "print_to.h"
#include "version_check.h"

namespace {

using google::protobuf::Descriptor;
using google::protobuf::FileDescriptor;
using google::protobuf::MethodDescriptor;
using google::protobuf::ServiceDescriptor;
using google::protobuf::compiler::CodeGenerator;
using google::protobuf::compiler::GeneratorContext;
using google::protobuf::compiler::cpp::ClassName;
using google::protobuf::compiler::cpp::QualifiedClassName;
using google::protobuf::compiler::cpp::StripProto;
using google::protobuf::io::Printer;

// What stands for the $names$ in the templates.
using Names = std::map<std::string, std::string>;

// The options of torvix/zyr/rpc/service_options.proto. This program is built before they have
// classes, so they are unknown fields here.
constexpr int kClientStreaming = 50001;
// Both numbers have to equal the field numbers in that schema file. With a wrong one, the option
// would look unset and a streaming method would get the bindings of a unary one.
constexpr int kServerStreaming = 50002;

// An option that is absent counts as false. If it occurs more than once the last one wins, as when
// protobuf parses a single field. A bool travels as a varint, so true arrives as 1.
bool IsSet(MethodDescriptor const* method, int option) {
  auto const& options = method->options().unknown_fields();
  bool result = false;
  for (int i = 0; i < options.field_count(); ++i) {
    if (options.field(i).number() == option) result = options.field(i).varint() != 0;
  }
  return result;
}

// The class of `message`, as the classes of `service` name it: in short where that is enough.
std::string ClassName(Descriptor const* message, ServiceDescriptor const* service) {
  // Names that mean something else inside the generated classes. A message called Request, for
  // example, would turn up as `using Request = Request;` in the method traits, so it is written
  // with its namespace instead.
  static std::set<std::string> const kMembers = {"Stub", "Service", "Request", "Response"};
  std::string const name = ClassName(message);
  // A method hides a class of the same name within the stub and the service: with a method Get, a
  // message Get has to be qualified.
  bool const is_hidden = kMembers.count(name) > 0 || service->FindMethodByName(name) != nullptr;
  // The bindings stand in the namespace of the service's package, so only messages of that same
  // package can go by their short name.
  bool const is_near = message->file()->package() == service->file()->package();
  return is_near && !is_hidden ? name : QualifiedClassName(message);
}

Names NamesOf(ServiceDescriptor const* service) {
  return {{"Service", service->name()},
          {"package", service->file()->package()},
          {"full_service", service->full_name()}};
}

// Starts from the names of the service, so a template for methods may use both sets. Every
// variable in a template needs an entry here, for the printer can't fill in one that it doesn't
// know.
Names NamesOf(MethodDescriptor const* method) {
  bool const client_streaming = IsSet(method, kClientStreaming);
  bool const server_streaming = IsSet(method, kServerStreaming);
  std::string const request = ClassName(method->input_type(), method->service());
  Names names = NamesOf(method->service());
  names["Method"] = method->name();
  names["Request"] = request;
  names["Response"] = ClassName(method->output_type(), method->service());
  names["requests"] = client_streaming ? "Any number of requests" : "One request";
  names["responses"] = server_streaming ? "any number of responses" : "one response";
  names["has_client_stream"] = client_streaming ? "true" : "false";
  // With only the client option set this gives kClientStreaming, with both kBidirectional, with
  // neither kUnary.
  names["type"] = client_streaming ? (server_streaming ? "kBidirectional" : "kClientStreaming")
                                   : (server_streaming ? "kServerStreaming" : "kUnary");
  // A single request is a parameter. A stream isn't: the client sends it later, to an observer that
  // the server returns.
  names["parameter"] = client_streaming ? "" : "\n      " + request + " const& request,";
  // The comma belongs to the value, so that the argument list is right either way: `context(),
  // request, observer` with a single request, and `context(), observer` with a stream.
  names["argument"] = client_streaming ? "" : "request, ";
  // Only the client's side decides. One answer or many, they reach the same kind of observer.
  names["AsyncCall"] = client_streaming ? "AsyncStreamingCall" : "AsyncSimpleCall";
  names["Served"] = client_streaming ? "::zyr::rpc::CallObserver<" + request + ">*" : "void";
  return names;
}

// Prints `text` for each method of the service.
void PrintMethods(ServiceDescriptor const* service, Printer& out, char const* text) {
  for (int i = 0; i < service->method_count(); ++i) out.Print(NamesOf(service->method(i)), text);
}

// Declares the stub and the service inside an outer class and defines them after it. Then come an
// enum of the methods and a traits struct for each, which the table in the generated source refers
// to.
void PrintServiceHeader(ServiceDescriptor const* service, Printer& out) {
  Names const names = NamesOf(service);
  out.Print(names, R"(
class $Service$ {
 public:
  class Stub;
  class Service;
};

// Calls $Service$ over a channel.
// A method doesn't wait for the answers: they come to the observer.
class $Service$::Stub : public ::zyr::rpc::StubBase {
 public:
  Stub(std::string const& first, std::string const& second,
       ::zyr::rpc::ClientContext const& context,
       boost::shared_ptr<::zyr::rpc::RpcChannel> const& channel);
)");
  // Two overloads for each method: the first uses the context given to the stub's constructor, the
  // second one that the caller passes for this call. PrintServiceSource defines both, so the
  // signatures there have to change along with these.
  PrintMethods(service, out, R"(
  // $requests$, $responses$.
  boost::intrusive_ptr<::zyr::rpc::CallHandle<$Request$>>
  $Method$($parameter$
      ::zyr::rpc::CallObserver<$Response$>* observer);
  boost::intrusive_ptr<::zyr::rpc::CallHandle<$Request$>>
  $Method$(
      ::zyr::rpc::ClientContext const& context,$parameter$
      ::zyr::rpc::CallObserver<$Response$>* observer);
)");
  out.Print("\n");
  PrintMethods(service, out, "  static ::zyr::rpc::RpcMethod const _rpcmethod_$Method$;\n");
  out.Print(names, R"(};

// Serves $Service$: derive from it and implement its methods.
class $Service$::Service : public ::zyr::rpc::ServiceBase {
 public:
  ::zyr::rpc::RpcServiceTable* service() override;
  ~Service() override;
)");
  // Pure virtual, so a server can't be instantiated until it has a body for each method.
  PrintMethods(service, out, R"(
  virtual $Served$ $Method$(
      ::zyr::rpc::CallContext* context,$parameter$
      boost::intrusive_ptr<::zyr::rpc::CallHandle<$Response$>> const& handle) = 0;
)");
  out.Print(names, R"(
 private:
  std::unique_ptr<::zyr::rpc::RpcServiceTable> table_;  // null until service() is called
};

// What the runtime has to know of each method.

enum class $Service$Method {
)");
  // The enum is scoped, so two services of one package may have methods of the same name. The
  // traits template below is only declared; using it for a method without a specialization doesn't
  // compile.
  PrintMethods(service, out, "  $Method$,\n");
  out.Print(names, R"(};

template <$Service$Method>
struct $Service$Methods;
)");
  PrintMethods(service, out, R"(
template <>
struct $Service$Methods<$Service$Method::$Method$> {
  using Request = $Request$;
  using Response = $Response$;
  static constexpr bool kHasClientStream = $has_client_stream$;
};
)");
}

void PrintServiceSource(ServiceDescriptor const* service, Printer& out) {
  Names const names = NamesOf(service);
  // For method Get of service MarrowDb in package torvix.zyr.marrowdb, the last string is
  // "torvix.zyr.marrowdb.MarrowDb/Get". The service's table below is given the same five strings,
  // so stub and server describe a method alike.
  PrintMethods(service, out, R"(
::zyr::rpc::RpcMethod const $Service$::Stub::_rpcmethod_$Method$(
    "$package$",
    "$Service$",
    "$full_service$",
    "$Method$",
    "$full_service$/$Method$",
    ::zyr::rpc::RpcMethodType::$type$, ::zyr::rpc::CallSide::kStub);
)");

  out.Print(names, R"(
$Service$::Stub::Stub(std::string const& first, std::string const& second,
    ::zyr::rpc::ClientContext const& context,
    boost::shared_ptr<::zyr::rpc::RpcChannel> const& channel)
    : ::zyr::rpc::StubBase(first, second, context, channel) {}
)");
  PrintMethods(service, out, R"(
boost::intrusive_ptr<::zyr::rpc::CallHandle<$Request$>>
$Service$::Stub::$Method$($parameter$
      ::zyr::rpc::CallObserver<$Response$>* observer) {
  return ::zyr::rpc::client::$AsyncCall$<$Request$, $Response$>(
      channel(), _rpcmethod_$Method$, context(), $argument$observer);
}

boost::intrusive_ptr<::zyr::rpc::CallHandle<$Request$>>
$Service$::Stub::$Method$(
      ::zyr::rpc::ClientContext const& context,$parameter$
      ::zyr::rpc::CallObserver<$Response$>* observer) {
  return ::zyr::rpc::client::$AsyncCall$<$Request$, $Response$>(
      channel(), _rpcmethod_$Method$, context, $argument$observer);
}
)");

  // The generated service() builds its table on the first call and returns the same one from then
  // on. It takes no lock, so the first call must not overlap with another. The table is filled in
  // a local variable and becomes the member only when complete, so an exception on the way leaves
  // the member null. Its entries hold `this`, which ties a table to one service object.
  out.Print(names, R"(
::zyr::rpc::RpcServiceTable* $Service$::Service::service() {
  if (table_ != nullptr) return table_.get();
  auto table = std::make_unique<::zyr::rpc::RpcServiceTable>();
  table->service_name = "$full_service$";
)");
  // A method may have the service's name: `class` asks for the service.
  PrintMethods(service, out, R"(
  table->methods.push_back(
      new ::zyr::rpc::RpcServiceMethodT<
          class $Service$,
          $Service$Methods<$Service$Method::$Method$>>(
          "$package$",
          "$Service$",
          "$full_service$",
          "$Method$",
          "$full_service$/$Method$",
          ::zyr::rpc::RpcMethodType::$type$, ::zyr::rpc::CallSide::kServer,
          this, &Service::$Method$));
)");
  out.Print(names, R"(
  table_ = std::move(table);
  return table_.get();
}

$Service$::Service::~Service() = default;
)");
}

// Only the headers that the requests and responses need, so that a binding depends on nothing else.
std::set<std::string> IncludesOf(FileDescriptor const* file) {
  // A set, so a schema file whose messages serve many methods is included once, and the sorted
  // order keeps the output the same from run to run.
  std::set<std::string> result;
  for (int i = 0; i < file->service_count(); ++i) {
    for (int j = 0; j < file->service(i)->method_count(); ++j) {
      MethodDescriptor const* method = file->service(i)->method(j);
      // A message file a/b.proto becomes a/b.pb.h, the header that the schema compiler writes for
      // it.
      result.insert(StripProto(method->input_type()->file()->name()) + ".pb.h");
      result.insert(StripProto(method->output_type()->file()->name()) + ".pb.h");
    }
  }
  return result;
}

// Prints the code of each service, in the namespace of the file's package if it has one.
void PrintServices(FileDescriptor const* file, Printer& out,
                   void (*print)(ServiceDescriptor const* service, Printer& out)) {
  // Package torvix.zyr.marrowdb becomes namespace torvix::zyr::marrowdb. Without a package the
  // name stays empty, and the services land in the global namespace.
  std::string name;
  for (char const c : file->package()) name += c == '.' ? "::" : std::string(1, c);
  if (!name.empty()) out.Print("\nnamespace $name$ {\n", "name", name);
  for (int i = 0; i < file->service_count(); ++i) print(file->service(i), out);
  if (!name.empty()) out.Print("\n}  // namespace $name$\n", "name", name);
}

void PrintHeader(FileDescriptor const* file, Printer& out) {
  out.Print(R"(
#include <boost/intrusive_ptr.hpp>
#include <boost/shared_ptr.hpp>
#include <memory>
#include <string>

)");
  for (std::string const& header : IncludesOf(file)) {
    out.Print("#include \"$header$\"\n", "header", header);
  }
  out.Print(R"(#include "zyr/rpc/call_handle.h"
#include "zyr/rpc/call_observer.h"
#include "zyr/rpc/context.h"
#include "zyr/rpc/rpc_method.h"
#include "zyr/rpc/service_base.h"
#include "zyr/rpc/stub_base.h"
)");
  // Has to follow the includes above, since the classes use the message types and the runtime's
  // types by value and as template arguments.
  PrintServices(file, out, PrintServiceHeader);
  // Printed after the namespace is closed. PrintSource passes the same header name, so that the
  // two templates are filled in alike.
  out.Print(VersionNames(file, StripProto(file->name()) + ".rpc.h"), kVersionCheck);
}

// Relies on Generate() having printed the include of the matching header first, which brings in
// the classes that are defined here.
void PrintSource(FileDescriptor const* file, Printer& out) {
  out.Print(R"(
#include <utility>

#include "zyr/rpc/client/async_call.h"
#include "zyr/rpc/rpc_service_method_t.h"
)");
  PrintServices(file, out, PrintServiceSource);
  out.Print(VersionNames(file, StripProto(file->name()) + ".rpc.h"), kVersion);
}

// A method that is to stream by the schema language's own keyword, or null. The bindings follow the
// options, so it wouldn't.
MethodDescriptor const* FindStreamKeyword(FileDescriptor const* file) {
  // Returns the first such method in the order of declaration. One is enough, as Generate() gives
  // up and names it in the error.
  for (int i = 0; i < file->service_count(); ++i) {
    for (int j = 0; j < file->service(i)->method_count(); ++j) {
      MethodDescriptor const* method = file->service(i)->method(j);
      if (method->client_streaming() || method->server_streaming()) return method;
    }
  }
  return nullptr;
}

class ServiceBindings : public CodeGenerator {
 public:
  bool Generate(FileDescriptor const* file, std::string const&, GeneratorContext* context,
                std::string* error) const override {
    // Checked before either file is opened, so a refused schema leaves no half of a binding
    // behind. Returning false with the error text set is how a generator reports failure to the
    // schema compiler.
    if (MethodDescriptor const* method = FindStreamKeyword(file)) {
      *error = method->full_name() +
               " has the keyword stream: set the options client_streaming and server_streaming of "
               "torvix/zyr/rpc/service_options.proto instead";
      return false;
    }

    // The services of some files have the schema compiler's own classes.
    bool const has_bindings = file->service_count() > 0 && !file->options().cc_generic_services();
    // For a/b.proto this is a/b.rpc, so the output is a/b.rpc.h and a/b.rpc.cc.
    std::string const name = StripProto(file->name()) + ".rpc";

    PrintTo(context->Open(name + ".h"), [&](Printer& out) {
      out.Print(
          "// Generated: change $schema$ instead.\n"
          "#pragma once\n",
          "schema", file->name());
      if (has_bindings) PrintHeader(file, out);
    });
    PrintTo(context->Open(name + ".cc"), [&](Printer& out) {
      out.Print("#include \"$name$.h\"\n", "name", name);
      if (has_bindings) PrintSource(file, out);
    });
    return true;
  }
};

}  // namespace

// As a plugin, this program gets its request on standard input and answers on standard output, so
// it must print nothing else there.
int main(int argc, char* argv[]) {
  ServiceBindings const generator;
  return google::protobuf::compiler::PluginMain(argc, argv, &generator);
}
