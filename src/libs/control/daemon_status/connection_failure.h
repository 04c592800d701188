#pragma once

#include <cstdint>
#include <optional>
#include <variant>

#include "daemon_status/daemon_status.h"

namespace daemon_status {

struct VnetRejected {};  // the edge refused the selected virtual network
struct OtherFailure {};

// Why an attempt to connect failed. Most reasons are those of the status that it leads to.
struct ConnectionStartupFailure
    : std::variant<NoNetwork, DisabledForWiFi, DisabledForEthernet, DisabledForNetwork,
                   ConnectivityCheckFailed, Port53Bound, ProxyAddressBound,
                   TLSInterceptionBlockingDOH, CaptivePortalTimedOut, FailedToSetMtls,
                   InsufficientSystemResource, ConflictingNetwork, HappyEyeballsFailed,
                   PacketTunnelUnavailable, PacketTunnelSetupRequired, PacketTunnelAwaitingSystem,
                   VnetRejected, OtherFailure> {
  using variant::variant;
  UNION(ConnectionStartupFailure);

  // None for the last two: the connection actor knows what to do about them.
  std::optional<DaemonStatus> status() const;
};

// Why a running connection ended.
enum class ConnectionRuntimeFailure : std::uint8_t { Dns, Mtls, Tunnel, VnetRejected };
ENUMERATION(ConnectionRuntimeFailure);

}  // namespace daemon_status
