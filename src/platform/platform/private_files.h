// For stand-ins that keep secrets: files that only their owner can read. All of this blocks.

#pragma once

#include <string>
#include <string_view>

#include "platform/result.h"

namespace platform {

// Leaves no copy of the content in memory, so that the caller can wipe it.
Result<std::string> read_private_file(const std::string& path);

enum class Existing { replace, refuse };  // refuse: with std::errc::file_exists

// Whole or not at all, and on the disk when this returns. Makes the folders above the file. A
// process that is killed may leave a file whose name begins with a dot beside it.
Result<> write_private_file(const std::string& path, std::string_view content,
                            Existing existing = Existing::replace);

}  // namespace platform
