#include "fs/remove.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "error/try.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "platform/descriptor.h"

namespace fs {

namespace {

Result<> unlink(int parent, const std::string& name, int flags = 0) {
  if (::unlinkat(parent, name.c_str(), flags) != 0) return platform::last_error();
  return {};
}

Result<platform::Descriptor> open_directory(int parent, const std::string& name) {
  platform::Descriptor directory(
      ::openat(parent, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!directory) return platform::last_error();
  return directory;
}

Result<> unless_missing(Result<> result) {
  if (!result && result.error().kind() == error::IoKind::not_found) return {};
  return result;
}

// Holds each directory open on its way down, so that none can be exchanged for a link meanwhile.
Result<> remove_tree(int parent, const std::string& name) {
  auto directory = open_directory(parent, name);
  if (!directory) {
    int code = directory.error().code();
    if (code == ENOTDIR || code == ELOOP) return unlink(parent, name);
    return std::unexpected(directory.error());
  }
  for (const std::string& entry : TRY(read_dir(directory->get()))) {
    TRY(unless_missing(remove_tree(directory->get(), entry)));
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

Result<> remove_path_under_nofollow(const std::string& base, const std::string& relative) {
  auto steps = components(relative);
  if (relative.starts_with('/') || relative == "." || relative.starts_with("./") ||
      std::ranges::find(steps, "..") != steps.end()) {
    return std::unexpected(error::IoError(error::IoKind::invalid_input,
                                          "path must contain only normal relative components"));
  }
  if (steps.empty()) return {};
  std::string last = std::move(steps.back());
  steps.pop_back();
  auto directory = TRY(open_directory(AT_FDCWD, base));
  for (const std::string& step : steps) {
    auto next = open_directory(directory.get(), step);
    if (!next && next.error().kind() == error::IoKind::not_found) return {};
    directory = TRY(std::move(next));
  }
  return unless_missing(remove_tree(directory.get(), last));
}

Result<> put_aside(const std::string& path) {
  const std::string aside = path + ".damaged";
  TRY(unless_missing(remove_tree(AT_FDCWD, aside)));
  if (::rename(path.c_str(), aside.c_str()) != 0) return platform::last_error();
  return {};
}

}  // namespace fs
