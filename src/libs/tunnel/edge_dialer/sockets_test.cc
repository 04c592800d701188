/*
 * Checks the two ways of connecting to the edge against the loopback address, with real sockets.
 * Configurator stands in for the caller's own and either refuses the socket or accepts it with a
 * keep-alive of 7 probes. The UDP test changes one plan step by step, and so does the TCP test, so
 * their blocks depend on the order in which they stand.
 */
#include "edge_dialer/sockets.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "async/testing.h"

namespace edge_dialer {
namespace {

using namespace std::chrono_literals;
using Failure = tunnel_protocol::ConnectionEstablishmentError;

const ip::Address loopback(127, 0, 0, 1);

struct Configurator : SocketConfigurator {
  explicit Configurator(bool refuses) : refuses(refuses) {}
  std::string to_debug() const override { return "Configurator"; }
  error::IoResult<> configure_socket(int) const override {
    if (refuses) return std::unexpected(error::IoKind::permission_denied);
    return {};
  }
  // The 7 differs from the default of 5 and from the caller's 9 below, so the count alone shows
  // whose setting has won.
  std::optional<TcpKeepaliveConfig> tcp_keepalive() const override { return {{1s, 1s, 7}}; }
  bool refuses;
};

ASYNC_TEST(EdgeSockets, TakeThePreferredSourceIfTheyCan) {
  SocketPlan plan{.destination = {loopback, 9}, .preferred_source = {{{127, 0, 0, 7}, 0}}};
  auto first = connect_udp_socket(plan);
  EXPECT_EQ(first->local.address, ip::Address(127, 0, 0, 7));

  // The first address is still bound by the socket in `first`, and the second is of IPv6 while the
  // destination is of IPv4. Neither can be had, so the system picks the source.
  for (auto unusable : {first->local, ip::SocketAddress{{0, 0, 0, 0, 0, 0, 0, 1}, 5000}}) {
    plan.preferred_source = unusable;
    EXPECT_EQ(connect_udp_socket(plan).value().local.address, loopback);
  }
  // Unlike a source that can't be had, a refusal by the configurator ends the attempt.
  plan.configurator = std::make_shared<Configurator>(true);
  EXPECT_EQ(connect_udp_socket(plan).error().kind, Failure::SocketConfigure);
  co_return;
}

// Asks the system itself for the count, so it sees what has really been set on the socket.
async::Task<int> probes_of(SocketPlan plan, std::optional<TcpKeepaliveConfig> keepalive) {
  auto connected = (co_await connect_tcp_socket(plan, keepalive)).value();
  int probes = 0;
  socklen_t size = sizeof probes;
  getsockopt(connected.socket.descriptor().get(), IPPROTO_TCP, TCP_KEEPCNT, &probes, &size);
  co_return probes;
}

ASYNC_TEST_ON_THREADS(EdgeSockets, KeepAliveAsTheCallerSaysOrElseTheConfigurator) {
  auto listener = async::TcpListener::bind({loopback, 0});
  SocketPlan plan{.destination = *async::local_address(listener->descriptor())};
  EXPECT_EQ(co_await probes_of(plan, std::nullopt), 5);
  plan.configurator = std::make_shared<Configurator>(false);
  EXPECT_EQ(co_await probes_of(plan, std::nullopt), 7);
  EXPECT_EQ(co_await probes_of(plan, TcpKeepaliveConfig{200ms, 2s, 9}), 9);

  // Bound but never listening: the port stays taken, so nobody else can answer there, and
  // connecting to it is refused at once.
  auto deaf = async::TcpSocket::open(loopback);
  CO_ASSERT(deaf->bind({loopback, 0}));
  plan.destination = *async::local_address(deaf->descriptor());
  Failure refused = (co_await connect_tcp_socket(plan, std::nullopt)).error();
  EXPECT_TRUE(refused.to_text().starts_with("Failed to connect to the edge Connection refused"));
  EXPECT_FALSE(refused.is_timeout());
}

}  // namespace
}  // namespace edge_dialer
