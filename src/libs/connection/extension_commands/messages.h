// The messages from a connection to the network-extension actor. The actor serves only the latest
// connect cycle and ignores messages of any other.

#pragma once

#include <expected>

#include "async/oneshot.h"
#include "bus/names.h"
#include "extension_commands/connect_senders.h"
#include "secret/secret.h"

namespace extension_commands {

struct VpnConfiguration {
  bool on_demand = false;  // the system starts the extension again when it ends
  bool enforce_routes = false;

  std::string to_debug() const;
};

// Has the app start the VPN configuration. Ends a retirement.
struct BeginConnectCycle {
  static constexpr auto kind = bus::ActorCommand::NetworkExtension;
  VpnConfiguration configuration;
  NeConnectSenders senders;
};

struct StartPayload {
  enum Kind : std::uint8_t { Tunnel, DnsOnly };
  Kind kind;
  secret::Text document;  // the start document; the network settings
};

// The start is sent to the extension repeatedly until it accepts.
struct StartTunnel {
  static constexpr auto kind = bus::ActorCommand::NetworkExtension;
  ConnectCycleId cycle;
  StartPayload payload;
};

enum class UnconfirmedTeardown : std::uint8_t {
  TimedOut,
  ConnectionLost,
  InvalidReply,
  NoProvider,
  Superseded,
  ActorUnresponsive,
};
ENUMERATION(UnconfirmedTeardown);

using ProviderTeardown = std::expected<packet_tunnel_types::TeardownReport, UnconfirmedTeardown>;

// Ends the cycle.
struct StopTunnel {
  static constexpr auto kind = bus::ActorCommand::NetworkExtension;
  ConnectCycleId cycle;
  async::OneshotSender<ProviderTeardown> reply;
};

// These two messages are lost while the extension is not listening.
struct SetCadence {
  static constexpr auto kind = bus::ActorCommand::NetworkExtension;
  ConnectCycleId cycle;
  packet_tunnel_types::StatsCadence cadence;
};
struct SetQlog {
  static constexpr auto kind = bus::ActorCommand::NetworkExtension;
  ConnectCycleId cycle;
  bool enabled;
};

// The actor answers within 32 seconds.
enum class NetworkExtensionRequestResult : std::uint8_t { Succeeded, Failed, Unanswered };
ENUMERATION(NetworkExtensionRequestResult);

struct UpdateNetworkExtensionSettings {
  static constexpr auto kind = bus::ActorRequest::UpdateNetworkExtensionSettings;
  using Answer = NetworkExtensionRequestResult;
  ConnectCycleId cycle;
  secret::Text registration;  // the whole start document
};

struct FlushNetworkExtensionQlog {
  static constexpr auto kind = bus::ActorRequest::FlushNetworkExtensionQlog;
  using Answer = NetworkExtensionRequestResult;
  ConnectCycleId cycle;
};

}  // namespace extension_commands
