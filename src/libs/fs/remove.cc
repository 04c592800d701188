#include "fs/remove.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "error/try.h"
#include "fs/directory.h"
#include "platform/descriptor.h"

namespace fs {

namespace {

Result<> unlink(int parent, const std::string& name, int flags = 0) {
  if (::unlinkat(parent, name.c_str(), flags) != 0) return platform::last_error();
  return {};
}

// Holds each directory open on its way down, so that none can be exchanged for a link meanwhile.
Result<> remove_tree(int parent, const std::string& name) {
  platform::Descriptor directory(
      ::openat(parent, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!directory && (errno == ENOTDIR || errno == ELOOP)) return unlink(parent, name);
  if (!directory) return platform::last_error();
  for (const std::string& entry : TRY(read_dir(directory.get()))) {
    auto removed = remove_tree(directory.get(), entry);
    if (!removed && removed.error().kind() != error::IoKind::not_found) return removed;
  }
  return unlink(parent, name, AT_REMOVEDIR);
}

}  // namespace

Result<> remove_file_nofollow(const std::string& path) { return unlink(AT_FDCWD, path); }

Result<> remove_dir_all_nofollow(const std::string& path) {
  // With a slash at its end, the path would lead through a link.
  std::string directory = path;
  while (directory.size() > 1 && directory.ends_with('/')) directory.pop_back();

  struct stat status = {};
  if (::lstat(directory.c_str(), &status) != 0) return platform::last_error();
  if (!S_ISDIR(status.st_mode) && !S_ISLNK(status.st_mode)) {
    return std::unexpected(make_error_code(std::errc::not_a_directory));
  }
  return remove_tree(AT_FDCWD, directory);
}

}  // namespace fs
