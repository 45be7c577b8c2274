#pragma once

#include <google/protobuf/io/printer.h>
#include <google/protobuf/io/zero_copy_stream.h>

#include <memory>

// Hands `print` a printer for what a generator has opened: a file, or a place in one. Names between
// $ are variables.
template <typename Print>
void PrintTo(google::protobuf::io::ZeroCopyOutputStream* opened, Print print) {
  std::unique_ptr<google::protobuf::io::ZeroCopyOutputStream> const stream(opened);
  google::protobuf::io::Printer out(stream.get(), '$');
  print(out);
}
