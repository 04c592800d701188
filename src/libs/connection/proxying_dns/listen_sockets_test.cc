/*
 * Binds the sockets repeatedly to check the wait for the permit and the release after a failure.
 */
#include "proxying_dns/listen_sockets.h"

#include "async/spawn.h"
#include "async/testing.h"
#include "test_network/test_network.h"

namespace proxying_dns {
namespace {

using namespace std::chrono_literals;
using connection_errors::VaylStartupError;

NETWORK_TEST(ListenSockets, WaitFiveSecondsForThoseOfAnEarlierConnection) {
  LocalhostAliases aliases;
  std::optional earlier = co_await bind_sockets();
  CO_ASSERT(*earlier);

  async::Instant start = async::now();
  auto refused = co_await bind_sockets();
  CO_ASSERT(!refused);
  EXPECT_EQ(refused.error().kind, VaylStartupError::IoError);
  // Exactly permit_wait: the second call gives up on the permit and does not get as far as
  // binding.
  EXPECT_EQ(async::now() - start, 5s);

  auto waiting = async::spawn("next", bind_sockets());
  co_await async::sleep(4s);
  // Frees the permit after 4 s, within the five that the other call waits.
  earlier.reset();
  EXPECT_TRUE((co_await waiting.wait()).value());
}

NETWORK_TEST_ON_THREADS(ListenSockets, AreAllGivenBackWhenOneIsTaken) {
  LocalhostAliases aliases;
  std::optional other = async::TcpListener::bind({ip::Address(127, 0, 2, 3), 53}).value();
  auto refused = co_await bind_sockets();
  CO_ASSERT(!refused);
  EXPECT_EQ(refused.error().kind, VaylStartupError::UdpAddressNotAvailable);

  other.reset();
  // Would time out if the refused call had kept its permit, and fail if it had kept a socket.
  EXPECT_TRUE(co_await bind_sockets());
}

}  // namespace
}  // namespace proxying_dns
