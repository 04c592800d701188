// The running processes, this one's and everybody's.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/descriptor.h"

namespace platform {

Result<std::vector<int>> process_ids();

// The members of a process group, among them those that have exited and are not reaped yet.
Result<std::vector<int>> process_group(int group);

// The file that a process runs, without symbolic links. Nothing when the process has gone, or
// belongs to another user and this one is not root.
Result<std::optional<std::string>> executable_path(int process);

// The name of the file that a process was started from, cut after 15 bytes. Any user may ask.
// Nothing when the process has gone.
std::optional<std::string> process_name(int process);

// Becomes readable when the process exits, and reaps nothing. Any process will do, not only a
// child; one that has gone altogether is the error std::errc::no_such_process.
Result<Descriptor> watch_exit(int process);

}  // namespace platform
