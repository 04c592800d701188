/*
 * Tests the course of a trace without a network. A test gives trace() a function from time to live
 * to outcome; ScriptedPing calls it in place of a socket, and the test checks how many probes each
 * hop got, the status, the messages or the identifiers.
 */
#include "speedtracer/trace_probe.h"

#include <gmock/gmock.h>

namespace speedtracer {
namespace {

using testing::ElementsAre;
using enum TracerouteStatus;

using Outcome = std::expected<TraceResult, std::error_code>;

Outcome hop() { return Reply{.from = ip::Address(192, 0, 2, 1)}; }
Outcome target() { return Reply{.destination_reached = true}; }
Outcome unreachable() { return IcmpError{.kind = "DESTINATION_UNREACHABLE"}; }
Outcome silence() { return NoReply{}; }
Outcome not_sent() { return std::unexpected(make_error_code(std::errc::network_unreachable)); }

// Answers as the network of a test does.
using Network = std::function<Outcome(int ttl)>;
// Global because the trace owns its ScriptedPing, out of a test's reach. Holds the value from the
// latest ping of whichever trace.
std::uint16_t last_identifier = 0;
class ScriptedPing : public SystemPing {
 public:
  explicit ScriptedPing(Network network) : network_(std::move(network)) {}
  Outcome ping(std::uint16_t ttl, std::uint16_t size, std::uint16_t identifier) override {
    EXPECT_EQ(size, 72);
    last_identifier = identifier;
    return network_(ttl);
  }

 private:
  Network network_;
};

TraceProbe trace(Network network, std::uint16_t max_hops = 30, std::uint16_t probes = 3) {
  return TraceProbe(std::make_unique<ScriptedPing>(std::move(network)), max_hops, probes, 72);
}

std::vector<std::size_t> probes_of(const TraceProbe& probe) {
  std::vector<std::size_t> counts;
  for (const auto& results : probe.hops()) counts.push_back(results.size());
  return counts;
}

TEST(TraceProbe, ProbesTheDestinationAsOftenAsAnyHop) {
  auto probe = trace([](int ttl) { return ttl < 5 ? hop() : target(); });
  EXPECT_EQ(probe.status(), InProgress);
  // Five hops of 3 probes make 15. The target has already answered the 13th and 14th here, but its
  // hop is not complete, so the trace is still in progress.
  for (int i = 0; i < 14; ++i) ASSERT_TRUE(probe.probe_next());
  EXPECT_EQ(probe.status(), InProgress);
  EXPECT_TRUE(std::get<Reply>(*probe.probe_next()).destination_reached);
  EXPECT_EQ(probe.status(), DestinationReached);
  EXPECT_FALSE(probe.probe_next());
  EXPECT_THAT(probes_of(probe), ElementsAre(3, 3, 3, 3, 3));
}

TEST(TraceProbe, EndsWhereNothingGetsFurther) {
  // Silence is no failure, so it uses up all 30 hops. A hop whose probes are all refused or unsent
  // ends the trace, and with 0 probes the empty first hop counts as failed before anything is
  // sent.
  const struct {
    const char* name;
    Network network;
    std::uint16_t probes;
    std::size_t hops;
    TracerouteStatus status;
  } cases[] = {
      {"silence", [](int) { return silence(); }, 3, 30, MaxHopsExhausted},
      {"unreachable", [](int ttl) { return ttl < 2 ? hop() : unreachable(); }, 3, 2, LastHopFailed},
      {"not sent", [](int) { return not_sent(); }, 3, 1, LastHopFailed},
      {"no probes", [](int) { return hop(); }, 0, 1, LastHopFailed},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    auto probe = trace(test.network, 30, test.probes);
    while (probe.probe_next()) {
    }
    EXPECT_EQ(probe.hops().size(), test.hops);
    EXPECT_EQ(probe.status(), test.status);
  }
}

TEST(TraceProbe, TellsWhyAProbeWasNotSent) {
  auto probe = trace([](int) { return not_sent(); });
  // 101 is the number of ENETUNREACH on Linux.
  EXPECT_EQ(std::get<Failed>(*probe.probe_next()).message, "Network is unreachable (os error 101)");
}

TEST(TraceProbe, TracesToOneTargetAtOnceCanTellTheirAnswersApart) {
  auto first = trace([](int) { return hop(); }), second = trace([](int) { return hop(); });
  first.probe_next();
  auto identifier = last_identifier;
  second.probe_next();
  EXPECT_NE(last_identifier, identifier);
  // The first trace keeps its identifier after the second has taken its own.
  first.probe_next();
  EXPECT_EQ(last_identifier, identifier);
}

TEST(TraceProbe, LeavesSilentHopsEarly) {
  // Of at most 4 hops, 1 and 3 are silent and are left after 2 probes, while hop 2 answers and
  // gets its 3.
  auto probe = trace([](int ttl) { return ttl == 2 ? hop() : silence(); }, 4);
  while (probe.probe_next()) probe.skip_silent_hop(2);
  // The last hop is probed to its end.
  EXPECT_THAT(probes_of(probe), ElementsAre(2, 3, 2, 3));
  EXPECT_EQ(probe.status(), MaxHopsExhausted);
}

}  // namespace
}  // namespace speedtracer
