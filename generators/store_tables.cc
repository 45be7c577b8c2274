// Writes the schema files that follow from the tables of the object store.
//
// For each marrowdb_schema_<name>.proto there is a marrowdb_ops_<name>.proto with the operation
// masks. A mask has the fields of its record, each with an operation step in place of the value.
//
// The object types, one for each table, are in marrowdb_types.proto.

#include <google/protobuf/compiler/code_generator.h>
#include <google/protobuf/compiler/plugin.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/io/printer.h>
#include <google/protobuf/unknown_field_set.h>

#include <cctype>
#include <map>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "print_to.h"

namespace {

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::FileDescriptor;
using google::protobuf::UnknownField;
using google::protobuf::UnknownFieldSet;
using google::protobuf::compiler::CodeGenerator;
using google::protobuf::compiler::GeneratorContext;
using google::protobuf::io::Printer;

// These prefixes decide which files count as tables, how a masks file is called and where the
// options are looked up. kTables and kMasks are built from kFolder at program start, in the order
// of definition, so kFolder has to stay first. The texts printed by PrintMasks spell the folder
// out once more, for an import and for go_package, and don't follow a change here.
std::string const kFolder = "torvix/zyr/marrowdb/";
std::string const kPackage = "torvix.zyr.marrowdb";
std::string const kTables = kFolder + "marrowdb_schema_";
std::string const kMasks = kFolder + "marrowdb_ops_";

// With the start position 0, rfind() can match only at the beginning, so this is a test for a
// prefix.
bool IsTables(FileDescriptor const* file) { return file->name().rfind(kTables, 0) == 0; }

// Stops the build; the message names the record and says what to do.
[[noreturn]] void Fail(Descriptor const* record, std::string const& problem) {
  // GenerateAll catches this type and hands its text to the schema compiler as the plugin's error.
  throw std::runtime_error(record->file()->name() + ": " + record->name() + " " + problem);
}

// LogSwitchConfigMsg -> LogSwitchConfig
std::string Stem(Descriptor const* record) {
  std::string const& name = record->name();
  // The size is tested first because size() - 3 would wrap for a shorter name, and compare() would
  // then throw std::out_of_range, which GenerateAll doesn't catch. A record called just "Msg" is
  // refused too, as its stem would be empty.
  if (name.size() <= 3 || name.compare(name.size() - 3, 3, "Msg") != 0) {
    Fail(record, "can't have an operation mask: end its name in Msg");
  }
  return name.substr(0, name.size() - 3);
}

// LogSwitchConfigMsg -> LogSwitchConfigOpMsg
std::string MaskName(Descriptor const* record) {
  // This has to come before Stem(), which refuses a name that doesn't end in Msg. ObjectTypeName
  // has no such exception, so this record can't have an object_type_id.
  if (record->name() == "vnidInfo") return "vnidIOpnfo";  // peers know this one
  return Stem(record) + "OpMsg";
}

// Swaps the prefix and keeps the rest: marrowdb_schema_log.proto gives marrowdb_ops_log.proto in
// the same folder. It cuts by length alone, so the caller has to pass a file for which IsTables
// holds.
std::string MaskFile(FileDescriptor const* tables) {
  return kMasks + tables->name().substr(kTables.size());
}

std::string MaskType(FieldDescriptor const* field) {
  Descriptor const* record = field->message_type();
  // Scalars and enums have no message type: their step is a plain OpMsg.
  if (record == nullptr) return "OpMsg";
  // PrintMasks writes masks only for top-level records of tables files, so a mask of another type
  // would be a name that nothing declares. This also rules out map fields and groups, whose types
  // are nested in the record.
  if (!IsTables(record->file()) || record->containing_type() != nullptr) {
    Fail(field->containing_type(), "can't have an operation mask: the type of its field " +
                                       field->name() + ", " + record->full_name() +
                                       ", isn't declared at the top level of a " + kTables +
                                       "*.proto file");
  }
  return MaskName(record);
}

void PrintMasks(FileDescriptor const* file, Printer& out) {
  out.Print(
      "// Operation masks of the records in\n"
      "// $tables$.\n"
      "// Derived in the build: change that file, not this one.\n"
      "syntax = \"proto2\";\n"
      "\n"
      "package $package$;\n"
      "\n"
      "import \"torvix/zyr/marrowdb/marrowdb_common.proto\";\n",
      "tables", file->name(), "package", kPackage);
  // Nothing else that the tables import has a place in a mask.
  for (int i = 0; i < file->dependency_count(); ++i) {
    FileDescriptor const* import = file->dependency(i);
    if (IsTables(import)) out.Print("import \"$masks$\";\n", "masks", MaskFile(import));
  }
  out.Print(
      "\n"
      "option go_package = \"torvix/zyr/marrowdb/ops\";\n");

  for (int i = 0; i < file->message_type_count(); ++i) {
    Descriptor const* record = file->message_type(i);
    // The mask gets self besides the fields of its record. So no record may have a field with that
    // name or with the number 5001, or the schema compiler refuses the masks file.
    out.Print(
        "\n"
        "message $mask$ {\n"
        "  optional OpMsg self = 5001;\n",
        "mask", MaskName(record));
    // Names and numbers stay those of the record, but a required field becomes optional and the
    // members of a oneof become independent fields, so a mask can name any selection of them.
    for (int j = 0; j < record->field_count(); ++j) {
      FieldDescriptor const* field = record->field(j);
      out.Print("  $label$ $type$ $name$ = $number$;\n",                  //
                "label", field->is_repeated() ? "repeated" : "optional",  //
                "type", MaskType(field),                                  //
                "name", field->name(),                                    //
                "number", std::to_string(field->number()));
    }
    out.Print("}\n");
  }
}

// LogSwitchConfigMsg -> OBJECT_TYPE_LOG_SWITCH_CONFIG
std::string ObjectTypeName(Descriptor const* table) {
  std::string const name = Stem(table);
  auto const is_upper = [&](size_t i) {
    return i < name.size() && std::isupper(static_cast<unsigned char>(name[i])) != 0;
  };
  auto const is_lower = [&](size_t i) {
    return i < name.size() && std::islower(static_cast<unsigned char>(name[i])) != 0;
  };
  std::string result = "OBJECT_TYPE_";
  for (size_t i = 0; i < name.size(); ++i) {
    // A capital starts a word after anything but a capital, or as the last of a run of capitals
    // when a small letter follows. So VRFRoute gives VRF_ROUTE: the second R has F before it and o
    // behind it. In LocalVRF nothing follows the F, is_lower() is false past the end, and the
    // result is LOCAL_VRF.
    bool const starts_word = i > 0 && is_upper(i) && (!is_upper(i - 1) || is_lower(i + 1));
    if (starts_word) result += '_';
    result += static_cast<char>(std::toupper(static_cast<unsigned char>(name[i])));
  }
  return result;
}

// What `file`, or a record of it, sets an option of the store to. This program is built before the
// options have classes, so they are unknown fields here.
std::vector<UnknownField> Values(FileDescriptor const* file, UnknownFieldSet const& options,
                                 std::string const& name) {
  std::vector<UnknownField> values;
  // If no loaded schema declares the option, this is null and the result is empty, just as for an
  // option that isn't set.
  FieldDescriptor const* option = file->pool()->FindExtensionByName(kPackage + "." + name);
  for (int i = 0; option != nullptr && i < options.field_count(); ++i) {
    // An unknown field carries only its number, so that is what is compared. The copies don't own
    // their bytes: use them only while the descriptor they came from exists.
    if (options.field(i).number() == option->number()) values.push_back(options.field(i));
  }
  return values;
}

// The object_type_ids of tables that are gone. Old rows still have them.
std::set<uint64_t> RetiredIds(std::vector<FileDescriptor const*> const& files) {
  std::set<uint64_t> retired;
  for (FileDescriptor const* file : files) {
    for (UnknownField const& value :
         Values(file, file->options().unknown_fields(), "deprecated_object_type_id")) {
      // The option's value is a message, read here without its class: each of its fields counts as
      // an id, whatever its number. The bytes 08 07 08 09 hold field 1 twice and retire the ids 7
      // and 9.
      UnknownFieldSet ids;
      ids.ParseFromString(value.length_delimited());
      for (int i = 0; i < ids.field_count(); ++i) retired.insert(ids.field(i).varint());
    }
  }
  return retired;
}

// Only tables have a domain or a key.
bool IsTable(Descriptor const* record) {
  FileDescriptor const* file = record->file();
  // Only the presence of an option counts, not its value, and one key field is enough without a
  // domain.
  bool is_table = !Values(file, record->options().unknown_fields(), "domain").empty();
  for (int i = 0; i < record->field_count(); ++i) {
    is_table |= !Values(file, record->field(i)->options().unknown_fields(), "key").empty();
  }
  return is_table;
}

// The tables by their object_type_id; records that are only parts of tables have none.
std::map<uint64_t, Descriptor const*> TablesById(std::vector<FileDescriptor const*> const& files) {
  // Collected from all files before the first table is looked at, so an id retired in one file is
  // refused in every other, whatever their order.
  std::set<uint64_t> const retired = RetiredIds(files);
  std::map<uint64_t, Descriptor const*> tables;
  for (FileDescriptor const* file : files) {
    for (int i = 0; i < file->message_type_count(); ++i) {
      Descriptor const* record = file->message_type(i);
      std::vector<UnknownField> const ids =
          Values(file, record->options().unknown_fields(), "object_type_id");
      if (ids.empty() && IsTable(record)) {
        Fail(record, "is a table without an object_type_id: give it one that no table ever had");
      }
      for (UnknownField const& value : ids) {
        uint64_t const id = value.varint();
        // emplace() keeps the earlier entry when the id is taken, so `other` is then the table
        // that had it first, and the later one in file order gets the blame.
        auto const [other, is_new] = tables.emplace(id, record);
        if (!is_new || retired.count(id) > 0) {
          Fail(record, "has the object_type_id " + std::to_string(id) + " of " +
                           (is_new ? "a table that is gone" : other->second->name()) +
                           ": give it one of its own");
        }
      }
    }
  }
  return tables;
}

void PrintObjectTypes(std::vector<FileDescriptor const*> const& files, Printer& out) {
  out.Print(
      "// Derived in the build from the object_type_id of each table of the object store.\n"
      "syntax = \"proto2\";\n"
      "\n"
      "package $package$;\n"
      "\n"
      "// The table that a record of the store belongs to.\n"
      "enum ObjectType {\n"
      "  OBJECT_TYPE_INVALID = 0;\n",
      "package", kPackage);
  // The map yields ascending ids, so the order of the files doesn't change the output. The ids
  // become enum numbers: they have to fit a signed 32-bit integer, and 0 is taken by
  // OBJECT_TYPE_INVALID.
  for (auto const& [id, table] : TablesById(files)) {
    out.Print("  $name$ = $id$;\n", "name", ObjectTypeName(table), "id", std::to_string(id));
  }
  out.Print("}\n");
}

// Writes one masks file for each schema file and then a single enum of all tables. The files it
// gets are those named to the schema compiler, not their imports, so one run has to name all
// tables files: an id that is used twice or retired shows only among the files of the same run.
class StoreTables : public CodeGenerator {
 public:
  bool GenerateAll(std::vector<FileDescriptor const*> const& files, std::string const&,
                   GeneratorContext* context, std::string* error) const override {
    try {
      for (FileDescriptor const* file : files) {
        PrintTo(context->Open(MaskFile(file)), [&](Printer& out) { PrintMasks(file, out); });
      }
      PrintTo(context->Open(kFolder + "marrowdb_types.proto"),
              [&](Printer& out) { PrintObjectTypes(files, out); });
    } catch (std::runtime_error const& failure) {
      *error = failure.what();
    }
    // Success is read from the text, which works because a message from Fail() is never empty. On
    // an error the schema compiler writes none of the plugin's files, including masks that were
    // already printed.
    return error->empty();
  }

  bool Generate(FileDescriptor const*, std::string const&, GeneratorContext*,
                std::string*) const override {
    return false;  // never called: what is written depends on all files together
  }
};

}  // namespace

// The request comes in on standard input and the answer leaves on standard output, so nothing here
// may print there.
int main(int argc, char* argv[]) {
  StoreTables const generator;
  return google::protobuf::compiler::PluginMain(argc, argv, &generator);
}
