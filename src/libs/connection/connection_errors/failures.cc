// What clients are told of the errors.

#include "connection_errors/errors.h"

namespace connection_errors {

namespace status = daemon_status;
using status::ConnectionStartupFailure;
using tunnel_protocol::TunnelConnectionError;

namespace {

// For causes that may be missing. They become an empty text or list, where std::get would throw.
template <class Cause>
Cause cause_or_empty(const VaylStartupError& error) {
  const Cause* cause = error.as<Cause>();
  return cause ? *cause : Cause();
}

ConnectionStartupFailure failure_of(const PacketTunnelStartFailure& failure) {
  switch (failure.kind) {
    case PacketTunnelStartFailure::SetupRequired:
      return status::PacketTunnelSetupRequired{failure.setup};
    case PacketTunnelStartFailure::AwaitingSystem:
      return status::PacketTunnelAwaitingSystem{};
    // Leaves the switch for the general answer, which is also the one given for DeadlineElapsed.
    case PacketTunnelStartFailure::Failed:
      break;
  }
  return status::PacketTunnelUnavailable{};
}

ConnectionStartupFailure failure_of(const NetworkExtensionStartupError& error) {
  // The other two kinds do not use connect. Reading its default kind, Unreachable, would say
  // nothing about them.
  if (error.kind != NetworkExtensionStartupError::Connect) return status::OtherFailure{};
  switch (error.connect.kind) {
    using enum NetworkExtensionConnectError::Kind;
    // The edge was not reached from within the extension, and clients are told the same as when
    // the daemon's own attempt fails.
    case EdgeConnectTimedOut:
    case EdgeConnectFailed:
      return status::HappyEyeballsFailed{};
    case DeadlineElapsed:
      return status::PacketTunnelUnavailable{};
    case PacketTunnelCannotStart:
      return failure_of(error.connect.failure);
    case VnetRejected:
      return status::VnetRejected{};
    // Takes in the setup, interface, provider, reachability and payload errors. A kind added later
    // lands here silently.
    default:
      return status::OtherFailure{};
  }
}

ConnectionStartupFailure failure_of(const TunnelConnectionError& error, bool while_connecting) {
  // Comes first because a rejection can lie inside a HappyEyeballs error, which the next check
  // would report as HappyEyeballsFailed.
  if (error.is_vnet_rejection()) return status::VnetRejected{};
  if (while_connecting || error.kind == TunnelConnectionError::HappyEyeballs)
    return status::HappyEyeballsFailed{};
  return status::OtherFailure{};
}

}  // namespace

// A cause that its kind must have is read with std::get, which throws if the error was built
// without it. The three kinds whose cause is optional go through cause_or_empty instead.
ConnectionStartupFailure VaylStartupError::to_failure() const {
  switch (kind) {
    case CaptivePortalConnectionAttemptTimeout:
      return status::CaptivePortalTimedOut{};
    case DohTlsInterception:
      return status::TLSInterceptionBlockingDOH{cause_or_empty<std::string>(*this)};
    case UdpAddressNotAvailable:
      return status::Port53Bound{cause_or_empty<std::vector<std::string>>(*this)};
    case ProxyAddressNotAvailable:
      return status::ProxyAddressBound{cause_or_empty<std::vector<std::string>>(*this)};
    case NoNetwork:
      return status::NoNetwork{};
    case DisabledForWiFi:
      return status::DisabledForWiFi{};
    case DisabledForEthernet:
      return status::DisabledForEthernet{};
    case DisabledForNetwork:
      return status::DisabledForNetwork{};
    case FailedConnectivityCheck:
      return status::ConnectivityCheckFailed{
          std::get<status::ConnectivityCheckFailureReason>(cause)};
    case UnableToEnsureMtlsIdentity:
      return status::FailedToSetMtls{};
    case InsufficientResources:
      return status::InsufficientSystemResource{std::get<status::SystemResource>(cause)};
    case InvalidSplitTunnelConfig:
      return status::ConflictingNetwork{std::get<status::InvalidSplitConfigIpRule>(cause)};
    case HappyEyeballsFailure:
    case TunnelInitializationError:
      // Both kinds carry the same type of cause, and the flag keeps them apart: ExpireConnection
      // becomes HappyEyeballsFailed for the first and OtherFailure for the second.
      return failure_of(std::get<TunnelConnectionError>(cause), kind == HappyEyeballsFailure);
    case NetworkExtension:
      return failure_of(std::get<NetworkExtensionStartupError>(cause));
    // Clients learn no detail of these. They are listed in place of a default, so a compiler that
    // checks switches over enums can point out a new kind that has no answer.
    case FailedToSetDns:
    case FailedToConnectDns:
    case InvalidKey:
    case IoError:
    case NetworkExtensionDnsUnconfirmed:
      break;
  }
  return status::OtherFailure{};
}

status::ConnectionRuntimeFailure VaylRuntimeError::to_failure() const {
  using Failure = status::ConnectionRuntimeFailure;
  if (kind == DnsServeError || kind == NetworkExtensionDnsSessionLost) return Failure::Dns;
  if (kind == UnableToUpdateMtlsStatus || kind == UnableToUpdateMtlsIdentitity)
    return Failure::Mtls;
  // Null for any other cause, so an expired Glissade timer, a proxy error or a disconnected
  // extension all end as Tunnel.
  const auto* of_tunnel = as<TunnelConnectionError>();
  return of_tunnel && of_tunnel->is_vnet_rejection() ? Failure::VnetRejected : Failure::Tunnel;
}

}  // namespace connection_errors
