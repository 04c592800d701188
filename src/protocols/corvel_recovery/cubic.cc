// CUBIC (RFC 9438) with proportional rate reduction (RFC 6937).

#include <algorithm>
#include <cmath>

#include "corvel_recovery/window_controller.h"

namespace corvel_recovery {
namespace {

constexpr double beta = 0.7;
constexpr double cubic_c = 0.4;
// About 0.53 datagrams per acknowledged window. A sender that falls to 0.7 on a loss and grows
// this slowly averages the same window as Reno, which halves and grows by one.
constexpr double reno_friendly_alpha = 3 * (1 - beta) / (1 + beta);

// Stops at zero, since an unsigned difference would wrap to a huge number.
std::size_t less(std::size_t from, std::size_t amount) { return from - std::min(from, amount); }
double real(std::size_t count) { return static_cast<double>(count); }
std::size_t whole(double count) { return static_cast<std::size_t>(count); }

// Spreads the reduction of the window over the round trip that follows a loss.
struct Prr {
  void on_packet_sent(std::size_t size) {
    out += size;
    snd_cnt = less(snd_cnt, size);
  }

  void on_packet_acked(std::size_t size, std::size_t pipe, std::size_t ssthresh, std::size_t mss) {
    delivered += size;
    if (pipe <= ssthresh) {
      // Below the target, the allowance follows what has arrived, capped by the room under
      // `ssthresh`. With `ssthresh` 70000, `pipe` 60000, 30000 delivered, 28000 out and 1200 for
      // both sizes it is min(10000, 2000 + 1200) = 3200.
      snd_cnt = std::min(ssthresh - pipe, std::max(less(delivered, out), size) + mss);
    } else if (recoverfs > 0) {
      // Rounded up, and in the ratio of `ssthresh` to `recoverfs`: at 70000 to 100000, 10000
      // delivered bytes allow 7000 in all, so with 6000 out 1000 remain.
      snd_cnt = less((delivered * ssthresh + recoverfs - 1) / recoverfs, out);
    }
  }

  std::size_t recoverfs = 0;
  std::size_t delivered = 0;
  std::size_t out = 0;
  std::size_t snd_cnt = 0;
};

// Sends move the curve past idle time and use up the allowance of `prr_`. Acknowledged packets go
// one by one to recovery, slow start or the cubic curve. A congestion event saves a checkpoint
// before it lowers the window, and the checkpoint comes back if the loss proves spurious or small.
class Cubic final : public WindowController {
 public:
  Cubic(const Settings& settings, std::size_t max_datagram_size)
      : WindowController(settings, max_datagram_size),
        idle_restart_from_ack_(settings.cubic_idle_restart_from_ack) {}

  std::size_t available(std::size_t bytes_in_flight) const override {
    return WindowController::available(bytes_in_flight) + prr_.snd_cnt;
  }

  void on_packet_sent(SentPacket& packet, std::size_t bytes_in_flight) override {
    if (packet.in_flight()) {
      // Must run before `last_sent_time_` is overwritten, because idle time is measured from the
      // previous send.
      if (bytes_in_flight == 0) skip_idle_time(packet.time_sent);
      last_sent_time_ = packet.time_sent;
      prr_.on_packet_sent(packet.size);
    }
    WindowController::on_packet_sent(packet, bytes_in_flight);
  }

  void on_spurious_loss() override { rollback(); }

 private:
  // The state before the last reduction.
  struct Checkpoint {
    std::size_t congestion_window = 0;
    std::size_t ssthresh = 0;
    double w_max = 0;
    double k = 0;
    std::optional<Instant> recovery_start_time;
    std::size_t lost_count = 0;
  };

  // The curve stands still while nothing is in flight.
  void skip_idle_time(Instant now) {
    // An empty optional compares less than a time. With a send at 10 s, an acknowledgement at 10.1
    // s and the next send at 12 s, the curve shifts by 1.9 s with the setting and by 2 s without.
    const auto active =
        idle_restart_from_ack_ ? std::max(last_sent_time_, last_ack_time_) : last_sent_time_;
    if (recovery_start_time_ && active && *active < now) *recovery_start_time_ += now - *active;
  }

  void on_congestion_event(std::size_t bytes_in_flight, Instant now) override {
    prior_ = {congestion_window_, ssthresh_, w_max_, k_, recovery_start_time_, lost_count_};

    const double before = real(congestion_window_);
    w_max_ = before < w_max_ ? before * (1 + beta) / 2 : before;  // fast convergence
    reduce_window(whole(before * beta), now);
    w_est_ = real(congestion_window_);
    // Seconds until the curve is back at `w_max_`: from 100 datagrams down to 70, the cube root of
    // 30 / 0.4 is about 4.2.
    k_ = std::cbrt(std::max(w_max_ - w_est_, 0.0) / real(max_datagram_size_) / cubic_c);
    pending_increase_ = whole(real(pending_increase_) * beta);
    alpha_aimd_ = reno_friendly_alpha;
    prr_ = {.recoverfs = bytes_in_flight};
  }

  // Never back into slow start.
  bool rollback() {
    if (prior_.congestion_window < prior_.ssthresh) return false;
    // Also refuses while the checkpoint is still all zero, and when the same reduction has already
    // been undone.
    if (congestion_window_ >= prior_.congestion_window) return false;
    congestion_window_ = prior_.congestion_window;
    ssthresh_ = prior_.ssthresh;
    w_max_ = prior_.w_max;
    k_ = prior_.k;
    recovery_start_time_ = prior_.recovery_start_time;
    return true;
  }

  // Less than a fifth of the window is taken for noise and not for congestion.
  bool little_was_lost() const {
    const std::size_t packets = congestion_window_ / max_datagram_size_;
    return lost_count_ - prior_.lost_count < std::max<std::size_t>(2, packets / 5);
  }

  void on_packets_acked(const Feedback& feedback, const RttStats& rtt) override {
    last_ack_time_ = feedback.now;
    // The bytes in flight before these acknowledgements, but already without the packets that were
    // declared lost.
    const std::size_t pipe = feedback.bytes_in_flight + feedback.acked_bytes;
    for (const SentPacket* packet : feedback.acked) {
      if (in_recovery(*packet)) {
        prr_.on_packet_acked(packet->size, pipe, ssthresh_, max_datagram_size_);
      } else if (app_limited_ || (recovery_start_time_ && little_was_lost() && rollback())) {
        // A successful rollback uses up this packet; the next one finds the window restored and
        // can make it grow.
        continue;
      } else if (in_slow_start()) {
        grow_in_slow_start(packet->size);
        consult_hystart(*packet, rtt, feedback.now);
      } else if (packet->in_flight()) {
        avoid_congestion(packet->size, rtt.min_rtt.value(), feedback.now);
      }
    }
  }

  void grow_in_slow_start(std::size_t acked) {
    if ((slow_start_acked_bytes_ += acked) < max_datagram_size_) return;
    slow_start_acked_bytes_ -= max_datagram_size_;
    congestion_window_ += slow_start_step();
  }

  Instant epoch_start(Instant now) {
    const auto& css_start = hystart_.css_start_time();
    // Without a loss the curve begins at the window as it is.
    if (css_start ? w_max_ == 0 : !recovery_start_time_) {
      if (!css_start) recovery_start_time_ = now;
      w_max_ = w_est_ = real(congestion_window_);
      // Puts the flat point of the curve at time zero, where `w_cubic` gives exactly the present
      // window.
      k_ = 0;
      alpha_aimd_ = reno_friendly_alpha;
    }
    return css_start ? *css_start : *recovery_start_time_;
  }

  double w_cubic(Duration time) const {
    const double from_k = std::chrono::duration<double>(time).count() - k_;
    return cubic_c * from_k * from_k * from_k * real(max_datagram_size_) + w_max_;
  }

  void avoid_congestion(std::size_t acked, Duration min_rtt, Instant now) {
    const Duration time = std::max(now - epoch_start(now), Duration::zero());
    const double window = real(congestion_window_);
    w_est_ += alpha_aimd_ * (real(acked) / window) * real(max_datagram_size_);
    if (w_est_ >= w_max_) alpha_aimd_ = 1;

    if (w_est_ > w_cubic(time)) {  // Reno would be faster
      pending_increase_ += less(whole(w_est_), congestion_window_);
    } else {
      const std::size_t target = whole(std::clamp(w_cubic(time + min_rtt), window, 1.5 * window));
      // The lower clamp keeps this difference from wrapping. With a window of 120000, a target of
      // 126000 and datagrams of 1200, each packet adds 60 bytes, so a window of 100 packets adds
      // the missing 6000.
      pending_increase_ += (target - congestion_window_) * max_datagram_size_ / congestion_window_;
    }
    // At most one datagram per acknowledged packet; the remainder waits for the next.
    if (pending_increase_ >= max_datagram_size_) {
      pending_increase_ -= max_datagram_size_;
      congestion_window_ += max_datagram_size_;
    }
  }

  bool idle_restart_from_ack_;
  double k_ = 0;      // seconds
  double w_max_ = 0;  // bytes
  double w_est_ = 0;
  double alpha_aimd_ = 0;
  std::size_t slow_start_acked_bytes_ = 0;
  std::size_t pending_increase_ = 0;
  std::optional<Instant> last_sent_time_;
  std::optional<Instant> last_ack_time_;
  Prr prr_;
  Checkpoint prior_;
};

}  // namespace

std::unique_ptr<CongestionController> make_cubic(const Settings& settings,
                                                 std::size_t datagram_size) {
  return std::make_unique<Cubic>(settings, datagram_size);
}

}  // namespace corvel_recovery
