#pragma once

#include <string>

#include "error/error.h"

namespace vayl_db {

// Every table of the database as text for people. Never writes. The text says so where a table
// cannot be read. Blocks.
error::Result<std::string> dump(const std::string& path);

}  // namespace vayl_db
