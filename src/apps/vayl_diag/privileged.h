#pragma once

#include <expected>
#include <set>
#include <string>
#include <vector>

#include "async/task.h"
#include "vayl_diag/archive.h"
#include "vayl_diag/daemon_answers.h"

namespace vayl_diag {

// The archive of what only root may read, which the daemon has written for this process. It is
// merged entry by entry, and never held in memory.
struct PrivilegedArchive {
  // Finds out what is in it. Blocks.
  static std::expected<PrivilegedArchive, std::string> open(const std::string& path);

  struct Entry {
    std::string name;   // as it is merged
    std::size_t index;  // in the archive
  };
  std::string path;
  std::vector<Entry> entries;
  std::string left_out;  // a line for each entry that is not merged, with the reason
};
using Names = std::set<std::string>;  // that stand in no folder
using PrivilegedOutcome = std::expected<PrivilegedArchive, std::string>;

// Has the daemon write it, which takes up to 31 seconds.
async::Task<PrivilegedOutcome> get_privileged_information(const Daemon* daemon);

// Removes what the archive has under the same name, folders as a whole.
void make_room(Entries& entries, const PrivilegedArchive& for_archive);

// Copies all but what has one of the names. Returns a line for each entry that is missing or cut
// short.
async::Task<std::string> merge(Archive* archive, PrivilegedArchive from, Names taken);

}  // namespace vayl_diag
