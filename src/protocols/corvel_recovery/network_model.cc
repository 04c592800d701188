/*
 * Turns each feedback into bandwidth, round-trip time and loss figures, and derives from them the
 * bounds that limit sending. `begin_event` detects the end of a round, feeds the sampler, updates
 * the totals and lowers the bounds; `finish_event` then clears the totals if the round is over.
 * Rounds are told apart by packet numbers, so each sent packet has to pass through
 * `on_packet_sent`.
 */
#include "corvel_recovery/network_model.h"

#include <algorithm>

namespace corvel_recovery {
namespace {

// Left free below inflight_hi, for other flows.
constexpr float inflight_hi_headroom = 0.15f;

}  // namespace

std::size_t scaled(std::size_t bytes, float factor) {
  const float product = static_cast<float>(bytes) * factor;
  // Written as a negation so that NaN gives zero too. The next line catches products that do not
  // fit, whose conversion would be undefined.
  if (!(product > 0)) return 0;
  return product >= 0x1p64f ? NetworkModel::unbounded : static_cast<std::size_t>(product);
}

NetworkModel::NetworkModel(const BbrParams& params, Duration initial_rtt)
    : sampler(params),
      min_rtt(initial_rtt),
      cwnd_gain(params.startup_cwnd_gain),
      pacing_gain(params.startup_pacing_gain),
      params_(params) {}

void NetworkModel::on_packet_sent(const SentPacket& packet, std::size_t bytes_in_flight) {
  // The initial round-trip time begins to age at the first send, not at construction.
  if (!last_sent_packet_) min_rtt_timestamp = packet.time_sent;
  last_sent_packet_ = packet.number;
  round_.min_bytes_in_flight = std::min(round_.min_bytes_in_flight, bytes_in_flight);
  sampler.on_packet_sent(packet, bytes_in_flight);
}

void NetworkModel::begin_event(const Feedback& feedback, CongestionEvent& event) {
  // A number compares greater than an empty optional, so the first acknowledgement ends a round.
  event.end_of_round_trip =
      !feedback.acked.empty() && feedback.acked.back()->number > end_of_round_trip_;
  if (event.end_of_round_trip) {
    ++round_trip_count_;
    end_of_round_trip_ = last_sent_packet_;
  }

  // Read before the sampler counts this feedback; the difference gives `bytes_acked`.
  const std::size_t acked_before = sampler.total_bytes_acked();
  const EventSample& sample = event.sample = sampler.on_feedback(
      feedback, max_bandwidth(), bandwidth_lo.value_or(Bandwidth::infinite()), round_trip_count_);
  // A rate that the application held back shows only that the path can do at least that.
  if (sample.max_bandwidth && (!sample.is_app_limited || sample.max_bandwidth > max_bandwidth())) {
    max_bandwidth_[1] = std::max(max_bandwidth_[1], *sample.max_bandwidth);
  }
  if (sample.rtt && sample.rtt < min_rtt) {
    min_rtt = *sample.rtt;
    min_rtt_timestamp = event.time;
  }

  event.bytes_acked = sampler.total_bytes_acked() - acked_before;
  for (const SentPacket* packet : feedback.lost) event.bytes_lost += packet->size;
  event.bytes_in_flight = feedback.bytes_in_flight;
  round_.bytes_lost += event.bytes_lost;
  round_.loss_events += event.bytes_lost > 0;
  if (event.bytes_acked > 0 && sample.last_send_state) {
    round_.max_bytes_delivered =
        std::max(round_.max_bytes_delivered,
                 sampler.total_bytes_acked() - sample.last_send_state->total_bytes_acked);
  }
  round_.min_bytes_in_flight = std::min(round_.min_bytes_in_flight, event.bytes_in_flight);
  bandwidth_latest_ = std::max(bandwidth_latest_, sample.max_bandwidth.value_or(Bandwidth()));
  inflight_latest_ = std::max(inflight_latest_, sample.max_inflight);

  params_.bw_lo_mode == BwLoMode::Default ? lower_bounds_once_a_round(event)
                                          : lower_bandwidth_at_each_loss(event);
  if (!event.end_of_round_trip) return;
  // At the end of a round the newest sample replaces the maximum instead of joining it. This comes
  // after the bounds were lowered, since they need the maximum of the round that ended.
  bandwidth_latest_ = sample.max_bandwidth.value_or(bandwidth_latest_);
  if (sample.max_inflight > 0) inflight_latest_ = sample.max_inflight;
}

void NetworkModel::finish_event(const CongestionEvent& event) {
  if (event.end_of_round_trip) round_ = {};
}

void NetworkModel::lower_bounds_once_a_round(const CongestionEvent& event) {
  if (!event.end_of_round_trip || event.is_probing_for_bandwidth || round_.bytes_lost == 0) return;
  // Falls by 30 percent, but not below what was just delivered: from 10 MB/s the bound goes to 7
  // MB/s, or to 8 MB/s if the latest rate was 8.
  bandwidth_lo = std::max(bandwidth_latest_, bandwidth_lo.value_or(max_bandwidth()) * (1 - beta));
  if (inflight_lo == unbounded) inflight_lo = event.prior_cwnd;
  inflight_lo = std::max(inflight_latest_, scaled(inflight_lo, 1 - beta));
}

void NetworkModel::lower_bandwidth_at_each_loss(const CongestionEvent& event) {
  // With a gain below 1 the sender is already holding back, so a loss does not lower the bound
  // further.
  if (event.bytes_lost == 0 || pacing_gain < 1) return;
  const Bandwidth before = bandwidth_lo.value_or(max_bandwidth());
  if (!prior_bandwidth_lo_) prior_bandwidth_lo_ = before;

  auto less_the_share_of = [&](std::size_t whole) {
    return before * (1 - static_cast<double>(event.bytes_lost) / static_cast<double>(whole));
  };
  // A loss of 5000 bytes from a window of 100000 takes 5 percent off the bound.
  Bandwidth reduced = less_the_share_of(event.prior_cwnd);
  if (params_.bw_lo_mode == BwLoMode::MinRttReduction) {
    reduced = before - Bandwidth::of(event.bytes_lost, min_rtt);
  } else if (params_.bw_lo_mode == BwLoMode::InflightReduction) {
    reduced = less_the_share_of(std::max(bdp(), event.prior_bytes_in_flight));
  }

  Bandwidth floor = event.sample.max_bandwidth.value_or(bandwidth_latest_);
  // A sample taken while pacing above the threshold counts for less: at twice the threshold, the
  // floor is half the sample.
  if (pacing_gain > params_.full_bw_threshold)
    floor = floor * (params_.full_bw_threshold / pacing_gain);
  bandwidth_lo = std::max(reduced, floor);
  if (event.end_of_round_trip) {
    // Several losses add up within a round. If its last event has a loss too, the total fall is
    // held to 30 percent of the value at the first one.
    bandwidth_lo =
        std::max(*bandwidth_lo, *std::exchange(prior_bandwidth_lo_, std::nullopt) * (1 - beta));
  }
}

void NetworkModel::advance_max_bandwidth() {
  // A cycle without a sample does not push out the older maximum, which would leave no bandwidth
  // at all.
  if (max_bandwidth_[1] > Bandwidth()) max_bandwidth_ = {max_bandwidth_[1], Bandwidth()};
}

std::size_t NetworkModel::inflight_hi_with_headroom() const {
  // A bound of 100000 bytes gives 85000.
  return inflight_hi - scaled(inflight_hi, inflight_hi_headroom);
}

void NetworkModel::restart_round() {
  round_ = {};
  end_of_round_trip_ = last_sent_packet_;
}

bool NetworkModel::is_loss_excessive(const CongestionEvent& event,
                                     std::size_t min_loss_events) const {
  // Compares with what was in flight when the sampled packet left; without that state no loss
  // counts as excessive.
  const auto& state = event.sample.last_send_state;
  return state && round_.loss_events >= min_loss_events &&
         round_.bytes_lost > scaled(state->bytes_in_flight, params_.loss_threshold);
}

}  // namespace corvel_recovery
