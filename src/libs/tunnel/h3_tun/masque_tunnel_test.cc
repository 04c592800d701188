#include <gmock/gmock.h>

#include "async/testing.h"
#include "h3_tun/connect_proxy.h"
#include "h3_tun/connection_params.h"
#include "h3_tun/dialer.h"
#include "masque_testing/device.h"
#include "text/bytes.h"

namespace h3_tun {
namespace {

using namespace std::literals;
using namespace masque_testing;
using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;
using Failure = tunnel_protocol::TunnelConnectionError;

ASYNC_TEST(Http3Tunnel, IsAskedForByAnExtendedConnect) {
  Link link(dialer());
  link.attempt.settings.virtual_network.emplace();
  CO_ASSERT(co_await link.connect() == "connected");
  EXPECT_THAT(link.edge->requests.at(0).fields,
              ElementsAre(":method: CONNECT", ":protocol: qz-connect-ip", ":scheme: http",
                          ":authority: access.quorvane.example", ":path: /", "pq-enabled: false",
                          StartsWith("qz-client-version: m-2"),
                          "vnet: 00000000-0000-0000-0000-000000000000"));
}

ASYNC_TEST(Http3Tunnel, TakesEverySuccessAndNothingElse) {
  const std::pair<int, std::string> cases[] = {
      {299, "connected"},
      {300, "Unexpected CONNECT return code: 300 Multiple Choices"},
      {403, "Unexpected CONNECT return code: 403 Forbidden"}};
  for (const auto& [status, outcome] : cases) {
    Link link(dialer());
    link.edge->answer = [&](auto) {
      return BareEdge::Answer{status, {{"qz-vayl-error", "other"}}};
    };
    EXPECT_THAT(co_await link.connect(), EndsWith(outcome));
  }
}

ASYNC_TEST(Http3Tunnel, IsGivenUpWhenTheEdgeOnlyKeepsTheConnectionAlive) {
  Link link(dialer());
  link.edge->answer = [](auto) { return BareEdge::Answer{0}; };
  EXPECT_EQ(co_await link.connect(), "Happy eyeballs handshake timed out");
}

ASYNC_TEST(Http3Tunnel, IsGivenUpAfterFifteenSecondsWithoutAHandshakeWhateverTheIdleTimeout) {
  Link link(dialer());
  auto silent = async::UdpSocket::open(link.attempt.peer.address).value();
  CO_ASSERT(silent.bind({link.attempt.peer.address, 0}));
  link.attempt.peer = *async::local_address(silent.descriptor());
  link.attempt.settings.idle_timeout = link.attempt.settings.idle_timeout.with_duration(50s);
  const async::Instant start = async::now();
  EXPECT_THAT(co_await link.connect(), EndsWith("handshake timeout expired"));
  EXPECT_EQ((async::now() - start) / 1s, 15);
}

ASYNC_TEST(Http3Tunnel, StaysAliveWithoutTrafficAndSaysFarewell) {
  Link link(dialer());
  CO_ASSERT(co_await link.connect() == "connected");
  co_await async::sleep(100s);
  EXPECT_FALSE(link.connection.driver.ended());
  link.connection.protocol.reset();
  co_await link.at_edge.failure();
  EXPECT_EQ(link.edge->farewell, "app 0 ");
}

ASYNC_TEST(Http3Tunnel, EndsForGoodWhenTheEdgeWithdrawsTheVirtualNetwork) {
  Link link(dialer());
  CO_ASSERT(co_await link.connect() == "connected");
  Inlet at_device(link.tunnel());
  link.edge->close(0x56594c01);
  EXPECT_EQ(co_await at_device.failure(), Failure{Failure::VnetRejected}.to_text());
  EXPECT_EQ((co_await link.connection.driver.wait()).value().error().kind, Failure::VnetRejected);
  EXPECT_EQ((co_await link.tunnel().stats()).error().kind, Failure::CommandError);
}

ASYNC_TEST(Http3Tunnel, DropsOnlyThePacketThatIsTooLargeForThePath) {
  Link link(dialer());
  CO_ASSERT(co_await link.connect() == "connected");
  EXPECT_TRUE(co_await send_packets(&link.tunnel(), {std::string(2000, 'x'), "next"}));
  EXPECT_EQ(co_await link.at_edge.next(), "next");
}

ASYNC_TEST(Http3Tunnel, CarriesPacketsOfTheMtuThatIsSet) {
  Link link(dialer());
  link.attempt.settings.fixed_mtu = 1400;
  CO_ASSERT(co_await link.connect() == "connected");
  const std::string packet(1400, 'x');
  EXPECT_TRUE(co_await send_packets(&link.tunnel(), {packet, "next"}));
  EXPECT_EQ(co_await link.at_edge.next(), packet);
}

// The size was perhaps chosen for a path that carries no more; the local proxy fills its packets.
ASYNC_TEST(Http3Tunnel, SendsNoLargerPacketsThanTheMtuThatIsSetNeeds) {
  Link link(dialer());
  edge_dialer::TunnelConnectionSettings& settings = link.attempt.settings;
  settings.fixed_mtu = 1200;
  auto tls = masque::ClientCertificateHook::create(*link.attempt.registration, settings).value();
  auto params = create_connection_params(tls, {}, settings, settings.idle_timeout);
  EXPECT_EQ(params.settings.max_send_udp_payload_size, 1246u);
  co_return;
}

ASYNC_TEST(Http3Tunnel, KnowsThePathMtuOnlyByDiscovery) {
  for (bool discovers : {false, true}) {
    Link link(dialer());
    if (discovers) link.attempt.settings.pmtud.emplace();
    CO_ASSERT(co_await link.connect() == "connected");
    co_await async::sleep(3s);
    EXPECT_EQ(co_await link.tunnel().pmtu(), discovers ? std::optional(1353uz) : std::nullopt);
  }
}

ASYNC_TEST(Http3Tunnel, ReturnsToItsServerOnlyFromTheSameAddress) {
  std::optional<edge_dialer::CachedConnectionId> cached;
  {
    Link first(dialer());
    CO_ASSERT(co_await first.connect() == "connected");
    cached = first.attempt.settings.connection_id_cache.get(
        first.attempt.registration->client_public_key);
    first.connection.protocol.reset();
    co_await async::sleep(1s);
  }
  // The second of these keeps the address from the third.
  Link same(dialer()), other(dialer());
  for (Link* link : {&same, &other}) {
    link->attempt.cached = cached.value();
    CO_ASSERT(co_await link->connect() == "connected");
    EXPECT_EQ(edge_dialer::QzConnectionId::try_from(link->edge->first_dcid) ==
                  (edge_dialer::QzConnectionId{7, 9}),
              link == &same);
  }
}

// ---- The local proxy ----

async::Task<std::string> greeting_of(ConnectTcpProxy proxy, std::string authority) {
  auto stream = co_await proxy.connect_tcp(std::move(authority));
  if (!stream)
    co_return std::visit([](auto& why) { return std::string(why.to_text()); }, stream.error());
  std::string greeting(5, 0);
  (co_await (*stream)->read_exact(text::writable_bytes_of(greeting))).value();
  co_return greeting;
}

ASYNC_TEST(ConnectTcpProxy, OpensStreamsOnAConnectionThatWasMadeForIt) {
  Link for_packets(dialer());
  CO_ASSERT(co_await for_packets.connect() == "connected");
  EXPECT_FALSE(ConnectTcpProxy::over(for_packets.tunnel()));

  Link link(dialer());
  link.attempt.settings.tunnel_usage = edge_dialer::TunnelUsage::L4Proxy;
  link.edge->answer = [](const BareEdge::Request& request) -> BareEdge::Answer {
    if (request.fields[1] == ":authority: odd.example:80") return {204};
    return {.body = "hello"};
  };
  CO_ASSERT(co_await link.connect() == "connected");
  auto proxy = ConnectTcpProxy::over(link.tunnel()).value();

  EXPECT_EQ(co_await greeting_of(proxy, "odd.example:80"),
            "Invalid status code from CONNECT TCP endpoint: 204 No Content proxy_status: None "
            "shutdown_result: Ok(())");
  EXPECT_EQ(co_await greeting_of(proxy, "http://site.example/"),
            "the target is not a host and a port");
  EXPECT_EQ(co_await greeting_of(proxy, "[2001:db8::1]:443"), "hello");
  EXPECT_THAT(link.edge->requests.back().fields,
              ElementsAre(":method: CONNECT", ":authority: [2001:db8::1]:443"));

  std::vector<ConnectTcpProxy::Connected> open;
  do open.push_back(co_await proxy.connect_tcp("site.example:80"));
  while (open.back());
  EXPECT_TRUE(std::holds_alternative<StreamLimitHit>(open.back().error()));
}

TEST(ConnectTcpProxy, NeedsANewConnectionAfterAGoaway) {
  using corvel_h3::Error;
  for (const Error error : {Error::RequestRejected, Error::FrameUnexpected}) {
    EXPECT_FALSE(map_send_request_error(
        http3::SendRequestError::of(corvel_async::H3ConnectionError{error})));
  }
}

TEST(ConnectTcpProxy, TakesTheKindOfARefusalFromTheFirstStatusThatReads) {
  using enum error::IoKind;
  const std::pair<std::vector<std::string>, error::IoKind> cases[] = {
      {{}, other},
      {{"Quorvane-Proxy; error=dns_timeout"}, host_unreachable},
      {{"Quorvane-Proxy; error=connection_refused"}, connection_refused},
      {{"Quorvane-Proxy; error=connection_timeout", "Quorvane-Proxy; error=dns_error"}, other},
      {{"\xff", "(", "Quorvane-Proxy; error=dns_error"}, host_unreachable}};
  for (const auto& [values, kind] : cases) {
    http::HeaderMap headers;
    for (const std::string& value : values) headers.append("proxy-status", value).value();
    EXPECT_EQ(connect_failure_kind(headers), kind) << testing::PrintToString(values);
  }
}

}  // namespace
}  // namespace h3_tun
