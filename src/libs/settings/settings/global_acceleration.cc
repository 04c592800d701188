#include "settings/global_acceleration.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_RECORD(GlobalAcceleration) {
  record.field("masque_endpoints", masque_endpoints).or_default();
  record.field("wireguard_endpoints", wireguard_endpoints).or_default();
  record.field("api_endpoints", api_endpoints).or_default();
  record.field("autoswitch", autoswitch).or_default();
  record.field("decision_in_region", decision_in_region).or_default();
  record.field("decision_reason", decision_reason).or_default().secret();
  record.field("allow_manual_override", allow_manual_override).or_default();
}

std::string GlobalAcceleration::to_text() const {
  auto truth = [](bool value) { return value ? "true" : "false"; };
  std::string text = "Global Acceleration:\n";
  text += "  MASQUE endpoints: " + record::to_debug(masque_endpoints) + "\n";
  text += "  WireGuard endpoints: " + record::to_debug(wireguard_endpoints) + "\n";
  text += "  API endpoints: " + record::to_debug(api_endpoints) + "\n";
  text += std::string("  Auto-switch endpoints: ") + truth(autoswitch) + "\n";
  text += std::string("  In region: ") + truth(decision_in_region) + "\n";
  text += "  Decision reason: " + decision_reason + "\n";
  text += std::string("  Allow manual override: ") + truth(allow_manual_override) + "\n";
  return text;
}

DESCRIBE_ENUMERATION(GlobalAccelerationOverride) {
  enumeration.value<GlobalAccelerationOverride::GlobalAcceleration>("GlobalAcceleration");
  enumeration.value<GlobalAccelerationOverride::Anycast>("Anycast");
}

}  // namespace settings
