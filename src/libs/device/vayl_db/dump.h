#pragma once

#include <string>

#include "error/error.h"

namespace vayl_db {

// Every table of the database as text for people. Never writes; a table that cannot be read is
// told in its place. Blocks.
error::Result<std::string> dump(const std::string& path);

}  // namespace vayl_db
