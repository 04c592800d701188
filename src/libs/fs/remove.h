// Removing what others may have put symbolic links into. A link is removed itself, never what it
// points to. Blocks.

#pragma once

#include <string>

#include "fs/result.h"

namespace fs {

Result<> remove_file_nofollow(const std::string& path);
// With everything in it.
Result<> remove_dir_all_nofollow(const std::string& path);

}  // namespace fs
