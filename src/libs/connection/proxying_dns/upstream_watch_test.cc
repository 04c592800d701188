/*
 * Plays an upstream by sending log entries to watch_upstream() and counts how often it asks for a
 * check. Each entry is followed by one from the cache, which must neither calm nor alarm the
 * watch. A second test asks resolves_names() about fake servers that answer, fail or are absent.
 */
#include "proxying_dns/upstream_watch.h"

#include "async/spawn.h"
#include "async/testing.h"
#include "dns_testing/servers.h"

namespace proxying_dns {
namespace {

using namespace std::chrono_literals;
using dns_log::DnsLogEntry;
using enum dns_log::DnsResponseStatus::Kind;

struct Upstream {
  async::Task<bool> check() {
    ++checks;
    co_return is_to_blame;
  }

  // A query every five seconds.
  async::Task<> ask_for(async::Duration time, dns_log::DnsResponseStatus::Kind status) {
    for (async::Instant end = async::after(time); async::now() < end;) {
      co_await async::sleep(5s);
      DnsLogEntry entry;
      entry.status.kind = status;
      entry.duration = status == NoError ? 20ms : failure_takes;
      log.send(entry);
      log.send(from_cache);
    }
    // Gives the watch a turn to handle the last entry before the test looks at the count.
    co_await async::sleep(1ms);
  }

  async::BroadcastSender<DnsLogEntry> log{16};
  const DnsLogEntry from_cache = {.duration = 20ms, .from_memory = true};  // on a busy Mac
  async::Duration failure_takes = 5s;
  bool is_to_blame = false;
  int checks = 0;
};

ASYNC_TEST(UpstreamWatch, LooksAtTheNetworkOnlyWhileTheUpstreamIsSilent) {
  Upstream upstream;
  auto watch = async::spawn(
      "watch", watch_upstream(upstream.log.subscribe(), [&] { return upstream.check(); }));
  co_await upstream.ask_for(1h, NoError);
  co_await upstream.ask_for(5s, Timeout);
  co_await upstream.ask_for(5s, NxDomain);
  EXPECT_EQ(upstream.checks, 0);

  // The first failure comes at 5 s and took 5 s, so the check is due at 10 s, just when the second
  // one arrives.
  co_await upstream.ask_for(10s, ServFail);
  EXPECT_EQ(upstream.checks, 1);
  // The hour brings 720 failures; the growing pauses keep the checks below 15.
  co_await upstream.ask_for(1h, Timeout);
  EXPECT_LT(upstream.checks, 15);
  EXPECT_FALSE(watch.ended());

  co_await upstream.ask_for(5s, NoError);
  upstream.is_to_blame = true;
  upstream.failure_takes = 100us;  // as where a firewall refuses the connection
  // Failures now take next to no time, so the silence counts from about 5 s, and only the third
  // query, at 15 s, leads to the check.
  co_await upstream.ask_for(15s, ServFail);
  EXPECT_TRUE(watch.ended());
}

ASYNC_TEST_ON_THREADS(UpstreamWatch, AsksTheNetworksOwnResolvers) {
  dns_testing::FakeServer router(
      [](const dns::Message& query) { return dns_testing::reply_with(query, {192, 168, 1, 1}); });
  EXPECT_TRUE(co_await resolves_names({router.address()}));
  EXPECT_GT(router.queries(), 0);

  dns_testing::FakeServer broken(
      [](const dns::Message& query) { return query.reply(dns::ResponseCode::ServFail); });
  EXPECT_FALSE(co_await resolves_names({broken.address()}));
  EXPECT_FALSE(co_await resolves_names({}));
}

}  // namespace
}  // namespace proxying_dns
