/*
 * Gives file operations one result type, holding a value or an I/O error.
 */
#pragma once

#include <expected>

#include "error/io_error.h"

namespace fs {

template <class T = void>
using Result = std::expected<T, error::IoError>;

}  // namespace fs
