/*
 * Schedules pings and sizes the receive window from their answers. take_ping() records when a ping
 * leaves, on_data() counts the bytes that arrive, and on_pong() gives both to BdpEstimator and
 * sets the time of the next measurement. expires_at_ holds the deadline while an answer is
 * awaited; the pong clears it.
 */
#include "http2/pinger.h"

#include <algorithm>
#include <utility>

namespace http2 {
namespace {

constexpr std::size_t bdp_limit = 16 << 20;
constexpr std::chrono::seconds long_pause(10);

}  // namespace

std::optional<std::uint32_t> BdpEstimator::measure(std::size_t bytes, async::Duration round_trip) {
  const double sample =
      std::chrono::duration<double>(std::max(round_trip, async::Duration(1))).count();
  // From an average of 0.1 s, a sample of 0.18 s leads to 0.11 s.
  round_trip_ = round_trip_ == 0 ? sample : round_trip_ + (sample - round_trip_) / 8;
  const double bandwidth = static_cast<double>(bytes) / (round_trip_ * 1.5);
  const bool is_best = bandwidth >= best_bandwidth_;
  if (is_best) best_bandwidth_ = bandwidth;
  // Growth needs the best bandwidth so far and two thirds of the window used: at 65535 the
  // threshold is 43690, so 50000 bytes pass and give 100000.
  if (window_ >= bdp_limit || !is_best || bytes < std::size_t{window_} * 2 / 3) {
    stabilize();
    return std::nullopt;
  }
  window_ = static_cast<std::uint32_t>(std::min(2 * bytes, bdp_limit));
  stable_count_ = 0;
  pause_ /= 2;
  return window_;
}

void BdpEstimator::stabilize() {
  // Two measurements without growth make the pause four times as long: from 100 ms to 400, 1600,
  // 6400 and 25600, where it stops rising.
  if (pause_ >= long_pause || ++stable_count_ < 2) return;
  pause_ *= 4;
  stable_count_ = 0;
}

Pinger::Pinger(const Config& config, async::Instant now)
    : interval_(config.keep_alive_interval),
      patience_(config.keep_alive_timeout),
      while_idle_(config.keep_alive_while_idle),
      last_read_(now),
      next_measurement_(now) {
  if (config.adaptive_window) estimator_.emplace(config.initial_stream_window);
}

void Pinger::on_data(std::size_t size, async::Instant now) {
  if (!estimator_ || now < next_measurement_) return;
  measured_bytes_ += size;
  wants_ping_ = !sent_at_;
}

std::optional<std::uint32_t> Pinger::on_pong(async::Instant now) {
  const auto sent_at = std::exchange(sent_at_, std::nullopt);
  expires_at_ = async::never;
  if (!sent_at || !estimator_) return std::nullopt;
  const auto window = estimator_->measure(std::exchange(measured_bytes_, 0), now - *sent_at);
  next_measurement_ = now + estimator_->pause();
  return window;
}

void Pinger::demand_answer(async::Instant now, async::Duration patience) {
  // A later demand can bring the deadline forward but not put it off.
  expires_at_ = std::min(expires_at_, now + patience);
  wants_ping_ = !sent_at_;
}

bool Pinger::take_ping(async::Instant now, bool is_idle) {
  if (expires_at_ == async::never && now >= timeout(is_idle)) demand_answer(now, patience_);
  if (!std::exchange(wants_ping_, false)) return false;
  sent_at_ = now;
  return true;
}

async::Instant Pinger::timeout(bool is_idle) const {
  if (expires_at_ != async::never) return expires_at_;
  return interval_ && (!is_idle || while_idle_) ? last_read_ + *interval_ : async::never;
}

}  // namespace http2
