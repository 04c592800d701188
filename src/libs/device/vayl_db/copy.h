#pragma once

#include <string>

#include "error/error.h"

namespace vayl_db {

// The database as the bytes of one file, with all that has been committed, also what so far stands
// in the journal alone. Others go on writing meanwhile. Blocks.
error::Result<std::string> copy(const std::string& path);

}  // namespace vayl_db
