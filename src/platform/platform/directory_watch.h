// Reports changes to the entries of one directory, not to those below it.
//
//   auto watch = platform::DirectoryWatch::start("/some/where");
//   // whenever watch->descriptor() is readable:
//   for (const platform::FileEvent& event : *watch->read_events()) ...

#pragma once

#include <string>
#include <vector>

#include "platform/descriptor.h"

namespace platform {

struct FileEvent {
  // A file that is renamed is removed under its old name and created under the new one, also when
  // it takes another's place. `unknown` has no name: events were lost, or the directory itself came
  // or went, and any entry may have changed.
  enum Kind { created, modified, removed, unknown };

  Kind kind;
  std::string name;  // of the entry, without the directory

  bool operator==(const FileEvent&) const = default;
};

// Watches a path, not the directory that lies there at first: it may be missing, go and come back.
// For one thread at a time.
class DirectoryWatch {
 public:
  static Result<DirectoryWatch> start(const std::string& directory);

  int descriptor() const { return events_.get(); }

  // Everything since the last call, in order; never waits. An error ends the watch.
  Result<std::vector<FileEvent>> read_events();

 private:
  DirectoryWatch() = default;

  Result<> follow_path();

  std::string directory_;
  Descriptor events_;
  // The system's numbers for what it watches: the directory (-1 while it is missing), and the
  // nearest one above it that exists, where the next step of the path may come or go.
  int entries_ = -1;
  int above_ = -1;
  std::string next_step_;
};

}  // namespace platform
