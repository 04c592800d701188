// The operations that the windowless app performs for the daemon, and the line with which it
// answers.

#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace packet_tunnel_types {

inline constexpr std::string_view lifecycle_flag = "--packet-tunnel-lifecycle";

struct LifecycleOperation {
  enum Kind { startAndArmOnDemand, startAndDisarmOnDemand, stopAndDisarmOnDemand };

  // The argument after the flag on the command line.
  std::vector<std::string> to_words() const;
  static std::optional<LifecycleOperation> from_words(std::span<const std::string> words);

  bool operator==(const LifecycleOperation&) const = default;

  Kind kind;
  bool enforce_routes = false;  // of a start
};

// The number is also the app's exit status.
enum class PacketTunnelLifecycleOutcome {
  completed = 0,
  systemExtensionActivationRequired = 10,
  disarmPersistedButDisconnectUnconfirmed = 11,
  failed = 12,
  indeterminate = 13,
  vpnConfigurationApprovalRequired = 14,
  blockedBySystemPolicy = 15,
  willCompleteAfterReboot = 16,
};

// All that the app writes to its standard output.
std::string outcome_line(PacketTunnelLifecycleOutcome outcome);

}  // namespace packet_tunnel_types
