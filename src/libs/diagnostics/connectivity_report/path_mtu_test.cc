/*
 * Runs the bisection against a simulated path and checks both its result and the exact sizes it
 * probed. The traits of a Path decide how each probe ends, and `sizes` records the probes in
 * order. The last test goes through do_round_trip_mtu instead and probes the loopback address.
 */
#include "connectivity_report/path_mtu.h"

#include <gmock/gmock.h>

#include <map>
#include <thread>

#include "async/join.h"
#include "async/testing.h"

namespace connectivity_report {
namespace {

using namespace std::chrono_literals;
using speedtracer::EchoOutcome;
using testing::ElementsAre;
using enum RoundTripMtu::Kind;

struct PathTraits {
  std::size_t mtu = 1500;  // larger packets are lost
  // Larger packets are refused as TooBig, which search takes as final, while those above `mtu`
  // merely get no reply.
  std::size_t interface_mtu = 1500;
  std::chrono::nanoseconds rtt = 0ns;
  bool is_patient = false;  // waits for the answers that do not come
};

// The traits are a base of their own because a class with virtual functions is no aggregate: this
// way tests can name just the traits they change.
struct Path final : speedtracer::EchoProbe, PathTraits {
  explicit Path(PathTraits traits = {}) : PathTraits(traits) {}

  error::IoResult<EchoOutcome> probe(std::size_t size, std::chrono::nanoseconds timeout) override {
    sizes.push_back(size);
    if (size > interface_mtu) return EchoOutcome{EchoOutcome::TooBig};
    if (size > mtu || rtt > timeout) {
      // An impatient path reports a loss at once, which keeps the tests fast. A patient one uses
      // up the budget as a real one would.
      std::this_thread::sleep_for(is_patient ? timeout : 0ns);
      return EchoOutcome{EchoOutcome::NoReply};
    }
    return EchoOutcome{EchoOutcome::Reply, rtt};  // at once, so that a busy machine changes nothing
  }

  std::vector<std::size_t> sizes;
};

// A minute is far more than an impatient path needs, so by default the deadline plays no part.
RoundTripMtu search_on(Path& path, std::chrono::nanoseconds budget = 1min) {
  return search(path, std::chrono::steady_clock::now() + budget).value();
}

TEST(PathMtu, IsFoundByBisection) {
  Path whole;
  EXPECT_EQ(search_on(whole), (RoundTripMtu{AtLeast, 1500}));
  // Each step goes half the remaining way, rounded up: 1200 + 301 / 2 = 1350, then 1350 + 151 / 2
  // = 1425.
  EXPECT_THAT(whole.sizes, ElementsAre(1200, 1350, 1425, 1463, 1482, 1491, 1496, 1498, 1499, 1500));

  Path narrow({.mtu = 1420});  // what is lost has a second chance
  EXPECT_EQ(search_on(narrow), (RoundTripMtu{Measured, 1420}));
  EXPECT_THAT(narrow.sizes,
              ElementsAre(1200, 1350, 1425, 1425, 1387, 1406, 1415, 1420, 1422, 1422, 1421, 1421));

  Path interface({.interface_mtu = 1420});  // what was never sent has none
  EXPECT_EQ(search_on(interface), (RoundTripMtu{Measured, 1420}));
  // The same nine sizes as on the narrow path, without the repeats of 1425, 1422 and 1421.
  EXPECT_EQ(interface.sizes.size(), 9u);

  Path smallest({.mtu = 1200});
  EXPECT_EQ(search_on(smallest), (RoundTripMtu{Measured, 1200}));
  Path silent({.mtu = 0});
  EXPECT_EQ(search_on(silent), (RoundTripMtu{NoEchoResponse}));
  EXPECT_THAT(silent.sizes, ElementsAre(1200, 1200));
}

TEST(PathMtu, IsABoundWhenTheTimeIsUp) {
  // 1200 and 1350 are answered. 1425 is not, and its timeout of 4 * 400ms is cut to the second
  // that is left, so it counts as out of budget and 1350 stays as the bound.
  Path slow({.mtu = 1400, .rtt = 400ms, .is_patient = true});
  EXPECT_EQ(search_on(slow, 1s), (RoundTripMtu{AtLeast, 1350}));
  // The first probe may wait only 20ms of its two seconds, so its silence does not count as a
  // missing echo response.
  Path slower({.rtt = 1s, .is_patient = true});
  EXPECT_EQ(search_on(slower, 20ms), (RoundTripMtu{NoResultInBudget}));
  Path none;
  EXPECT_EQ(search_on(none, -1ns), (RoundTripMtu{NoResultInBudget}));
  EXPECT_TRUE(none.sizes.empty());
}

TEST(PathMtu, HasAText) {
  EXPECT_EQ((RoundTripMtu{Measured, 1420}).to_text(), "1420 bytes");
  EXPECT_EQ((RoundTripMtu{AtLeast, 1500}).to_text(), "at least 1500 bytes");
  EXPECT_EQ((RoundTripMtu{NoResultInBudget}).to_text(),
            "not available (no result within 8s, which a path that rate-limits ICMP can cause)");
}

ASYNC_TEST_ON_THREADS(PathMtu, IsMeasuredOnceAtATime) {
  const ip::Address loopback(127, 0, 0, 1);
  // The second call has no target, yet hears of the measurement in progress, because the guard
  // comes first. The same call after the join gets past the guard, which shows that it was
  // released.
  auto [first, second] = co_await async::join(do_round_trip_mtu(loopback), do_round_trip_mtu({}));
  EXPECT_EQ(first, "Searching probe sizes to '127.0.0.1'\n\tRound-trip MTU: at least 1500 bytes\n");
  EXPECT_EQ(second, "\tRound-trip MTU: not available (measurement already in progress)\n");
  EXPECT_EQ(co_await do_round_trip_mtu({}),
            "\tRound-trip MTU: not available (no inside-tunnel IPv4 address to probe)\n");
}

}  // namespace
}  // namespace connectivity_report
