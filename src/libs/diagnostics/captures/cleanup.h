// Removes old captures, so that diagnostics never fill the disk.

#pragma once

#include <optional>
#include <string>

#include "async/task.h"
#include "captures/capture_format.h"
#include "fs/result.h"
#include "timing/date_time.h"

namespace captures {

// Cleans up immediately and then every five minutes; never returns. Failures are retried the next
// time.
async::Task<> capture_cleanup_task(std::string qlog_directory);

async::Task<> cleanup_capture(CaptureFormat format);

// The QUIC log that is always on has directories as its buffers. A directory is as old as its
// newest file, or as itself when it has none.
async::Task<> cleanup_always_on_qlog_buffers();
async::Task<> cleanup_always_on_qlog_buffers_before(std::string directory, timing::WallTime cutoff);

// None when there are no files.
fs::Result<std::optional<timing::WallTime>> newest_modified_time_in_dir(
    const std::string& directory);  // blocks

}  // namespace captures
