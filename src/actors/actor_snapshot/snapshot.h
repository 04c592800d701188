#pragma once

#include <string>

#include "actor_snapshot/report.h"
#include "error/error.h"
#include "fs/result.h"

namespace actor_snapshot {

// When it was made, and four random characters: "20240501-134509-a1B2".
std::string new_snapshot_id();

// One file of evidence. While it is collected the file says so.
struct Snapshot {
  std::string id;
  std::string kind;  // for people
  std::string path;
};

// Returns the path. Dropping the task leaves the file as it is.
async::Task<fs::Result<std::string>> run(Snapshot snapshot, async::Task<Sections> collector);

// The same with a time limit, at which the file says that it was reached.
async::Task<error::Result<std::string>> run_for_a_minute(Snapshot snapshot,
                                                         async::Task<Sections> collector);

}  // namespace actor_snapshot
