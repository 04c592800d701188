/*
 * Reads the host name and named system values, and returns only valid UTF-8.
 */
#include "device_info/device_info.h"

#include <unistd.h>

#include <array>

#include "error/io_error.h"
#include "events/log.h"
#include "platform/system_control.h"
#include "text/utf8.h"

namespace device_info {

std::optional<std::string> get_device_name() {
  std::array<char, 256> name = {};
  // One byte less is offered than the array has, so the last stays zero and the name is terminated
  // even if it was cut.
  if (gethostname(name.data(), name.size() - 1) != 0 || !text::is_utf8(name.data())) {
    return std::nullopt;
  }
  return name.data();
}

std::optional<std::string> sysctl_by_name(const std::string& name) {
  auto value = platform::system_control(name);
  if (value && text::is_utf8(*value)) return *value;
  // A value that exists but is not UTF-8 is logged as invalid data, and a missing one with the
  // system's own error.
  auto error = value ? error::IoError(error::IoKind::invalid_data) : error::IoError(value.error());
  LOG_ERROR_TO("utilities::device_info::macos", "Failed to get value of sysctl property.")
      .with("property", name)
      .with("error", error);
  return std::nullopt;
}

}  // namespace device_info
