// Compares the schema files, committed or not, with all that earlier commits declared to peers.

#include <gtest/gtest.h>
#include <stdio.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "promises.h"

namespace {

std::string const kRoot = ROOT;
std::string const kBrokenOnPurpose = "tests/promises/broken_on_purpose.txt";

// A file that can't be opened reads as an empty string, without an error.
std::string Read(std::filesystem::path const& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<std::string> CurrentSchemas() {
  std::vector<std::string> schemas;
  for (char const* folder : {"/proto", "/platform/proto"}) {
    // Reads the working tree rather than a commit, so edits that aren't committed count too. A
    // missing folder throws.
    for (auto const& entry : std::filesystem::recursive_directory_iterator(kRoot + folder)) {
      if (entry.path().extension() == ".proto") schemas.push_back(Read(entry));
    }
  }
  return schemas;
}

// The checkout may belong to another user, as it does on build machines.
std::string const kGit = "git -C '" + kRoot + "' -c safe.directory='*' ";

// What a command prints. It throws if the command fails.
std::string Output(std::string const& command) {
  std::string output;
  FILE* const pipe = popen(command.c_str(), "r");
  char buffer[65536];
  while (size_t const size = fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, size);
  // The status is that of the whole shell command, so output that was cut short by a failure is
  // never returned.
  if (pclose(pipe) != 0) {
    throw std::runtime_error("git can't read the history. A partial clone needs its origin.");
  }
  return output;
}

// What each commit that led to the current one changed, the oldest first. Nothing without git or a
// history.
std::vector<std::vector<std::string>> EarlierSchemas() {
  std::vector<std::vector<std::string>> schemas;
  // Asked first because Output would throw where git or a first commit is missing; here that only
  // means that there is nothing to compare.
  if (std::system((kGit + "rev-parse --quiet --verify HEAD >/dev/null").c_str()) != 0) return {};
  std::string const list =
      "rev-list HEAD --objects --in-commit-order --topo-order --reverse --full-history";
  // The list goes through a variable because a pipe reports only its last command: if rev-list
  // failed in a pipe, cat-file would still succeed and the history would look short or empty.
  std::istringstream objects(Output("objects=$(" + kGit + list +
                                    " -- proto platform/proto) && echo \"$objects\" | " + kGit +
                                    "cat-file --batch='%(objecttype) %(objectsize) %(rest)'"));
  std::string type, path;
  // Each object is a header line, then as many bytes as it says, then a line break, which the next
  // >> skips. The size has to be obeyed, since the content has line breaks of its own.
  for (size_t size; objects >> type >> size && std::getline(objects, path);) {
    std::string content(size, '\0');
    objects.read(content.data(), size);
    // A commit precedes its objects in the list, so back() has an element when the first schema
    // arrives. A commit without schemas leaves an empty entry, which promises nothing.
    if (type == "commit") schemas.emplace_back();
    if (std::filesystem::path(path).extension() == ".proto") schemas.back().push_back(content);
  }
  return schemas;
}

TEST(SchemaFiles, KeepWhatTheyPromisedToPeers) {
  std::vector<std::vector<std::string>> const earlier = EarlierSchemas();
  if (earlier.empty()) GTEST_SKIP() << "There is no git history to compare the schema files with.";

  // The leading line break lets the first line of the file match like all others. An entry counts
  // only if it starts a line, repeats the whole finding and goes on with a colon and a space
  // before the reason.
  std::string const meant = "\n" + Read(kRoot + "/" + kBrokenOnPurpose);
  std::string broken;
  for (std::string const& line : BrokenPromises(earlier, CurrentSchemas())) {
    if (meant.find("\n" + line + ": ") == std::string::npos) broken += line + "\n";
  }
  if (!broken.empty()) {
    FAIL() << "Peers expect these otherwise, and would lose or misread them:\n\n"
           << broken << "\n"
           << "Put them back, and give what is new a name and a number that were never used.\n"
           << "A field that joins a message can't be required: peers don't send it.\n"
           << "If no peer can know them yet, amend the commit that declared them.\n"
           << "If a change is meant all the same, add its line and the reason to\n"
           << kBrokenOnPurpose << ".\n";
  }
  // Comes last, so that a shallow clone still fails for promises that it can see broken, and is
  // skipped only if those it knows are kept.
  if (Output(kGit + "rev-parse --is-shallow-repository") == "true\n") {
    GTEST_SKIP() << "This clone lacks the earlier commits: get them with git fetch --unshallow.";
  }
}

}  // namespace
