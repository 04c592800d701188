#include "platform/files.h"

#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

namespace platform {

Result<> flush(int file) {
  if (fsync(file) != 0) return last_error();
  return {};
}

Result<> rename_to_new(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) != 0) {
    return last_error();
  }
  return {};
}

Result<> exchange_names(const std::string& one, const std::string& other) {
  if (renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE) != 0) {
    return last_error();
  }
  return {};
}

}  // namespace platform
