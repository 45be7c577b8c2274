// Parses a message of any type, with a wrong byte here and there, and prints and writes what it
// got. That has to parse again, into the same.

#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor_database.h>
#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <google/protobuf/message.h>
#include <google/protobuf/stubs/logging.h>
#include <google/protobuf/wire_format.h>

#include <cstdlib>
#include <iostream>
#include <memory>
#include <string>
#include <vector>

#include "choices.h"

namespace {

using google::protobuf::Descriptor;
using google::protobuf::DescriptorPool;
using google::protobuf::FieldDescriptor;
using google::protobuf::FileDescriptor;
using google::protobuf::Message;
using google::protobuf::MessageFactory;
using google::protobuf::internal::WireFormat;
using google::protobuf::internal::WireFormatLite;

// Lists a type before the types nested in it, to any depth: A with B inside, and C inside B, gives
// A, B, C.
void Add(Descriptor const* type, std::vector<Descriptor const*>& types) {
  types.push_back(type);
  for (int i = 0; i < type->nested_type_count(); ++i) Add(type->nested_type(i), types);
}

// Every type in the libraries that this program links.
std::vector<Descriptor const*> Types() {
  std::vector<std::string> files;
  // The database knows the names of all linked files, while the pool builds a file's descriptors
  // only when asked for them by name.
  DescriptorPool::internal_generated_database()->FindAllFileNames(&files);
  std::vector<Descriptor const*> types;
  for (std::string const& name : files) {
    FileDescriptor const* file = DescriptorPool::generated_pool()->FindFileByName(name);
    for (int i = 0; i < file->message_type_count(); ++i) Add(file->message_type(i), types);
  }
  return types;
}

// A message with fields and values as they are chosen, in its encoded form.
std::string Encode(Descriptor const* type, Choices& choices) {
  std::string bytes;
  google::protobuf::io::StringOutputStream stream(&bytes);
  google::protobuf::io::CodedOutputStream output(&stream);
  // At most 7 fields, in any order and with repeats. A type without fields skips the choice below,
  // which would divide by zero. Once the choices are used up, the count is 0, which ends the
  // recursion into types that contain themselves.
  for (int left = type->field_count() > 0 ? choices.Below(8) : 0; left > 0; --left) {
    FieldDescriptor const* field = type->field(choices.Below(type->field_count()));
    output.WriteTag(WireFormat::MakeTag(field));
    switch (WireFormat::WireTypeForField(field)) {
      case WireFormatLite::WIRETYPE_VARINT:
        // Up to 299, which covers varints of one byte (to 127) and of two.
        output.WriteVarint32(choices.Below(300));
        break;
      case WireFormatLite::WIRETYPE_FIXED32:
        output.WriteLittleEndian32(choices.Below(300));
        break;
      case WireFormatLite::WIRETYPE_FIXED64:
        output.WriteLittleEndian64(choices.Below(300));
        break;
      default:
        std::string const value = field->message_type() != nullptr
                                      ? Encode(field->message_type(), choices)
                                      : std::string(choices.Below(20), char(choices.Below(256)));
        output.WriteVarint32(value.size());
        output.WriteString(value);
    }
  }
  // The stream hands out more of the string than is written. Without this, the string would be
  // returned with unused space at its end.
  output.Trim();
  return bytes;
}

void ParseAMessage(Choices& choices) {
  static std::vector<Descriptor const*> const types = Types();
  Descriptor const* const type = types[choices.Below(types.size())];
  // Chosen before Encode(), which may use up the input. A place past the end leaves the message as
  // it was: 250 does nothing to 40 bytes.
  std::size_t const wrong_at = choices.Below(300);
  char const wrong_byte = choices.Below(256);
  std::string bytes = Encode(type, choices);
  if (wrong_at < bytes.size()) bytes[wrong_at] = wrong_byte;

  Message const* const prototype = MessageFactory::generated_factory()->GetPrototype(type);
  std::unique_ptr<Message> const message(prototype->New());
  // Partial, so that missing required fields don't count as errors. A wrong byte may break the
  // encoding, and then there is nothing to compare.
  if (!message->ParsePartialFromString(bytes)) return;
  std::string const text = message->DebugString();
  std::unique_ptr<Message> const again(prototype->New());
  // Texts are compared, not bytes: a singular field that came twice is written once, so the
  // encoding may differ from the input.
  if (!again->ParsePartialFromString(message->SerializePartialAsString()) ||
      again->DebugString() != text) {
    std::cerr << type->full_name() << " isn't the same when it is parsed again:\n" << text;
    std::abort();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size) {
  google::protobuf::SetLogHandler(nullptr);  // it tells of every text that isn't UTF-8
  // One input can give several messages. The loop ends because each of them takes at least one
  // byte, for the choice of its type.
  for (Choices choices(data, size); !choices.are_over();) ParseAMessage(choices);
  return 0;
}
