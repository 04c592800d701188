/*
 * Walks PATH in order and returns the first runnable program whose folder, after links and ".."
 * are resolved, lies under a trusted one. Candidates that fail a check are passed over, so an
 * untrusted one earlier on PATH does not hide a good one behind it. When the effective user is
 * root, owners and modes are checked as well, up to the root folder.
 */
#include "child_process/trusted_location.h"

#include <fmt/ranges.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <ranges>

namespace child_process {

namespace {

using std::filesystem::path;

// Compares whole path components, so /opt/tools holds /opt/tools/bin but not /opt/tools-old.
// `folder` must be canonical already; a trusted folder that does not exist holds nothing.
bool lies_in(const path& folder, const std::string& trusted) {
  std::error_code missing;
  const path real = std::filesystem::canonical(trusted, missing);
  return !missing && std::ranges::mismatch(real, folder).in1 == real.end();
}

// Whether only root can replace the file: it and all folders above it are root's alone.
bool only_root_can_change(path file) {
  for (;; file = file.parent_path()) {
    struct ::stat status{};
    if (::stat(file.c_str(), &status) != 0 || status.st_uid != 0) return false;
    // In a sticky folder such as /tmp (mode 1777) others may add files but not rename or remove
    // root's, so write permission is accepted there.
    const bool is_sticky = S_ISDIR(status.st_mode) && (status.st_mode & S_ISVTX);
    if ((status.st_mode & (S_IWGRP | S_IWOTH)) && !is_sticky) return false;
    if (file == file.root_path()) return true;
  }
}

bool can_run(const path& program) {
  std::error_code missing;
  const path real = std::filesystem::canonical(program, missing);
  // For root, the path as found and its target are both checked: whoever can change a folder on
  // either could put another file in place.
  return !missing && std::filesystem::is_regular_file(real) && ::access(real.c_str(), X_OK) == 0 &&
         (::geteuid() != 0 || (only_root_can_change(program) && only_root_can_change(real)));
}

}  // namespace

std::string CommandError::to_text() const {
  if (kind == Kind::search_failed) return "Which failed in finding a binary";
  return fmt::format("Could not find {} in trusted locations: {}", program,
                     fmt::join(trusted_locations, ":"));
}

std::expected<async::Child::Command, CommandError> create_command_from_trusted_locations(
    const std::string& program, const std::vector<std::string>& trusted_locations) {
  const char* search_path = std::getenv("PATH");
  if (!search_path || program.contains('/'))
    return std::unexpected(
        CommandError{CommandError::Kind::search_failed, program, trusted_locations});
  for (const auto part : std::string_view(search_path) | std::views::split(':')) {
    std::error_code missing;
    const path folder =
        std::filesystem::canonical(std::string_view(part.begin(), part.end()), missing);
    if (missing || !can_run(folder / program)) continue;
    if (std::ranges::any_of(trusted_locations,
                            [&](const std::string& trusted) { return lies_in(folder, trusted); }))
      return async::Child::Command{.program = folder / program};
  }
  return std::unexpected(CommandError{CommandError::Kind::not_trusted, program, trusted_locations});
}

}  // namespace child_process
