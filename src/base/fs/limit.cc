/*
 * Keeps a directory of files within a number of bytes, and reads and sets the process's limit on
 * open descriptors. enforce_dir_policy takes the list from get_sorted_one_level_deep_files, oldest
 * first, and deletes from its front until the sum of the sizes fits. The two halves share no
 * state.
 */
#include "fs/limit.h"

#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>

#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/remove.h"
#include "platform/result.h"

namespace fs {

Result<std::vector<FileWithSize>> get_sorted_one_level_deep_files(const std::string& directory) {
  struct Found {
    FileWithSize file;
    std::filesystem::file_time_type modified;
  };
  std::vector<Found> found;
  for (const std::string& name : TRY(read_dir(directory))) {
    std::string path = directory;
    path.append("/").append(name);
    struct stat status = {};
    // stat follows links, so a link to a regular file is listed with the size of its target.
    if (::stat(path.c_str(), &status) != 0) return platform::last_error();
    if (!S_ISREG(status.st_mode)) continue;
    std::error_code failure;
    auto modified = std::filesystem::last_write_time(path, failure);
    if (failure) return std::unexpected(failure);
    found.push_back({{std::move(path), static_cast<std::uint64_t>(status.st_size)}, modified});
  }
  // Files with equal times stay in the order in which the directory was read.
  std::ranges::stable_sort(found, {}, &Found::modified);
  std::vector<FileWithSize> files;
  for (Found& each : found) files.push_back(std::move(each.file));
  return files;
}

Result<> enforce_dir_policy(const std::string& directory, std::uint64_t budget,
                            const std::set<std::string>& spared) {
  struct stat status = {};
  // lstat looks at the path itself, so a link to a directory is left alone too. A missing path
  // goes on to the listing, which reports it.
  if (::lstat(directory.c_str(), &status) == 0 &&
      (S_ISREG(status.st_mode) || S_ISLNK(status.st_mode))) {
    return {};
  }
  auto files = TRY(get_sorted_one_level_deep_files(directory));
  // Spared files are in the sum as well. With three files of 10 bytes and a budget of 29, the sum
  // 30 is too much, the oldest goes, and 20 fits.
  std::uint64_t total = 0;
  for (const FileWithSize& file : files) total += file.size;
  for (const FileWithSize& file : files) {
    if (total <= budget) break;
    // Paths are the directory, a slash and the name: for "/captures/c" the cut is at 9 + 1, which
    // leaves "c".
    if (spared.contains(file.path.substr(directory.size() + 1))) continue;
    auto removed = remove_file_nofollow(file.path);
    // A file that stays behind still counts, so the loop goes on to newer ones. One that has
    // already gone is passed over without a log line.
    if (removed) {
      total -= file.size;
    } else if (removed.error().kind() != error::IoKind::not_found) {
      LOG_ERROR("Failed to delete diagnostic file")
          .with("err", removed.error())
          .with("file_path", file.path);
    }
  }
  return {};
}

Result<OpenFdLimit> OpenFdLimit::current() {
  rlimit limit;
  if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return platform::last_error();
  return OpenFdLimit{limit.rlim_cur, limit.rlim_max};
}

Result<> OpenFdLimit::enforce() const {
  rlimit limit = {soft, hard};
  if (::setrlimit(RLIMIT_NOFILE, &limit) == 0) return {};
  // The system's own error survives only as text; callers see the kind `other`.
  error::IoError cause = platform::last_error().error();
  return std::unexpected(error::IoError(
      error::IoKind::other, "Failed to enforce file descriptor limit: err=" + cause.to_text() +
                                ", soft=" + std::to_string(soft) +
                                ", hard=" + std::to_string(hard)));
}

}  // namespace fs
