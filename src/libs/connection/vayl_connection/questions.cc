// Questions that a connection passes on to the component that knows the answer.

#include "vayl_connection/components.h"
#include "vayl_connection/connection.h"

namespace vayl_connection {

using async::Task;
using tunnel_protocol::ConnectionLogState;

// The two questions here test the same pointers by which the methods below choose whom to ask. A
// component that this connection runs without is null.
bool VaylConnection::has_tunnel() const { return parts_->tunnel != nullptr; }
bool VaylConnection::has_dns() const { return parts_->dns != nullptr; }

// A proxy's answer is final: if it has no value, the tunnel is not asked instead.
std::optional<edge::MetalInfo> VaylConnection::metal_info() const {
  return parts_->proxy ? parts_->proxy->metal_info() : tunnel_metal_info();
}

std::optional<ip::SocketAddress> VaylConnection::peer_addr() const {
  if (parts_->proxy) return parts_->proxy->peer_addr();
  return parts_->tunnel ? parts_->tunnel->connected_peer() : std::nullopt;
}

// The coroutine reads parts_ after it has been called, so the connection must live until the task
// is done. For a proxy, the commander sends the question to the session on the tunnel's thread.
Task<std::optional<vayl_stats::VaylStats>> VaylConnection::vayl_stats() {
  if (parts_->tunnel) co_return co_await parts_->tunnel->vayl_stats();
  if (parts_->proxy) co_return co_await parts_->proxy->commander().stats();
  co_return std::nullopt;
}

std::optional<edge::MetalInfo> VaylConnection::tunnel_metal_info() const {
  return parts_->tunnel ? parts_->tunnel->metal_info() : std::nullopt;
}

std::optional<std::string> VaylConnection::tunnel_name() const {
  return parts_->tunnel ? parts_->tunnel->tunnel_name() : std::nullopt;
}

// Tells two cases apart: nullopt means that there is no tunnel, an empty vector that the tunnel
// excludes nothing.
std::optional<std::vector<ip::Network>> VaylConnection::tunnel_exclude_addrs() const {
  return parts_->tunnel ? std::optional(parts_->tunnel->exclude_addrs()) : std::nullopt;
}

std::optional<ip::Address> VaylConnection::tunnel_local_endpoint() const {
  return parts_->tunnel ? parts_->tunnel->current_local_endpoint() : std::nullopt;
}

std::optional<ip::Address> VaylConnection::proxy_local_endpoint() const {
  return parts_->proxy ? parts_->proxy->current_local_endpoint() : std::nullopt;
}

// Without a DNS component the result is a default DnsStats and not nullopt. A caller who needs to
// know the difference has to ask has_dns().
Task<vayl_ipc::DnsStats> VaylConnection::dns_stats() {
  if (parts_->dns) co_return co_await parts_->dns->dns_stats();
  co_return {};
}

// Here nullopt has two meanings: no DNS component, or one that has no default fallbacks to name.
std::optional<std::set<ip::SocketAddress>> VaylConnection::default_fallbacks() const {
  return parts_->dns ? parts_->dns->default_fallbacks() : std::nullopt;
}

Task<std::optional<ConnectionLogState>> VaylConnection::set_connection_log(
    ConnectionLogState state) {
  // The tunnel takes the state as it is. The proxy's commander takes a bool, so a state other than
  // Enabled turns the log off.
  if (parts_->tunnel) co_return co_await parts_->tunnel->set_connection_log(state);
  if (parts_->proxy)
    co_return co_await parts_->proxy->commander().set_connection_log(state ==
                                                                     ConnectionLogState::Enabled);
  co_return std::nullopt;
}

Task<std::optional<bool>> VaylConnection::flush_connection_log() {
  if (parts_->tunnel) co_return co_await parts_->tunnel->flush_connection_log();
  if (parts_->proxy) co_return co_await parts_->proxy->commander().flush_connection_log();
  // Nobody was there to ask, which differs from a component that answers false.
  co_return std::nullopt;
}

Task<bool> VaylConnection::set_frequent_connection_stats(bool enabled) {
  if (parts_->tunnel) co_return co_await parts_->tunnel->set_frequent_connection_stats(enabled);
  if (parts_->proxy)
    co_return co_await parts_->proxy->commander().set_frequent_connection_stats(enabled);
  // Neither component exists, so nothing was changed.
  co_return false;
}

}  // namespace vayl_connection
