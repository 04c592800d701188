// Everything that the packet-tunnel extension needs to connect, and its reports of progress. Both
// are sent as JSON. Reading checks only the form.

#pragma once

#include <optional>
#include <variant>
#include <vector>

#include "daemon_status/connection_stage.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "edge/connection_choices.h"
#include "edge_dialer/connection_id.h"
#include "edge_dialer/edge_tunnel_registration.h"
#include "packet_tunnel_types/split_routes.h"
#include "registration/edge_endpoints.h"
#include "settings/firewall.h"
#include "settings/future_system_time.h"
#include "settings/non_zero_seconds.h"
#include "settings/queries.h"

namespace start_document {

// Its fields appear among the keys of the whole document, so their names must not clash with those
// of PacketTunnelRegistrationData.
struct PacketTunnelPmtud {
  bool enable_pmtud = false;
  // Zero cannot be held: a document with 0 here is refused. The dereference relies on from_form()
  // accepting 5.
  settings::NonZeroSeconds pmtud_search_interval_secs = *settings::NonZeroSeconds::from_form(5);
  RECORD(PacketTunnelPmtud);
};

// The document has the tunnel's secret key: write it with record::to_secret_json().
struct PacketTunnelRegistrationData {
  edge_dialer::EdgeTunnelRegistration registration;
  // The empty braces on these three make a document that was not read from JSON start from the
  // zero value, not an indeterminate one.
  edge::EdgeProtocolChoice protocol{};
  edge::ProtocolRacePreference protocol_race_preference{};
  edge::AddressFamilyPreference address_family_preference{};
  std::vector<registration::VaylSocketAddrPair> endpoints;
  std::vector<ip::Address> always_included_ips;
  packet_tunnel_types::SplitTunnelRoutes split_routes;
  std::vector<ip::Address> dns_servers;
  std::vector<std::string> dns_search_domains;
  ip::Address local_ipv4;
  // Eight groups make the initial value the IPv6 address "::", so the field has the right family
  // before it is filled.
  ip::Address local_ipv6{0, 0, 0, 0, 0, 0, 0, 0};
  // Sixteen bits bound what can be read: 65535 fits, and 65536 is refused as an invalid value.
  std::uint16_t mtu = 0;
  std::optional<settings::DohResolvers> doh_resolvers;
  bool enable_doh_mss_clamp = false;
  // Also the value for a document without this key; an explicit null is refused.
  settings::MulticastSetting multicast = settings::MulticastSetting::Drop;
  settings::PostQuantumSupport post_quantum = settings::PostQuantumSupport::Disabled;
  std::optional<identifiers::VirtualNetworkId> virtual_network;
  PacketTunnelPmtud pmtud;
  settings::FutureSystemTime qlog_log_until;  // read when the engine starts
  std::uint32_t always_on_qlog_max_mb = 0;
  std::optional<edge_dialer::CachedConnectionId> connection_id;  // to resume
  dynamic_timeouts::TimeoutState dynamic_timeouts;
  RECORD(PacketTunnelRegistrationData);
};

// Written as the stage itself under "Connecting", with no "stage" key between.
struct Connecting {
  daemon_status::ConnectionStage stage;
};
// Read from an object or from a one-element array, so {"Ended":["gone"]} works too; the error text
// is required in both.
struct Ended {
  std::string error;
  RECORD(Ended);
};
struct PacketTunnelConnectionStatus : std::variant<Connecting, Ended> {
  using variant::variant;
  UNION(PacketTunnelConnectionStatus);
};

}  // namespace start_document
