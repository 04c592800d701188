#pragma once

#include <string>
#include <vector>

#include "async/task.h"
#include "captures/capture_format.h"
#include "fs/result.h"

namespace captures {

// A capture for a diagnostics archive.
struct RecentCapture {
  std::string name;  // in the archive
  std::string path;
};

// Captures that were begun within the last day, but only the newest few of the format. Fails if any
// file of its directory cannot be examined.
async::Task<fs::Result<std::vector<RecentCapture>>> recent_captures(CaptureFormat format);

}  // namespace captures
