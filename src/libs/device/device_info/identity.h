// Which Mac this is, and which system it runs. What cannot be read is absent. All but the unique id
// are read once in a process, even when they were absent.

#pragma once

#include <optional>
#include <string>

#include "async/task.h"
#include "error/error.h"
#include "record/record.h"
#include "uuid/identifier.h"

namespace device_info {

async::Task<std::optional<std::string>> get_serial_number();
async::Task<std::optional<std::string>> get_manufacturer_name();
std::optional<uuid::Uuid> get_device_unique_id();

// These two have a time limit of one second; the next call tries again.
async::Task<std::optional<std::string>> get_os_semver();         // 15.1.0
async::Task<std::optional<std::string>> get_os_version_extra();  // "(a)"; empty without one

struct VersionInfo {
  std::string product_version;
  std::optional<std::string> product_version_extra;
  RECORD(VersionInfo);

  std::string semver() const;
};

// Reads the system's files anew, and logs a failure. Blocks.
error::Result<VersionInfo> read_version_info();

}  // namespace device_info
