// The crash-report directory, as root reads it. The user's app writes there too, so every user may
// put anything into it: no function follows a link, waits for a pipe or reads without a limit. All
// block.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "fs/result.h"
#include "panic_logger/crash_event.h"
#include "timing/date_time.h"

namespace actor_crash_reporting {

// Processes of every user may then add files. Crash events are lost before.
fs::Result<> create_crash_folder();

// Gives the names of the files that may be crash events, the oldest first. All others are removed,
// and so are those older than 30 days. Of root's, the newest hundred stay; of everybody else's the
// newest ten, so that users can neither push out what the daemon has to say nor have it upload
// without end in the device's name.
fs::Result<std::vector<std::string>> tidy_crash_folder(timing::WallTime now);

// Nothing when the file is no crash event, or not one that its owner could have written: only the
// app runs as a user. Fails when the file cannot be read, or has gone.
fs::Result<std::optional<panic_logger::SentryEventDiskFormat>> read_crash_file(
    const std::string& name);

// Logs a failure.
void remove_crash_file(const std::string& name);

}  // namespace actor_crash_reporting
