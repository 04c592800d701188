// Directories; all of this blocks.

#pragma once

#include <string>
#include <vector>

#include "fs/result.h"

namespace fs {

// Makes the missing directories above it too, and returns the path. Whatever lies there already
// counts as success.
Result<std::string> create_dir_all_safe(const std::string& path);

// Everyone may add files, and remove their own: 1777, as /tmp has it. Refuses a link.
Result<> allow_user_write_access(const std::string& path);

// The names of the entries, in no order.
Result<std::vector<std::string>> read_dir(const std::string& path);
Result<std::vector<std::string>> read_dir(int directory);

}  // namespace fs
