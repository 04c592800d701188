/*
 * Runs check_trace on a simulated Mac and network, and asserts which check the result names when
 * one or several of them fail. The fixture passes the mode and the addresses outside; a call on
 * bed changes how the network behaves for the checks after it.
 */
#include "connectivity_check/check_trace.h"

#include <gmock/gmock.h>

#include "bed/scenario.h"
#include "connectivity_check/latency.h"
#include "product/service_addresses.h"

namespace connectivity_check {
namespace {

using settings::OperationMode;

// Without a tunnel, both hosts are reached directly.
class Checks : public bed::Scenario {
 protected:
  Checked<edge::TraceResult> check(OperationMode mode, std::vector<ip::Address> outside = {}) {
    return mac.block_on(check_trace({{product::connectivity_check_address}, outside, mode}));
  }
};

TEST_F(Checks, PassOnAWorkingNetwork) {
  auto trace = check(OperationMode::TunnelOnly, {product::anycast_excludes[1]});
  ASSERT_TRUE(trace) << trace.error().to_debug();
  EXPECT_EQ(trace->ip, ip::Address(192, 168, 1, 2));
  // One request is for the trace inside and one for the address outside. The latency probe stops
  // after its TLS handshake and so adds none.
  EXPECT_EQ(bed.requests("trace").size(), 2u);

  auto latency = mac.block_on(outside_tunnel_latency({product::anycast_excludes[1], 443}));
  ASSERT_TRUE(latency);
  EXPECT_GT(latency->tls_handshake_us, 0u);
  EXPECT_TRUE(latency->tcp_rtt_us);
}

TEST_F(Checks, TellWhichHasFailed) {
  // The address that the test above reads back as trace->ip, given here as the one outside.
  const ip::Address refusing(192, 168, 1, 2);
  EXPECT_EQ(check(OperationMode::TunnelOnly, {refusing}).error().kind,
            TraceFailed::NetworkTraceOutsideTunnel);
  EXPECT_EQ(check(OperationMode::Vayl).error().kind, TraceFailed::Dns);  // there is no proxy

  bed({"certificates", "untrusted"});
  TraceFailed intercepted = check(OperationMode::TunnelOnly).error();
  ASSERT_EQ(intercepted.kind, TraceFailed::NetworkTraceInsideTunnel);
  EXPECT_TRUE(http_client::find_certificate_error(*intercepted.error->http_error()));
}

// A failure outside fails no start.
TEST_F(Checks, DoNotHideADeadTunnelBehindAQuickFailureOutside) {
  const ip::Address refusing(192, 168, 1, 2);
  bed({"certificates", "untrusted"});
  // Both traces fail here, and the one inside has to be told.
  EXPECT_EQ(check(OperationMode::TunnelOnly, {refusing}).error().kind,
            TraceFailed::NetworkTraceInsideTunnel);
}

TEST_F(Checks, JudgeThePageAndNotTheStatus) {
  // The body of a 503 still reaches the parser; were the status judged, the text would start with
  // HttpClientError inside the brackets.
  bed({"script", "trace", "503"});
  EXPECT_THAT(check(OperationMode::TunnelOnly).error().to_debug(),
              testing::StartsWith("NetworkTraceInsideTunnel(ParseError("));
}

}  // namespace
}  // namespace connectivity_check
