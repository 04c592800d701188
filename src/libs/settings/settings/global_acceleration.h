#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "ip/socket_address.h"
#include "record/record.h"

namespace settings {

// The service's decision on endpoints that are closer to the device than the anycast ones.
struct GlobalAcceleration {
  std::vector<ip::SocketAddress> masque_endpoints;
  std::vector<ip::SocketAddress> wireguard_endpoints;
  std::vector<ip::SocketAddress> api_endpoints;
  bool autoswitch = false;             // use them only in the region of the decision
  bool decision_in_region = false;     // where the device is now
  std::string decision_reason;         // hidden in logs
  bool allow_manual_override = false;  // by the user's GlobalAccelerationOverride
  RECORD(GlobalAcceleration);

  std::string to_text() const;  // several lines for the user, with the reason: not for logs
};

// The user's choice.
enum class GlobalAccelerationOverride : std::uint8_t { GlobalAcceleration, Anycast };
ENUMERATION(GlobalAccelerationOverride);

}  // namespace settings
