#include "connectivity_check/check_trace.h"

#include "async/channel.h"
#include "async/spawn.h"
#include "connectivity_check/dns_checks.h"
#include "connectivity_check/latency.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "record/describe.h"
#include "settings/queries.h"

namespace connectivity_check {
namespace {

// Only the check inside the tunnel has a trace to show.
using Outcome = Checked<std::optional<edge::TraceResult>>;

async::Task<Outcome> check_outside(ConnectivityCheckConfig config) {
  if (config.outside_tunnel_ips.empty()) {
    LOG_INFO("Skipping outside tunnel connectivity checks due to missing IPs");
  } else {
    CO_TRY(co_await outside_tunnel_connectivity(config.outside_tunnel_ips, config.metadata));
  }
  co_return std::nullopt;
}

async::Task<Outcome> check_inside(ConnectivityCheckConfig config) {
  Traced trace = co_await inside_tunnel_connectivity(config.inside_tunnel_ips, config.metadata);
  if (trace) co_return std::move(*trace);
  co_return std::unexpected(TraceFailed{TraceFailed::NetworkTraceInsideTunnel, trace.error()});
}

async::Task<Outcome> without_trace(async::Task<Checked<>> check) {
  CO_TRY(co_await std::move(check));
  co_return std::nullopt;
}

std::vector<async::Task<Outcome>> checks_for(const ConnectivityCheckConfig& config) {
  std::vector<async::Task<Outcome>> checks;
  checks.push_back(check_outside(config));
  checks.push_back(check_inside(config));
  if (proxies_dns(config.operation_mode)) {
    checks.push_back(without_trace(dns_proxy_in_place()));
    checks.push_back(without_trace(dns_proxy_can_resolve()));
  } else {
    checks.push_back(without_trace(check_dns_trace()));
  }
  return checks;
}

async::Task<> spawn_and_flatten(async::Task<Outcome> check, async::UnboundedSender<Outcome> done) {
  auto running = async::spawn("connectivity check", std::move(check));
  auto ended = co_await running.wait();
  if (!ended) LOG_WARN("Spawn connectivity check failed").with("error", ended.error());
  done.send(ended.value_or(std::unexpected(TraceFailed{TraceFailed::NetworkTraceOutsideTunnel})));
}

}  // namespace

std::string ConnectivityCheckConfig::to_debug() const {
  return "ConnectivityCheckConfig { inside_tunnel_ips: " + record::to_debug(inside_tunnel_ips) +
         ", outside_tunnel_ips: " + record::to_debug(outside_tunnel_ips) +
         ", operation_mode: " + operation_mode.to_debug() + ", metadata: " + metadata.to_debug() +
         " }";
}

async::Task<Checked<edge::TraceResult>> check_trace(ConnectivityCheckConfig config) {
  for (const ip::Address& address : config.outside_tunnel_ips)
    async::spawn("latency probe", outside_tunnel_latency({address, 443})).detach();
  auto [done, outcomes] = async::unbounded_channel<Outcome>();
  auto checks = checks_for(config);
  for (auto& check : checks)
    async::spawn("connectivity check's end", spawn_and_flatten(std::move(check), done)).detach();

  SPAN_DEBUG(span, "check_trace").with("config", config);
  std::optional<edge::TraceResult> inside;
  bool has_failed_outside = false;
  for (std::size_t open = checks.size(); open > 0; --open) {
    Outcome outcome = *co_await outcomes.receive();
    if (outcome) {
      if (*outcome) inside = std::move(*outcome);
    } else if (outcome.error().kind == TraceFailed::NetworkTraceOutsideTunnel) {
      has_failed_outside = true;
    } else {
      co_return std::unexpected(std::move(outcome.error()));
    }
  }
  if (has_failed_outside)
    co_return std::unexpected(TraceFailed{TraceFailed::NetworkTraceOutsideTunnel});
  co_return std::move(*inside);
}

}  // namespace connectivity_check
