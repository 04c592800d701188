#include <sys/stat.h>

#include "platform/paths.h"
#include "platform/users.h"

namespace platform {

// As on the Mac, whoever is logged in at the screen owns the console.
Result<std::optional<std::uint32_t>> console_user() {
  struct stat console;
  if (lstat(resolve("/dev/console").c_str(), &console) != 0) {
    if (errno == ENOENT) return std::nullopt;
    return last_error();
  }
  if (S_ISLNK(console.st_mode))
    return std::unexpected(make_error_code(std::errc::too_many_symbolic_link_levels));
  if (console.st_uid == 0) return std::nullopt;
  return console.st_uid;
}

}  // namespace platform
