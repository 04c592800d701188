// File operations that POSIX lacks, for files that must survive a crash.

#pragma once

#include <string>

#include "platform/result.h"

namespace platform {

// Returns when the file's data and metadata are on the disk itself, not in its cache.
Result<> flush(int file);

// Renames unless something of the new name exists: std::errc::file_exists.
Result<> rename_to_new(const std::string& from, const std::string& to);

// Each takes the other's name in one step, whatever they are. Both must exist.
Result<> exchange_names(const std::string& one, const std::string& other);

}  // namespace platform
