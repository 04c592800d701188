/*
 * Holds what is known of the device at one moment and acts as the request that reports it. The
 * caller fills the members first, since the body is computed from them whenever the endpoint is
 * asked for.
 */
#pragma once

#include "api_endpoints/request.h"
#include "api_uploads/device_measurements.h"
#include "daemon_status/daemon_status.h"
#include "timing/date_time.h"
#include "vayl_stats/vayl_stats.h"

namespace api_uploads {

// The state of the device at one moment.
struct DeviceStateBuilder {
  static constexpr std::string_view name = "device_state";
  using Answer = api_endpoints::Done;

  api_session::GuildSessionContext gf_session_ctx;
  timing::DateTime timestamp;
  std::shared_ptr<const settings::GlobalConfiguration> settings;  // never null
  daemon_status::DaemonStatus status;

  vayl_stats::TunnelConnectionProtocol tunnel_type = vayl_stats::TunnelConnectionProtocol::None;
  std::string vayl_metal;  // where the tunnel ends
  std::string vayl_colo;
  // While unset, latency and loss are reported as null.
  std::optional<vayl_stats::VaylStats> stats;
  std::optional<TunnelStatsSnapshot> tunnel_stats;  // once there are two samples

  SystemInfo system_info;
  // If empty, the report has no "interfaces" key.
  std::vector<InterfaceInfo> interfaces;
  // If unset, the report has no battery keys.
  std::optional<machine::BatteryInfo> battery;
  FirewallInfo firewalls;

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
  static api_endpoints::Read<Answer> read_answer(const json::Value& result);
};

}  // namespace api_uploads
