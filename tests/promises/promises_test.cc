/*
 * Checks BrokenPromises on small schemas given as text. A table of cases pins the exact lines for
 * changes that peers would notice; the tests after it cover changes that must stay silent, and
 * types whose meaning depends on when they were committed. Each inner list of the first argument
 * is one commit, so the order of the lists is part of what is tested.
 */
#include "promises.h"

#include <gtest/gtest.h>

namespace {

using Lines = std::vector<std::string>;

// The schema file of a package `a` with a few types to start from.
std::string Schema(std::string const& declarations) {
  // Id and Name are in each version, so cases can swap one for the other without either being
  // reported as gone.
  return "syntax = \"proto2\"; package a; message Id {} message Name {}" + declarations;
}

// One row of the table: each string in `earlier` becomes a commit with a single file, and `now`
// the only current file. `broken` has to be in the order of the full names, as they come from a
// sorted map: a.M.N.z stands before a.M.x because capitals sort first.
struct Case {
  char const* what;
  Lines earlier;  // the oldest first
  std::string now;
  Lines broken;
};

// Some results need a second look. A oneof is known by its lowest number, so when w = 1 and x = 2
// join one, only x gets a line. The unset value of an enum is the first one listed, so F breaks
// its promise by order alone. A message that is gone hides its fields, but not its object_type_id.
// N's 8 is missing from the expected lines because the current schema retires it, while M's 7 is
// neither retired nor taken by another.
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
      {"a type of the same name that lies nearer, also when that was committed",
       {"message M { optional Id x = 1; }", "message M { optional Id x = 1; message Id {} }"},
       "message M { optional Id x = 1; message Id {} }",
       {"a.M.x: optional .a.Id = 1, now optional .a.M.Id = 1"}},
      {"a field that older messages lack is required, also when that was committed",
       {"message M {} message N {}", "message M { required int32 x = 1; } message N {}"},
       "message M { required int32 x = 1; } message N { required int32 x = 1; }",
       {"a.M.x: optional int32 = 1, now required int32 = 1",
        "a.N.x: optional int32 = 1, now required int32 = 1"}},
      {"a default",
       {"message M { optional int32 x = 1 [default = 5]; optional bool y = 2; }"},
       "message M { optional int32 x = 1; optional bool y = 2 [default = true]; }",
       {"a.M.x: optional int32 = 1 [default = 5], now optional int32 = 1",
        "a.M.y: optional bool = 2, now optional bool = 2 [default = true]"}},
      {"fields that join a oneof, and others that leave one",
       {"message M { optional Id w = 1; optional Id x = 2; oneof o { Id y = 3; Id z = 4; } }"},
       "message M { oneof o { Id w = 1; Id x = 2; } optional Id y = 3; optional Id z = 4; }",
       {"a.M.x: optional .a.Id = 2, now optional .a.Id = 2 in a oneof with 1",
        "a.M.z: optional .a.Id = 4 in a oneof with 3, now optional .a.Id = 4"}},
      {"an enum value, and the one that an unset field has",
       {"enum E { A = 0; B = 1; } enum F { A = 0; B = 1; }"},
       "enum E { A = 0; B = 2; } enum F { B = 1; A = 0; }",
       {"a.E.B: 1, now 2", "a.F.unset value: 0, now 1"}},
      {"things that are gone",
       {"message M { optional int32 x = 1; } message N { optional int32 x = 1; }"},
       "message N {}",
       {"a.M: message, now gone", "a.N.x: optional int32 = 1, now gone"}},
      {"the number of a table that has been gone for long",
       {"message M { option (object_type_id) = 7; }", ""},
       "message N { option (a.object_type_id) = 7; }",
       {"a.M: message, now gone",
        "a.M.object_type_id: 7, now gone, and its number stands for a.N.object_type_id: 7"}},
      {"tables whose numbers may be taken again",
       {"message M { option (object_type_id) = 7; } message N { option (object_type_id) = 8; }"
        "option (deprecated_object_type_id) = { object_type_id: [ 5, 6 ] };"},
       "option (deprecated_object_type_id).object_type_id = 6;"
       "option (deprecated_object_type_id).object_type_id = 8;",
       {"a.M: message, now gone",
        "a.M.object_type_id: 7, now gone, and missing in deprecated_object_type_id",
        "a.N: message, now gone", "deprecated_object_type_id 5: retired, now gone"}},
      {"a table's key",
       {"message M { optional Id x = 1 [(key) = true]; }"},
       "message M { optional Id x = 1; }",
       {"a.M.x: optional .a.Id = 1 [key], now optional .a.Id = 1"}},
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
    std::vector<Lines> earlier;
    for (std::string const& declarations : broken.earlier) {
      // The braces make a commit of one file. An empty string still declares Id and Name, so it
      // stands for a later commit without the case's own types.
      earlier.push_back({Schema(declarations)});
    }
    EXPECT_EQ(BrokenPromises(earlier, {Schema(broken.now)}), broken.broken);
  }
}

// What is repaired after a mistake, added, spelled otherwise or moved to another file.
TEST(BrokenPromises, AreOnlyThoseThatPeersNotice) {
  std::string const first =
      Schema("enum E { A = 0; } message M { optional Id x = 1; optional E e = 2; }");
  // This commit moves x to 3 and gives its number 1 to y. The first promise about a name counts,
  // so x stays promised as 1, and y, which took a number that x holds, is promised nothing. That
  // is why y may be 5 in the end. z joins a known message, so it is promised as optional although
  // it says required.
  std::string const mistake =
      Schema("message M { optional Id x = 3; optional Id y = 1; required Id z = 4; }");
  // N is new, so its required field is fine: no peer knows an N without it.
  std::string const now = Schema("enum E { A = 0; B = 1; } message N { required Id x = 1; }");
  // M moves to another file. x is now in a oneof, but has the lowest number there, so its text
  // stays the same; .a.Id and Id resolve to one type; and A is what an unset E has anyway, so
  // naming it as the default changes nothing.
  std::string const other_file =
      "syntax = \"proto2\"; package a; message M {"
      "  oneof o { .a.Id x = 1 [deprecated = true]; Id new = 6; }"
      "  optional E e = 2 [default = A]; optional Id y = 5; optional Id z = 4; }";
  EXPECT_EQ(BrokenPromises({{first}, {mistake}}, {now, other_file}), Lines{});
}

TEST(BrokenPromises, AreNoneIfATypeWasCommittedAfterItsFirstUse) {
  // When this commit is read, Late isn't known yet. Without a look at the later types it would be
  // taken for .Late, and differ from the .a.Late of today.
  std::string const use =
      Schema("message M { optional Late x = 1; optional Late.E y = 2 [default = B]; }");
  std::string const type =
      "syntax = \"proto2\"; package a; message Late { enum E { A = 0; B = 1; } }";
  EXPECT_EQ(BrokenPromises({{use}, {type}}, {use, type}), Lines{});
}

TEST(BrokenPromises, AreNamedIfACommittedTypeHidesThatOfAnOuterPackage) {
  // In the first commit, the search for Id goes outwards from a.b.M and ends at .a.Id. The second
  // commit puts a nearer Id into a.b, which changes the type of x although its own line is the
  // same. Reading all commits at once would find the nearer one from the start and miss this.
  std::string const outer = Schema("");
  std::string const inner = "syntax = \"proto2\"; package a.b; message M { optional Id x = 1; }";
  std::string const hiding = inner + "message Id {}";
  EXPECT_EQ(BrokenPromises({{outer, inner}, {hiding}}, {outer, hiding}),
            Lines{"a.b.M.x: optional .a.Id = 1, now optional .a.b.Id = 1"});
}

}  // namespace
