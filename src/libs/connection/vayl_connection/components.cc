/*
 * Builds the set of components that an operation mode calls for and merges their task errors into
 * one. Construction only creates the objects and picks the tunnel's routing; connecting them is
 * left to the connection that owns the set. Later, one call waits on the tasks of all present
 * components together, and a null component simply takes no part.
 */
#include "vayl_connection/components.h"

#include "async/select.h"
#include "daemon_tunnel/daemon_tunnel.h"
#include "events/log.h"
#include "ne_tunnel/ne_tunnel.h"
#include "settings/queries.h"

namespace vayl_connection {
namespace {

using connection_config::ComponentTasks;
using connection_errors::VaylRuntimeError;

// Programs still hold the addresses that earlier connections have resolved for them.
split_tunnel::TunnelRouting starting_routing(const connection_config::ConnectionConfig& config) {
  // The configured routing is widened by the cached addresses before the tunnel exists, so they
  // are covered from its first moment.
  auto routing = config.split_cache.widen_subnets(config.split_config.configured_tunnel_routing());
  LOG_INFO("Applying cached dynamic split-tunnel addresses to new connection")
      .with("mode", routing)
      .with("retained_address_count", config.split_cache.snapshot().size());
  return routing;
}

std::optional<async::Task<VaylRuntimeError>> next_error_of(ComponentTasks* tasks) {
  // An absent component and one without running tasks look the same to the caller: there is
  // nothing to wait for.
  if (!tasks || tasks->empty()) return std::nullopt;
  return tasks->get_next_error();
}

}  // namespace

Components Components::for_mode(const connection_config::SharedConnectionConfig& config,
                                const registration::Registration& registration) {
  Components parts;
  // The conditions are independent, not alternatives: a mode that has a tunnel and also proxies
  // DNS gets both components.
  if (has_tunnel(config->operation_mode)) {
    parts.routing = starting_routing(*config);
    // Both tunnels sit behind the same interface, so the rest of the connection need not know
    // which one carries the traffic.
    if (config->use_network_extension) {
      parts.tunnel = std::make_unique<ne_tunnel::NeTunnel>(config, registration);
    } else {
      parts.tunnel = std::make_unique<daemon_tunnel::DaemonTunnel>(config, registration);
    }
  }
  if (proxies_dns(config->operation_mode))
    parts.dns = std::make_unique<proxying_dns::ProxyingDns>(config, registration);
  if (config->operation_mode == settings::OperationMode::PostureOnly)
    parts.mtls = std::make_unique<posture_identity::MtlsIdentityProvider>(config->status);
  if (config->operation_mode == settings::OperationMode::VaylProxy)
    parts.proxy = std::make_unique<vayl_proxy::VaylForwardProxy>(config);
  return parts;
}

async::Task<VaylRuntimeError> Components::next_error() {
  auto of_tunnel = next_error_of(tunnel ? &tunnel->component_task_map() : nullptr);
  auto of_dns = next_error_of(dns ? &dns->tasks() : nullptr);
  auto of_mtls = next_error_of(mtls ? &mtls->tasks() : nullptr);
  auto of_proxy = next_error_of(proxy ? &proxy->tasks() : nullptr);
  // With nothing to wait for, the answer has to come at once, or the caller would have no task
  // that could ever wake it.
  if (!of_tunnel && !of_dns && !of_mtls && !of_proxy)
    co_return VaylRuntimeError{VaylRuntimeError::EmptyTaskMap};

  auto ended = [](VaylRuntimeError error) { return error; };
  // The first error to arrive is the result. Task maps are examined anew on each call, so a
  // component that gained tasks since the last call is included.
  co_return co_await async::select_fair(
      async::on(std::move(of_tunnel), ended), async::on(std::move(of_dns), ended),
      async::on(std::move(of_mtls), ended), async::on(std::move(of_proxy), ended));
}

std::string Components::tunnel_mode() const {
  return tunnel ? std::string(routing.to_text()) + " Tunnel" : "No Tunnel";
}

}  // namespace vayl_connection
