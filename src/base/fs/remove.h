// Removing what others may have put symbolic links into. A link is removed itself, never what it
// points to. Blocks.

#pragma once

#include <string>

#include "fs/result.h"

namespace fs {

Result<> remove_file_nofollow(const std::string& path);
// With everything in it.
Result<> remove_dir_all_nofollow(const std::string& path);

// Removes whatever lies at a path below `base`, which others may change at the same time: it leads
// through real directories only. What is missing counts as removed.
Result<> remove_path_under_nofollow(const std::string& base, const std::string& relative);

// Renames whatever lies at the path, with `.damaged` at its end, in place of what was put aside
// before.
Result<> put_aside(const std::string& path);

}  // namespace fs
