#include "actor_dex_tests/dex_event_loop.h"

#include <fmt/format.h>

#include <cstdlib>
#include <random>

#include "dex_runner/secret_headers.h"
#include "error/try.h"
#include "events/log.h"
#include "qz_ntp_client/clock.h"
#include "timing/duration.h"

namespace actor_dex_tests {

using namespace std::chrono_literals;
using api_dex::HttpGet;
using api_dex::HttpGetError;
using async::Task;
using vayl_stats::TunnelConnectionProtocol;

namespace {

constexpr async::Duration shortest_period = 5min;
constexpr std::chrono::milliseconds longest_jitter = 4999ms;

struct Measurement {
  api_dex::DexTestData data;
  bool tunneled = false;
};

std::chrono::milliseconds random_jitter() {
  std::random_device random;
  return std::chrono::milliseconds(
      std::uniform_int_distribution<int>(0, longest_jitter.count())(random));
}

async::Duration period_of(const dex::DexTestDefinition& test) {
  return std::max(shortest_period, timing::duration_of<std::chrono::seconds>(test.interval));
}

const char* skip_reason(const Conditions& conditions) {
  if (conditions.is_suspended) return "SystemSuspended";
  return conditions.is_connected ? nullptr : "DaemonNotConnected";
}

bool is_skipped(const DexTaskArguments& test, const Conditions& conditions) {
  const char* reason = skip_reason(conditions);
  if (!reason) return false;
  if (const char* always = std::getenv("QZ_VAYL_ALWAYS_RUN_DEX")) {
    LOG_INFO_TO("dex", "Unconditionally running DEX tests due to environment variable")
        .with("computed_reason", reason)
        .with("always_run_dex_env_var", always);
    return false;
  }
  LOG_DEBUG_TO("dex", "Skipping DEX test iteration")
      .with("test_id", test.definition.test_id)
      .with("skip_reason", reason)
      .with("period", period_of(test.definition));
  return true;
}

Task<Measurement> run_http_test(DexTaskArguments arguments, DexHandle handle) {
  const auto& test = std::get<dex::HttpTest>(arguments.definition.data);
  dex_runner::CollectHttpParams request{.url = test.host,
                                        .method = test.method,
                                        .request_body = test.request_body,
                                        .include_response_body = test.include_response_body,
                                        .include_response_headers = test.include_response_headers,
                                        .follow_redirects = test.follow_redirects,
                                        .allow_untrusted_certs = test.allow_untrusted_certs};
  if (test.fetch_headers) {
    const uuid::Uuid id = arguments.definition.test_id;
    auto secret = co_await dex_runner::fetch_secret_headers(arguments.session, id);
    if (!secret) {
      LOG_WARN_TO("dex", "Failed to fetch secret headers")
          .with("err", secret.error())
          .with("test_id", id);
      const timing::DateTime now = qz_ntp_client::utc_now();
      co_return Measurement{HttpGet{
          .request = {.url = test.host.to_text(), .method = test.method.to_text()},
          .response = HttpGetError{"Failed to fetch secret headers: " + secret.error().to_text()},
          .time_start = now,
          .time_end = now}};
    }
    request.headers = std::move(secret->headers);
  } else if (test.headers) {
    request.headers = test.headers->headers;
  }
  auto result = co_await handle.runner.run_http_get_test(std::move(request));
  co_return Measurement{std::move(result.test), result.tunneled};
}

Task<error::Result<Measurement>> run_test(DexTaskArguments arguments, DexHandle handle) {
  const auto* traceroute = std::get_if<dex::TracerouteTest>(&arguments.definition.data);
  if (!traceroute) co_return co_await run_http_test(std::move(arguments), std::move(handle));
  auto connected_peer = [conditions = handle.conditions] {
    const auto peer = conditions.value().connected_peer;
    return peer ? std::optional(peer->peer_ip) : std::nullopt;
  };
  auto result = CO_TRY(co_await handle.runner.run_traceroute_test(
      std::string(traceroute->host.reveal()), std::move(connected_peer)));
  co_return Measurement{std::move(result.traceroute), result.tunneled};
}

bool has_failed(const api_dex::DexTestData& data) {
  if (const auto* http = std::get_if<HttpGet>(&data))
    return std::holds_alternative<HttpGetError>(http->response);
  return std::get<api_dex::Traceroute>(data).status !=
         speedtracer::TracerouteStatus::DestinationReached;
}

api_dex::DexTest record_of(Measurement measured, const DexTaskArguments& arguments,
                           const std::optional<ConnectedPeer>& peer) {
  api_dex::DexTest test{.test_id = arguments.definition.test_id,
                        .data = std::move(measured.data),
                        .tunnel = measured.tunneled,
                        .timestamp = qz_ntp_client::utc_now()};
  if (peer) {
    test.tunnel_type = peer->tunnel_type;
    test.vayl_colo = peer->colo_name;
    test.vayl_metal = peer->metal_hostname;
    test.data_plane = peer->data_plane;
  } else {
    test.tunnel_type = arguments.reg_tunnel_type == settings::VaylTunnelProtocol::Wireguard
                           ? TunnelConnectionProtocol::Wireguard
                           : TunnelConnectionProtocol::Http3;
  }
  return test;
}

Task<> run_and_submit(DexTaskArguments arguments, DexHandle handle) {
  const uuid::Uuid id = arguments.definition.test_id;
  auto measured = co_await run_test(arguments, handle);
  if (!measured) {
    LOG_WARN_TO("dex", "Failed to run DEX test").with("err", measured.error()).with("test_id", id);
    co_return;
  }
  if (has_failed(measured->data)) {
    LOG_WARN_TO("dex", "DEX test result indicates failure. Continuing to report results upstream.")
        .with("test_id", id);
  }
  handle.results.send(
      {.test = record_of(*std::move(measured), arguments, handle.conditions.value().connected_peer),
       .session = std::move(arguments.session)});
}

}  // namespace

std::string DexTaskArguments::to_debug() const {
  return fmt::format("DexTaskArguments {{ test_id: {}, interval: {}, offset: {} }}",
                     definition.test_id.to_text(), timing::duration_text(period_of(definition)),
                     timing::duration_text(offset));
}

Task<> dex_event_loop(DexTaskArguments arguments, DexHandle handle) {
  const async::Duration period = period_of(arguments.definition);
  const async::Duration delay = arguments.offset + random_jitter();
  co_await async::sleep(delay);
  while (true) {
    while (is_skipped(arguments, handle.conditions.value())) {
      std::ignore = co_await async::timeout(
          period,
          handle.conditions.wait_for([](const Conditions& now) { return !skip_reason(now); }));
      co_await async::sleep(delay);  // or all tests would begin in the moment that connects
    }
    // A run that outlasts the period is followed by the next one at once, and delays those after
    // it.
    const async::Instant next = async::after(period);
    co_await run_and_submit(arguments, handle);
    co_await async::sleep_until(next);
  }
}

}  // namespace actor_dex_tests
