#pragma once

#include "async/task.h"
#include "vayl_diag/archive.h"

namespace vayl_diag {

// Files that the daemon has written for diagnostics and users may read. Neither function fails.

// The newest captures of each format, of the last day.
async::Task<Entries> get_capture_files();

// All snapshots, in the folder "snapshots".
async::Task<Entries> get_snapshot_files();

}  // namespace vayl_diag
