#pragma once

#include <string>

#include "error/error.h"

namespace vayl_db {

// Brings the schema up to date, wholly or not at all; one that is newer than this program stays.
// The daemon calls it once, before its actors start.
error::Result<> run_migrations(const std::string& path);

}  // namespace vayl_db
