/*
 * Checks the statistics in both of their forms, as text for people and as JSON for other
 * processes, by comparing whole outputs. A changed label, field order or rounding therefore fails
 * here. The first two tests go through VaylStats::of, one with nearly everything known and one
 * with nearly nothing. The others cover the short byte counts and the difference between two
 * samples.
 */
#include "vayl_stats/vayl_stats.h"

#include <gtest/gtest.h>

#include <cmath>

#include "edge/location.h"
#include "ip/socket_address.h"
#include "record/outcome.h"
#include "vayl_stats/masque_tunnel_stats.h"

namespace vayl_stats {
namespace {

using namespace std::chrono_literals;

// The parsed endpoint is dereferenced unchecked, so callers must pass a valid address with its
// port. The place is given as "sjc", and the tests expect "SJC".
VaylStats connected(std::string_view endpoint, TunnelConnectionStats connection) {
  return VaylStats::of(*ip::SocketAddress::from_text(endpoint), std::move(connection),
                       edge::MetalInfo::create("sjc", "88f123"));
}

TEST(VaylStats, ShowsWhatIsKnown) {
  VaylStats stats =
      connected("192.0.2.1:4443", {.protocol = TunnelConnectionProtocol::Http3,
                                   .time_since_handshake = 12'999ms,
                                   .bytes_sent = 999,
                                   .bytes_received = 1'500,
                                   .estimated_loss = 0.0F,
                                   .estimated_latency_ms = 23,
                                   .tls_info = TlsInfo{.version = "TLSv1.3",
                                                       .curve = "X25519",
                                                       .cipher = "AES",
                                                       .post_quantum_enabled = true}});
  // Times are cut, not rounded: 12,999 ms shows as 12s. The count 1,500 becomes "1.5k", to which
  // the text adds its "B".
  EXPECT_EQ(stats.to_text(), R"(Tunnel Protocol: MASQUE (HTTPS via UDP)
Endpoints: 192.0.2.1, ::
Time since last handshake: 12s
Sent: 999B; Received: 1.5kB
Estimated latency: 23ms
Estimated loss: 0.00%
TLS Handshake:
	Version: TLSv1.3
	Post-Quantum enabled: true
	Elliptic curve: X25519
	Cipher suite: AES
Colo: SJC (88f123)
)");
  std::string_view json =
      R"({"v4_endpoint":[192,0,2,1],"v6_endpoint":[0,0,0,0,0,0,0,0],"vayl_is_on":true,)"
      R"("time_since_handshake":12,"bytes_sent":999,"bytes_received":1500,)"
      R"("estimated_latency_ms":23,"estimated_loss":0.0,"protocol":"masque",)"
      R"("tls_info":{"version":"TLSv1.3","curve":"X25519","cipher":"AES",)"
      R"("post_quantum_enabled":true,"sni":null},"edge_info":{"colo":"SJC","metal":"88f123"}})";
  EXPECT_EQ(record::to_json(stats), json);
  // Reading the JSON and writing it again must give the same bytes, so no field may be lost on the
  // way.
  EXPECT_EQ(record::rewritten<VaylStats>(json), json);
}

TEST(VaylStats, SaysWhatIsNotKnown) {
  // A loss that is not a number must count as unknown: it ends as -1 in JSON and "Unavailable" in
  // the text.
  VaylStats stats = VaylStats::of(*ip::SocketAddress::from_text("[2001:db8::1:2]:443"),
                                  {.estimated_loss = std::nanf("")}, {});
  EXPECT_EQ(stats.to_text(), R"(Tunnel Protocol: Tunnel is not connected
Endpoints: 0.0.0.0, 2001:db8::1:2
Time since last handshake: Unavailable
Sent: 0B; Received: 0B
Estimated latency: Unavailable
Estimated loss: Unavailable
)");
  // The groups of the address appear as decimal numbers: 0x2001 is 8193 and 0x0db8 is 3512.
  // vayl_is_on is true even though the protocol is none.
  EXPECT_EQ(record::to_json(stats),
            R"({"v4_endpoint":[0,0,0,0],"v6_endpoint":[8193,3512,0,0,0,0,1,2],"vayl_is_on":true,)"
            R"("time_since_handshake":-1,"bytes_sent":0,"bytes_received":0,)"
            R"("estimated_latency_ms":-1,"estimated_loss":-1.0,"protocol":"none",)"
            R"("tls_info":null,"edge_info":null})");
  // A default object has vayl_is_on false, and its text is this one phrase without a line end.
  EXPECT_EQ(VaylStats().to_text(), "Vayl not connected");
}

TEST(SiByteCount, StaysShort) {
  struct Case {
    std::uint64_t count;
    std::string_view text;
  };
  // The largest count, about 18.4 * 10^18, needs the prefix E. Below 1000 there is no decimal
  // place.
  for (auto [count, text] : {Case{999, "999"}, Case{1000, "1.0k"}, Case{1'500'000, "1.5M"},
                             Case{std::numeric_limits<std::uint64_t>::max(), "18.4E"}}) {
    EXPECT_EQ(SiByteCount{count}.to_text(), text);
  }
}

TEST(MasqueTunnelStats, CountFromAnEarlierSample) {
  MasqueTunnelStats earlier{.upstream = {.rtt_us = 10, .packets_sent = 5, .bytes_lost = 9}};
  MasqueTunnelStats now{.upstream = {.rtt_us = 7, .packets_sent = 8, .bytes_lost = 2}};
  // The round-trip time is the current one, 7, not a difference. The packets are 8 - 5 = 3, and
  // the lost bytes, which fell from 9 to 2, give 0 instead of wrapping around.
  EXPECT_EQ(now.diff(earlier), (MasqueTunnelStats{.upstream = {.rtt_us = 7, .packets_sent = 3}}));
}

}  // namespace
}  // namespace vayl_stats
