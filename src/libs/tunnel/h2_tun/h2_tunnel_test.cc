#include <gmock/gmock.h>

#include "async/testing.h"
#include "h2_tun/dialer.h"
#include "masque_testing/device.h"
#include "text/bytes.h"

namespace h2_tun {
namespace {

using namespace std::literals;
using namespace masque_testing;
using testing::ElementsAre;
using testing::StartsWith;

ASYNC_TEST(Http2Tunnel, IsAskedForByAPlainConnect) {
  Link link(dialer());
  link.attempt.settings.post_quantum = {settings::PostQuantumSupport::EnabledWithDowngrades, false};
  CO_ASSERT(co_await link.connect() == "connected");
  EXPECT_THAT(link.edge->requests.at(0).fields,
              ElementsAre(":method: CONNECT", ":authority: access.quorvane.example",
                          "qz-connect-proto: qz-connect-ip", StartsWith("qz-client-version: m-2"),
                          "pq-enabled: true"));
}

ASYNC_TEST(Http2Tunnel, TakesNoOtherStatusThan200) {
  for (int status : {204, 301, 403}) {
    Link link(dialer());
    link.edge->answer = [status](auto) { return BareEdge::Answer{status}; };
    EXPECT_THAT(co_await link.connect(), StartsWith("Failed to upgrade connection"));
  }
}

ASYNC_TEST(Http2Tunnel, IsGivenUpWhenTheEdgeHangs) {
  Link link(dialer());
  link.edge->answer = [](auto) { return BareEdge::Answer{0}; };
  EXPECT_EQ(co_await link.connect(), "Happy eyeballs handshake timed out");

  auto never_accepts = async::TcpListener::bind({{127, 0, 0, 1}, 0}).value();
  link.attempt.peer = async::local_address(never_accepts.descriptor()).value();
  EXPECT_EQ(co_await link.connect(), "Happy eyeballs handshake timed out");
}

ASYNC_TEST(Http2Tunnel, PassesOverOtherCapsulesAndFailsAtAnEmptyOne) {
  Link link(dialer());
  link.edge->answer = [](auto) {
    return BareEdge::Answer{.body =
                                "\0\3one"
                                "\2\1?"
                                "\0\x50\0"s +
                                std::string(0x1000, 'x') +
                                "\0\3two"
                                "\0\0"s};
  };
  CO_ASSERT(co_await link.connect() == "connected");
  Inlet at_device(link.tunnel());
  EXPECT_EQ(co_await at_device.next(), "one");
  EXPECT_EQ(co_await at_device.next(), "two");
  EXPECT_EQ(co_await at_device.failure(),
            "Failed to read from the edge socket: read 0 bytes from connection socket");
}

// Gives the tunnel so many packets, as the packet loop does, and returns how many it has taken.
async::Task<int> offer(tunnel_protocol::TunnelProtocol* tunnel, int count, std::string packet) {
  int taken = 0;
  while (count-- > 0) {
    while (!tunnel->has_room()) {
      if (co_await async::timeout(1s, tunnel->flush())) continue;
      ADD_FAILURE() << "whatever else is sent would wait as long";
      co_return taken;
    }
    taken += tunnel->encapsulate(text::bytes_of(packet)).value() ==
             tunnel_protocol::TunnelProtocol::Encapsulated::taken;
  }
  co_return taken;
}

ASYNC_TEST(Http2Tunnel, DropsWhatTheNetworkDoesNotCarryButForSomeSmallPackets) {
  Link link(dialer());
  CO_ASSERT(co_await link.connect() == "connected");
  link.edge->is_stalled = true;
  const std::string upload(1280, 'u'), call(300, 'c');
  const int of_upload = co_await offer(&link.tunnel(), 4000, upload);
  EXPECT_LT(of_upload, 800);
  EXPECT_EQ(co_await offer(&link.tunnel(), 100, call), 64);
  EXPECT_EQ(co_await offer(&link.tunnel(), 100, upload), 0);

  link.edge->is_stalled = false;
  for (int i = 0; i < of_upload; ++i) CO_ASSERT(co_await link.at_edge.next() == upload);
  for (int i = 0; i < 64; ++i) CO_ASSERT(co_await link.at_edge.next() == call);
  EXPECT_EQ(co_await offer(&link.tunnel(), 1, upload), 1);
  EXPECT_EQ(co_await link.at_edge.next(), upload);
}

ASYNC_TEST(Http2Tunnel, EndsItsDriverWellWhenItIsDropped) {
  Link link(dialer());
  CO_ASSERT(co_await link.connect() == "connected");
  link.connection.protocol.reset();
  EXPECT_TRUE((co_await link.connection.driver.wait()).value());
  co_await link.at_edge.failure();
}

TEST(Http2Dialer, KeepsToPort443WhereThereIsOne) {
  auto ports = [](std::uint16_t v4, std::uint16_t v6) {
    registration::VaylSocketAddrPair pair;
    pair.v4.port = v4;
    pair.v6.port = v6;
    return pair;
  };
  EXPECT_THAT(dialer().restrict_endpoints({ports(2408, 2408), ports(500, 443), ports(443, 443)}),
              ElementsAre(ports(500, 443), ports(443, 443)));
  EXPECT_EQ(dialer().restrict_endpoints({ports(2408, 2408), ports(500, 500)}).size(), 2u);
}

TEST(Http2Dialer, ProbesAfterTheIdleTimeoutUnlessThatIsFixed) {
  edge_dialer::TunnelConnectionSettings settings;
  auto given = dialer().maybe_keepalive_override(settings).value();
  EXPECT_EQ(given.keepalive,
            (edge_dialer::TcpKeepaliveConfig{given.idle_timeout.timeout.effective(), 2s, 5}));
  settings.idle_timeout.strategy = edge_dialer::IdleTimeoutUpdateStrategy::Fixed;
  EXPECT_FALSE(dialer().maybe_keepalive_override(settings));
}

}  // namespace
}  // namespace h2_tun
