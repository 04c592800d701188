/*
 * Lets a plain forward proxy hold a local port, then asks a Vayl proxy to connect on that same
 * port and expects ProxyAddressNotAvailable.
 */
#include "vayl_proxy/vayl_forward_proxy.h"

#include "async/testing.h"
#include "connection_config/test_surroundings.h"
#include "forward_proxy/forward_proxy.h"

namespace vayl_proxy {
namespace {

using connection_errors::VaylStartupError;

// There is no edge here, so an attempt to reach one would fail in another way.
ASYNC_TEST_ON_THREADS(VaylForwardProxy, AsksNoEdgeWhileAnotherProgramHasThePort) {
  // Port 0 lets the system pick a free one; the number is read back into `address` below.
  auto taken = forward_proxy::ForwardProxy::bind({ip::Address(127, 0, 0, 1), 0}).value();
  // Must outlive connect(): once this listener closes, the port is free and the expected error
  // cannot come.
  auto holder = forward_proxy::ForwardProxy::listen(std::move(taken), {}).value();
  auto address = async::local_address(holder.listener.descriptor()).value();

  connection_config::TestSurroundings around;
  auto registration = std::make_shared<registration::Registration>();
  registration->config.tunnel_key_data.tunnel_type = settings::VaylTunnelProtocol::Masque;
  VaylForwardProxy proxy(around.config());
  auto connected = co_await proxy.connect(registration, address.port);
  EXPECT_EQ(connected.error().kind, VaylStartupError::ProxyAddressNotAvailable);
  co_await proxy.stop();
}

}  // namespace
}  // namespace vayl_proxy
