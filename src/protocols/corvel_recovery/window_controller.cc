/*
 * Implements the congestion controllers that are built on a window in bytes. The base class
 * handles what they share: it notes whether sending fills the window, turns feedback into at most
 * one congestion event followed by the acknowledgements, and records how the first slow start
 * ended. Subclasses supply the two reactions, on_congestion_event and on_packets_acked: Reno grows
 * and halves the window, while CwndMax holds it at `unlimited`. The factories at the end are the
 * way to the two subclasses, which are local to this code.
 */
#include "corvel_recovery/window_controller.h"

#include <algorithm>

namespace corvel_recovery {

WindowController::WindowController(const Settings& settings, std::size_t max_datagram_size)
    : max_datagram_size_(max_datagram_size),
      congestion_window_(max_datagram_size * settings.initial_congestion_window_packets),
      hystart_(settings.hystart),
      initial_window_packets_(settings.initial_congestion_window_packets) {}

std::size_t WindowController::available(std::size_t bytes_in_flight) const {
  // More may be in flight than a window that has just shrunk; the min makes that 0 instead of an
  // unsigned wrap.
  return congestion_window_ - std::min(congestion_window_, bytes_in_flight);
}

std::size_t WindowController::send_quantum() const {
  return std::max<std::size_t>(std::min<std::size_t>(congestion_window_, 65536),
                               max_datagram_size_);
}

CongestionReport WindowController::report(Instant now) const {
  std::string_view state = "congestion_avoidance";
  // Tested before in_slow_start(), because the window still takes slow-start steps in this state.
  if (hystart_.css_start_time()) {
    state = "conservative_slow_start";
  } else if (in_slow_start()) {
    state = "slow_start";
  } else if (recovery_start_time_ && now <= *recovery_start_time_) {
    state = "recovery";
  }
  return {.state = state,
          .ssthresh = ssthresh_,
          .delivery_rate = delivery_rate_.bytes_per_second(),
          .startup_exit = startup_exit_};
}

void WindowController::on_packet_sent(SentPacket& packet, std::size_t bytes_in_flight) {
  if (packet.in_flight()) {
    // Judged anew by each packet in flight, so the last one sent decides: with a window of 10
    // packets, the tenth clears the flag.
    app_limited_ = bytes_in_flight + packet.size < congestion_window_;
    if (in_slow_start()) hystart_.on_packet_sent(packet.number);
  }
  delivery_rate_.on_packet_sent(packet, bytes_in_flight);
}

void WindowController::on_feedback(const Feedback& feedback, const RttStats& rtt) {
  // Searches from the back for the last loss that counted against the window. If even that one
  // belongs to the current recovery period, the window has already been reduced for this event.
  const auto latest_lost = std::find_if(feedback.lost.rbegin(), feedback.lost.rend(),
                                        [](const SentPacket* lost) { return lost->in_flight(); });
  if (latest_lost != feedback.lost.rend() && !in_recovery(**latest_lost)) {
    // Comes before the acknowledgements, so that those in the same feedback meet the reduced
    // window and the new recovery start.
    on_congestion_event(feedback.prior_bytes_in_flight, feedback.now);
  }
  lost_count_ += feedback.lost.size();

  if (feedback.acked.empty()) return;
  delivery_rate_.on_packets_acked(feedback.acked, rtt.min_rtt.value(), feedback.now);
  on_packets_acked(feedback, rtt);
}

void WindowController::set_max_datagram_size(std::size_t size) {
  // A window still at its initial size is kept as a number of packets: from 1200 to 1400 bytes,
  // ten packets go from 12000 to 14000. Must run before max_datagram_size_ changes, since the
  // comparison needs the old size.
  if (congestion_window_ == max_datagram_size_ * initial_window_packets_) {
    congestion_window_ = size * initial_window_packets_;
  }
  max_datagram_size_ = size;
}

void WindowController::reduce_window(std::size_t to, Instant now) {
  recovery_start_time_ = now;
  // Must precede set_ssthresh, which copies the window. The floor is two datagrams.
  congestion_window_ = std::max(to, 2 * max_datagram_size_);
  set_ssthresh(hystart_.css_start_time() ? StartupExitReason::ConservativeSlowStartRounds
                                         : StartupExitReason::Loss);
  hystart_.on_congestion_event();
}

std::size_t WindowController::slow_start_step() const {
  // Conservative slow start grows at a quarter of the pace.
  return hystart_.css_start_time() ? max_datagram_size_ / 4 : max_datagram_size_;
}

void WindowController::consult_hystart(const SentPacket& packet, const RttStats& rtt, Instant now) {
  if (hystart_.on_packet_acked(packet.number, rtt.latest_rtt, now)) {
    set_ssthresh(StartupExitReason::ConservativeSlowStartRounds);
  }
}

void WindowController::set_ssthresh(StartupExitReason reason) {
  ssthresh_ = congestion_window_;
  // Only the first exit is kept; later calls move just the threshold.
  if (!startup_exit_) startup_exit_ = {.cwnd = ssthresh_, .reason = reason};
}

namespace {

class Reno final : public WindowController {
 public:
  using WindowController::WindowController;

 private:
  void on_congestion_event(std::size_t, Instant now) override {
    reduce_window(congestion_window_ / 2, now);
    // Starts with credit for half the new window, so the first step comes early: after a cut from
    // 40 to 20 packets, 10 more acknowledged packets bring the 21st.
    avoidance_acked_bytes_ = congestion_window_ / 2;
  }

  void on_packets_acked(const Feedback& feedback, const RttStats& rtt) override {
    // A window that was not filled has not been tested, so its acknowledgements are no reason to
    // enlarge it.
    if (app_limited_) return;
    for (const SentPacket* packet : feedback.acked) {
      if (in_recovery(*packet) || !packet->in_flight()) continue;
      if (in_slow_start()) {
        // One datagram for each packet acknowledged doubles a full window in a round trip, as from
        // 10 to 20 packets.
        congestion_window_ += slow_start_step();
        consult_hystart(*packet, rtt, feedback.now);
      } else if ((avoidance_acked_bytes_ += packet->size) >= congestion_window_) {
        // Carries the surplus over, so that growth stays at one datagram per window of
        // acknowledged bytes.
        avoidance_acked_bytes_ -= congestion_window_;
        congestion_window_ += max_datagram_size_;
      }
    }
  }

  std::size_t avoidance_acked_bytes_ = 0;
};

class CwndMax final : public WindowController {
 public:
  CwndMax(const Settings& settings, std::size_t max_datagram_size)
      : WindowController(settings, max_datagram_size) {
    congestion_window_ = unlimited;
  }

  CongestionReport report(Instant now) const override {
    auto report = WindowController::report(now);
    report.state = "cwnd_max";
    return report;
  }

 private:
  // Leaves the window as it is, but still records the recovery start, the threshold and the
  // startup exit.
  void on_congestion_event(std::size_t, Instant now) override { reduce_window(unlimited, now); }
  void on_packets_acked(const Feedback&, const RttStats&) override {}
};

}  // namespace

std::unique_ptr<CongestionController> make_reno(const Settings& settings,
                                                std::size_t datagram_size) {
  return std::make_unique<Reno>(settings, datagram_size);
}

std::unique_ptr<CongestionController> make_cwnd_max(const Settings& settings,
                                                    std::size_t datagram_size) {
  return std::make_unique<CwndMax>(settings, datagram_size);
}

}  // namespace corvel_recovery
