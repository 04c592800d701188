/*
 * Gives fs its own name for IoResult, without a value by default.
 */
#pragma once

#include "error/io_error.h"

namespace fs {

template <class T = void>
using Result = error::IoResult<T>;

}  // namespace fs
