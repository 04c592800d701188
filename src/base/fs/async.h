// The blocking functions of this module for tasks: each runs on the pool for such work, to its end
// even when the task is dropped. What it throws becomes an error of IoKind::other.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "async/task.h"
#include "fs/atomic_write.h"
#include "fs/file.h"
#include "fs/lock.h"

namespace fs::async_ {

template <class T = void>
using Task = async::Task<Result<T>>;

Task<File> open_nofollow(std::string path);
Task<File> create_file_nofollow(std::string path);
Task<File> open_append_nofollow(std::string path);
Task<std::vector<std::uint8_t>> read_nofollow(std::string path, std::size_t most = unlimited);
Task<std::string> read_to_string_nofollow(std::string path);
Task<std::uint64_t> copy_nofollow(std::string from, std::string to);

Task<> atomic_write(std::string target, std::string content);  // mode 0600
Task<> atomic_write_world_readable(std::string target, std::string content);
// A plain write, neither atomic nor flushed.
Task<> write(std::string path, std::string content);

Task<std::string> create_dir_all_safe(std::string path);
Task<std::vector<std::string>> read_dir(std::string path);
Task<> remove_file_nofollow(std::string path);
Task<> remove_dir_all_nofollow(std::string path);
Task<> enforce_dir_policy(std::string directory, std::uint64_t budget);

// Keeps a thread of the pool busy until the lock is free.
Task<ExclusiveFileLock> lock_exclusive(std::string path);

}  // namespace fs::async_
