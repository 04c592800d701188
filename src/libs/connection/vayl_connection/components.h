#pragma once

#include <memory>
#include <vector>

#include "connection_config/connection_config.h"
#include "posture_identity/identity_provider.h"
#include "proxying_dns/proxying_dns.h"
#include "tunnel_data_plane/data_plane.h"
#include "vayl_proxy/vayl_forward_proxy.h"

namespace vayl_connection {

// The components of a connection. Each is null in the modes that do not have it.
struct Components {
  // The registration with which the components were started. They hold it weakly, and other holders
  // replace it by equal copies without a reconnect, so the connection keeps it alive.
  std::shared_ptr<const registration::Registration> registration = nullptr;

  std::unique_ptr<tunnel_data_plane::TunnelDataPlane> tunnel = nullptr;
  split_tunnel::TunnelRouting routing = {};  // of the tunnel
  // The running tunnel's parts for the DNS proxy, until the proxy takes them.
  tunnel_data_plane::TunnelConnectionInfo tunnel_info = {};
  std::unique_ptr<proxying_dns::ProxyingDns> dns = nullptr;
  std::unique_ptr<posture_identity::MtlsIdentityProvider> mtls = nullptr;
  std::unique_ptr<vayl_proxy::VaylForwardProxy> proxy = nullptr;

  static Components for_mode(const connection_config::SharedConnectionConfig& config,
                             const registration::Registration& registration);

  // The error of the first task that ends in a component; at once EmptyTaskMap if none has a task.
  async::Task<connection_errors::VaylRuntimeError> next_error();

  // For logs.
  std::string_view dns_mode() const { return dns ? "DNS Proxy" : "No DNS"; }
  std::string tunnel_mode() const;
};

}  // namespace vayl_connection
