/*
 * Offers blocking file functions as tasks. A wrapper takes its arguments by value and moves them
 * into a closure, so the work on the pool refers to nothing that belongs to the caller. It passes
 * the closure to run, which awaits it and turns exceptions into error values. The wrappers are no
 * coroutines themselves: they return the task that run makes.
 */
#include "fs/async.h"

#include <type_traits>

#include "async/blocking.h"
#include "error/try.h"
#include "fs/directory.h"
#include "fs/limit.h"
#include "fs/remove.h"

namespace fs::async_ {

namespace {

// The call is taken by value so that it lives in the coroutine's frame; the closure in the wrapper
// is a temporary and gone by the time the task goes on.
template <class Call>
async::Task<std::invoke_result_t<Call>> run(Call call) {
  try {
    // Awaited inside the try block, since an exception of the work is thrown again at this point.
    co_return co_await async::blocking(std::move(call));
  } catch (const std::exception& thrown) {
    co_return std::unexpected(error::IoError(error::IoKind::other, thrown.what()));
  }
}

}  // namespace

Task<File> open_nofollow(std::string path) {
  // The fs:: is needed here: within async_ the bare name would find the wrapper itself.
  return run([path = std::move(path)] { return fs::open_nofollow(path); });
}
Task<File> create_file_nofollow(std::string path) {
  return run([path = std::move(path)] { return fs::create_file_nofollow(path); });
}
Task<File> open_append_nofollow(std::string path) {
  return run([path = std::move(path)] { return fs::open_append_nofollow(path); });
}
Task<std::vector<std::uint8_t>> read_nofollow(std::string path, std::size_t most) {
  return run([path = std::move(path), most] { return fs::read_nofollow(path, most); });
}
Task<std::string> read_to_string_nofollow(std::string path) {
  return run([path = std::move(path)] { return fs::read_to_string_nofollow(path); });
}
Task<std::uint64_t> copy_nofollow(std::string from, std::string to) {
  return run([from = std::move(from), to = std::move(to)] { return fs::copy_nofollow(from, to); });
}

Task<> atomic_write(std::string target, std::string content) {
  return run([target = std::move(target), content = std::move(content)] {
    // The default options apply: the file is private, and an existing one is replaced.
    return atomic_write_with(target, content);
  });
}
Task<> atomic_write_world_readable(std::string target, std::string content) {
  return run([target = std::move(target), content = std::move(content)] {
    return atomic_write_with(target, content, {.world_readable = true});
  });
}
Task<> write(std::string path, std::string content) {
  // The result type is spelled out because run derives the task's type from it, and both TRY and
  // write_all must fit it.
  return run([path = std::move(path), content = std::move(content)]() -> Result<> {
    return TRY(fs::create_file_nofollow(path)).write_all(content);
  });
}

Task<std::string> create_dir_all_safe(std::string path) {
  return run([path = std::move(path)] { return fs::create_dir_all_safe(path); });
}
Task<std::vector<std::string>> read_dir(std::string path) {
  return run([path = std::move(path)] { return fs::read_dir(path); });
}
Task<> remove_file_nofollow(std::string path) {
  return run([path = std::move(path)] { return fs::remove_file_nofollow(path); });
}
Task<> remove_dir_all_nofollow(std::string path) {
  return run([path = std::move(path)] { return fs::remove_dir_all_nofollow(path); });
}
Task<> enforce_dir_policy(std::string directory, std::uint64_t budget) {
  return run([directory = std::move(directory), budget] {
    return fs::enforce_dir_policy(directory, budget);
  });
}
Task<ExclusiveFileLock> lock_exclusive(std::string path) {
  return run([path = std::move(path)] { return lock_exclusive_blocking(path); });
}

}  // namespace fs::async_
