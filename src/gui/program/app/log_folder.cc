/*
 * Derives the log folder from the home directory of the process's real user id, and returns its
 * path even when the folder could not be made.
 */
#include "app/log_folder.h"

#include <unistd.h>

#include <filesystem>

#include "platform/users.h"
#include "users/users.h"

namespace app {

std::string log_folder() {
  const auto user = platform::find_user(::getuid());
  const std::string folder = users::User{.home_dir = user ? user->home : ""}.qz_log_dir();
  std::error_code failure;
  std::filesystem::create_directories(folder, failure);  // without it nothing is logged
  return folder;
}

}  // namespace app
