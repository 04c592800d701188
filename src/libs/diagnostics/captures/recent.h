#pragma once

#include <optional>
#include <string>
#include <vector>

#include "async/task.h"
#include "captures/capture_format.h"
#include "fs/result.h"
#include "users/users.h"

namespace captures {

// A capture for a diagnostics archive.
struct RecentCapture {
  std::string name;  // in the archive
  std::string path;
};

// Captures of this user, or of all, that have grown within the last day, but only the newest few of
// the format. Fails if any file of its directory cannot be examined.
async::Task<fs::Result<std::vector<RecentCapture>>> recent_captures(
    CaptureFormat format, std::optional<users::UserId> user = std::nullopt);

}  // namespace captures
