/*
 * Gives the reasons for being disconnected their JSON names and their texts. Both follow the
 * alternatives of the variant, the description by type and the texts by position.
 */
#include "daemon_status/disconnected_reason.h"

#include <array>

#include "record/describe.h"
#include "settings/global_configuration.h"

namespace daemon_status {

// Describing the settings takes their full type, which is why their header is included here.
DESCRIBE_RECORD(SettingsChanged) {
  record.field("current", current);
  record.field("previous", previous);
}

DESCRIBE_UNION(DisconnectedReason) {
  choice.variant<Manual>("Manual");
  choice.variant<DisabledForWiFi>("DisabledForWiFi");
  choice.variant<DisabledForEthernet>("DisabledForEthernet");
  choice.variant<DisabledForNetwork>("DisabledForNetwork");
  choice.variant<DisabledByOverride>("DisabledByOverride");
  choice.variant<Paused>("Paused");
  choice.variant<InternalDNSError>("InternalDNSError");
  choice.variant<InternalTunnelError>("InternalTunnelError");
  choice.variant<InternalmTLSError>("InternalmTLSError");
  choice.variant<SettingsChanged>("SettingsChanged");
  choice.variant<RegistrationChanged>("RegistrationChanged");
  choice.variant<EmergencyDisconnect>("EmergencyDisconnect");
}

std::string DisconnectedReason::to_text() const {
  // Must keep the order of the variant's alternatives: index 9 is SettingsChanged and gives
  // "Settings Changed", index 11 is EmergencyDisconnect and gives "Admin directed disconnect".
  constexpr std::array texts = {
      "Manual Disconnection", "Disabled for WiFi",     "Disabled for Ethernet",
      "Disabled for Network", "Disabled by Override",  "Paused",
      "Internal DNS Error",   "Internal Tunnel Error", "Internal mTLS Error",
      "Settings Changed",     "Registration Changed",  "Admin directed disconnect",
  };
  // Catches a missing or surplus text, but not two that are swapped.
  static_assert(texts.size() == std::variant_size_v<variant>);
  return std::string(texts[index()]);
}

}  // namespace daemon_status
