/*
 * Runs an ICMP traceroute and gathers its hops, their names and whether the destination lies
 * behind the tunnel into one record. collect_trace_with() resolves the host, hands the probing to
 * a blocking thread, sums up the results hop by hop and then looks up the names of all hops at
 * once. run_traceroute_test() builds on it: when the first trace turns out to be tunneled, it runs
 * a second one to the connected peer and attaches that as the prelude. Failures of this second
 * part are logged and leave the first result valid.
 */
#include "dex_runner/collect_traceroute.h"

#include "async/blocking.h"
#include "async/cancellation.h"
#include "async/task_set.h"
#include "async/time.h"
#include "dex_runner/tunneled.h"
#include "error/try.h"
#include "events/log.h"
#include "product/version.h"
#include "qz_ntp_client/clock.h"
#include "record/describe.h"
#include "speedtracer/trace_probe.h"

namespace dex_runner {

using api_dex::TraceHop;
using speedtracer::TraceProbe;
using speedtracer::TraceResult;

DESCRIBE_RECORD(TracerouteWrapper) {
  record.field("traceroute", traceroute);
  record.field("tunneled", tunneled);
}

namespace {

constexpr std::uint16_t most_hops = 30;
constexpr std::uint16_t probe_size = 72;
// With the default of three probes a hop, a path that stays silent takes up to 30 * 3 = 90 probes,
// so about 90 seconds unless a limit or a skip ends it sooner.
constexpr std::chrono::seconds longest_reply{1};

struct Probed {
  TraceProbe probe;
  std::chrono::nanoseconds elapsed;
};

// Drops the fraction: 12.9 ms becomes 12, and a reply after 900 microseconds counts as 0.
std::uint64_t whole_millis(std::chrono::nanoseconds duration) {
  return static_cast<std::uint64_t>(
      std::chrono::duration_cast<std::chrono::milliseconds>(duration).count());
}

// Blocks for up to a second a probe.
error::Result<Probed> probe_path(const ip::Address& destination, const TraceOptions& options,
                                 const async::CancellationToken& dropped) {
  auto probe = TRY(
      TraceProbe::open(destination, most_hops, longest_reply, options.probes_per_hop, probe_size));
  auto start = std::chrono::steady_clock::now();
  auto elapsed = [start] { return std::chrono::steady_clock::now() - start; };
  // The count is only an upper bound; a null result from probe_next() ends the trace earlier. The
  // time limit is checked before a probe and not during it, so with a limit of 2.5 s and silent
  // hops, probes start at 0, 1 and 2 s and the trace ends at about 3 s.
  for (int left = most_hops * options.probes_per_hop; left > 0; --left) {
    if (dropped.is_cancelled()) break;
    if (options.probe_time_limit && elapsed() >= *options.probe_time_limit) break;
    const TraceResult* result = probe.probe_next();
    if (!result) break;
    // One failed probe discards the hops found so far, unlike cancellation and the time limit,
    // which keep them.
    if (auto* failed = std::get_if<speedtracer::Failed>(result)) {
      return std::unexpected(failed->message);
    }
    if (options.silent_hop_skip) probe.skip_silent_hop(*options.silent_hop_skip);
  }
  return Probed{std::move(probe), elapsed()};
}

TraceHop summary_of(const std::vector<TraceResult>& results, std::size_t ttl) {
  TraceHop hop{.path_id = 1, .ttl = static_cast<std::uint16_t>(ttl), .sent = results.size()};
  // Both kinds of answer set the address, so the last one to answer gives the hop its ip. Only
  // replies count as received: one reply, one ICMP error and one silent probe give sent 3, rcvd 1
  // and one entry in errors.
  for (const TraceResult& result : results) {
    if (auto* reply = std::get_if<speedtracer::Reply>(&result)) {
      hop.rtts.push_back(whole_millis(reply->rtt));
      hop.ip = reply->from;
    } else if (auto* unreachable = std::get_if<speedtracer::IcmpError>(&result)) {
      hop.errors.push_back(unreachable->kind);
      hop.ip = unreachable->from;
    }
  }
  hop.rcvd = hop.rtts.size();
  // The address stands in as the name until with_names() finds a better one. A hop that never
  // answered has neither.
  if (hop.ip) hop.name = hop.ip->to_text();
  return hop;
}

struct HopName {
  std::size_t hop;
  std::string name;
};

// Carries the hop's index along, because lookups finish in any order.
async::Task<std::optional<HopName>> look_up(dns_resolver::Resolver resolver, std::size_t hop,
                                            ip::Address address) {
  auto names = co_await resolver.reverse_lookup(address);
  if (!names) co_return std::nullopt;
  co_return HopName{hop, names->front().to_text()};
}

// Replaces addresses by the names that are found in time.
async::Task<std::vector<TraceHop>> with_names(std::vector<TraceHop> hops,
                                              dns_resolver::Resolver resolver,
                                              std::optional<std::chrono::nanoseconds> limit) {
  async::TaskSet<std::optional<HopName>> lookups;
  for (std::size_t i = 0; i < hops.size(); ++i) {
    if (hops[i].ip) lookups.spawn("hop name", look_up(resolver, i, *hops[i].ip));
  }
  // Fixed once before the loop, so that all lookups share the limit; computed inside it, each wait
  // would start a new one.
  async::Instant end = limit ? async::after(*limit) : async::never;
  while (!lookups.empty()) {
    auto ended = co_await async::timeout_at(end, lookups.next());
    if (!ended) break;
    // The outer check is for the lookup's task, the inner one for the name. If either is absent,
    // the hop keeps its address as its name.
    if (ended->outcome && *ended->outcome)
      hops[(*ended->outcome)->hop].name = (*ended->outcome)->name;
  }
  co_return hops;
}

}  // namespace

async::Task<error::Result<TracerouteWrapper>> collect_trace_with(std::string host,
                                                                 TraceOptions options,
                                                                 host_lookup::Resolvers resolvers) {
  // The start time is taken before the name is resolved, while the duration further down covers
  // the probing alone.
  api_dex::Traceroute trace{.size = probe_size,
                            .dst_name = host,
                            .protocol = api_dex::Protocol::Icmp,
                            .version = std::string(product::version),
                            .time_start = qz_ntp_client::utc_now()};
  auto addresses = co_await host_lookup::lookup(host, resolvers);
  if (!addresses) {
    co_return std::unexpected("Failed to resolve the destination IP: " +
                              addresses.error().to_text());
  }
  trace.dst_ip = addresses->front();

  // The thread that probes cannot be interrupted, so it looks at this between two probes.
  async::CancelGuard guard{async::CancellationToken()};
  // The lambda holds copies of the destination, the options and the token, since its thread may
  // still be in a probe when this coroutine and its guard are gone.
  auto [probe, elapsed] = CO_TRY(
      co_await async::blocking([destination = *trace.dst_ip, options, dropped = guard.token()] {
        return probe_path(destination, options, dropped);
      }));
  trace.status = probe.status();
  trace.time_end = qz_ntp_client::utc_now();
  trace.duration = trace.timestamp = static_cast<std::int64_t>(whole_millis(elapsed));

  std::vector<TraceHop> hops;
  // The size is read before the new hop is added, so the first hop gets ttl 1.
  for (const auto& results : probe.hops()) hops.push_back(summary_of(results, hops.size() + 1));
  // Both ends of the path must be read before the hops are moved into with_names().
  trace.src_ip = hops.front().ip;
  trace.max_ttl = hops.back().ttl;
  trace.hops = co_await with_names(std::move(hops), resolvers.first, options.lookup_time_limit);
  bool tunneled = co_await dex_test_ip_was_tunneled(trace.dst_ip);
  co_return TracerouteWrapper{.traceroute = std::move(trace), .tunneled = tunneled};
}

async::Task<error::Result<TracerouteWrapper>> run_traceroute_test(
    std::string host, std::function<std::optional<ip::Address>()> connected_peer) {
  auto result = CO_TRY(co_await collect_trace_with(std::move(host), {}));
  if (!result.tunneled) co_return result;

  // Asked only now, after the trace, and not at all for a destination outside the tunnel.
  auto peer = connected_peer();
  if (!peer) {
    LOG_ERROR_TO("dex", "DEX test reported as tunneled but no connected peer found");
    co_return result;
  }
  auto to_edge = co_await collect_trace_with(peer->to_text(), {});
  if (!to_edge) {
    LOG_ERROR_TO("dex", "Failed to run eyeball-to-edge traceroute")
        .with("err", to_edge.error())
        .with("peer_string", *peer);
    co_return result;
  }
  result.traceroute.prelude_context = api_dex::PreludeContext::from(std::move(to_edge->traceroute));
  co_return result;
}

}  // namespace dex_runner
