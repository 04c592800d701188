/*
 * Takes an exclusive flock on a file that is made on demand; the two public functions differ only
 * in whether they wait.
 */
#include "fs/lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include "error/try.h"
#include "fs/directory.h"
#include "fs/path.h"

namespace fs {

namespace {

Result<ExclusiveFileLock> lock(const std::string& path, int operation) {
  if (auto parent = parent_directory(path)) TRY(create_dir_all_safe(*parent));
  // Close-on-exec keeps started programs from inheriting the descriptor, which would hold the lock
  // beyond its owner's life.
  platform::Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (!file) return platform::last_error();
  // A signal can interrupt the wait, which then begins again.
  while (::flock(file.get(), operation) != 0) {
    if (errno != EINTR) return platform::last_error();
  }
  return ExclusiveFileLock(std::move(file));
}

}  // namespace

Result<ExclusiveFileLock> lock_exclusive_blocking(const std::string& path) {
  return lock(path, LOCK_EX);
}

Result<ExclusiveFileLock> try_lock_exclusive(const std::string& path) {
  return lock(path, LOCK_EX | LOCK_NB);
}

}  // namespace fs
