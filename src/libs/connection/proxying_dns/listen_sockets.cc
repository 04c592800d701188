/*
 * Gives the loopback interface the proxy's two addresses and binds UDP and TCP port 53 on both.
 * The aliases must be there before the sockets are bound. A semaphore with one permit keeps two
 * connections of this process from holding the sockets at once: bind_sockets() waits for the
 * permit and hands it out together with the sockets. If an address is taken, the processes that
 * hold it are looked up for the error.
 */
#include "proxying_dns/listen_sockets.h"

#include <algorithm>

#include "bound_ports/bound_ports.h"
#include "error/try.h"
#include "events/log.h"
#include "network_info/network_info.h"
#include "network_info/own_service.h"
#include "sockets/tcp.h"

namespace proxying_dns {
namespace {

using connection_errors::SocketBindError;
using connection_errors::VaylStartupError;

constexpr auto listen_addresses = std::span(network_info::advertised_dns_targets).first<2>();
constexpr auto permit_wait = std::chrono::seconds(5);

async::Semaphore& dns_bind_semaphore() {
  // Never destroyed, so a permit given back while the process exits still finds its semaphore.
  static auto& semaphore = *new async::Semaphore(1);
  return semaphore;
}

platform::Result<async::UdpSocket> bind_udp_socket(const ip::SocketAddress& local) {
  auto socket = TRY(async::UdpSocket::open(local.address));
  TRY(socket.bind(local));
  return socket;
}

platform::Result<async::TcpSocket> bind_tcp_socket(const ip::SocketAddress& local) {
  // Reusing the address lets a new listener bind while old TCP connections of the port still
  // linger in TIME_WAIT.
  return sockets::TcpSocketBuilder{.bind_address = local, .no_delay = true, .reuse_address = true}
      .create_and_bind();
}

std::expected<BoundSockets, SocketBindError> bind_sockets_inner(async::Semaphore::Permit permit) {
  LOG_DEBUG("Binding UDP and TCP sockets").with("dns_servers", listen_addresses);
  BoundSockets bound{std::move(permit), {}};
  SocketBindError failed{SocketBindError::Addresses};
  // Goes on to the next address after a failed bind, so that the error names each one that is
  // taken. On failure the sockets already bound close, and the permit is released, as the local
  // result goes out of scope.
  for (const ip::Address& address : listen_addresses) {
    ip::SocketAddress local{address, 53};
    if (auto udp = bind_udp_socket(local)) {
      bound.sockets.udp.push_back(std::move(*udp));
    } else {
      LOG_WARN("Unable to bind local UDP socket")
          .with("error", udp.error())
          .with("sockaddr", local);
      failed.addresses.insert(local);
    }

    auto tcp = bind_tcp_socket(local);
    if (!tcp) {
      LOG_WARN("Unable to bind local TCP socket")
          .with("error", tcp.error())
          .with("sockaddr", local);
      failed.addresses.insert(local);
      continue;
    }
    auto listener = std::move(*tcp).listen(1024);
    // A failed listen() ends the attempt at once and carries no addresses, so bind_sockets() looks
    // up no processes for it.
    if (!listener)
      return std::unexpected(SocketBindError{SocketBindError::Io, {}, listener.error()});
    bound.sockets.tcp.push_back(std::move(*listener));
  }
  if (!failed.addresses.empty()) return std::unexpected(std::move(failed));
  return bound;
}

}  // namespace

LocalhostAliases::LocalhostAliases() {
  for (const ip::Address& address : listen_addresses) {
    if (auto set = network_info::set_localhost_alias(address); !set)
      LOG_WARN("Failed to set address to localhost").with("e", set.error()).with("ip", address);
  }
}

LocalhostAliases::~LocalhostAliases() {
  for (const ip::Address& address : listen_addresses) {
    LOG_DEBUG("Reverting localhost alias");
    auto unset = network_info::unset_localhost_alias(address);
    LOG_DEBUG("Reverted localhost alias").with("status", unset ? "Ok" : unset.error().to_text());
  }
}

async::Task<connection_errors::StartupResult<BoundSockets>> bind_sockets() {
  LOG_DEBUG("Acquiring bind semaphore").with("available_permits", dns_bind_semaphore().available());
  // The outer result tells of the timeout, the inner one holds the permit.
  auto permit = co_await async::timeout(permit_wait, dns_bind_semaphore().acquire());
  if (!permit) {
    co_return std::unexpected(VaylStartupError::io(
        {error::IoKind::timed_out, "the DNS proxy of an earlier connection still runs"},
        "Binding sockets"));
  }
  auto bound = bind_sockets_inner(std::move(permit->value()));
  if (bound) co_return std::move(*bound);

  std::optional<bound_ports::ProcessNames> holders;
  if (!bound.error().addresses.empty())
    holders = co_await bound_ports::log_bound_sockets(bound.error().addresses);
  co_return std::unexpected(VaylStartupError::from_socket_bind_error(bound.error(), holders));
}

bool can_listen() {
  LocalhostAliases aliases;
  return std::ranges::all_of(listen_addresses, [](const ip::Address& address) {
    const ip::SocketAddress local{address, 53};
    // Both sockets close again before the next address is tried. No permit is taken, so nothing
    // here waits for an earlier connection.
    return bind_udp_socket(local).has_value() && bind_tcp_socket(local).has_value();
  });
}

}  // namespace proxying_dns
