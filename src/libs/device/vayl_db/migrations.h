#pragma once

#include <string>

#include "error/error.h"

namespace vayl_db {

// Updates the schema in one transaction. A schema that is newer than this program is not changed.
error::Result<> run_migrations(const std::string& path);

// Runs the migrations. Puts a damaged database aside, with `.damaged` at the end of its name, and
// begins a new one: all that it holds can be made anew. Other failures, such as a full disk, leave
// it alone. The daemon calls this once, before its actors start.
error::Result<> prepare(const std::string& path);

}  // namespace vayl_db
