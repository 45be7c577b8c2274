#pragma once

#include <string>
#include <vector>

// Compares schema files as they are `now` with `earlier` versions: the files that each commit
// changed, the oldest first. All are given by their text.
//
// Peers rely on a field's number, type, label, default and oneof, an enum value's number and which
// value an unset field has, a table's object_type_id and key, and the messages and streams of a
// method. Returns a line for each that has changed, such as
//
//   torvix.zyr.UuidMsg.left: optional fixed64 = 1, now optional fixed64 = 3
std::vector<std::string> BrokenPromises(std::vector<std::vector<std::string>> const& earlier,
                                        std::vector<std::string> const& now);
