/*
 * Makes the hook that prepares a socket of the proxy for the server it is about to ask. Servers
 * that the current network has beside the tunnel get their socket bound to an interface; the
 * others are left to the routes. The network is read at each call, so one hook serves through
 * changes of network.
 */
#include "proxying_dns/resolver_sockets.h"

#include "error/try.h"
#include "platform/socket_options.h"
#include "routing/routes.h"
#include "split_tunnel/active_config.h"

namespace proxying_dns {

dns_resolver::ConnectionSettings::Protect resolver_sockets(
    std::string tunnel, async::WatchReceiver<network_info::NetworkInfo> network) {
  return [tunnel = std::move(tunnel), network = std::move(network)](
             int socket, const ip::SocketAddress& server) -> platform::Result<> {
    const ip::Address& address = server.address;
    // The scope of a link-local address names its interface already.
    if (address.is_link_local()) return {};
    const bool is_beside_tunnel = network.read([&](const network_info::NetworkInfo& current) {
      return !split_tunnel::resolvers_beside_tunnel({{address}}, current).empty();
    });
    if (!is_beside_tunnel) return {};
    auto interface = TRY(routing::interface_beside(tunnel, routing::Prefix::host(address.bytes())));
    // Without an interface the socket stays unbound; a failed look-up has already been returned by
    // TRY.
    return interface ? platform::bind_to_interface(socket, *interface) : platform::Result<>();
  };
}

}  // namespace proxying_dns
