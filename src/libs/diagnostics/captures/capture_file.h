#pragma once

#include <string>
#include <vector>

#include "async/task.h"
#include "captures/capture_format.h"
#include "fs/result.h"
#include "users/users.h"

namespace captures {

struct CaptureFile {
  timing::WallTime modification_time;
  timing::WallTime creation_time;
  users::UserId owner;
  std::string path;
  CaptureFormat format;

  std::string to_debug() const;
};

// Lists the files in the format's directory; empty if that does not exist. Fails if any file cannot
// be examined.
async::Task<fs::Result<std::vector<CaptureFile>>> list_captures(CaptureFormat format);

// Removes the file when it is older than its format allows.
async::Task<> maybe_cleanup(CaptureFile file);

}  // namespace captures
