#include "h3_tun/proxy_task.h"

#include <fmt/format.h>

#include "async/select.h"
#include "async/spawn.h"
#include "events/log.h"
#include "events/span.h"
#include "exolane_vayl_client/error_code.h"

namespace h3_tun {
namespace {

using corvel_async::ConnectionReport;
using Failure = tunnel_protocol::TunnelConnectionError;

constexpr async::Duration keepalive_interval = std::chrono::seconds(1);

void schedule_ping(const corvel_async::H3Controller& controller) {
  LOG_TRACE("Scheduling PING");
  if (!controller.run_on_connection([](corvel::Connection& quic) { quic.send_ack_eliciting(); }))
    LOG_ERROR("Failed to send command to QUIC connection").with("e", "channel closed");
}

async::Task<> report_stats_after(async::Duration delay, std::string scid, ConnectionReport end) {
  co_await async::sleep(delay);
  LOG_DEBUG("Reporting QUIC Stats after timeout")
      .with("scid", scid)
      .with("quic_stats_reporter",
            fmt::format("QuicStatsReporting {{ audit_stats: {}, connection_stats: {}, scid: {} }}",
                        record::to_debug(end.audit_stats), end.connection_stats.to_debug(), scid));
}

tunnel_protocol::Result<> outcome_of(const ConnectionReport& end) {
  if (is_vnet_rejection(end)) {
    LOG_WARN("The server closed the connection; it no longer allows the virtual network");
    return std::unexpected(Failure{Failure::VnetRejected});
  }
  if (end.failure) {
    LOG_ERROR("Stopping MASQUE proxy task with error: {}", end.failure->to_debug());
    return std::unexpected(Failure{Failure::TunDriverStopped});
  }
  LOG_INFO("Stopping MASQUE proxy task without error.");
  return {};
}

}  // namespace

async::Task<tunnel_protocol::Result<>> run_proxy_connection(
    corvel_async::H3Controller controller, async::WatchReceiver<ConnectionReport> report,
    std::string scid, edge_dialer::IdleTimeout idle_timeout) {
  SPAN_INFO(span, "proxy_task").with("scid", scid);
  LOG_INFO("Starting MASQUE proxy task")
      .with("idle_timeout", idle_timeout)
      .with("keepalive_interval", keepalive_interval);
  async::Interval keepalive(keepalive_interval);
  auto has_ended = [](const ConnectionReport& latest) { return latest.ended; };
  while (co_await async::select(async::on(report.wait_for(has_ended), [](auto) { return false; }),
                                async::on(keepalive.tick(), [](auto) { return true; }))) {
    schedule_ping(controller);
  }
  const ConnectionReport end = report.value();
  async::spawn("final QUIC statistics", report_stats_after(idle_timeout.effective(), scid, end))
      .detach();
  co_return outcome_of(end);
}

bool is_vnet_rejection(const ConnectionReport& report) {
  using namespace exolane_vayl_client;
  return report.peer_error && report.peer_error->is_app &&
         error_code_from_transport_code(report.peer_error->error_code) == ErrorCode::VnetRejected;
}

}  // namespace h3_tun
