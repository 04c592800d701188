/*
 * Times one TLS handshake with an address outside the tunnel and reads the kernel's figures for
 * the same TCP connection. The probe first gets its TLS configuration, then connects, then shakes
 * hands, and each failure on the network ends it with a log line and no result. On success the
 * numbers go to the histograms, to the log and to the caller.
 */
#include "connectivity_check/latency.h"

#include "async/blocking.h"
#include "async/tcp.h"
#include "async/time.h"
#include "events/log.h"
#include "platform/socket_options.h"
#include "product/service_addresses.h"
#include "stats/recorder.h"
#include "tls/stream.h"
#include "tls_utilities/tls.h"

namespace connectivity_check {
namespace {

// For the connect and the handshake each, so a probe can wait 60 s in all.
constexpr auto step_timeout = std::chrono::seconds(30);

// Blocks the first time.
const tls::ClientConfig& tls_probe_config() {
  // Built once, even when several threads come at the same time, and never deleted, so the
  // reference holds until the process ends. A fallback to the built-in roots is kept just as long;
  // the platform is not asked again.
  static const auto& config = *new auto([] {
    auto of_platform = tls_utilities::platform_client_config();
    if (of_platform) return std::move(*of_platform);
    LOG_WARN("Failed to build the platform verifier for the TLS probe; using the built-in roots")
        .with("err", of_platform.error());
    return tls_utilities::actually_reasonable_config();
  }());
  return config;
}

void record(std::string_view statistic, std::uint64_t microseconds) {
  stats::StatisticsRecorder::histogram(statistic, "outside_tunnel")
      .record(static_cast<double>(microseconds));
}

LatencyProbeResult report(const ip::SocketAddress& endpoint, int socket,
                          async::Duration handshake) {
  LatencyProbeResult result;
  // The part below a microsecond is cut off: 1.9 becomes 1.
  result.tls_handshake_us = static_cast<std::uint64_t>(handshake / std::chrono::microseconds(1));
  record("tls_handshake_us", result.tls_handshake_us);

  // These stay empty if the query fails. The log line below is written all the same, and the
  // handshake time still counts.
  std::optional<std::uint64_t> retransmitted, sent;
  if (auto info = platform::query_tcp_info(socket)) {
    result.tcp_rtt_us = info->rtt_us;
    retransmitted = info->bytes_retransmitted;
    sent = info->bytes_sent;
    record("tcp_rtt_us", info->rtt_us);
  } else {
    LOG_DEBUG("Failed to query TCP info")
        .with("endpoint", endpoint)
        .with("tcp_info_err", info.error());
  }
  LOG_DEBUG_TO("vayl-connection-stats", "")
      .with("stats_type", "outside_tunnel_stats")
      .with("endpoint", endpoint)
      .with("tls_handshake_us", result.tls_handshake_us)
      .with("tcp_rtt_us", result.tcp_rtt_us)
      .with("tcp_bytes_rexmit", retransmitted)
      .with("tcp_bytes_sent", sent);
  return result;
}

}  // namespace

async::Task<std::optional<LatencyProbeResult>> outside_tunnel_latency(ip::SocketAddress endpoint) {
  // Before the clock starts: reading the roots would make the first probe look like a slow network.
  tls::ClientConfig config = co_await async::blocking([] { return tls_probe_config(); });

  // The outer layer is empty after a timeout, the inner one after a failed connect; both are
  // tested before the stream is used.
  auto tcp = co_await async::timeout(step_timeout, async::TcpStream::connect(endpoint));
  if (!tcp) {
    LOG_DEBUG("Outside-tunnel latency probe TCP connect timed out").with("endpoint", endpoint);
    co_return std::nullopt;
  }
  if (!*tcp) {
    LOG_DEBUG("Outside-tunnel latency probe TCP connect failed")
        .with("endpoint", endpoint)
        .with("err", tcp->error());
    co_return std::nullopt;
  }

  // Read now, because the stream is moved into the TLS stream below. The number is good only while
  // that one keeps the socket open.
  int socket = (*tcp)->descriptor().get();
  // Taken after the connect, so that the time covers the handshake alone.
  async::Instant started = async::now();
  auto stream = co_await async::timeout(
      step_timeout,
      tls::Stream::connect(config, tls::ServerName::from_text(product::edge_probe_host).value(),
                           std::make_unique<async::TcpStream>(std::move(**tcp))));
  if (!stream) {
    LOG_WARN("Outside-tunnel latency probe TLS handshake timed out").with("endpoint", endpoint);
    co_return std::nullopt;
  }
  if (!*stream) {
    LOG_WARN("Outside-tunnel latency probe TLS handshake failed")
        .with("endpoint", endpoint)
        .with("err", stream->error());
    co_return std::nullopt;
  }
  // The time is taken before report runs, so its query and logging are not part of it. The stream
  // still lives in this coroutine, which keeps the socket open for the query.
  co_return report(endpoint, socket, async::now() - started);
}

}  // namespace connectivity_check
