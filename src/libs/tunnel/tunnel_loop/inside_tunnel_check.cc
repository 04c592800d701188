/*
 * Judges whether the tunnel carries traffic by running the configured trace request as a task of
 * its own under a time limit.
 */
#include "tunnel_loop/inside_tunnel_check.h"

#include "async/time.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "events/log.h"

namespace tunnel_loop {

namespace {

using Failure = tunnel_protocol::TunnelConnectionError;

async::Task<tunnel_protocol::Result<>> judge(async::Task<TraceOutcome> check,
                                             async::Duration limit) {
  // Two results are nested here: the outer one is empty when the limit passed, the inner one tells
  // how the trace itself went.
  auto outcome = co_await async::timeout(limit, std::move(check));
  if (!outcome) {
    LOG_WARN("Inside-tunnel check timed out").with("timeout", limit);
  } else if (*outcome) {
    LOG_DEBUG("Inside-tunnel check trace succeeded").with("trace", **outcome);
    co_return {};
  } else if (outcome->error().was_answered) {
    LOG_WARN("Inside-tunnel check trace failed to parse response")
        .with("error", outcome->error().text);
    // An answer that cannot be parsed still came through the tunnel, so it counts as a pass.
    co_return {};
  }
  // Reached after a timeout and after a request that got no answer.
  co_return std::unexpected(Failure{Failure::InsideTunnelCheckFailed});
}

}  // namespace

async::TaskHandle<tunnel_protocol::Result<>> InsideTunnelCheckConfig::spawn_check(
    std::vector<ip::Address> check_addrs) const {
  auto limit = dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::connectivity_check_trace);
  return async::spawn("inside-tunnel check", judge(check(std::move(check_addrs)), limit));
}

}  // namespace tunnel_loop
