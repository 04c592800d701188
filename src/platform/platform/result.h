// What the functions of this layer return: a value, or the system's error.
//
// Paths are plain strings here. std::filesystem::path converts to and from them by itself, and
// would nearly double the time that it takes to compile a file which includes these headers.

#pragma once

#include <cerrno>
#include <expected>
#include <system_error>

namespace platform {

template <class T = void>
using Result = std::expected<T, std::error_code>;

// The failure of the system call just made: `return last_error();`
inline std::unexpected<std::error_code> last_error() {
  return std::unexpected(std::error_code(errno, std::system_category()));
}

}  // namespace platform
