/*
 * Looks for a value first in a file of that name below the root, which thus overrides the
 * system's, then in the system's own files for the names known here. A file that is missing and
 * one whose first line is empty count alike as no value.
 */
#include "platform/system_control.h"

#include <fstream>

#include "platform/paths.h"

namespace platform {

namespace {

std::string first_line(const std::string& path) {
  std::ifstream file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

// 32 digits, as the computer has them, in the form of a UUID.
std::string with_hyphens(std::string id) {
  if (id.size() == 32) {
    // From the back, so that no insertion shifts the places still to come; the groups become
    // 8-4-4-4-12.
    for (auto place : {20, 16, 12, 8}) id.insert(static_cast<std::size_t>(place), "-");
  }
  return id;
}

std::string value_of(const std::string& name) {
  if (auto value = first_line(resolve("/var/db/platform/system_control/" + name)); !value.empty()) {
    return value;
  }
  if (name == "kern.uuid") return with_hyphens(first_line("/etc/machine-id"));
  if (name == "hw.model") return first_line("/sys/devices/virtual/dmi/id/product_name");
  return "";
}

}  // namespace

Result<std::string> system_control(const std::string& name) {
  auto value = value_of(name);
  if (value.empty())
    return std::unexpected(std::make_error_code(std::errc::no_such_file_or_directory));
  return value;
}

}  // namespace platform
