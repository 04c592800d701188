// The running processes of one executable.

#pragma once

#include <string>
#include <vector>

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

}  // namespace child_process
