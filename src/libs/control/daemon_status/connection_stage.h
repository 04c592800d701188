/*
 * Models what a connection attempt is doing as a variant of small structs, of which all but two
 * are empty tags. The two that carry data hold the addresses being tried, so that the text for
 * people can name them. Connecting in DaemonStatus wraps one of these, and its JSON and text are
 * nested in those of the status.
 */
#pragma once

#include <string>
#include <variant>

#include "ip/socket_address.h"
#include "record/record.h"

namespace daemon_status {

struct InitializingSettings {};
struct CheckingNetwork {};
struct PerformingHappyEyeballs {
  ip::SocketAddress v4;
  ip::SocketAddress v6;
};
// A single address is written bare, without an array:
// {"EstablishingConnection":"[2001:db8::1]:443"}.
struct EstablishingConnection {
  ip::SocketAddress edge;
};
struct InitializingTunnelInterface {};
struct StartingPacketTunnel {};
struct ConnectingPacketTunnel {};
struct ConfiguringInitialFirewall {};
struct SettingRoutes {};
struct ConfiguringFirewallRules {};
struct CheckingForRouteToDnsEndpoint {};
struct ConfiguringLocalSockets {};
struct ConfiguringLocalDnsProxy {};
struct ApplyingDnsSettings {};
struct ConfiguringForwardProxy {};
struct PerformingConnectivityChecks {};
struct ValidatingDnsConfiguration {};
struct ValidatingProxyConfiguration {};
struct EnsuringMtlsIdentity {};

// What an attempt to connect is doing. Each mode has its own selection of stages, in any order.
struct ConnectionStage
    : std::variant<InitializingSettings, CheckingNetwork, PerformingHappyEyeballs,
                   EstablishingConnection, InitializingTunnelInterface, StartingPacketTunnel,
                   ConnectingPacketTunnel, ConfiguringInitialFirewall, SettingRoutes,
                   ConfiguringFirewallRules, CheckingForRouteToDnsEndpoint, ConfiguringLocalSockets,
                   ConfiguringLocalDnsProxy, ApplyingDnsSettings, ConfiguringForwardProxy,
                   PerformingConnectivityChecks, ValidatingDnsConfiguration,
                   ValidatingProxyConfiguration, EnsuringMtlsIdentity> {
  using variant::variant;
  UNION(ConnectionStage);

  std::string to_text() const;
};

}  // namespace daemon_status
