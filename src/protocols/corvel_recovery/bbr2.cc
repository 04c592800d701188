/*
 * Joins the measuring model, the mode machine and a pacer into one congestion controller. Each
 * feedback runs through a fixed sequence: the model digests it into an event, the modes set gains
 * and bounds in the model, and from those the pacing rate and then the window are derived. Sent
 * packets feed the model and push back the pacer's release time. The modes work on the model and
 * parameters by reference, so this object owns both and declares them first.
 */
#include "corvel_recovery/bbr2.h"

#include <algorithm>

#include "corvel_recovery/bbr_modes.h"

namespace corvel_recovery {
namespace {

constexpr std::size_t max_window_packets = 20'000;
constexpr double initial_pacing_gain = 2.885;

// Tells when the next packet may leave.
class Pacer {
 public:
  // Time that passed unused gives no credit. With a release at 10 ms and 1 ms per packet, one sent
  // at 8 ms moves it to 11 ms, while one sent at 15 ms moves it to 16 ms. The burst packets leave
  // it untouched.
  void on_packet_sent(const SentPacket& packet, Bandwidth rate) {
    if (burst_tokens_ > 0) {
      --burst_tokens_;
      return;
    }
    release_time_ = std::max(release_time_.value_or(packet.time_sent), packet.time_sent) +
                    rate.time_for(packet.size);
  }
  void on_loss() { burst_tokens_ = 0; }
  const std::optional<Instant>& release_time() const { return release_time_; }

 private:
  std::size_t burst_tokens_ = 10;  // the first packets leave together
  std::optional<Instant> release_time_;
};

class Bbr2 final : public CongestionController {
 public:
  // The initialisers build on each other in declaration order: mss_ before the windows, the window
  // before the guessed rate. A first window of 12,000 bytes and 100 ms give 120,000 bytes per
  // second, which times 2.885 makes 346,200.
  Bbr2(const Settings& settings, std::size_t datagram_size)
      : params_(settings.custom_bbr_params),
        model_(params_, settings.initial_rtt),
        modes_(model_, params_),
        mss_(datagram_size),
        min_cwnd_(settings.initial_congestion_window_packets * mss_),
        max_cwnd_(max_window_packets * mss_),
        cwnd_(min_cwnd_),
        pacing_rate_(given_initial_rate().value_or(Bandwidth::of(cwnd_, settings.initial_rtt) *
                                                   initial_pacing_gain)) {
    if (!settings.pacing) return;
    pacer_.emplace();
    if (const auto& mbps = settings.max_pacing_rate_mbps) max_pacing_rate_ = Bandwidth(*mbps) * 1e6;
  }

  std::size_t window() const override { return cwnd_; }
  std::size_t available(std::size_t bytes_in_flight) const override {
    // More can be in flight than a shrunken window holds; the inner minimum then keeps the
    // unsigned difference at zero.
    return cwnd_ - std::min(cwnd_, bytes_in_flight);
  }
  std::optional<Instant> release_time() const override {
    return pacer_ ? pacer_->release_time() : std::nullopt;
  }

  std::size_t send_quantum() const override {
    const Bandwidth rate = capped_rate();
    const std::size_t least = rate >= Bandwidth(1'200'000) ? 2 * mss_ : mss_;
    // At 125 MB per second, 50 µs are worth 6,250 bytes. At 12.5 MB they are worth 625, so two
    // datagrams are allowed instead.
    return std::max(std::min<std::size_t>(rate.bytes_in(std::chrono::microseconds(50)), 65536),
                    least);
  }

  CongestionReport report(Instant) const override {
    return {.state = modes_.state_name(),
            .delivery_rate = model_.bandwidth_estimate().bytes_per_second(),
            .max_bandwidth = model_.max_bandwidth().bytes_per_second(),
            .pacing_rate = capped_rate().bytes_per_second(),
            .send_rate = latest_send_rate_.bytes_per_second(),
            .ack_rate = latest_ack_rate_.bytes_per_second(),
            .startup_exit = modes_.startup_exit()};
  }

  void on_packet_sent(SentPacket& packet, std::size_t bytes_in_flight) override {
    if (!packet.in_flight()) return;
    if (bytes_in_flight == 0 && quiescence_start_) {
      modes_.on_exit_quiescence(packet.time_sent, *std::exchange(quiescence_start_, std::nullopt));
    }
    model_.on_packet_sent(packet, bytes_in_flight);
    if (pacer_ && packet.has_data) pacer_->on_packet_sent(packet, capped_rate());
  }

  void on_feedback(const Feedback& feedback, const RttStats& rtt) override {
    // prior_cwnd and the probing flag have to be read before the modes and update_window() change
    // them.
    CongestionEvent event{.time = feedback.now,
                          .mss = mss_,
                          .prior_cwnd = cwnd_,
                          .min_cwnd = min_cwnd_,
                          .prior_bytes_in_flight = feedback.prior_bytes_in_flight,
                          .is_probing_for_bandwidth = modes_.is_probing_for_bandwidth()};
    model_.begin_event(feedback, event);
    modes_.on_congestion_event(event);
    // The rate goes first: for the first acknowledgement it is derived from cwnd_ before
    // update_window() lets that grow.
    update_pacing_rate(event);
    update_window(event);
    model_.finish_event(event);

    latest_send_rate_ = event.sample.send_rate.value_or(Bandwidth());
    latest_ack_rate_ = event.sample.ack_rate.value_or(Bandwidth());
    if (event.bytes_in_flight == 0) quiescence_start_ = event.time;
    if (pacer_ && !feedback.lost.empty()) pacer_->on_loss();
    // A limit of 1 MB per second and a round trip of 40 ms give 1.25 times 40,000, so 50,000
    // bytes. update_window() has already run, so this counts from the next feedback.
    if (max_pacing_rate_ && feedback.rtt_updated)
      max_cwnd_ = (*max_pacing_rate_ * 1.25).bytes_in(rtt.smoothed_rtt);
  }

  void set_max_datagram_size(std::size_t size) override {
    // Whole packets and the rest are scaled apart: 12,600 bytes at 1,200 are 10 packets and 600
    // bytes, which at 1,500 become 15,000 and 750. mss_ must keep the old size until the rate is
    // scaled too.
    for (std::size_t* bytes : {&min_cwnd_, &max_cwnd_, &cwnd_})
      *bytes = *bytes / mss_ * size + *bytes % mss_ * size / mss_;
    if (params_.scale_pacing_rate_by_mss) {
      pacing_rate_ = pacing_rate_ * (static_cast<double>(size) / static_cast<double>(mss_));
    }
    mss_ = size;
  }

  void on_packet_neutered(std::uint64_t number) override {
    model_.sampler.on_packet_neutered(number);
  }

  void on_packet_without_data(std::size_t bytes_in_flight) override {
    // With a full window it is the window that holds back the sending, not a lack of data.
    if (bytes_in_flight < cwnd_) model_.sampler.on_app_limited();
  }

 private:
  std::optional<Bandwidth> given_initial_rate() const {
    const auto& bytes = params_.initial_pacing_rate_bytes_per_second;
    return bytes ? std::optional(Bandwidth::of_bytes_per_second(*bytes)) : std::nullopt;
  }

  Bandwidth capped_rate() const {
    return std::min(pacing_rate_, max_pacing_rate_.value_or(pacing_rate_));
  }

  void update_pacing_rate(const CongestionEvent& event) {
    if (model_.bandwidth_estimate() == Bandwidth()) return;
    // The first acknowledgement replaces the guess at the round-trip time.
    if (model_.sampler.total_bytes_acked() == event.bytes_acked) {
      pacing_rate_ = std::min(Bandwidth::of(cwnd_, model_.min_rtt),
                              given_initial_rate().value_or(Bandwidth::infinite()));
      return;
    }
    const Bandwidth target = model_.bandwidth_estimate() * model_.pacing_gain;
    // Until full bandwidth is reached the rate normally only climbs, so a low early sample does
    // not slow startup; two parameters allow it to fall sooner.
    const bool may_fall =
        model_.full_bandwidth_reached ||
        (params_.bw_lo_mode != BwLoMode::Default && model_.round().loss_events > 0) ||
        (params_.decrease_startup_pacing_at_end_of_round &&
         model_.pacing_gain < params_.startup_pacing_gain);
    pacing_rate_ = may_fall ? target : std::max(pacing_rate_, target);
  }

  void update_window(const CongestionEvent& event) {
    const std::size_t target = std::clamp<std::size_t>(
        (model_.bandwidth_estimate() * model_.cwnd_gain).bytes_in(model_.min_rtt), min_cwnd_,
        NetworkModel::unbounded / 2);
    if (model_.full_bandwidth_reached) {
      // With a window of 50,000, 3,000 bytes acknowledged, a target of 40,000 and an ack height of
      // 5,000, the window falls to 45,000 at once; growth is limited to the acknowledged bytes.
      cwnd_ = std::min(cwnd_ + event.bytes_acked, target + model_.sampler.max_ack_height());
    } else if (cwnd_ < target || cwnd_ < 2 * min_cwnd_) {
      cwnd_ += event.bytes_acked;
    }
    // The minimum is applied last, so it wins over the limits of the modes, even in ProbeRTT.
    cwnd_ = std::max(std::min({cwnd_, modes_.cwnd_limit(), max_cwnd_}), min_cwnd_);
  }

  const BbrParams params_;
  NetworkModel model_;
  BbrModes modes_;
  std::size_t mss_;
  std::size_t min_cwnd_;  // also the first
  std::size_t max_cwnd_;
  std::size_t cwnd_;
  Bandwidth pacing_rate_;
  std::optional<Pacer> pacer_;
  std::optional<Bandwidth> max_pacing_rate_;  // only with a pacer
  std::optional<Instant> quiescence_start_;
  Bandwidth latest_send_rate_;
  Bandwidth latest_ack_rate_;
};

}  // namespace

std::unique_ptr<CongestionController> make_bbr2(const Settings& settings,
                                                std::size_t datagram_size) {
  return std::make_unique<Bbr2>(settings, datagram_size);
}

}  // namespace corvel_recovery
