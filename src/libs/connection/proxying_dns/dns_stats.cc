/*
 * Counts DNS log entries by result and averages their durations, in total and for each origin. One
 * loop feeds the entries it receives to two aggregators: one is logged and emptied every two
 * minutes, the other is handed out and emptied on request. The handlers run one at a time inside
 * that loop and share its local state, so none of it needs a lock.
 */
#include "proxying_dns/dns_stats.h"

#include <fmt/format.h>

#include <algorithm>

#include "async/select.h"
#include "async/time.h"
#include "events/log.h"

namespace proxying_dns {
namespace {

using namespace std::chrono_literals;
using dns_log::DnsLogEntry;
using vayl_ipc::DnsStats;

constexpr auto log_period = 120s;
constexpr auto report_window = 10s;

std::uint32_t& counter_of(DnsStats& stats, dns_log::DnsResponseStatus::Kind status) {
  using enum dns_log::DnsResponseStatus::Kind;
  if (status == NoError) return stats.success;
  // In both cases the server answered but had nothing to give, so they share a counter. Kinds
  // without a counter of their own, such as ServFail, end in other_error.
  if (status == NxDomain || status == NoRecords) return stats.no_records_found;
  return status == Timeout ? stats.timed_out : stats.other_error;
}

void count(DnsStats& stats, const DnsLogEntry& entry) {
  ++stats.total;
  ++counter_of(stats, entry.status.kind);
  auto milliseconds = static_cast<double>(entry.duration / 1ms);
  // A running mean, so no sum is kept. The total must already include this entry, or the first one
  // would divide by zero. After 0, 10 and 20 ms the mean is 10, and 30 ms makes it 10 + (30 - 10)
  // / 4 = 15.
  stats.avg_duration_millis += (milliseconds - stats.avg_duration_millis) / stats.total;
}

std::string line_of(const DnsStats& stats) {
  auto percent = [&](std::uint32_t part) { return stats.total ? 100.0 * part / stats.total : 0.0; };
  return fmt::format(
      "Queries: {}, Success: {:.1f}%, TimedOut: {:.1f}%, NoRecordsFound: {:.1f}%, Other Error: "
      "{:.1f}%, Avg Duration: {:.2f}ms",
      stats.total, percent(stats.success), percent(stats.timed_out),
      percent(stats.no_records_found), percent(stats.other_error), stats.avg_duration_millis);
}

std::string listed(std::vector<ip::Address> servers) {
  std::ranges::sort(servers);
  std::string text;
  for (const ip::Address& server : servers) text += (text.empty() ? "" : ", ") + server.to_text();
  return text;
}

}  // namespace

void DnsStatsAggregator::add_entry(const DnsLogEntry& entry) {
  count(per_origin_[entry.origin], entry);
  count(totals_, entry);
}

std::string DnsStatsAggregator::to_text() const {
  std::string text = line_of(totals_);
  if (!per_origin_.empty()) text += "\nPer origin:";
  // A map keeps its own order by origin, so the pairs are copied to be sorted by total.
  std::vector<std::pair<dns_log::DnsResolverOrigin, DnsStats>> origins(per_origin_.begin(),
                                                                       per_origin_.end());
  std::ranges::sort(origins, std::greater(),
                    [](const auto& origin) { return origin.second.total; });
  for (const auto& [origin, stats] : origins) {
    text += fmt::format("\n  {:<12} {}", "[" + origin.to_text() + "]", line_of(stats));
    if (auto servers = origin.fallback_servers())
      text += fmt::format("\n  {:12} Fallback Servers: {}", "", listed(*servers));
  }
  return text;
}

async::Task<> run_dns_stats(async::BroadcastReceiver<DnsLogEntry> entries,
                            async::Receiver<DnsStatsRequest> requests) {
  DnsStatsAggregator for_log, for_report;
  async::Instant last_request = async::now();
  async::Interval log_ticks(log_period, async::MissedTicks::skip);
  async::Interval report_ticks(report_window, async::MissedTicks::skip);
  bool more_entries = true, more_requests = true;

  auto on_entry = [&](std::expected<DnsLogEntry, async::BroadcastGap> entry) {
    // A gap that missed nothing means that the log has ended; a real gap only loses entries, and
    // receiving goes on.
    more_entries = entry || entry.error().missed > 0;
    if (!entry) return;
    for_log.add_entry(*entry);
    for_report.add_entry(*entry);
  };
  auto on_request = [&](std::optional<DnsStatsRequest> reply) {
    more_requests = reply.has_value();
    if (!reply) return;
    reply->send(std::exchange(for_report, {}).totals());
    last_request = async::now();
  };
  auto on_log_tick = [&](async::Instant) {
    LOG_DEBUG_TO("vayl-dns-stats", "{}", for_log);
    for_log = {};
  };
  auto on_report_tick = [&](async::Instant) {
    // After a request at 14 s, a tick at 20 s keeps the figures and one at 30 s drops them.
    if (async::now() - last_request >= report_window) for_report = {};
  };
  while (true) {
    // A finished channel gets no branch, since it would be ready at once each time and keep the
    // loop spinning.
    co_await async::select_fair(
        async::on(more_entries ? std::optional(entries.receive()) : std::nullopt, on_entry),
        async::on(more_requests ? std::optional(requests.receive()) : std::nullopt, on_request),
        async::on(log_ticks.tick(), on_log_tick), async::on(report_ticks.tick(), on_report_tick));
  }
}

}  // namespace proxying_dns
