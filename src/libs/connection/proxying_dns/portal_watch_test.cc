/*
 * Plays an upstream whose results are set by hand and counts how often the watch starts a
 * detection.
 */
#include "proxying_dns/portal_watch.h"

#include "async/spawn.h"
#include "async/testing.h"

namespace proxying_dns {
namespace {

using namespace std::chrono_literals;
using dns_log::DnsLogEntry;
using enum dns_log::DnsResponseStatus::Kind;

struct Upstream {
  async::Task<captive_portal::Verdict> detect() {
    ++detections;
    co_return has_portal ? captive_portal::Verdict(captive_portal::Detection())
                         : captive_portal::no_captive_portal_detected;
  }

  // A query every five seconds.
  async::Task<> ask_for(async::Duration time, dns_log::DnsResponseStatus::Kind status) {
    for (async::Instant end = async::after(time); async::now() < end;) {
      co_await async::sleep(5s);
      // The origin stays the default, the primary upstream; entries of others are ignored by the
      // watch.
      DnsLogEntry entry;
      entry.status.kind = status;
      entry.duration_ms = status == NoError ? 0s : 5s;
      log.send(entry);
    }
    // Lets the watch handle the last entry before the test looks at the outcome.
    co_await async::sleep(1ms);
  }

  async::BroadcastSender<DnsLogEntry> log{16};
  bool has_portal = false;
  int detections = 0;
};

ASYNC_TEST(PortalWatch, LooksForOneOnlyWhileTheUpstreamIsSilent) {
  Upstream upstream;
  auto watch = async::spawn(
      "watch", watch_for_portal(upstream.log.subscribe(), [&] { return upstream.detect(); }));
  co_await upstream.ask_for(1h, NoError);
  co_await upstream.ask_for(5s, Timeout);
  co_await upstream.ask_for(5s, NxDomain);
  EXPECT_EQ(upstream.detections, 0);

  // The first failure, at 5 s, was sent at 0 s, so the second at 10 s is just late enough.
  co_await upstream.ask_for(10s, ServFail);
  EXPECT_EQ(upstream.detections, 1);
  co_await upstream.ask_for(1h, Timeout);
  // Failures come every 5 s, 720 in the hour, but the pauses grow from 20 s to 10 min; steady ones
  // of 20 s would allow about 180.
  EXPECT_LT(upstream.detections, 15);
  EXPECT_FALSE(watch.ended());

  co_await upstream.ask_for(5s, NoError);
  upstream.has_portal = true;
  co_await upstream.ask_for(10s, Timeout);
  EXPECT_TRUE(watch.ended());
}

}  // namespace
}  // namespace proxying_dns
