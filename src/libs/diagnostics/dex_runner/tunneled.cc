/*
 * Finds whether the tunnel interface, if there is one now, has a route to an address; without an
 * address the answer is no.
 */
#include "dex_runner/tunneled.h"

#include "async/blocking.h"
#include "network_info/tunnel_interface.h"

namespace dex_runner {

async::Task<bool> dex_test_ip_was_tunneled(std::optional<ip::Address> address) {
  if (!address) co_return false;
  co_return co_await async::blocking([address = *address] {
    auto tunnel = network_info::VaylTunnelInterface::find();
    return tunnel && tunnel->has_route_to_ip(address);
  });
}

}  // namespace dex_runner
