// The dialers against the test bed's edge, whose QUIC, HTTP and TLS are not ours.

#include <gmock/gmock.h>

#include "async/runtime.h"
#include "async/testing.h"
#include "bed/scenario.h"
#include "h2_tun/dialer.h"
#include "h3_tun/connect_proxy.h"
#include "h3_tun/dialer.h"
#include "json/value.h"
#include "l3forge/udp_packet.h"
#include "masque_testing/device.h"
#include "text/bytes.h"

namespace masque_testing {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

struct Enrolled {
  edge_dialer::Attempt attempt;
  ip::Address address;  // in the tunnel
};

class BedsEdge : public bed::Scenario {
 protected:
  // Enrols first, then runs the story on a runtime of one thread. The story is a plain function
  // pointer, so it can capture nothing that its coroutine might outlive; what it needs comes in as
  // the parameter.
  void run(async::Task<> (*story)(Enrolled)) {
    Enrolled device = enrol();
    mac.inside([&] {
      async::Runtime runtime({.threads = 1});
      runtime.block_on([](auto told) static -> async::Task<> {
        auto end = co_await async::timeout(bed::patience, told.wait());
        // Fails both when patience runs out and when the story itself ends badly.
        EXPECT_TRUE(end && *end);
      }(runtime.spawner().spawn("story", story(device))));
    });
  }

 private:
  Enrolled enrol() {
    auto registration = registration_pinned_to(cert_utils::KeyPair::generate().value());
    std::string request = record::to_json(registration::RegistrationTunnelKeys());
    // Inserted just behind the opening brace, and ending in a comma so that the generated members
    // can follow: {"a":1} becomes {"type":"macos",...,"key":"...","a":1}. This needs an object
    // that has at least one member.
    request.insert(1, R"("type":"macos","tos":"2026-01-01T00:00:00Z","key":")" +
                          registration.client_public_key.to_text() + "\",");
    auto answer = mac.fetch("https://api.quorvane.example/v0/reg",
                            {"--json", request, "--user-agent", "Vayl for macOS", "--header",
                             "Api-Version: 2026-11-05", "--header", "Qz-Client-Version: m-test"});
    // Copied out as a value, because find() gives pointers into the parsed document, a temporary
    // that is gone after this statement.
    const json::Value config =
        *json::Value::parse(answer.value()).value().find("result")->find("config");
    // Takes the place of the key generated above, so that the dialers expect the edge that the API
    // has named.
    registration.server_public_key =
        *config.find("peers")->as_array()->at(0).find("public_key")->as_string();
    return {{.peer = ip::SocketAddress::from_text("192.0.2.40:443").value(),
             .registration = std::make_shared<edge_dialer::EdgeTunnelRegistration>(registration)},
            ip::Address::from_text(
                *config.find("interface")->find("addresses")->find("v4")->as_string())
                .value()};
  }
};

TEST_F(BedsEdge, CarriesAPacketAndItsAnswerOverBothProtocols) {
  run([](Enrolled device) static -> async::Task<> {
    device.attempt.settings.post_quantum = {settings::PostQuantumSupport::Enabled, true};
    auto echo = ip::SocketAddress::from_text("203.0.113.10:7").value();
    auto packet =
        l3forge::build_udp_packet({device.address, 5000}, echo, text::bytes_of("hello"), 64)
            .value();
    // The same packet and settings go over a fresh connection of each protocol, HTTP/3 first.
    for (const auto* dialer : {&h3_tun::dialer(), &h2_tun::dialer()}) {
      auto made = co_await dial(dialer, device.attempt);
      // Prints the reason before value() below trips over the missing connection.
      if (!made) ADD_FAILURE() << made.error().to_text();
      Inlet inlet(*made.value().protocol);
      EXPECT_TRUE(
          co_await send_packets(made->protocol.get(), {std::string(text::characters_of(packet))}));
      // The answer is a whole IP packet, so the text comes only after its IP and UDP headers.
      EXPECT_THAT(co_await inlet.next(), EndsWith("hello"));
      EXPECT_TRUE(made->protocol->metal_info());
      EXPECT_TRUE((co_await made->protocol->stats()).value().tls_info.value().post_quantum_enabled);
    }
  });
}

TEST_F(BedsEdge, AnswersTheReportOfStatistics) {
  run([](Enrolled device) static -> async::Task<> {
    auto published = async::unbounded_channel<vayl_stats::MasqueTunnelStats>();
    // Set before dialing, because the connection is made from this attempt's settings.
    device.attempt.settings.on_masque_stats = [&](auto message) {
      std::ignore = published.sender.send(message.stats);
    };
    auto made = (co_await dial(&h3_tun::dialer(), device.attempt)).value();
    // The story sends no packets of its own, so these bytes come from the connection itself.
    EXPECT_GT((co_await published.receiver.receive()).value().downstream.bytes_recvd, 1200u);
  });
}

TEST_F(BedsEdge, OpensAndRefusesStreamsForTheLocalProxy) {
  run([](Enrolled device) static -> async::Task<> {
    device.attempt.settings.tunnel_usage = edge_dialer::TunnelUsage::L4Proxy;
    auto made = (co_await dial(&h3_tun::dialer(), device.attempt)).value();
    auto proxy = h3_tun::ConnectTcpProxy::over(*made.protocol).value();

    auto stream = (co_await proxy.connect_tcp("site.example:80")).value();
    EXPECT_TRUE(co_await stream->write_all("GET / HTTP/1.0\r\nHost: site.example\r\n\r\n"));
    // The page names the way by which the request came, which proves that it went through the
    // proxy and not around it.
    EXPECT_THAT((co_await stream->read_to_end(10'000)).value(), HasSubstr("Your way here: proxy"));
    // The first host exists but refuses port 1; the second name leads nowhere. The two must stay
    // distinguishable to the caller, and both are tried over the connection that has just carried
    // a good stream.
    for (auto [target, kind] : {std::pair{"site.example:1", error::IoKind::connection_refused},
                                {"nowhere.example:80", error::IoKind::host_unreachable}}) {
      auto refused = co_await proxy.connect_tcp(target);
      // Ends the story here if the stream opened after all, since there would be no error to look
      // at below.
      CO_ASSERT(!refused);
      EXPECT_EQ(std::get<error::IoError>(refused.error()).kind(), kind) << target;
    }
  });
}

}  // namespace
}  // namespace masque_testing
