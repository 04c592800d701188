/*
 * Checks the connection at the end of its start and repeats the check with growing random pauses
 * until it passes or the time budget is used up. Before each check and during each pause it also
 * watches the component's tasks, so that a task's startup error ends the wait early. The last
 * failure is translated into a reason, which decides whether the start fails or succeeds without a
 * trace.
 */
#include "connection_config/postcheck.h"

#include <algorithm>

#include "backoff/backoff.h"
#include "connection_config/connection_config.h"
#include "error/try.h"
#include "events/log.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "tls/handshake_error.h"

namespace connection_config {
namespace {

using namespace std::chrono_literals;
using connection_errors::StartupResult;
using connection_errors::VaylStartupError;
using connectivity_check::TraceFailed;
using Reason = daemon_status::ConnectivityCheckFailureReason;

// Pauses that grow, each drawn from half to one and a half times its interval.
class ConnectivityCheckBackoff {
 public:
  // None when the pause would end after the budget.
  std::optional<async::Duration> next() {
    // An interval of 500 ms gives a pause between 250 and 750 ms. The interval itself grows
    // regardless of what was drawn.
    const async::Duration interval = intervals_.next().value();
    const async::Duration delay = backoff::random_between(interval / 2, interval * 3 / 2);
    return elapsed() + delay <= budget_ ? std::optional(delay) : std::nullopt;
  }
  async::Duration elapsed() const { return async::now() - start_; }

 private:
  // Taken at construction, so the time that the checks themselves need counts against the budget
  // as well.
  const async::Instant start_ = async::now();
  // A check timeout of 4 s gives a budget of 10 s. The cap is applied before the multiplication,
  // so a huge timeout cannot overflow it.
  const async::Duration budget_ =
      std::min<async::Duration>(connectivity_check::check_timeout(), 24h) * 5 / 2;
  backoff::Delays intervals_{
      backoff::Exponential{.min_delay = 500ms, .factor = 1.5, .max_delay = 60s}};
};

// Fixes the end of the pause first, so that waiting for a task does not lengthen it. An empty set
// is skipped because get_next_error would return at once.
async::Task<StartupResult<>> pause_unless_one_ends(async::Duration delay, ComponentTasks* tasks) {
  async::Instant end = async::after(delay);
  if (!tasks->empty()) {
    auto ended = co_await async::timeout_at(end, tasks->get_next_error());
    if (auto error = ended ? ended->into_startup_error() : std::nullopt)
      co_return std::unexpected(std::move(*error));
  }
  // Sleeps for the rest of the pause if there was no task, or if one ended with an error that does
  // not fail a start.
  co_await async::sleep_until(end);
  co_return {};
}

}  // namespace

connectivity_check::ConnectivityCheckConfig tunnel_postcheck_config(
    const ConnectionConfig& config) {
  // With non_primary_dns the system does not ask the DNS proxy, as in the mode that has none.
  const bool has_other_resolvers =
      proxies_dns(config.operation_mode) && config.settings->non_primary_dns == true;
  return {config.fixed_ips.anycast_includes, config.fixed_ips.anycast_excludes,
          has_other_resolvers ? settings::OperationMode::TunnelOnly : config.operation_mode};
}

// The order of the tests matters. The first two kinds may come without an error and must return
// before value(), which throws if there is none.
std::optional<Reason> get_inside_tunnel_connectivity_failure_reason(const TraceFailed& failure) {
  if (failure.kind == TraceFailed::NetworkTraceOutsideTunnel) return std::nullopt;
  if (failure.kind == TraceFailed::Dns) return Reason::DNSLookupFailed;
  const http_client::Error* error = failure.error.value().http_error();
  if (!error) {
    LOG_WARN("Connectivity check trace failed to parse response").with("err", failure);
    return std::nullopt;
  }
  // A refused certificate can arrive as a connect error too, so it is looked for first; otherwise
  // it would be reported as HostUnreachable.
  if (const auto* refused = http_client::find_certificate_error(*error))
    return refused->is_of_dates ? Reason::WrongDate : Reason::TLSInterceptionDetected;
  return error->is_connect() ? Reason::HostUnreachable : Reason::Unknown;
}

// `tasks` is used across suspensions, so it must outlive this task. last_failure is kept when a
// later check passes, because the event below reports it.
async::Task<StartupResult<std::optional<edge::TraceResult>>> run_connectivity_postcheck(
    connectivity_check::ConnectivityCheckConfig config, ComponentTasks* tasks, Check check) {
  ConnectivityCheckBackoff backoff;
  std::optional<edge::TraceResult> trace;
  std::optional<TraceFailed> last_failure;
  while (true) {
    CO_TRY(co_await tasks->try_get_error());
    auto checked = co_await check(config);
    if (checked) {
      trace = std::move(*checked);
      break;
    }
    // With a wrong date names do not resolve either, and each round may fail at another check. The
    // date is the cause of all, so that failure is kept.
    const auto reason = last_failure.and_then(get_inside_tunnel_connectivity_failure_reason);
    // After the failures Dns, wrong date and Dns, the wrong date is still the one kept.
    if (reason != Reason::WrongDate) last_failure = std::move(checked.error());
    auto delay = backoff.next();
    if (!delay) {
      LOG_WARN("Connectivity checks failed and timeout exhausted")
          .with("config", config)
          .with("trace_failed", *last_failure)
          .with("elapsed", backoff.elapsed());
      break;
    }
    LOG_WARN("Connectivity checks failed, retrying")
        .with("config", config)
        .with("trace_failed", *last_failure)
        .with("retry_after", *delay);
    CO_TRY(co_await pause_unless_one_ends(*delay, tasks));
  }

  // A pass at the first attempt leaves no failure and sends no event. A pass after failures sends
  // one with cp_result Ok and the reason of the failure before it.
  auto reason = last_failure.and_then(get_inside_tunnel_connectivity_failure_reason);
  if (reason) {
    LOG_INFO_TO("structlog", "")
        .with("event", "ConnPostcheckErrV0")
        .with("cp_result", trace ? "Ok" : "Err")
        .with("cp_error", event_text(*reason))
        .with("cp_duration", backoff.elapsed() / 1ms);
  }
  // last_failure is set whenever there is no trace, since the loop gives up only after a failed
  // check.
  LOG_DEBUG("Trace status: {}", trace ? "Ok(" + record::to_debug(*trace) + ")"
                                      : "Err(" + last_failure->to_debug() + ")");
  // Without a reason the empty trace is returned as a success.
  if (!trace && reason)
    co_return std::unexpected(VaylStartupError{VaylStartupError::FailedConnectivityCheck, *reason});
  co_return trace;
}

}  // namespace connection_config
