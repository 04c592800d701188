// The texts of snapshot files, for people.

#pragma once

#include <map>
#include <string>

#include "async/task_set.h"
#include "timing/date_time.h"

namespace actor_snapshot {

// What the parts of a snapshot have found, by their names.
using Sections = std::map<std::string, std::string>;

std::string format_in_progress_text(timing::WallTime started, const std::string& id,
                                    const std::string& kind);
std::string format_snapshot_reports(const std::string& kind, const Sections& sections);

// Waits for all, and has an empty line between their texts, in the order in which they came.
async::Task<std::string> join_all_results(async::TaskSet<std::string> tasks);

}  // namespace actor_snapshot
