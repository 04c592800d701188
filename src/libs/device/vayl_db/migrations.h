#pragma once

#include <string>

#include "error/error.h"

namespace vayl_db {

// Updates the schema in one transaction. A schema that is newer than this program is not changed.
// The daemon calls it once, before its actors start.
error::Result<> run_migrations(const std::string& path);

}  // namespace vayl_db
