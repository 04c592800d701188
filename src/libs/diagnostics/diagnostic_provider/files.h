// Files for reports. That one cannot be read is told in its place; nothing here fails.

#pragma once

#include <string>

#include "async/task.h"
#include "diagnostic_provider/log_item.h"

namespace diagnostic_provider {

// The whole entry in memory, for what is small. Blocks.
std::string content_of(const FileToRead& file);

// At most so many bytes from its beginning; empty when it cannot be read. Blocks.
std::string beginning_of(const ReadPath& path, std::uint64_t most);

struct DirectoryLimits {
  std::uint64_t max_file_size = 0;  // larger files are left out
  std::size_t max_files = 0;        // of the whole tree; those further up and first by name count
  std::size_t max_depth = 0;        // 0: no folders
};

// The regular files of a folder. Whose they must be is told by `directory`, which is opened even if
// it is a link itself.
async::Task<LogItem> read_directory(ReadPath directory, DirectoryLimits limits);

}  // namespace diagnostic_provider
