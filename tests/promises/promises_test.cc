#include "promises.h"

#include <gtest/gtest.h>

namespace {

using Lines = std::vector<std::string>;

// The schema file of a package `a` with a few types to start from.
std::string Schema(std::string const& declarations) {
  return "syntax = \"proto2\"; package a; message Id {} message Name {}" + declarations;
}

struct Case {
  char const* what;
  Lines earlier;  // the oldest first
  std::string now;
  Lines broken;
};

TEST(BrokenPromises, AreNamed) {
  Case const cases[] = {
      {"a new number, and another field on the old one",
       {"message M { optional int32 x = 1; optional int32 y = 2; }"},
       "message M { optional int32 x = 3; optional int32 y = 1; }",
       {"a.M.x: optional int32 = 1, now optional int32 = 3, and its number stands for a.M.y: "
        "optional int32 = 1",
        "a.M.y: optional int32 = 2, now optional int32 = 1"}},
      {"another type or label",
       {"message M { optional int32 x = 1; optional Id y = 2; message N { required Id z = 1; } }"},
       "message M { optional int64 x = 1; optional Name y = 2; message N { repeated Id z = 1; } }",
       {"a.M.N.z: required .a.Id = 1, now repeated .a.Id = 1",
        "a.M.x: optional int32 = 1, now optional int64 = 1",
        "a.M.y: optional .a.Id = 2, now optional .a.Name = 2"}},
      {"a type of the same name that lies nearer",
       {"message M { optional Id x = 1; }"},
       "message M { optional Id x = 1; message Id {} }",
       {"a.M.x: optional .a.Id = 1, now optional .a.M.Id = 1"}},
      {"an enum value",
       {"enum E { A = 0; B = 1; }"},
       "enum E { A = 0; B = 2; }",
       {"a.E.B: 1, now 2"}},
      {"things that are gone",
       {"message M { optional int32 x = 1; } message N { optional int32 x = 1; }"},
       "message N {}",
       {"a.M: message, now gone", "a.N.x: optional int32 = 1, now gone"}},
      {"the number of a table that has been gone for long",
       {"message M { option (object_type_id) = 7; }", ""},
       "message N { option (a.object_type_id) = 7; }",
       {"a.M: message, now gone",
        "a.M.object_type_id: 7, now gone, and its number stands for a.N.object_type_id: 7"}},
      {"an option's number",
       {"extend Id { optional bool x = 1; }"},
       "extend Id { optional bool y = 1; }",
       {"a.x: optional bool = 1, now gone, and its number stands for a.y: optional bool = 1"}},
      {"a method",
       {"service S { rpc Get(Id) returns (Name); }"},
       "service S { rpc Get(Id) returns (Name) { option (server_streaming) = true; } }",
       {"a.S.Get: (.a.Id) returns (.a.Name), now (.a.Id) returns (stream .a.Name)"}},
  };
  for (Case const& broken : cases) {
    SCOPED_TRACE(broken.what);
    Lines earlier;
    for (std::string const& declarations : broken.earlier) earlier.push_back(Schema(declarations));
    EXPECT_EQ(BrokenPromises(earlier, {Schema(broken.now)}), broken.broken);
  }
}

TEST(BrokenPromises, AreOnlyThoseThatPeersNotice) {
  std::string const first = Schema("message M { optional Id x = 1; }");
  std::string const mistake = Schema("message M { optional Id x = 2; optional Id y = 1; }");
  std::string const other_file = "syntax = \"proto2\"; package a; ";
  // What is repaired after a mistake, added, spelled otherwise or moved to another file.
  EXPECT_EQ(
      BrokenPromises({first, mistake},
                     {Schema(""), other_file + "message M { optional .a.Id x = 1 [deprecated = "
                                               "true]; optional Id y = 3; }"}),
      Lines{});
}

}  // namespace
