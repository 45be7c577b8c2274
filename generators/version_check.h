#pragma once

#include <google/protobuf/descriptor.h>
#include <google/protobuf/io/printer.h>

#include <cctype>
#include <cstdint>
#include <map>
#include <string>

// Stops a program at its start if it was compiled with another version of a generated header than
// its library: the classes have another layout there, so it would write where it shouldn't.
//
// What is generated for a schema file follows from it and from all that it imports. Their version
// goes into the header and into the library. So it is enough to ask the libraries that a program
// names itself: linkers may leave out the others.

// A path as the schema compiler spells it in identifiers: "core_types.pb.h" is
// "core_5ftypes_2epb_2eh".
inline std::string Identifier(std::string const& path) {
  static char const* const kHex = "0123456789abcdef";
  std::string result;
  for (unsigned char const c : path) {
    if (std::isalnum(c)) {
      result += static_cast<char>(c);
    } else {
      result += {'_', kHex[c >> 4], kHex[c & 15]};
    }
  }
  return result;
}

inline std::uint64_t VersionOf(google::protobuf::FileDescriptor const* file) {
  static std::map<std::string, std::uint64_t> versions;
  std::uint64_t& version = versions[file->name()];
  if (version != 0) return version;
  std::string text = file->DebugString();
  for (int i = 0; i < file->dependency_count(); ++i) {
    text += std::to_string(VersionOf(file->dependency(i)));
  }
  version = 14695981039346656037u;  // FNV-1a
  for (unsigned char const c : text) version = (version ^ c) * 1099511628211u;
  return version;
}

// What stands for the $names$ below. `header` is what was generated for `file`.
inline std::map<std::string, std::string> VersionNames(google::protobuf::FileDescriptor const* file,
                                                       std::string const& header) {
  return {{"schema", file->name()},
          {"header", Identifier(header)},
          {"version", std::to_string(VersionOf(file)) + "u"}};
}

// Goes into the header. It needs no library, for a program may use the header without one.
//
// The name of the version is weak for the same reason. It stands in a variable, or a program
// without -fPIE would start with no library but those that have it. Each module asks for itself, so
// the function is hidden from others.
inline constexpr char const* kVersionCheck = R"(
#ifndef ZYR_GENERATED_LIBRARY  // these are built together, and needn't ask
#include <cstdio>
#include <cstdlib>
[[gnu::weak]] extern ::uint64_t const version_of_$header$;
[[gnu::visibility("hidden")]] inline bool check_version_of_$header$(::uint64_t zyr_version) {
  static ::uint64_t const* volatile zyr_library = &version_of_$header$;
  if (zyr_library != nullptr && *zyr_library != zyr_version) {
    std::fputs("A program and its library were compiled from different versions of $schema$. "
               "Install all libraries of one full build, then build the program from scratch.\n",
               stderr);
    std::abort();
  }
  return true;
}
static bool const is_checked_$header$ = check_version_of_$header$($version$);
#endif
)";

// Goes into the library.
inline constexpr char const* kVersion = R"(
extern ::uint64_t const version_of_$header$;
::uint64_t const version_of_$header$ = $version$;
)";
