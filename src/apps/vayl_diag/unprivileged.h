#pragma once

#include "async/task.h"
#include "vayl_diag/archive.h"
#include "vayl_diag/collection_plan.h"

namespace vayl_diag {

// All that any user may read of the Mac and of the client: the output of the system's tools, and
// files. It takes as long as the slowest tool, which for a traceroute is 65 seconds.
async::Task<Entries> collect_unprivileged_information(CollectionPlan plan);

}  // namespace vayl_diag
