/*
 * Drives Recovery, its RTT estimate and its congestion controllers by a simulated clock, so that
 * the expected times and windows are exact. Sender is the harness: it numbers and sends full
 * packets, feeds acknowledgements or timeouts to Recovery, and turns the lost frames in the
 * Outcome back into packet numbers. Time passes only when a test or helper changes `now`, so
 * packets sent in one call share a send time. Most tests send, advance the clock, acknowledge a
 * range that leaves a gap, and then look at the window, the loss timer or the controller's report.
 */
#include "corvel_recovery/recovery.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvel_recovery {
namespace {

using namespace std::chrono_literals;
using corvel_wire::Range;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

constexpr std::size_t mss = 1200;

// A sender whose packets are full, each with one frame that tells its number.
class Sender {
 public:
  explicit Sender(Settings settings = {}) : recovery(settings, mss, "test") {}

  // The numbers run on across epochs, so within one epoch they may have gaps. A count of 0 sends
  // nothing and gives an empty range.
  Range send(std::size_t count, Epoch epoch = Epoch::Application, bool is_mtu_probe = false) {
    const std::uint64_t first = next_;
    for (; next_ < first + count; ++next_) {
      // The number travels in the frame, which is how `repeated` can tell later which packet's
      // content came back.
      const SentFrame frame = sent::Ack{next_};
      recovery.on_packet_sent(
          epoch, {.number = next_, .size = mss, .has_data = true, .is_pmtud_probe = is_mtu_probe},
          {&frame, 1}, status, now);
      // Pays off one owed probe per packet; it changes nothing when none is owed.
      recovery.on_probe_sent(epoch);
    }
    return {first, next_};
  }

  // The next two return the packets whose frames are to be sent again.
  std::vector<std::uint64_t> ack(std::vector<Range> ranges, Epoch epoch = Epoch::Application,
                                 Duration delay = {}) {
    // Recovery only adds to the outcome, so without this the frames of earlier events would be
    // returned again.
    outcome.clear();
    recovery.on_ack_received(epoch, ranges, delay, status, now, outcome);
    return repeated();
  }
  std::vector<std::uint64_t> wait_for_timer() {
    outcome.clear();
    // Moves the clock to the deadline itself, so the handler runs exactly on time. A timer must be
    // set, or the clock would jump to `never`.
    recovery.on_loss_detection_timeout(status, now = recovery.loss_timer(), outcome);
    return repeated();
  }

  // Fills the window, and hears of it after `rtt`; of the first `lost` packets nothing.
  void round(Duration rtt = 100ms, std::size_t lost = 0) {
    // Lets the new packets leave later than the feedback of the last round. Otherwise they would
    // share their send time with the start of a recovery period and could be taken for part of it.
    now += 1ms;
    // Rounds up, so that a window that is no multiple of mss is filled too: 1300 bytes take 2
    // packets. Rounding down would leave the sender limited by its data, and the window would not
    // grow.
    const Range sent = send((window() + mss - 1) / mss);
    now += rtt;
    ack({{sent.start + lost, sent.end}});
  }
  std::size_t window() const { return recovery.controller().window(); }
  CongestionReport report() const { return recovery.controller().report(now); }

  Recovery recovery;
  // The state after the handshake; tests of a client in its handshake replace it with {}.
  HandshakeStatus status{false, true, true};
  Instant now{1h};
  Outcome outcome;

 private:
  // Reads each lost frame as sent::Ack, the one kind that `send` records; std::get would throw on
  // another.
  std::vector<std::uint64_t> repeated() const {
    std::vector<std::uint64_t> numbers;
    for (const auto& frame : outcome.lost_frames)
      numbers.push_back(std::get<sent::Ack>(frame).largest);
    return numbers;
  }

  std::uint64_t next_ = 0;
};

TEST(LossDetection, PacketsAreLostWhenOvertakenByThreeOrLateByAnEighth) {
  Sender sender;
  const Instant start = sender.now;
  sender.send(5);
  sender.now += 80ms;
  // Packet 4 is three or more ahead of 0 and 1, which are lost at once. Packets 2 and 3 wait for
  // the time threshold, 9/8 of the 80 ms round trip, which is 90 ms after they were sent.
  EXPECT_THAT(sender.ack({{4, 5}}), ElementsAre(0, 1));
  EXPECT_THAT(sender.wait_for_timer(), ElementsAre(2, 3));
  EXPECT_EQ(sender.now - start, 90ms);
  EXPECT_EQ(sender.recovery.in_flight().bytes(), 0);
  EXPECT_EQ(sender.recovery.in_flight().duration(), 90ms);
  EXPECT_EQ(sender.recovery.loss_timer(), never);
}

TEST(LossDetection, TheLossTimeOfOneEpochIsNotErasedByAnotherWithout) {
  Sender sender({.cc_algorithm = CongestionAlgorithm::Bbr2Gcongestion});
  sender.send(2, Epoch::Handshake);
  sender.now += 80ms;
  sender.ack({{1, 2}}, Epoch::Handshake);
  sender.send(1);
  // Handshake packet 0 is overtaken by one only, so it is due 90 ms after sending, 10 ms from now.
  // The application packet has no loss time and must not hide that deadline.
  EXPECT_EQ(sender.recovery.loss_timer() - sender.now, 10ms);
}

TEST(LossDetection, ALossThatWasNoneRaisesTheThresholdUpToTwenty) {
  // Each pair is how far packet 0 is overtaken and the packet threshold that results: 10 gives 11,
  // while 30 stops at the cap of 20.
  for (auto [distance, threshold] : {std::pair<std::uint64_t, std::size_t>{10, 11}, {30, 20}}) {
    Sender sender;
    sender.send(distance + 1);
    sender.now += 100ms;
    EXPECT_THAT(sender.ack({{1, distance + 1}}), ElementsAre(0));
    // The late acknowledgement covers packet 0, already declared lost, which proves that loss
    // spurious.
    sender.ack({{0, distance + 1}});
    EXPECT_EQ(sender.outcome.spurious_losses, 1);

    const Range sent = sender.send(50);
    sender.now += 100ms;
    // With only the last of 50 acknowledged, the packets behind it by less than the threshold are
    // spared: 39 are lost at 11, and 30 at 20. At 100 ms the time threshold of at least 112.5 ms
    // has not yet struck.
    EXPECT_EQ(sender.ack({{sent.end - 1, sent.end}}).size(), 50 - threshold);
  }
}

TEST(LossDetection, ProbesRepeatTheOldestDataAndBackOff) {
  Sender sender({.initial_rtt = 100ms});
  sender.recovery.set_max_ack_delay(25ms);
  sender.send(10);
  // The first wait is 100 ms, plus four times the variance of 50 ms, plus the peer's 25 ms; each
  // expiry doubles it. The first expiry repeats one packet, the later ones two.
  const std::pair<Duration, std::vector<std::uint64_t>> expiries[] = {
      {325ms, {0}}, {650ms, {0, 1}}, {1300ms, {0, 1}}};
  for (const auto& [wait, repeated] : expiries) {
    EXPECT_EQ(sender.recovery.loss_timer() - sender.now, wait);
    EXPECT_EQ(sender.wait_for_timer(), repeated);
    EXPECT_EQ(sender.recovery.cwnd_available(), SIZE_MAX);
    sender.send(repeated.size());
    // The probes are paid off, and the ten packets in flight already fill the window.
    EXPECT_EQ(sender.recovery.cwnd_available(), 0);
  }
  EXPECT_EQ(sender.window(), 10 * mss);
  for (int i = 0; i < 100; ++i) sender.wait_for_timer();  // no overflow
}

TEST(LossDetection, AClientProbesUntilTheServerHasValidatedIt) {
  for (const bool has_early_data : {false, true}) {
    Sender sender;
    sender.status = {};
    const Range initial = sender.send(1, Epoch::Initial);
    // Sends one application packet or none; the deadline expected below is the same either way.
    sender.send(has_early_data);
    sender.now += 10ms;
    sender.ack({initial}, Epoch::Initial);
    // The first sample of 10 ms sets the variance to 5 ms, hence 10 + 4 * 5. The timer runs
    // although no Initial packet is in flight, since the server may be unable to send until it
    // hears more.
    ASSERT_EQ(sender.recovery.loss_timer() - sender.now, 30ms);
    EXPECT_THAT(sender.wait_for_timer(), IsEmpty());
    EXPECT_TRUE(sender.recovery.owes_probe(Epoch::Initial));
  }
}

TEST(LossDetection, AHandshakeThatHangsIsProbedEverMoreRarely) {
  Sender sender;
  sender.status = {};
  Duration wait{};
  for (int i = 0; i < 5; ++i) {
    const Range probe = sender.send(1, Epoch::Initial);
    sender.now += 10ms;
    sender.ack({probe}, Epoch::Initial);
    const Duration before = std::exchange(wait, sender.recovery.loss_timer() - sender.now);
    // Every probe is acknowledged, and the steady 10 ms samples shrink the variance, so only a
    // back-off that survives these acknowledgements can make the wait grow.
    EXPECT_GT(wait, before);
    sender.wait_for_timer();
  }
}

TEST(LossDetection, ALostProbeOfTheMtuIsNoCongestion) {
  Sender sender;
  sender.send(1, Epoch::Application, true);
  const Range others = sender.send(3);
  sender.now += 100ms;
  // The frame is handed back when packet 3 overtakes the probe by three, yet neither the loss
  // count nor the window shows it.
  EXPECT_THAT(sender.ack({others}), ElementsAre(0));
  EXPECT_EQ(sender.outcome.lost_packets, 0);
  EXPECT_EQ(sender.window(), 10 * mss);
  EXPECT_EQ(sender.recovery.in_flight().bytes(), 0);
}

TEST(Rtt, ThePeersDelayCountsOnlyUpToItsLimitAndNotBelowTheMinimum) {
  RttStats rtt(333ms);
  rtt.max_ack_delay = 20ms;
  rtt.update_rtt(100ms, 50ms, {}, true);
  rtt.update_rtt(200ms, Duration::max(), {}, true);
  // The first sample counts in full, its delay ignored. The second is cut by the limit of 20 ms to
  // 180 ms, and 7/8 of 100 plus 1/8 of 180 is 110.
  EXPECT_EQ(rtt.smoothed_rtt, 110ms);
  // Taking off 15 ms would fall below the minimum of 100 ms, so the sample stays 110 ms. The next
  // call has no limit on the delay, but is spared in the same way.
  rtt.update_rtt(110ms, 15ms, {}, true);
  rtt.update_rtt(110ms, Duration::max(), {}, false);
  EXPECT_EQ(rtt.smoothed_rtt, 110ms);

  EXPECT_EQ(rtt.min_rtt.value(), 100ms);
  // The minimum of 100 ms dates from time 0 and outlives its window of 300 s at the step of 310 s.
  for (auto time = 0s; time <= 400s; time += 10s) rtt.update_rtt(150ms, {}, Instant(time), true);
  EXPECT_EQ(rtt.min_rtt.value(), 150ms);
}

TEST(Reno, DoublesThenHalvesOncePerRoundThenAddsOne) {
  Sender sender({.cc_algorithm = CongestionAlgorithm::Reno});
  sender.round();
  sender.round();
  EXPECT_EQ(sender.window(), 40 * mss);
  sender.round(100ms, 10);
  // The ten losses halve 40 packets once, and the 30 acknowledged with them add nothing.
  EXPECT_EQ(sender.window(), 20 * mss);
  EXPECT_EQ(sender.report().startup_exit, (StartupExit{20 * mss, {}, StartupExitReason::Loss}));
  for (int i = 0; i < 5; ++i) sender.round();
  EXPECT_EQ(sender.window(), 25 * mss);
}

TEST(Reno, AWindowThatIsNotUsedDoesNotGrow) {
  Sender sender({.cc_algorithm = CongestionAlgorithm::Reno});
  // Nine packets never fill a window of ten, so the controller stays limited by the application.
  for (int i = 0; i < 10; ++i) sender.ack({sender.send(9)});
  EXPECT_EQ(sender.window(), 10 * mss);
}

TEST(Cubic, ReturnsToTheWindowOfTheLossAlongItsCurve) {
  Sender sender({.initial_congestion_window_packets = 100});
  sender.round(200ms, 30);
  EXPECT_EQ(sender.window(), 70 * mss);
  const Instant loss = sender.now;
  while (sender.window() < 99 * mss) sender.round(200ms);
  // K is the cube root of 30 / 0.4, 4.2 seconds, and the curve is flat there.
  EXPECT_THAT(sender.now - loss, ::testing::AllOf(::testing::Gt(2500ms), ::testing::Lt(4300ms)));
  while (sender.now - loss < 10s) sender.round(200ms);
  // Past K the curve steepens: 5.8 seconds later it is 0.4 * 5.8^3, about 78 packets, above the
  // old 100.
  EXPECT_GT(sender.window(), 160 * mss);
}

TEST(Cubic, ASmallLossIsTakenBackButNeverIntoSlowStart) {
  Sender sender({.initial_congestion_window_packets = 100});
  for (std::size_t lost : {1, 0, 0}) sender.round(100ms, lost);
  const std::size_t window = sender.window();
  EXPECT_LT(window, 75 * mss);
  sender.round(100ms, 1);
  EXPECT_LT(sender.window(), 55 * mss);
  sender.round();
  // Two rounds without loss take the second reduction back, to at least the window before it.
  sender.round();
  EXPECT_GE(sender.window(), window);
}

TEST(Hystart, ARiseThatLastsFiveRoundsEndsSlowStart) {
  Sender sender;
  sender.round(40ms);
  // A rise from 40 to 44 ms is too small to end slow start; the next one, to 50 ms, is enough.
  sender.round(44ms);
  EXPECT_EQ(sender.report().state, "slow_start");
  for (int i = 0; i < 5; ++i) {
    sender.round(50ms);
    EXPECT_EQ(sender.report().state, "conservative_slow_start");
    EXPECT_FALSE(sender.report().startup_exit) << i;
  }
  sender.round(50ms);
  EXPECT_EQ(sender.report().startup_exit.value().reason,
            StartupExitReason::ConservativeSlowStartRounds);
}

TEST(CwndMax, NeverLimits) {
  Sender sender({.cc_algorithm = CongestionAlgorithm::CwndMax});
  for (int i = 0; i < 3; ++i) {
    const Range sent = sender.send(100);
    sender.now += 100ms;
    // Packet 49 trails the largest by 50, so the whole first half is lost and nothing remains in
    // flight.
    sender.ack({{sent.start + 50, sent.end}});
    EXPECT_EQ(sender.recovery.cwnd_available(), SIZE_MAX);
  }
}

TEST(Bbr2, PacesAfterItsFirstTenPackets) {
  Sender sender({.cc_algorithm = CongestionAlgorithm::Bbr2Gcongestion, .initial_rtt = 100ms});
  EXPECT_EQ(sender.report().pacing_rate, 346'200);  // the window in a round trip, times 2.885

  Sender limited({.cc_algorithm = CongestionAlgorithm::Bbr2Gcongestion,
                  .initial_rtt = 1ms,
                  .max_pacing_rate_mbps = 12});
  limited.send(10);
  EXPECT_EQ(limited.recovery.controller().release_time(), std::nullopt);
  limited.send(5);
  // The cap of 12 Mbit/s is 1.5 MB/s, or 0.8 ms for a packet of 1200 bytes; the five after the
  // unpaced ten take 4 ms.
  EXPECT_EQ(limited.recovery.controller().release_time(), limited.now + 4ms);
}

TEST(Bbr2, LeavesStartupAtAPlateauAndProbesFromThere) {
  Sender sender({.cc_algorithm = CongestionAlgorithm::Bbr2Gcongestion});
  std::vector<std::string_view> states;
  // Twenty packets in each round trip, whatever the window.
  for (int i = 0; i < 150; ++i) {
    const Range sent = sender.send(20);
    sender.now += 100ms + i * 1us;
    sender.ack({sent});
    // Keeps the first sighting of each state, so repeated cycles do not lengthen the list.
    if (!std::ranges::count(states, sender.report().state)) states.push_back(sender.report().state);
  }
  EXPECT_THAT(states, ElementsAre("bbr_startup", "bbr_probe_bw_cruise", "bbr_probe_bw_refill",
                                  "bbr_probe_bw_up"));
  EXPECT_EQ(sender.report().startup_exit.value().reason, StartupExitReason::BandwidthPlateau);
  EXPECT_NEAR(sender.report().max_bandwidth.value(), 20 * mss * 10, 1000);
}

}  // namespace
}  // namespace corvel_recovery
