#pragma once

#include <memory>
#include <optional>

#include "connect_attempt/context.h"
#include "connection_config/component_tasks.h"
#include "connection_config/resolver_split.h"
#include "firewall/captive_lock.h"
#include "registration/registration.h"
#include "settings/end_time.h"
#include "split_tunnel/active_config.h"
#include "split_tunnel/route_manager.h"
#include "system_dns/dns_settings_manager.h"
#include "tunnel_protocol/tunnel_protocol.h"

namespace tunnel_data_plane {

// The smallest MTU of an IPv6 path, which therefore always works.
inline constexpr std::uint16_t default_mtu = 1280;

struct ConnectParameters {
  std::shared_ptr<const registration::Registration> registration;
  split_tunnel::TunnelRouting routing;
  std::optional<connection_config::DnsResolverSplitConfig> dns_split = {};  // none: no DNS proxy
  std::uint64_t mtu = default_mtu;
  settings::EndTime retry_until = {};  // none: a single attempt
  std::optional<firewall::CaptiveLock> captive_lock = {};
  connect_attempt::ConnectionAttemptContext attempt_context = {};
};

// The parts of a running tunnel that the DNS proxy needs, and what it was made for.
struct TunnelConnectionInfo {
  split_tunnel::LanRangeConfig lan;       // when the routes were made
  split_tunnel::IpRange fixed_addresses;  // never rerouted, whatever names resolve to
  std::unique_ptr<system_dns::SystemDnsWriter> dns_writer;  // null: the daemon writes itself
  std::unique_ptr<split_tunnel::RouteManager> route_manager;
};

// Carries a connection's packets, in the daemon itself or in the packet-tunnel extension. One task
// uses it: connects it once, asks it, and stops it, also after a connect that failed or was
// dropped. The rules that it has given the firewall stay; they are the owner's to change.
class TunnelDataPlane {
 public:
  template <class T = void>
  using StartupResult = connection_errors::StartupResult<T>;
  using ConnectionLogState = tunnel_protocol::ConnectionLogState;

  virtual ~TunnelDataPlane() = default;

  // ---- Its life ----

  // Completes when packets flow, and the component's tasks run.
  virtual async::Task<StartupResult<TunnelConnectionInfo>> connect(
      ConnectParameters parameters) = 0;
  virtual async::Task<StartupResult<>> run_connectivity_postcheck() = 0;
  virtual connection_config::ComponentTasks& component_task_map() = 0;
  // Completes when the device and the connection to the edge are gone.
  virtual async::Task<> stop() = 0;

  // ---- Questions. Nothing until it is known. ----

  virtual async::Task<std::optional<vayl_stats::VaylStats>> vayl_stats() = 0;
  virtual std::optional<edge::MetalInfo> metal_info() const = 0;
  virtual std::optional<ip::SocketAddress> connected_peer() const = 0;
  virtual std::optional<ip::Address> current_local_endpoint() const = 0;
  virtual std::optional<std::string> tunnel_name() const = 0;
  virtual std::vector<ip::Network> exclude_addrs() const = 0;

  // ---- Switches. Nothing, or false, when they are not acknowledged. ----

  virtual async::Task<std::optional<ConnectionLogState>> set_connection_log(
      ConnectionLogState state) = 0;
  virtual async::Task<std::optional<bool>> flush_connection_log() = 0;
  virtual async::Task<bool> set_frequent_connection_stats(bool enabled) = 0;
};

}  // namespace tunnel_data_plane
