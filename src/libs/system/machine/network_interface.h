#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "record/record.h"

namespace machine {

struct OtherInterface {};
struct Ethernet {};
struct Cellular {};
struct WiFi {
  std::string ssid;  // empty when the system does not tell it
  RECORD(WiFi);
};
struct TunnelInterface {};
struct Loopback {};

// The kind of a network interface as clients show it.
struct IfaceKind
    : std::variant<OtherInterface, Ethernet, Cellular, WiFi, TunnelInterface, Loopback> {
  using variant::variant;
  UNION(IfaceKind);

  std::string to_text() const;  // Ethernet, WiFi: Office
};

// The packet size of the tunnel, measured against its limits.
enum class TunMtuState : std::uint8_t { BelowMinimum, Degraded, Normal, AboveMaximum };
ENUMERATION(TunMtuState);

}  // namespace machine
