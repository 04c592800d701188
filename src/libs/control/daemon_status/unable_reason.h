// Why the daemon cannot connect, and what people are told of it.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "ip/network.h"
#include "record/record.h"
#include "registration/missing_reason.h"

namespace daemon_status {

enum class ConnectivityCheckFailureReason : std::uint8_t {
  TLSInterceptionDetected,
  HostUnreachable,
  DNSLookupFailed,
  Unknown,
  WrongDate,  // on this Mac, so that no certificate is valid
};
ENUMERATION(ConnectivityCheckFailureReason);
std::string_view to_text(ConnectivityCheckFailureReason reason);
std::string_view event_text(ConnectivityCheckFailureReason reason);  // for structured logs

enum class SystemResource : std::uint8_t { FileDescriptor, Memory, Disk };
ENUMERATION(SystemResource);
std::string_view to_text(SystemResource resource);

// What the user or the administrator must do before the packet tunnel can start.
enum class PacketTunnelSetup : std::uint8_t {
  SystemExtensionApproval,
  VpnConfigurationApproval,
  BlockedBySystemPolicy,
};
ENUMERATION(PacketTunnelSetup);
std::string_view to_text(PacketTunnelSetup setup);

struct FailedToExcludeLan {
  ip::Network lan;
  RECORD(FailedToExcludeLan);
};
struct IncludedLan {
  ip::Network lan;
  std::pair<ip::Network, std::optional<std::string>> rule;  // that covers it, and its description
  RECORD(IncludedLan);
};

// Why the split tunnel would cut the device off from its local network.
struct InvalidSplitConfigIpRule : std::variant<FailedToExcludeLan, IncludedLan> {
  using variant::variant;
  UNION(InvalidSplitConfigIpRule);

  std::string to_text() const;
};

struct NoNetwork {};
struct RegistrationMissing {
  registration::RegistrationMissingReason reason;
};
struct FailedToSetMtls {};
struct ConnectivityCheckFailed {
  ConnectivityCheckFailureReason reason{};
};
struct Port53Bound {
  std::vector<std::string> offending_processes;
  RECORD(Port53Bound);
};
struct ProxyAddressBound {
  std::vector<std::string> offending_processes;
  RECORD(ProxyAddressBound);
};
struct TLSInterceptionBlockingDOH {
  std::string gateway_url;
  RECORD(TLSInterceptionBlockingDOH);
};
struct HappyEyeballsFailed {};
struct LocalPolicyFileFailedToParse {};
struct CaptivePortalTimedOut {};
struct InsufficientSystemResource {
  SystemResource resource{};
};
struct ConflictingNetwork {
  InvalidSplitConfigIpRule rule;
};
struct PacketTunnelUnavailable {};
struct PacketTunnelSetupRequired {
  PacketTunnelSetup setup{};
};
struct PacketTunnelAwaitingSystem {};

struct UnableReason
    : std::variant<NoNetwork, RegistrationMissing, FailedToSetMtls, ConnectivityCheckFailed,
                   Port53Bound, ProxyAddressBound, TLSInterceptionBlockingDOH, HappyEyeballsFailed,
                   LocalPolicyFileFailedToParse, CaptivePortalTimedOut, InsufficientSystemResource,
                   ConflictingNetwork, PacketTunnelUnavailable, PacketTunnelSetupRequired,
                   PacketTunnelAwaitingSystem> {
  using variant::variant;
  UNION(UnableReason);

  std::string to_text() const;
};

}  // namespace daemon_status
