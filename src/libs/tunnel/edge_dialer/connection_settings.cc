/*
 * Turns the global configuration into the settings of one connection, picks the congestion control
 * of QUIC from them and renders them for logs. Values are taken when from_settings() runs, so a
 * later change of the configuration needs another call. The tunnel usage is not set there: it
 * stays at L3Tunnel until the caller changes it, and congestion_control() depends on it.
 */
#include "edge_dialer/connection_settings.h"

#include "events/log.h"
#include "record/describe.h"
#include "settings/global_configuration.h"

namespace edge_dialer {

using settings::SupportedCongestionControl;
using tunnel_protocol::ConnectionLogState;

DESCRIBE_ENUMERATION(TunnelUsage) {
  enumeration.value<TunnelUsage::L3Tunnel>("L3Tunnel");
  enumeration.value<TunnelUsage::L4Proxy>("L4Proxy");
}

DESCRIBE_RECORD(TunnelPostQuantumSettings) {
  record.field("config", config);
  record.field("use_post_quantum_for_connection", use_post_quantum_for_connection);
}

DESCRIBE_RECORD(PmtudConfig) { record.field("search_interval_secs", search_interval_secs); }

DESCRIBE_RECORD(InnerReconnectConditions) {
  record.field("max_retries", max_retries);
  record.field("minimum_connection_duration", minimum_connection_duration);
}

// Caps before shifting: 1 gives 1,048,576 bytes, and 50 or more gives 50 << 20 = 52,428,800, so no
// setting can overflow the shift.
std::optional<std::size_t> always_on_qlog_bytes(std::uint32_t mebibytes) {
  if (mebibytes == 0) return std::nullopt;
  return std::size_t{std::min(mebibytes, 50u)} << 20;
}

TunnelConnectionSettings TunnelConnectionSettings::from_settings(
    const settings::GlobalConfiguration& configuration, ConnectionIdCache connection_id_cache) {
  std::optional<PmtudConfig> pmtud;
  // A fixed MTU leaves nothing to discover, so it turns discovery off even where that is enabled.
  // Without a configured interval the default in PmtudConfig holds.
  if (configuration.enable_pmtud && !configuration.override_tunnel_mtu) {
    pmtud.emplace();
    if (auto interval = configuration.pmtud_search_interval_secs)
      pmtud->search_interval_secs = interval->count();
  }
  // Designated initializers have to follow the order of the members in the struct; members not
  // named here keep their defaults.
  return {.qlog = configuration.qlog_log_until.enabled() ? ConnectionLogState::Enabled
                                                         : ConnectionLogState::Disabled,
          .always_on_qlog_max_bytes = always_on_qlog_bytes(configuration.always_on_qlog_max_mb),
          .post_quantum = TunnelPostQuantumSettings::of(configuration.post_quantum),
          .pmtud = pmtud,
          .fixed_mtu = configuration.override_tunnel_mtu,
          .proxy_cc_override = configuration.proxy_cc_override,
          .connection_id_cache = std::move(connection_id_cache),
          .receive_buffer =
              configuration.tunnel_receive_buffer_bytes.value_or(settings::TunnelReceiveBuffer())};
}

// The connections inside a tunnel control their congestion themselves.
SupportedCongestionControl TunnelConnectionSettings::congestion_control() const {
  // Decided before the override is looked at, which therefore has no effect on an L3 tunnel.
  if (tunnel_usage == TunnelUsage::L3Tunnel) return SupportedCongestionControl::CwndMax;
  if (!proxy_cc_override) return SupportedCongestionControl::Cubic;
  LOG_DEBUG("Using override for proxy CC").with("cc_override", *proxy_cc_override);
  return *proxy_cc_override;
}

// Written by hand, so a new member appears only once it is added here. The connection id cache,
// the reconnect conditions and the statistics callback are left out.
std::string TunnelConnectionSettings::to_debug() const {
  std::string text = "TunnelConnectionSettings { qlog: ";
  text += qlog == ConnectionLogState::Enabled ? "Enabled" : "Disabled";
  auto add = [&](std::string name, const auto& value) {
    text += ", " + name + ": " + record::to_debug(value);
  };
  add("always_on_qlog_max_bytes", always_on_qlog_max_bytes);
  text += ", socket_configurator: ";
  text += socket_configurator ? "Some(" + socket_configurator->to_debug() + ")" : "None";
  add("post_quantum", post_quantum);
  add("virtual_network", virtual_network);
  add("tunnel_usage", tunnel_usage);
  add("pmtud", pmtud);
  add("fixed_mtu", fixed_mtu);
  add("address_family_preference", address_family_preference);
  add("proxy_cc_override", proxy_cc_override);
  add("idle_timeout", idle_timeout);
  add("receive_buffer", receive_buffer);
  return text + " }";
}

}  // namespace edge_dialer
