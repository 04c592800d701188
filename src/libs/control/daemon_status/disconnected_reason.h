// Why the daemon does not connect, or no longer.

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "record/record.h"

namespace settings {
// A declaration is enough for the shared pointers below, and spares users of this header the
// settings' own header.
struct GlobalConfiguration;
}

namespace daemon_status {

struct Manual {};
struct DisabledForWiFi {};
struct DisabledForEthernet {};
struct DisabledForNetwork {};
struct DisabledByOverride {};
struct Paused {};
struct InternalDNSError {};
struct InternalTunnelError {};
struct InternalmTLSError {};
// Copies of the status share the settings instead of copying them, and const keeps a holder from
// changing them for the others.
struct SettingsChanged {
  std::shared_ptr<const settings::GlobalConfiguration> current;
  // Empty when no earlier settings are given, which is written as null.
  std::optional<std::shared_ptr<const settings::GlobalConfiguration>> previous;
  RECORD(SettingsChanged);
};
struct RegistrationChanged {};
struct EmergencyDisconnect {};

// The order matters: to_text() picks its text by index.
struct DisconnectedReason
    : std::variant<Manual, DisabledForWiFi, DisabledForEthernet, DisabledForNetwork,
                   DisabledByOverride, Paused, InternalDNSError, InternalTunnelError,
                   InternalmTLSError, SettingsChanged, RegistrationChanged, EmergencyDisconnect> {
  using variant::variant;
  UNION(DisconnectedReason);

  std::string to_text() const;
};

}  // namespace daemon_status
