#pragma once

#include <cstdint>
#include <optional>
#include <variant>

#include "daemon_status/daemon_status.h"

namespace daemon_status {

struct VnetRejected {};  // the edge refused the selected virtual network
struct OtherFailure {};

// Why an attempt to connect failed. Most reasons also appear in the status.
struct ConnectionStartupFailure
    : std::variant<NoNetwork, DisabledForWiFi, DisabledForEthernet, DisabledForNetwork,
                   ConnectivityCheckFailed, Port53Bound, ProxyAddressBound,
                   TLSInterceptionBlockingDOH, CaptivePortalTimedOut, FailedToSetMtls,
                   InsufficientSystemResource, ConflictingNetwork, HappyEyeballsFailed,
                   PacketTunnelUnavailable, PacketTunnelSetupRequired, PacketTunnelAwaitingSystem,
                   VnetRejected, OtherFailure> {
  using variant::variant;
  UNION(ConnectionStartupFailure);

  // The reason for the status. Empty for the last two kinds, which the connection actor handles
  // itself.
  std::optional<DaemonStatus> status() const;
};

// Why a running connection ended.
enum class ConnectionRuntimeFailure : std::uint8_t { Dns, Mtls, Tunnel, VnetRejected };
ENUMERATION(ConnectionRuntimeFailure);

}  // namespace daemon_status
