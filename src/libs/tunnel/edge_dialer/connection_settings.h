#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "edge/connection_choices.h"
#include "edge_dialer/connection_id_cache.h"
#include "edge_dialer/idle_timeout.h"
#include "edge_dialer/socket_configurator.h"
#include "identifiers/identifiers.h"
#include "settings/tunnel.h"
#include "tunnel_protocol/tunnel_protocol.h"
#include "vayl_stats/masque_tunnel_stats.h"

namespace settings {
struct GlobalConfiguration;
}

namespace edge_dialer {

// The purpose of a connection: the device's packets, or the streams of the local proxy.
enum class TunnelUsage : std::uint8_t { L3Tunnel, L4Proxy };
ENUMERATION(TunnelUsage);

struct TunnelPostQuantumSettings {
  settings::PostQuantumSupport config = settings::PostQuantumSupport::Disabled;
  bool use_post_quantum_for_connection = false;  // in this attempt
  RECORD(TunnelPostQuantumSettings);

  static TunnelPostQuantumSettings of(settings::PostQuantumSupport config) {
    return {config, config != settings::PostQuantumSupport::Disabled};
  }
};

// Discovery of the path's MTU, where it is on.
struct PmtudConfig {
  std::uint64_t search_interval_secs = 5;
  RECORD(PmtudConfig);
};

// When a tunnel's connection that has failed is made anew in place. One that fails sooner or more
// often has a fault that another to the same address won't mend.
struct InnerReconnectConditions {
  std::uint64_t max_retries = 5;  // after the first reconnect
  std::optional<async::Duration> minimum_connection_duration = std::chrono::seconds(300);
  RECORD(InnerReconnectConditions);
};

// Ethernet carries UDP payloads of this size over either family. HTTP/3 needs 46 bytes of them for
// itself.
inline constexpr std::uint16_t largest_udp_payload = 1452;
inline constexpr std::uint16_t http3_overhead = 46;
inline constexpr std::uint16_t largest_http3_packet = largest_udp_payload - http3_overhead;

// The size of the connection log that is always kept, for a setting in MiB. None for 0.
std::optional<std::size_t> always_on_qlog_bytes(std::uint32_t mebibytes);

// The settings of one connection to the edge, for every protocol. Copies share the cache and the
// configurator.
struct TunnelConnectionSettings {
  tunnel_protocol::ConnectionLogState qlog = tunnel_protocol::ConnectionLogState::Disabled;
  std::optional<std::size_t> always_on_qlog_max_bytes;
  std::shared_ptr<const SocketConfigurator> socket_configurator;  // may be null
  TunnelPostQuantumSettings post_quantum;
  std::optional<identifiers::VirtualNetworkId> virtual_network;
  TunnelUsage tunnel_usage = TunnelUsage::L3Tunnel;
  std::optional<PmtudConfig> pmtud;
  std::optional<std::uint64_t> fixed_mtu;  // of the device, where somebody has set it
  edge::AddressFamilyPreference address_family_preference =
      edge::AddressFamilyPreference::RejectLowIpv6PathMtu;
  std::optional<settings::SupportedCongestionControl> proxy_cc_override;
  IdleTimeout idle_timeout = IdleTimeout::initial(IdleProtocol::Masque);
  ConnectionIdCache connection_id_cache;
  settings::TunnelReceiveBuffer receive_buffer;
  InnerReconnectConditions inner_reconnect_conditions;
  // Told of each exchange of statistics with the edge, on the tunnel's thread. May be empty.
  std::function<void(vayl_stats::MasqueTunnelStatsMessage)> on_masque_stats;

  // Leaves the configurator, the virtual network and the idle timeout to the caller.
  static TunnelConnectionSettings from_settings(const settings::GlobalConfiguration& configuration,
                                                ConnectionIdCache connection_id_cache);

  settings::SupportedCongestionControl congestion_control() const;  // of QUIC, by the usage
  std::string to_debug() const;
};

}  // namespace edge_dialer
