#include "platform/file_times.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace platform {
namespace {

FileTimes::Time to_time(const statx_timestamp& time) {
  return FileTimes::Time(std::chrono::seconds(time.tv_sec) +
                         std::chrono::nanoseconds(time.tv_nsec));
}

}  // namespace

Result<FileTimes> file_times_nofollow(const std::string& path) {
  struct statx status = {};
  constexpr unsigned wanted = STATX_TYPE | STATX_MTIME | STATX_BTIME | STATX_UID;
  if (statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, wanted, &status) != 0) {
    return last_error();
  }
  bool has_creation = (status.stx_mask & STATX_BTIME) != 0;
  return FileTimes{.kind = S_ISREG(status.stx_mode)   ? FileTimes::regular_file
                           : S_ISDIR(status.stx_mode) ? FileTimes::directory
                                                      : FileTimes::other,
                   .modified = to_time(status.stx_mtime),
                   .created = to_time(has_creation ? status.stx_btime : status.stx_mtime),
                   .owner = status.stx_uid};
}

}  // namespace platform
