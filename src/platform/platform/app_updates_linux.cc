/*
 * Reads the first word of a file; if it is missing or empty, there is no offer.
 */
#include "platform/app_updates.h"

#include <fstream>

#include "platform/paths.h"

namespace platform {

std::optional<std::string> offered_app_version() {
  std::string version;
  std::ifstream(resolve("/var/db/platform/app_update")) >> version;
  return version.empty() ? std::nullopt : std::optional(version);
}

}  // namespace platform
