/*
 * Checks the written statistics and how far back a report reaches, the latter by asking a running
 * run_dns_stats() task over its request channel.
 */
#include "proxying_dns/dns_stats.h"

#include "async/spawn.h"
#include "async/testing.h"

namespace proxying_dns {
namespace {

using namespace std::chrono_literals;
using dns_log::DnsResolverOrigin;
using enum dns_log::DnsResponseStatus::Kind;

dns_log::DnsLogEntry entry(dns_log::DnsResponseStatus::Kind status, async::Duration took,
                           DnsResolverOrigin origin = {}) {
  dns_log::DnsLogEntry made;
  made.origin = std::move(origin);
  made.status.kind = status;
  made.duration = took;
  return made;
}

TEST(DnsStats, AreWrittenInAllAndForEachOrigin) {
  DnsStatsAggregator stats;
  EXPECT_EQ(stats.to_text(),
            "Queries: 0, Success: 0.0%, TimedOut: 0.0%, NoRecordsFound: 0.0%, Other Error: 0.0%, "
            "Avg Duration: 0.00ms");
  // Just under a millisecond is cut to 0 ms, and the servers are given out of order to show that
  // they are written sorted.
  stats.add_entry(entry(
      NxDomain, 999'999ns,
      {DnsResolverOrigin::Kind::Default, {ip::Address(10, 0, 0, 2), ip::Address(10, 0, 0, 1)}}));
  // An entry with a default origin counts for the primary one.
  stats.add_entry(entry(NoError, 10ms));
  stats.add_entry(entry(ServFail, 20ms));
  stats.add_entry(entry(Timeout, 30ms));
  // The mean is (0 + 10 + 20 + 30) / 4 = 15 in all and (10 + 20 + 30) / 3 = 20 for the primary
  // origin, which comes first with three queries against one.
  EXPECT_EQ(
      stats.to_text(),
      R"(Queries: 4, Success: 25.0%, TimedOut: 25.0%, NoRecordsFound: 25.0%, Other Error: 25.0%, Avg Duration: 15.00ms
Per origin:
  [primary]    Queries: 3, Success: 33.3%, TimedOut: 33.3%, NoRecordsFound: 0.0%, Other Error: 33.3%, Avg Duration: 20.00ms
  [default]    Queries: 1, Success: 0.0%, TimedOut: 0.0%, NoRecordsFound: 100.0%, Other Error: 0.0%, Avg Duration: 0.00ms
               Fallback Servers: 10.0.0.1, 10.0.0.2)");
}

async::Task<std::uint32_t> ask_total(async::UnboundedSender<DnsStatsRequest> requests) {
  auto [reply, answer] = async::oneshot<vayl_ipc::DnsStats>();
  requests.send(std::move(reply));
  co_return (co_await answer.receive()).value().total;
}

ASYNC_TEST(DnsStats, ReachBackToTheLastRequestButNotFar) {
  async::BroadcastSender<dns_log::DnsLogEntry> log(16);
  auto [requests, received] = async::unbounded_channel<DnsStatsRequest>();
  auto task = async::spawn("stats", run_dns_stats(log.subscribe(), std::move(received)));
  // The first two requests come 7 s apart and each sees the one entry sent since the last. Before
  // the third, 30 s pass without a request, so a report tick has dropped the entry.
  for (auto [pause, counted] : {std::pair{7s, 1u}, {7s, 1u}, {30s, 0u}}) {
    log.send(entry(NoError, 1ms));
    co_await async::sleep(pause);
    EXPECT_EQ(co_await ask_total(requests), counted);
  }
}

}  // namespace
}  // namespace proxying_dns
