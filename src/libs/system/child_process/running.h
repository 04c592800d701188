// The running processes of one executable.

#pragma once

#include <string>
#include <vector>

#include "async/task.h"
#include "async/time.h"
#include "error/error.h"

namespace child_process {

error::Result<bool> executable_matches(int process, const std::string& executable);

// The processes of all users, in the order of the system's list.
error::Result<std::vector<int>> processes_running(const std::string& executable);
// The same without the calling process.
error::Result<std::vector<int>> matching_process_ids(const std::string& executable);

// Signals the processes that still run the executable. Returns whether there was one.
error::Result<bool> signal_processes(const std::string& executable,
                                     const std::vector<int>& processes, int signal);

// Asks those processes but the calling one to end, and kills them if they have not ended after
// `term_wait`. Returns whether there was one; fails if one is left `kill_wait` later.
async::Task<error::Result<bool>> stop_processes(std::string executable, async::Duration term_wait,
                                                async::Duration kill_wait);
// Whether none but the calling process is left at the deadline. Returns as soon as that is so.
async::Task<error::Result<bool>> wait_for_process_exit(async::Instant deadline,
                                                       std::string executable);

}  // namespace child_process
