// Open files that others may have put there: what they are, and reading a part of them. Blocks.

#pragma once

#include <cstdint>
#include <string>

#include "fs/file.h"

namespace fs {

struct FileStatus {
  bool is_regular = false;
  std::uint32_t owner = 0;
  std::uint64_t size = 0;
};

Result<FileStatus> status_of(const File& file);

// Gives the file to another user.
Result<> set_owner(const File& file, std::uint32_t user);

// The next read begins there.
Result<> seek(File& file, std::uint64_t position);

// From where the file stands, at most so many bytes.
Result<std::string> read_most(File& file, std::uint64_t most);

}  // namespace fs
