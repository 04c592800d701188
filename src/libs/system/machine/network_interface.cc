/*
 * Gives the interface kinds and tunnel packet size states the names under which they are recorded,
 * and builds the text for a kind from them.
 */
#include "machine/network_interface.h"

#include "record/describe.h"

namespace machine {

DESCRIBE_RECORD(WiFi) { record.field("ssid", ssid); }

DESCRIBE_UNION(IfaceKind) {
  choice.variant<OtherInterface>("Other").named("Other");
  choice.variant<Ethernet>("Ethernet");
  choice.variant<Cellular>("Cellular");
  choice.variant<WiFi>("WiFi");
  choice.variant<TunnelInterface>("Tunnel").named("Tunnel");
  choice.variant<Loopback>("Loopback");
}

// Only Wi-Fi adds a detail. If its `ssid` is empty, the text ends after the colon and space.
std::string IfaceKind::to_text() const {
  const auto* wifi = std::get_if<WiFi>(this);
  return wifi ? "WiFi: " + wifi->ssid : to_debug(*this);
}

DESCRIBE_ENUMERATION(TunMtuState) {
  enumeration.value<TunMtuState::BelowMinimum>("BelowMinimum");
  enumeration.value<TunMtuState::Degraded>("Degraded");
  enumeration.value<TunMtuState::Normal>("Normal");
  enumeration.value<TunMtuState::AboveMaximum>("AboveMaximum");
}

}  // namespace machine
