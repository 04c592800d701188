// Limits: on directories of logs and captures, which would grow for ever, and on open files.
// Blocks.

#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "fs/result.h"

namespace fs {

struct FileWithSize {
  std::string path;
  std::uint64_t size = 0;
};

// The regular files directly inside a directory, links to such files included; the one that was
// modified longest ago comes first.
Result<std::vector<FileWithSize>> get_sorted_one_level_deep_files(const std::string& directory);

// Deletes the oldest of these files until the others have at most `budget` bytes together. Keeps
// the files whose names are in `spared`, although they count. Does nothing if the path is a file or
// a link.
Result<> enforce_dir_policy(const std::string& directory, std::uint64_t budget,
                            const std::set<std::string>& spared = {});

// How many descriptors this process may have open.
struct OpenFdLimit {
  std::uint64_t soft = 0;
  std::uint64_t hard = 0;

  static Result<OpenFdLimit> current();
  Result<> enforce() const;
};

}  // namespace fs
