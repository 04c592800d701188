/*
 * Gives the numbers exchanged by daemon and extension their names, and turns the two numbers of a
 * stop answer into a TeardownReport. The names are what a logged state shows, as in "via: Udp",
 * while the numbers stay in the enumerations themselves.
 */
#include "packet_tunnel_types/wire_values.h"

#include "record/describe.h"

namespace packet_tunnel_types {

// The enumerator is checked by the compiler, but the quoted name beside it is plain text and has
// to be kept equal by hand. The same holds for the lists below.
DESCRIBE_ENUMERATION(PacketTunnelMessageType) {
  enumeration.value<PacketTunnelMessageType::StartPacketTunnel>("StartPacketTunnel");
  enumeration.value<PacketTunnelMessageType::StopPacketTunnel>("StopPacketTunnel");
  enumeration.value<PacketTunnelMessageType::StateChanged>("StateChanged");
  enumeration.value<PacketTunnelMessageType::StatsReported>("StatsReported");
  enumeration.value<PacketTunnelMessageType::SetStatsCadence>("SetStatsCadence");
  enumeration.value<PacketTunnelMessageType::UpdateNetworkSettings>("UpdateNetworkSettings");
  enumeration.value<PacketTunnelMessageType::SourceAddressChanged>("SourceAddressChanged");
  enumeration.value<PacketTunnelMessageType::SetQlogEnabled>("SetQlogEnabled");
  enumeration.value<PacketTunnelMessageType::FlushQlog>("FlushQlog");
  enumeration.value<PacketTunnelMessageType::ProviderReady>("ProviderReady");
  enumeration.value<PacketTunnelMessageType::ConnectionIdChanged>("ConnectionIdChanged");
  enumeration.value<PacketTunnelMessageType::ConnectionStatusChanged>("ConnectionStatusChanged");
  enumeration.value<PacketTunnelMessageType::SetDynamicTimeouts>("SetDynamicTimeouts");
  enumeration.value<PacketTunnelMessageType::StartDnsOnlySession>("StartDnsOnlySession");
}

// This order follows the wire numbers, where Connected is 1 and Connecting is 2. The alternatives
// of ProviderState have those two the other way round, so a variant's index must not be sent as
// its state number.
DESCRIBE_ENUMERATION(PacketTunnelState) {
  enumeration.value<PacketTunnelState::Disconnected>("Disconnected");
  enumeration.value<PacketTunnelState::Connected>("Connected");
  enumeration.value<PacketTunnelState::Connecting>("Connecting");
  enumeration.value<PacketTunnelState::Failed>("Failed");
  enumeration.value<PacketTunnelState::PublishingDns>("PublishingDns");
}

// The numbers start at 1, so a received 0 is refused and does not pass for Udp.
DESCRIBE_ENUMERATION(TunnelSocketProtocol) {
  enumeration.value<TunnelSocketProtocol::Udp>("Udp");
  enumeration.value<TunnelSocketProtocol::Tcp>("Tcp");
}

DESCRIBE_ENUMERATION(PacketTunnelFailureReason) {
  enumeration.value<PacketTunnelFailureReason::Timeout>("Timeout");
  enumeration.value<PacketTunnelFailureReason::ConnectFailed>("ConnectFailed");
  enumeration.value<PacketTunnelFailureReason::SetupFailed>("SetupFailed");
  enumeration.value<PacketTunnelFailureReason::TunnelInterfaceMissing>("TunnelInterfaceMissing");
  enumeration.value<PacketTunnelFailureReason::Ipv6PathMtuTooLow>("Ipv6PathMtuTooLow");
  enumeration.value<PacketTunnelFailureReason::VnetRejected>("VnetRejected");
}

// Here 0 is a real value, Normal, so a zero is accepted.
DESCRIBE_ENUMERATION(StatsCadence) {
  enumeration.value<StatsCadence::Normal>("Normal");
  enumeration.value<StatsCadence::Frequent>("Frequent");
}

DESCRIBE_ENUMERATION(DataPlaneRelease) {
  enumeration.value<DataPlaneRelease::Released>("Released");
  enumeration.value<DataPlaneRelease::Unconfirmed>("Unconfirmed");
}

DESCRIBE_ENUMERATION(NetworkSettingsRelease) {
  enumeration.value<NetworkSettingsRelease::Withdrawn>("Withdrawn");
  enumeration.value<NetworkSettingsRelease::Rejected>("Rejected");
  enumeration.value<NetworkSettingsRelease::TimedOut>("TimedOut");
}

DESCRIBE_ENUMERATION(StartAttemptOutcome) {
  enumeration.value<StartAttemptOutcome::Started>("Started");
  enumeration.value<StartAttemptOutcome::AttemptActive>("AttemptActive");
  enumeration.value<StartAttemptOutcome::SessionStopped>("SessionStopped");
}

DESCRIBE_RECORD(TeardownReport) {
  record.field("network_settings", network_settings);
  record.field("data_plane", data_plane);
}

// Both parameters have the same type, so the compiler does not notice swapped arguments: (2, 3) is
// refused, but (3, 2) is a valid report of TimedOut and Unconfirmed.
std::optional<TeardownReport> TeardownReport::from_wire(std::int64_t network_settings,
                                                        std::int64_t data_plane) {
  // The namespace has to be spelled out, because inside this member the plain name from_wire finds
  // the two-argument member and hides the template.
  auto settings = packet_tunnel_types::from_wire<NetworkSettingsRelease>(network_settings);
  auto plane = packet_tunnel_types::from_wire<DataPlaneRelease>(data_plane);
  // One unknown number discards the whole report, so that a default such as Released never stands
  // in for something the other side did not say. With (2, 2) both are known, and the result is
  // Rejected and Unconfirmed.
  if (!settings || !plane) return std::nullopt;
  return TeardownReport{.network_settings = *settings, .data_plane = *plane};
}

}  // namespace packet_tunnel_types
