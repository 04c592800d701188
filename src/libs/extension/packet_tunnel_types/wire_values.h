#pragma once

#include <cstdint>
#include <optional>

#include "record/record.h"

// The numbers and fixed-layout records in messages between the daemon and the packet-tunnel
// extension. Both use this module, but the other side may be an older or newer version, so every
// received number is checked by from_wire().
namespace packet_tunnel_types {

// "type" of every message.
enum class PacketTunnelMessageType : std::uint32_t {
  StartPacketTunnel = 1,
  StopPacketTunnel = 2,
  StateChanged = 3,  // from the extension, as are the next and all that end in "Changed"
  StatsReported = 4,
  SetStatsCadence = 5,
  UpdateNetworkSettings = 6,
  SourceAddressChanged = 7,
  SetQlogEnabled = 8,
  FlushQlog = 9,
  ProviderReady = 10,
  ConnectionIdChanged = 11,
  ConnectionStatusChanged = 12,
  SetDynamicTimeouts = 13,
  StartDnsOnlySession = 14,
};
ENUMERATION(PacketTunnelMessageType);

enum class PacketTunnelState : std::uint32_t {
  Disconnected = 0,
  Connected = 1,
  Connecting = 2,
  Failed = 3,
  PublishingDns = 4,
};
ENUMERATION(PacketTunnelState);

// The transport that won the race to the edge.
enum class TunnelSocketProtocol : std::uint32_t { Udp = 1, Tcp = 2 };
ENUMERATION(TunnelSocketProtocol);

enum class PacketTunnelFailureReason : std::uint32_t {
  Timeout = 1,
  ConnectFailed = 2,
  SetupFailed = 3,
  TunnelInterfaceMissing = 4,
  Ipv6PathMtuTooLow = 5,
  VnetRejected = 6,
};
ENUMERATION(PacketTunnelFailureReason);

// How often the extension reports statistics.
enum class StatsCadence : std::uint32_t { Normal = 0, Frequent = 1 };
ENUMERATION(StatsCadence);

// Whether the tunnel device and the connection to the edge were seen to be released at the end.
enum class DataPlaneRelease : std::uint32_t { Released = 1, Unconfirmed = 2 };
ENUMERATION(DataPlaneRelease);

// Whether the provider's network settings were removed at the end.
enum class NetworkSettingsRelease : std::uint32_t { Withdrawn = 1, Rejected = 2, TimedOut = 3 };
ENUMERATION(NetworkSettingsRelease);

enum class StartAttemptOutcome : std::uint32_t {
  Started = 1,
  AttemptActive = 2,  // an earlier start is being served; the answer names its cycle
  SessionStopped = 3,
};
ENUMERATION(StartAttemptOutcome);

// Nothing for a number that the enumeration does not have.
template <class T>
std::optional<T> from_wire(std::int64_t value) {
  return record::from_number<T>(value);
}

// The answer to StopPacketTunnel.
struct TeardownReport {
  NetworkSettingsRelease network_settings = NetworkSettingsRelease::Withdrawn;
  DataPlaneRelease data_plane = DataPlaneRelease::Released;
  RECORD(TeardownReport);

  static std::optional<TeardownReport> from_wire(std::int64_t network_settings,
                                                 std::int64_t data_plane);
};

}  // namespace packet_tunnel_types
