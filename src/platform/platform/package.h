// Packages of the system's installer.

#pragma once

#include <string>

#include "platform/result.h"

namespace platform {

struct PackageInfo {
  std::string identifier;
  std::string version;
};

// Reads the description in a package. std::errc::invalid_argument when the file is none. Blocks.
Result<PackageInfo> read_package_info(const std::string& file);

}  // namespace platform
