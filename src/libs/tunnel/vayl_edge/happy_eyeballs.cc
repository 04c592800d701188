#include "vayl_edge/happy_eyeballs.h"

#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "stats/recorder.h"
#include "vayl_edge/race.h"

namespace vayl_edge {

namespace {

using namespace std::chrono_literals;
using async::Task;
using edge_dialer::Attempt;
using edge_dialer::Dialer;
using edge_dialer::SocketType;
using registration::VaylSocketAddrPair;
using tunnel_protocol::EstablishmentResult;
using Failure = tunnel_protocol::ConnectionEstablishmentError;

struct Connected {
  edge_dialer::EdgeSocket socket;
  ip::SocketAddress local;
  std::optional<edge_dialer::UnarmedTimeout> idle_timeout = {};  // of the keep-alive override
};

// The head start of the one attempt that has the addresses of the connection before.
constexpr auto source_address_hold_back = 50ms;

// ---- An address ----

Task<EstablishmentResult<Connected>> connect_socket(const Dialer* dialer, const Attempt* attempt,
                                                    std::optional<ip::SocketAddress> source) {
  bool is_udp = dialer->socket_type() == SocketType::Udp;
  LOG_DEBUG("Attempting to connect socket")
      .with("socket_type", is_udp ? "udp" : "tcp")
      .with("previous_source_addr", source ? "Some(" + source->to_text() + ")" : "None")
      .with("dst", attempt->peer);

  edge_dialer::SocketPlan plan{attempt->peer, source, attempt->settings.socket_configurator};
  if (is_udp) {
    auto udp = CO_TRY(edge_dialer::connect_udp_socket(plan));
    edge_dialer::set_receive_buffer(udp.socket, attempt->settings.receive_buffer);
    co_return Connected{std::move(udp.socket), udp.local};
  }
  auto chosen = dialer->maybe_keepalive_override(attempt->settings);
  auto tcp = CO_TRY(co_await edge_dialer::connect_tcp_socket(
      plan, chosen ? std::optional(chosen->keepalive) : std::nullopt));
  co_return Connected{std::move(tcp.socket), tcp.local,
                      chosen ? std::optional(chosen->idle_timeout) : std::nullopt};
}

Task<SearchResult> check_address(const Search* search, ip::SocketAddress peer) {
  Attempt attempt = search->attempt;
  attempt.peer = peer;
  auto result = co_await perform_happy_eyeballs_connection(search->dialer, std::move(attempt));
  if (!result)
    LOG_DEBUG("Happy Eyeballs check failed")
        .with("v4", peer.address.is_v6() ? std::nullopt : std::optional(peer))
        .with("v6", peer.address.is_v6() ? std::optional(peer) : std::nullopt)
        .with("err", result.error().to_debug());
  co_return result;
}

// ---- An endpoint ----

// When both addresses fail, the later failure is the endpoint's.
Task<SearchResult> race_endpoint_pair(const Search* search, VaylSocketAddrPair pair) {
  LOG_DEBUG("Attempting Happy Eyeballs to {} / {}", pair.v4, pair.v6);
  stats::StatisticsRecorder::gauge("conn_attempts_current", "happy_eyeballs").increment();
  if (const auto& status = search->attempt.status)
    status->advance_stage(daemon_status::PerformingHappyEyeballs{pair.v4, pair.v6});

  Race<SearchResult> race;
  race.add(check_address(search, pair.v4));
  if (search->attempt.settings.address_family_preference ==
      edge::AddressFamilyPreference::PreferIpv4) {
    auto head_start = get(dynamic_timeouts::TimeoutKind::preferred_ipv4_attempt_delay);
    auto early = co_await async::timeout(head_start, race.next());
    if (early && *early) co_return *std::move(early);
  }
  race.add(check_address(search, pair.v6));
  while (true) {
    auto result = co_await race.next();
    if (result || race.empty()) co_return result;
  }
}

Task<SearchResult> race_endpoint_pair_at(async::Instant start, const Search* search,
                                         VaylSocketAddrPair pair) {
  if (start > async::now()) co_await async::sleep_until(start);
  co_return co_await race_endpoint_pair(search, pair);
}

// ---- A run ----

Task<SearchResult> happy_eyeballs(const Search* search) {
  auto stagger = search->dialer->port_racing(search->attempt.registration->id.is_team());
  auto next = search->endpoints.begin(), end = search->endpoints.end();

  Race<SearchResult> race;
  for (int place = 0; stagger && next != end; ++place) {
    auto offset = std::min(*stagger, async::Duration::max() / (place + 1)) * place;
    race.add(race_endpoint_pair_at(async::after(offset), search, *next++));
  }
  bool all_timed_out = true;
  while (next != end || !race.empty()) {
    if (next != end) race.add(race_endpoint_pair(search, *next++));
    auto result = co_await race.next();
    if (result) co_return result;
    all_timed_out &= result.error().is_timeout();
  }
  co_return std::unexpected(
      Failure{all_timed_out ? Failure::AllChecksTimedOut : Failure::AllChecksFailed});
}

}  // namespace

RetryPolicy retry_policy(connect_attempt::ConnectAttemptStage stage) {
  switch (stage.kind) {
    using enum connect_attempt::ConnectAttemptStage::Kind;
    case FirstRun:
      return {0, 0s};
    case DetectedCaptivePortal:
      return {1, 500ms};
    case CaptivePortalNoLongerDetected:
      return {2, 100ms};
    case NoCaptivePortalDetected:
      break;
  }
  return {1, 1s};
}

Task<SearchResult> perform_happy_eyeballs_connection(const Dialer* dialer, Attempt attempt) {
  ip::SocketAddress peer = attempt.peer;
  if (peer.address.is_unspecified())
    co_return std::unexpected(Failure{Failure::UnspecifiedDestinationIp});

  auto previous_source = attempt.cached ? attempt.cached->local_addr_for_peer(peer) : std::nullopt;
  Connected connected = CO_TRY(co_await connect_socket(dialer, &attempt, previous_source));
  attempt.idle_timeout = connected.idle_timeout;
  bool may_another_have_it = attempt.cached && attempt.cached->last_edge_con.peer.port != 0;
  if (may_another_have_it && connected.local != previous_source) {
    LOG_DEBUG("Holding back a handshake from another address").with("peer", peer);
    co_await async::sleep(source_address_hold_back);
  }

  LOG_TRACE("Start racer {} ---> {}", connected.local, peer);
  auto reached =
      co_await dialer->perform_happy_eyeballs_race(std::move(connected.socket), std::move(attempt));
  co_return Winner{dialer, peer, CO_TRY(std::move(reached))};
}

Task<SearchResult> happy_eyeballs_barebones_with_retry(Search search) {
  const auto& settings = search.attempt.settings;
  SPAN_DEBUG(span, "happy_eyeballs_barebones_with_retry")
      .with("protocol", search.dialer->name())
      .with("pq", settings.post_quantum.use_post_quantum_for_connection);
  RetryPolicy policy = retry_policy(search.stage);
  LOG_DEBUG("Attempting barebones happy eyeballs with retries")
      .with("retries", policy.retries)
      .with("retry_delay", policy.delay)
      .with("stage", search.stage);

  search.attempt.cached =
      settings.connection_id_cache.get(search.attempt.registration->client_public_key);
  for (int retries_left = policy.retries;; --retries_left) {
    auto result = co_await happy_eyeballs(&search);
    if (result) co_return result;
    LOG_ERROR("Happy eyeballs error {}", result.error().to_debug());
    if (search.on_failed_run) search.on_failed_run(search.endpoints);
    if (retries_left == 0) co_return result;
    co_await async::sleep(policy.delay);
  }
}

}  // namespace vayl_edge
