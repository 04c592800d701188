#pragma once

#include <unistd.h>

#include <string>

#include "async/task.h"
#include "error/error.h"
#include "fs/temporary_file.h"

namespace vayl_diag {

// Where the finished archive goes: into a directory, under a name with the time; or to a file.
//
// Anybody may have put a file, a link or a pipe where root writes. Root's archive takes the place
// of a file, so that nobody else owns it. A link is refused, and so is a pipe of somebody else's,
// who would read the archive from it.
class Destination {
 public:
  explicit Destination(std::string output, bool is_root = ::geteuid() == 0);

  // Where to write the archive until it is finished.
  std::string draft_directory() const;
  // Whether a file that exists may be overwritten.
  fs::Result<> check() const;
  // Gives the archive its place, and returns that. A file that exists is overwritten where it is,
  // except by root: whoever has made it for the archive may hold it open. All others are new, and
  // their owner's alone.
  async::Task<error::Result<std::string>> keep(fs::TemporaryFile archive) const;

  // "Failed to write debug info to", and the path.
  std::string failure() const;

 private:
  enum class Kind { directory, file, new_file, replaced_file, refused_link, refused_pipe };
  // Further numbers are for archives of the same second.
  std::string path_in_directory(int number) const;
  static error::Result<std::string> place(const Destination& self, fs::TemporaryFile archive);

  Kind kind_;
  std::string path_;
};

}  // namespace vayl_diag
