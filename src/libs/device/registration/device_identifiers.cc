/*
 * Names the two kinds of identifiers for storage and turns them into one line of text, in which a
 * placeholder stands for an unset id of a multi-user registration.
 */
#include "registration/device_identifiers.h"

#include "record/describe.h"

namespace registration {

DESCRIBE_RECORD(MultiUser) {
  record.field("physical_device_id", physical_device_id);
  record.field("hardware_id", hardware_id);
}

DESCRIBE_UNION(DeviceIdentifiers) {
  choice.variant<MultiUser>("multi_user");
  choice.variant<SystemUser>("system_user");
}

std::string DeviceIdentifiers::to_text() const {
  const auto* user = std::get_if<MultiUser>(this);
  // Null means SystemUser, the variant's only other alternative.
  if (!user) return "System User";
  const auto& device = user->physical_device_id;
  return "Multi User (physical_device_id=" + (device ? device->to_text() : "<none>") +
         ", hardware_id=" + user->hardware_id.value_or("<none>") + ")";
}

}  // namespace registration
