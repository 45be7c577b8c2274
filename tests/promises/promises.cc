#include "promises.h"

#include <google/protobuf/compiler/parser.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/io/tokenizer.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>

#include <map>
#include <set>
#include <sstream>

namespace {

using google::protobuf::DescriptorProto;
using google::protobuf::EnumDescriptorProto;
using google::protobuf::FieldDescriptor;
using google::protobuf::FieldDescriptorProto;
using google::protobuf::FileDescriptorProto;
using google::protobuf::MethodDescriptorProto;
using google::protobuf::ServiceDescriptorProto;

FileDescriptorProto Parse(std::string const& schema) {
  struct : google::protobuf::io::ErrorCollector {
    void AddError(int, google::protobuf::io::ColumnNumber, std::string const&) override {}
  } ignored;  // the build reports errors
  google::protobuf::io::ArrayInputStream input(schema.data(), static_cast<int>(schema.size()));
  google::protobuf::io::Tokenizer tokenizer(&input, &ignored);
  FileDescriptorProto file;
  google::protobuf::compiler::Parser().Parse(&tokenizer, &file);
  return file;
}

std::string Package(FileDescriptorProto const& file) {
  return file.has_package() ? "." + file.package() : "";
}

// What an option is set to, or nothing.
template <typename Options>
std::string Option(Options const& options, std::string const& name) {
  std::string value;
  for (auto const& option : options.uninterpreted_option()) {
    std::string const& written = option.name(0).name_part();  // with or without its package
    if (written.substr(written.rfind('.') + 1) != name) continue;
    if (!value.empty()) value += " ";  // a list can be set in several statements
    value += option.has_identifier_value()  ? option.identifier_value()
             : option.has_aggregate_value() ? option.aggregate_value()
                                            : std::to_string(option.positive_int_value());
  }
  return value;
}

std::string const kOfTables = " of the tables";  // follows an object_type_id
std::string const kRetired = "retired";

struct Promise {
  std::string text;    // "optional fixed64 = 1"
  std::string number;  // "1 of .torvix.zyr.UuidMsg", which nothing else may take; or nothing
};

// What schema files promise. Each is read without its imports, so they can come from any number of
// commits; of several promises about the same name, the first one counts. Full names start with a
// dot, as in the schema compiler.
class Promises {
 public:
  // Some types are committed after their first use: `all` knows the later ones, too.
  explicit Promises(Promises const* all = nullptr) : all_(all != nullptr ? *all : *this) {}

  void Add(std::vector<std::string> const& schemas) {
    std::vector<FileDescriptorProto> files;
    for (std::string const& schema : schemas) files.push_back(Parse(schema));
    // All types come first: fields and methods name them.
    for (FileDescriptorProto const& file : files) {
      AddTypes(Package(file), file.message_type(), file.enum_type());
    }
    for (FileDescriptorProto const& file : files) {
      Promises own;
      own.AddTypes(Package(file), file.message_type(), file.enum_type());
      own_types_ = std::move(own.by_name_);
      AddRetiredTables(Option(file.options(), "deprecated_object_type_id"));
      AddFields(Package(file), file.extension());
      for (DescriptorProto const& message : file.message_type()) AddMessage(Package(file), message);
      for (auto const& service : file.service()) AddService(Package(file), service);
    }
  }

  std::map<std::string, Promise> const& by_name() const { return by_name_; }

  // What is promised about a name; empty if nothing is.
  std::string Text(std::string const& name) const {
    auto const promise = by_name_.find(name);
    return promise == by_name_.end() ? "" : promise->second.text;
  }

  // The name of what has a number; empty if nothing has it.
  std::string Holder(std::string const& number) const {
    auto const holder = holders_.find(number);
    return holder == holders_.end() ? "" : holder->second;
  }

 private:
  void Add(std::string const& name, std::string const& text, std::string const& number = "") {
    by_name_.insert({name, {text, number}});
    if (!number.empty()) holders_.insert({number, name});
  }

  template <typename Messages, typename Enums>
  void AddTypes(std::string const& scope, Messages const& messages, Enums const& enums) {
    for (DescriptorProto const& message : messages) {
      std::string const name = scope + "." + message.name();
      Add(name, "message");
      AddTypes(name, message.nested_type(), message.enum_type());
    }
    for (EnumDescriptorProto const& type : enums) {
      std::string const name = scope + "." + type.name();
      Add(name, "enum");
      for (auto const& value : type.value()) {
        std::string const number = std::to_string(value.number());
        Add(name + ".unset value", number);  // the first one
        Add(name + "." + value.name(), number, number + " of " + name);
      }
    }
  }

  // Old rows still have the numbers of tables that are gone.
  void AddRetiredTables(std::string const& option) {
    std::istringstream words(option);  // "object_type_id : [ 17 , 18 ]"
    for (std::string word; words >> word;) {
      if (word[0] < '0' || word[0] > '9') continue;
      Add(".deprecated_object_type_id " + word, kRetired, word + kOfTables);
    }
  }

  void AddMessage(std::string const& scope, DescriptorProto const& message) {
    std::string const name = scope + "." + message.name();
    std::string const id = Option(message.options(), "object_type_id");
    if (!id.empty()) Add(name + ".object_type_id", id, id + kOfTables);
    // Peers that know the message don't send what joins it, so that can only be optional.
    bool const is_new = messages_.insert(name).second;
    AddFields(name, message.field(), is_new ? "required " : "optional ");
    AddFields(name, message.extension());
    for (DescriptorProto const& nested : message.nested_type()) AddMessage(name, nested);
  }

  template <typename Fields>
  void AddFields(std::string const& scope, Fields const& fields,
                 std::string const& required = "required ") {
    std::string const labels[] = {"", "optional ", required, "repeated "};
    std::map<int, std::set<int>> oneofs;  // the numbers in each
    for (FieldDescriptorProto const& field : fields) {
      if (field.has_oneof_index()) oneofs[field.oneof_index()].insert(field.number());
    }
    for (FieldDescriptorProto const& field : fields) {
      std::string const type =
          field.has_type_name()
              ? TypeName(field.type_name(), scope)
              : FieldDescriptor::TypeName(static_cast<FieldDescriptor::Type>(field.type()));
      std::string const number = std::to_string(field.number());
      std::string text = labels[field.label()] + type + " = " + number + Default(field, type);
      if (Option(field.options(), "key") == "true") text += " [key]";
      if (field.has_oneof_index()) {
        int const first = *oneofs[field.oneof_index()].begin();
        if (first != field.number()) text += " in a oneof with " + std::to_string(first);
      }
      std::string const message = field.has_extendee() ? TypeName(field.extendee(), scope) : scope;
      Add(scope + "." + field.name(), text, number + " of " + message);
    }
  }

  // The default of a field, unless it is that of its type.
  std::string Default(FieldDescriptorProto const& field, std::string const& type) const {
    std::string const& value = field.default_value();
    if (value.empty() || value == "0" || value == "false") return "";
    if (field.has_type_name() &&
        all_.Text(type + "." + value) == all_.Text(type + ".unset value")) {
      return "";
    }
    return " [default = " + value + "]";
  }

  void AddService(std::string const& scope, ServiceDescriptorProto const& service) {
    std::string const name = scope + "." + service.name();
    Add(name, "service");
    for (MethodDescriptorProto const& method : service.method()) {
      auto const end = [&](std::string const& type, std::string const& streaming) {
        bool const is_stream = Option(method.options(), streaming) == "true";
        return (is_stream ? "(stream " : "(") + TypeName(type, name) + ")";
      };
      Add(name + "." + method.name(), end(method.input_type(), "client_streaming") + " returns " +
                                          end(method.output_type(), "server_streaming"));
    }
  }

  // The full name of a type that a declaration in `scope` names. What lies within a message counts
  // only if this version of the file has it.
  std::string TypeName(std::string const& type, std::string const& user) const {
    if (type[0] == '.') return type;
    std::string scope = user;
    auto const is_found = [&] {
      return (by_name_.count(scope) > 0 ? own_types_ : by_name_).count(scope + "." + type) > 0;
    };
    while (!scope.empty() && !is_found()) scope.resize(scope.rfind('.'));
    if (&all_ != this && !is_found()) return all_.TypeName(type, user);
    return scope + "." + type;
  }

  Promises const& all_;
  std::map<std::string, Promise> by_name_;
  std::map<std::string, std::string> holders_;  // names by number
  std::set<std::string> messages_;              // whose first version is known
  std::map<std::string, Promise> own_types_;    // of the file that is being read
};

}  // namespace

std::vector<std::string> BrokenPromises(std::vector<std::vector<std::string>> const& earlier,
                                        std::vector<std::string> const& now) {
  Promises all;
  for (std::vector<std::string> const& changed : earlier) all.Add(changed);
  all.Add(now);
  Promises made(&all);
  // Each at its time: a later type may hide the one that a field had.
  for (std::vector<std::string> const& changed : earlier) made.Add(changed);
  made.Add(now);  // what is new has to suit those who don't know it yet
  Promises kept;
  kept.Add(now);
  std::vector<std::string> broken;
  for (auto const& [name, promise] : made.by_name()) {
    // What took another's number was never promised anything.
    if (!promise.number.empty() && made.Holder(promise.number) != name) continue;
    bool const is_gone = kept.by_name().count(name) == 0;
    if (!is_gone && kept.Text(name) == promise.text) continue;

    std::string line = name.substr(1) + ": " + promise.text + ", now ";
    line += is_gone ? "gone" : kept.Text(name);
    std::string const heir = kept.Holder(promise.number);
    if (!heir.empty() && heir != name) {
      if (is_gone && kept.Text(heir) == kRetired) continue;
      line += ", and its number stands for " + heir.substr(1) + ": " + kept.Text(heir);
    } else if (is_gone && promise.number == promise.text + kOfTables) {
      line += ", and missing in deprecated_object_type_id";
    } else if (is_gone) {
      // One line says that a message is gone, with all that is in it.
      std::string const outer = name.substr(0, name.rfind('.'));
      if (made.by_name().count(outer) > 0 && kept.by_name().count(outer) == 0) continue;
    }
    broken.push_back(line);
  }
  return broken;
}
