#pragma once

#include <optional>
#include <string>
#include <variant>

#include "identifiers/identifiers.h"
#include "record/record.h"

namespace registration {

struct SystemUser {};
struct MultiUser {
  std::optional<identifiers::PhysicalDeviceId> physical_device_id;
  std::optional<std::string> hardware_id;
  RECORD(MultiUser);
};

// Whether a registration belongs to the device or to one of its users.
struct DeviceIdentifiers : std::variant<SystemUser, MultiUser> {
  using variant::variant;
  std::string to_text() const;
  UNION(DeviceIdentifiers);
};

}  // namespace registration
