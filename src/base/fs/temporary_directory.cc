/*
 * Makes a directory with mkdtemp and removes it with its contents in the destructor, where a
 * failure is ignored.
 */
#include "fs/temporary_directory.h"

#include <cstdlib>

#include "fs/remove.h"
#include "platform/result.h"

namespace fs {

Result<TemporaryDirectory> TemporaryDirectory::create(const std::string& parent) {
  std::string path = parent + "/.tmpXXXXXX";
  // Replaces the six X in the string itself, so path then holds the real name.
  if (!::mkdtemp(path.data())) return platform::last_error();
  return TemporaryDirectory(std::move(path));
}

TemporaryDirectory::~TemporaryDirectory() {
  if (!path_.empty()) std::ignore = remove_dir_all_nofollow(path_);
}

}  // namespace fs
