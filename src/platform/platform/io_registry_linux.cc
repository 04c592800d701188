/*
 * Reads a property from the file of its name below the root, and for two names falls back on what
 * the real computer reports in /sys, whatever the root.
 */
#include "platform/io_registry.h"

#include <fstream>

#include "platform/paths.h"

namespace platform {

std::optional<std::string> platform_expert_property(const std::string& name) {
  std::ifstream file(resolve("/var/db/platform/io_registry/" + name));
  if (!file && name == "IOPlatformSerialNumber") file.open("/sys/class/dmi/id/product_serial");
  if (!file && name == "manufacturer") file.open("/sys/class/dmi/id/sys_vendor");
  std::string value;
  // Only the first line counts.
  if (!std::getline(file, value) || value.empty()) return std::nullopt;
  return value;
}

}  // namespace platform
