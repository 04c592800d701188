#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "platform/result.h"

namespace platform {

struct FileTimes {
  using Time = std::chrono::sys_time<std::chrono::nanoseconds>;

  enum Kind : std::uint8_t { regular_file, directory, other } kind = other;
  Time modified;
  Time created;
  std::uint32_t owner = 0;  // the user's number
};

// The times of the entry at the path itself, also when that is a symbolic link.
Result<FileTimes> file_times_nofollow(const std::string& path);

}  // namespace platform
