/*
 * Gives the startup and runtime failures their names for records, and turns a startup failure into
 * the status that explains it. The choice of status is made at compile time from the types that
 * DisconnectedReason and UnableReason accept, so it changes along with those types and not with a
 * table here.
 */
#include "daemon_status/connection_failure.h"

#include "record/describe.h"

namespace daemon_status {

// Each line ties an alternative to its name and, where it has data to record, to the member that
// holds it. The names are separate texts, so renaming a struct does not by itself change them.
DESCRIBE_UNION(ConnectionStartupFailure) {
  choice.variant<NoNetwork>("NoNetwork");
  choice.variant<DisabledForWiFi>("DisabledForWiFi");
  choice.variant<DisabledForEthernet>("DisabledForEthernet");
  choice.variant<DisabledForNetwork>("DisabledForNetwork");
  choice.variant<ConnectivityCheckFailed>("ConnectivityCheckFailed",
                                          &ConnectivityCheckFailed::reason);
  choice.variant<Port53Bound>("Port53Bound", &Port53Bound::offending_processes);
  choice.variant<ProxyAddressBound>("ProxyAddressBound", &ProxyAddressBound::offending_processes);
  choice.variant<TLSInterceptionBlockingDOH>("TLSInterceptionBlockingDOH",
                                             &TLSInterceptionBlockingDOH::gateway_url);
  choice.variant<CaptivePortalTimedOut>("CaptivePortalTimedOut");
  choice.variant<FailedToSetMtls>("FailedToSetMtls");
  choice.variant<InsufficientSystemResource>("InsufficientSystemResource",
                                             &InsufficientSystemResource::resource);
  choice.variant<ConflictingNetwork>("ConflictingNetwork", &ConflictingNetwork::rule);
  choice.variant<HappyEyeballsFailed>("HappyEyeballsFailed");
  choice.variant<PacketTunnelUnavailable>("PacketTunnelUnavailable");
  choice.variant<PacketTunnelSetupRequired>("PacketTunnelSetupRequired",
                                            &PacketTunnelSetupRequired::setup);
  choice.variant<PacketTunnelAwaitingSystem>("PacketTunnelAwaitingSystem");
  choice.variant<VnetRejected>("VnetRejected");
  choice.variant<OtherFailure>("Other").named("Other");
}

std::optional<DaemonStatus> ConnectionStartupFailure::status() const {
  // The explicit return type is needed because std::visit wants the same type from every
  // alternative, while the branches yield Disconnected, Unable or nothing.
  return std::visit(
      []<class Failure>(const Failure& failure) -> std::optional<DaemonStatus> {
        // Tested first, so a failure that both reasons accept becomes Disconnected.
        if constexpr (std::is_constructible_v<DisconnectedReason, Failure>) {
          return Disconnected{failure};
        } else if constexpr (std::is_constructible_v<UnableReason, Failure>) {
          return Unable{failure};
        } else {
          // Reached by VnetRejected and OtherFailure. A new alternative that neither reason
          // accepts also lands here without a compile error, so its caller must cope with an empty
          // status.
          return std::nullopt;
        }
      },
      *this);
}

// This VnetRejected is an enumerator, distinct from the struct of that name in the union above.
DESCRIBE_ENUMERATION(ConnectionRuntimeFailure) {
  enumeration.value<ConnectionRuntimeFailure::Dns>("Dns");
  enumeration.value<ConnectionRuntimeFailure::Mtls>("Mtls");
  enumeration.value<ConnectionRuntimeFailure::Tunnel>("Tunnel");
  enumeration.value<ConnectionRuntimeFailure::VnetRejected>("VnetRejected");
}

}  // namespace daemon_status
