// Adds three things to the classes that the schema compiler generates.
//
// The registration function of each schema file: other libraries and loaders call it by name.
//
// The check that a program has the same version of the schema file as its library.
//
// A check that stops a message from being merged into itself: without it, merging a repeated field
// into itself corrupts memory. The generated code checks that in debug builds only.

#include <google/protobuf/compiler/code_generator.h>
#include <google/protobuf/compiler/plugin.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/io/printer.h>

#include <string>

#include "print_to.h"
#include "version_check.h"

namespace {

using google::protobuf::Descriptor;
using google::protobuf::FileDescriptor;
using google::protobuf::compiler::CodeGenerator;
using google::protobuf::compiler::GeneratorContext;
using google::protobuf::io::Printer;

class ClassAdditions : public CodeGenerator {
 public:
  bool Generate(FileDescriptor const* file, std::string const&, GeneratorContext* context,
                std::string*) const override {
    std::string const classes = file->name().substr(0, file->name().rfind('.')) + ".pb";
    std::string const identifier = Identifier(file->name());

    PrintTo(context->OpenForInsert(classes + ".h", "namespace_scope"), [&](Printer& out) {
      out.Print(
          "// Registers the descriptors of this schema file, after those of the files it imports.\n"
          "// Loading the library has done so already; calling it again does nothing.\n"
          "void protobuf_AddDesc_$file$();\n",
          "file", identifier);
    });
    PrintTo(context->OpenForInsert(classes + ".cc", "namespace_scope"), [&](Printer& out) {
      out.Print(
          "void protobuf_AddDesc_$file$() {\n"
          "  static const ::google::protobuf::internal::AddDescriptorsRunner once(\n"
          "      &::descriptor_table_$file$);\n"
          "}\n",
          "file", identifier);
    });
    auto const names = VersionNames(file, classes + ".h");
    PrintTo(context->OpenForInsert(classes + ".h", "global_scope"),
            [&](Printer& out) { out.Print(names, kVersionCheck); });
    PrintTo(context->OpenForInsert(classes + ".cc", "global_scope"),
            [&](Printer& out) { out.Print(names, kVersion); });
    for (int i = 0; i < file->message_type_count(); ++i) {
      CheckMerge(file->message_type(i), context, classes + ".cc");
    }
    return true;
  }

 private:
  static void CheckMerge(Descriptor const* message, GeneratorContext* context,
                         std::string const& source) {
    if (message->options().map_entry()) return;  // a map's own class, which merges otherwise
    // A message without fields or extensions has nothing to merge, and no code of its own to do it.
    if (message->field_count() + message->extension_range_count() > 0) {
      PrintTo(
          context->OpenForInsert(source, "class_specific_merge_from_start:" + message->full_name()),
          [](Printer& out) { out.Print("GOOGLE_CHECK_NE(&from, _this);\n"); });
    }
    for (int i = 0; i < message->nested_type_count(); ++i) {
      CheckMerge(message->nested_type(i), context, source);
    }
  }
};

}  // namespace

int main(int argc, char* argv[]) {
  ClassAdditions const generator;
  return google::protobuf::compiler::PluginMain(argc, argv, &generator);
}
