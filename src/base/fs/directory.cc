/*
 * Makes directories, opens them to all users and lists them. Failed system calls are reported from
 * errno, so it has to be read before another call can change it.
 */
#include "fs/directory.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <memory>

#include "error/try.h"
#include "fs/path.h"
#include "platform/descriptor.h"

namespace fs {

// Tries the path itself first and goes up only when something above it is missing. With just /a
// there, /a/b/c fails, the call for /a/b succeeds, and then c is made.
Result<std::string> create_dir_all_safe(const std::string& path) {
  if (path.empty() || ::mkdir(path.c_str(), 0777) == 0 || errno == EEXIST) return path;
  auto parent = parent_directory(path);
  if (errno != ENOENT || !parent || *parent == ".") return platform::last_error();
  TRY(create_dir_all_safe(*parent));
  // Another process may have made it since the first attempt, which is as good.
  if (::mkdir(path.c_str(), 0777) != 0 && errno != EEXIST) return platform::last_error();
  return path;
}

Result<> allow_user_write_access(const std::string& path) {
  // With a slash at its end, a link would be followed all the same.
  std::string name = path;
  while (name.size() > 1 && name.ends_with('/')) name.pop_back();
  if (::fchmodat(AT_FDCWD, name.c_str(), 01777, AT_SYMLINK_NOFOLLOW) != 0)
    return platform::last_error();
  return {};
}

Result<std::vector<std::string>> read_dir(const std::string& path) {
  platform::Descriptor directory(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!directory) return platform::last_error();
  return read_dir(directory.get());
}

Result<std::vector<std::string>> read_dir(int directory) {
  // The stream owns its descriptor and moves its position.
  platform::Descriptor own(::openat(directory, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!own) return platform::last_error();
  std::unique_ptr<DIR, decltype([](DIR* open) { ::closedir(open); })> stream(
      ::fdopendir(own.get()));
  if (!stream) return platform::last_error();
  // From here on the stream closes the descriptor. Released earlier, it would leak if fdopendir
  // failed.
  own.release();

  std::vector<std::string> names;
  while (true) {
    // readdir returns null both at the end and on failure; only errno tells them apart, and it is
    // not reset on success.
    errno = 0;
    const dirent* entry = ::readdir(stream.get());
    if (!entry && errno != 0) return platform::last_error();
    if (!entry) return names;
    std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
  }
}

}  // namespace fs
