#pragma once

#include <cstdint>
#include <string>

#include "error/io_error.h"

namespace qlog_sink {

// Any user may have logs written, and a busy tunnel fills them quickly.
inline constexpr std::uint64_t largest_directory = std::uint64_t{1} << 30;

// The directory of connection logs, made if it is missing, with room for another log: the oldest
// are deleted. Blocks.
error::IoResult<std::string> directory_with_room();

}  // namespace qlog_sink
