/*
 * Decides how the DNS proxy reaches its upstream. dns_upstream_kind picks the protocol from the
 * operation mode and the gateway; from_mode then turns it into endpoints inside or outside the
 * tunnel. Outside, every given resolver is listed unless an override replaces them; inside, only
 * the first one is.
 */
#include "connection_config/resolver_split.h"

#include "events/log.h"
#include "settings/global_configuration.h"

namespace connection_config {
namespace {

using firewall::Protocol;
using settings::OperationMode;

constexpr std::uint16_t plain_port = 53, https_port = 443, tls_port = 853;

// The switch has no default, so that a compiler can warn about a mode that is not handled. The
// modes listed last have no DNS.
std::optional<DnsUpstreamKind> kind_of(OperationMode mode) {
  switch (mode.kind()) {
    case OperationMode::DnsOverHttps:
    case OperationMode::VaylWithDnsOverHttps:
      return DnsUpstreamKind::DnsOverHttps;
    case OperationMode::DnsOverTls:
    case OperationMode::VaylWithDnsOverTls:
      return DnsUpstreamKind::DnsOverTls;
    case OperationMode::Vayl:
      return DnsUpstreamKind::DnsOverVayl;
    case OperationMode::VaylProxy:
    case OperationMode::PostureOnly:
    case OperationMode::TunnelOnly:
      break;
  }
  return std::nullopt;
}

DnsResolverSplitConfig outside(const std::vector<ip::Address>& addresses,
                               std::initializer_list<std::uint16_t> ports) {
  DnsResolverSplitConfig split{false, {}, {Protocol::Tcp}};
  for (const ip::Address& address : addresses) {
    for (std::uint16_t port : ports) split.endpoints.push_back({address, port});
  }
  return split;
}

}  // namespace

std::optional<DnsUpstreamKind> dns_upstream_kind(const settings::GlobalConfiguration& settings) {
  auto kind = kind_of(settings.operation_mode);
  if (!settings.gateway_id) return kind;
  // The gateway overrides the mode's own protocol, so DnsOverTls becomes DnsOverHttps too.
  if (kind) return DnsUpstreamKind::DnsOverHttps;
  LOG_WARN(
      "Configuration warning: Configured operation mode {} doesn't have DNS specified, but gateway "
      "id {} is present. The DNS resolver will not be used.",
      settings.operation_mode, *settings.gateway_id);
  return std::nullopt;
}

// The first two kinds are settled before the override and doh_outside_tunnel are looked at, so
// these affect HTTPS only. at(0) throws if `resolvers` is empty.
DnsResolverSplitConfig DnsResolverSplitConfig::from_mode(DnsUpstreamKind kind, bool has_tunnel,
                                                         const std::vector<ip::Address>& resolvers,
                                                         std::optional<ip::Address> override_ip,
                                                         bool doh_outside_tunnel) {
  if (kind == DnsUpstreamKind::DnsOverTls) return outside(resolvers, {tls_port, https_port});
  if (kind == DnsUpstreamKind::DnsOverVayl)
    return {true, {{resolvers.at(0), plain_port}}, {Protocol::Tcp, Protocol::Udp}};

  if (doh_outside_tunnel && override_ip) {
    LOG_INFO("Forcing DoH connection outside the tunnel with an overridden IP")
        .with("override_ip", *override_ip);
    // The override takes the place of all resolvers, which leaves a single endpoint.
    return outside({*override_ip}, {https_port});
  }
  if (doh_outside_tunnel) {
    LOG_INFO("Forcing DoH connection outside the tunnel");
    return outside(resolvers, {https_port});
  }
  // Without a tunnel the connection goes outside even if doh_outside_tunnel is not set, so the
  // override can be used here as well.
  if (override_ip && !has_tunnel) {
    LOG_INFO("Using Override IP for DoH endpoint because there is no tunnel")
        .with("override_ip", *override_ip);
    return outside({*override_ip}, {https_port});
  }
  if (!has_tunnel) return outside(resolvers, {https_port});
  if (override_ip) {
    LOG_WARN("Override IP provided but DoH configured inside tunnel. Ignoring override")
        .with("override_ip", *override_ip);
  } else {
    LOG_INFO("Putting DoH connection inside the tunnel");
  }
  return {true, {{resolvers.at(0), https_port}}, {Protocol::Tcp}};
}

// Addresses can repeat: over TLS each resolver has two endpoints and so appears twice.
std::vector<ip::Address> DnsResolverSplitConfig::ips() const {
  std::vector<ip::Address> addresses;
  for (const ip::SocketAddress& endpoint : endpoints) addresses.push_back(endpoint.address);
  return addresses;
}

}  // namespace connection_config
