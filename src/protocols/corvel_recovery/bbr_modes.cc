/*
 * Steers the sending by moving through modes on congestion events and writing gains and inflight
 * bounds into the shared model, from which the controller derives its rate and window.
 * on_congestion_event() hands the event to the handler of the current mode; within ProbeBW the
 * phases change through enter(), which resets their counters. Up searches for a higher bound,
 * excessive loss sets it anew, and down waits for the verdict on the last probe. phase_ keeps its
 * value during ProbeRTT, so the cycle can resume there.
 */
#include "corvel_recovery/bbr_modes.h"

#include <algorithm>

#include "text/enum_table.h"

namespace corvel_recovery {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t packet_size = 1300;
constexpr std::size_t queueing_allowance = 2 * packet_size;
constexpr std::size_t probe_bw_full_loss_count = 2;
constexpr Duration probe_wait_time = 2s + 500us;
constexpr std::size_t probe_max_rounds = 63;
constexpr unsigned max_probe_up_rounds = 30;
constexpr Duration probe_rtt_period = 10s;
constexpr Duration probe_rtt_duration = 200ms;
constexpr float probe_rtt_bdp_fraction = 0.5f;

}  // namespace

void BbrModes::on_congestion_event(const CongestionEvent& event) {
  // A mode that is entered sees the event too.
  for (int evaluations = 0; evaluations < 4; ++evaluations) {
    // The mode is remembered so that one pass runs one handler. Startup can lead through drain and
    // ProbeBW to ProbeRTT in a single event, which takes all four passes.
    const Mode before = mode_;
    if (before == Mode::startup) in_startup(event);
    if (before == Mode::drain) in_drain(event);
    if (before == Mode::probe_bw) in_probe_bw(event);
    if (before == Mode::probe_rtt) in_probe_rtt(event);
    if (mode_ == before) return;
  }
}

void BbrModes::on_exit_quiescence(Instant now, Instant since) {
  if (mode_ == Mode::probe_bw) {
    model_.min_rtt_timestamp += now - since;  // an idle path has no queue to be fooled by
  } else if (mode_ == Mode::probe_rtt && now > probe_rtt_exit_time_) {
    return_from_probe_rtt(now);
  }
}

bool BbrModes::is_probing_for_bandwidth() const {
  // Relies on the order of Phase, with refill and up last.
  return mode_ == Mode::startup || (mode_ == Mode::probe_bw && phase_ >= Phase::refill);
}

std::size_t BbrModes::cwnd_limit() const {
  if (mode_ == Mode::probe_rtt) {
    return std::min({model_.inflight_lo, model_.inflight_hi_with_headroom(),
                     model_.bdp(probe_rtt_bdp_fraction)});
  }
  if (mode_ != Mode::probe_bw) return model_.inflight_lo;
  return std::min(model_.inflight_lo, phase_ == Phase::cruise ? model_.inflight_hi_with_headroom()
                                                              : model_.inflight_hi);
}

std::string_view BbrModes::state_name() const {
  constexpr text::EnumTable<Phase> phases{
      {"bbr_probe_bw_down", "bbr_probe_bw_cruise", "bbr_probe_bw_refill", "bbr_probe_bw_up"}};
  if (mode_ == Mode::probe_bw) return phases[phase_];
  if (mode_ == Mode::probe_rtt) return "bbr_probe_rtt";
  return mode_ == Mode::startup ? "bbr_startup" : "bbr_drain";
}

void BbrModes::set_gains(float cwnd_gain, float pacing_gain) {
  model_.cwnd_gain = cwnd_gain;
  model_.pacing_gain = pacing_gain;
}

// ---- Startup and drain ----

void BbrModes::in_startup(const CongestionEvent& event) {
  if (!event.end_of_round_trip) return;
  // The baseline moves only on enough growth, so slow growth adds up: with a threshold of 1.25 and
  // a baseline of 10, rounds at 11 and 12 fall short, but 13 passes.
  if (model_.max_bandwidth() >= full_bandwidth_baseline_ * params_.full_bw_threshold) {
    full_bandwidth_baseline_ = model_.max_bandwidth();
    rounds_without_growth_ = 0;
    return;
  }

  const auto& state = event.sample.last_send_state;
  if (!state || (state->is_app_limited && params_.ignore_app_limited_for_no_bandwidth_growth))
    return;
  ++rounds_without_growth_;
  // An app-limited round may raise the count, but the exit waits for a round that was not.
  if (state->is_app_limited) return;
  if (rounds_without_growth_ >= params_.startup_full_bw_rounds) {
    leave_startup(event, StartupExitReason::BandwidthPlateau);
  } else if (model_.is_loss_excessive(event, params_.startup_full_loss_count)) {
    model_.inflight_hi = std::max(model_.bdp(), model_.round().max_bytes_delivered);
    leave_startup(event, StartupExitReason::Loss);
  }
}

void BbrModes::leave_startup(const CongestionEvent& event, StartupExitReason reason) {
  startup_exit_ = {event.prior_cwnd, model_.max_bandwidth().bytes_per_second(), reason};
  model_.full_bandwidth_reached = true;
  model_.bandwidth_lo.reset();
  mode_ = Mode::drain;
}

void BbrModes::in_drain(const CongestionEvent& event) {
  set_gains(params_.drain_cwnd_gain, params_.drain_pacing_gain);
  if (event.bytes_in_flight > model_.bdp()) return;
  mode_ = Mode::probe_bw;
  enter_down(event.time, false, false);
}

// ---- ProbeBW ----

void BbrModes::in_probe_bw(const CongestionEvent& event) {
  if (event.end_of_round_trip) {
    // The comparison adds 0 or 1: a round that ends with the very event that began the cycle or
    // phase is not counted.
    rounds_since_probe_ += cycle_start_time_ != event.time;
    rounds_in_phase_ += phase_start_time_ != event.time;
  }

  const Phase before = phase_;
  if (before == Phase::down) in_down(event);
  if (before == Phase::up) in_up(event);
  if (before == Phase::cruise || before == Phase::refill) adapt_upper_bounds(event);
  if (before == Phase::cruise && is_time_to_probe(event)) enter(Phase::refill, event.time);
  if (before == Phase::refill && rounds_in_phase_ > 0 && event.end_of_round_trip) enter_up(event);

  // phase_ already names where down led, and ProbeRTT returns to it. The old minimum gives way to
  // the RTT of this event, even if that is longer.
  if (before == Phase::down && phase_ != Phase::down && event.sample.rtt &&
      event.time >= model_.min_rtt_timestamp + probe_rtt_period) {
    model_.min_rtt = *event.sample.rtt;
    model_.min_rtt_timestamp = event.time;
    mode_ = Mode::probe_rtt;
    probe_rtt_exit_time_.reset();
    set_gains(params_.probe_rtt_cwnd_gain, params_.probe_rtt_pacing_gain);
  } else if (phase_ == Phase::up) {
    set_gains(params_.probe_bw_up_cwnd_gain, params_.probe_bw_probe_up_pacing_gain);
  } else {
    set_gains(params_.probe_bw_cwnd_gain,
              phase_ == Phase::down ? params_.probe_bw_probe_down_pacing_gain : 1);
  }
}

void BbrModes::in_down(const CongestionEvent& event) {
  // The packets of the probe have all been heard of.
  if (rounds_in_phase_ == 1 && event.end_of_round_trip) {
    is_sample_from_probing_ = false;
    if (const auto& state = event.sample.last_send_state; !state || !state->is_app_limited) {
      model_.advance_max_bandwidth();
      has_advanced_max_bandwidth_ = true;
    }
    // The last up stopped only at a bound that an earlier probe had found too high. enter_down()
    // cleared probed_too_high_ in the same step, so the next up may pass that bound.
    if (stopped_risky_probe_ && !probed_too_high_) return enter(Phase::refill, event.time);
  }

  adapt_upper_bounds(event);
  if (is_time_to_probe(event)) return enter(Phase::refill, event.time);
  const bool has_lasted =
      !params_.disable_probe_down_early_exit && event.time - phase_start_time_ > model_.min_rtt;
  const bool has_drained = event.bytes_in_flight <= model_.inflight_hi_with_headroom() &&
                           event.bytes_in_flight < model_.bdp();
  if (has_lasted || has_drained) enter(Phase::cruise, event.time);
}

void BbrModes::in_up(const CongestionEvent& event) {
  if (adapt_upper_bounds(event)) return enter_down(event.time, true, false);
  raise_inflight_hi(event);
  if (probed_too_high_ && event.had_reached(model_.inflight_hi))
    return enter_down(event.time, false, true);
  if (rounds_in_phase_ > 0 && is_queueing(event)) enter_down(event.time, false, false);
}

void BbrModes::enter(Phase phase, Instant now) {
  // The maximum advances once per cycle: in_down() does it after a round, and otherwise leaving
  // down makes up for it.
  if (phase_ == Phase::down && phase != Phase::down &&
      !std::exchange(has_advanced_max_bandwidth_, true)) {
    model_.advance_max_bandwidth();
  }
  phase_ = phase;
  phase_start_time_ = now;
  rounds_in_phase_ = 0;
  // Down keeps the flag, because packets sent during up are still being answered in its first
  // round.
  if (phase != Phase::down) is_sample_from_probing_ = phase == Phase::up;

  if (phase == Phase::cruise) {
    if (model_.inflight_lo != NetworkModel::unbounded)
      model_.inflight_lo = std::min(model_.inflight_lo, model_.inflight_hi);
    return;
  }
  if (phase == Phase::refill) {
    stopped_risky_probe_ = false;
    model_.bandwidth_lo.reset();
    model_.inflight_lo = NetworkModel::unbounded;
    probe_up_rounds_ = 0;
    probe_up_acked_ = 0;
  }
  model_.restart_round();
  rounds_with_queueing_ = 0;
}

void BbrModes::enter_down(Instant now, bool probed_too_high, bool stopped_risky_probe) {
  enter(Phase::down, now);
  probed_too_high_ = probed_too_high;
  stopped_risky_probe_ = stopped_risky_probe;
  cycle_start_time_ = now;
  rounds_since_probe_ = 0;
  has_advanced_max_bandwidth_ = false;
  if (params_.bw_lo_mode != BwLoMode::Default) model_.bandwidth_lo.reset();
}

void BbrModes::enter_up(const CongestionEvent& event) {
  enter(Phase::up, event.time);
  raise_slope(event);
}

// True when the probe has gone too high.
bool BbrModes::adapt_upper_bounds(const CongestionEvent& event) {
  const auto& state = event.sample.last_send_state;
  if (!state) return false;
  const std::size_t inflight_at_send =
      params_.use_bytes_delivered_for_inflight_hi
          ? model_.sampler.total_bytes_acked() - state->total_bytes_acked
          : state->bytes_in_flight;
  if (!is_sample_from_probing_) {
    model_.inflight_hi = std::max(model_.inflight_hi, inflight_at_send);
    return false;
  }
  if (!model_.is_loss_excessive(event, probe_bw_full_loss_count)) return false;

  // Cleared so that one probe resets the bound at most once.
  is_sample_from_probing_ = false;
  if (!state->is_app_limited || params_.max_probe_up_queue_rounds > 0) {
    // With 80,000 bytes at send, 60,000 delivered, a target of 100,000 and a beta of 0.3, the
    // bound becomes 80,000; the 70,000 from the target is only a floor.
    model_.inflight_hi = std::max({inflight_at_send, model_.round().max_bytes_delivered,
                                   scaled(target_bytes_in_flight(event), 1 - NetworkModel::beta)});
  }
  return true;
}

// Raises the bound only while it is what limits the sending.
void BbrModes::raise_inflight_hi(const CongestionEvent& event) {
  if (!event.had_reached(event.prior_cwnd) || event.prior_cwnd < model_.inflight_hi) return;
  probe_up_acked_ += event.bytes_acked;
  // With 7,000 bytes acknowledged and 3,000 per step, the bound grows by two packets, 2,600 bytes,
  // and 1,000 carry over.
  model_.inflight_hi += probe_up_acked_ / probe_up_bytes_ * packet_size;
  probe_up_acked_ %= probe_up_bytes_;
  if (event.end_of_round_trip) raise_slope(event);
}

void BbrModes::raise_slope(const CongestionEvent& event) {
  // A window that stays at 41,600 bytes asks for 41,600 acknowledged bytes per step at first, then
  // 20,800 and 10,400, down to 1,300 after five halvings. The floor also keeps the divisor in
  // raise_inflight_hi() above zero, so enter_up() must call this first.
  probe_up_bytes_ = std::max(event.prior_cwnd >> probe_up_rounds_, packet_size);
  probe_up_rounds_ = std::min(probe_up_rounds_ + 1, max_probe_up_rounds);
}

bool BbrModes::is_queueing(const CongestionEvent& event) {
  if (params_.max_probe_up_queue_rounds == 0) {
    // With a BDP of 40,000 and a threshold of 1.25, a single event with 52,600 bytes in flight is
    // enough.
    return event.bytes_in_flight >=
           scaled(model_.bdp(), params_.full_bw_threshold) + queueing_allowance;
  }
  if (!event.end_of_round_trip) return false;
  const std::size_t target =
      std::max(model_.bdp(params_.full_bw_threshold), model_.bdp() + queueing_allowance);
  // Here a queue has to last: with the same numbers even the least in flight must stay at 50,000
  // or more for several rounds in a row if the parameter asks for it, and one lower round starts
  // the count again.
  rounds_with_queueing_ =
      model_.round().min_bytes_in_flight < target ? 0 : rounds_with_queueing_ + 1;
  return rounds_with_queueing_ >= params_.max_probe_up_queue_rounds;
}

// Reno wins back one packet per round, so a target of 39,000 bytes waits 30 rounds, and one of
// 130,000, which is 100 packets, is held to 63. The time limit applies with or without Reno
// coexistence.
bool BbrModes::is_time_to_probe(const CongestionEvent& event) const {
  if (event.time - cycle_start_time_ > probe_wait_time) return true;
  // Reno would have won back a loss by now.
  return params_.enable_reno_coexistence &&
         rounds_since_probe_ >=
             std::min(probe_max_rounds, target_bytes_in_flight(event) / packet_size);
}

std::size_t BbrModes::target_bytes_in_flight(const CongestionEvent& event) const {
  return std::min(model_.bandwidth_estimate().bytes_in(model_.min_rtt), event.prior_cwnd);
}

// ---- ProbeRTT ----

// The window does not go below its minimum, so waiting for less in flight would have no end.
void BbrModes::in_probe_rtt(const CongestionEvent& event) {
  if (probe_rtt_exit_time_) {
    if (event.time > *probe_rtt_exit_time_) return_from_probe_rtt(event.time);
  } else if (event.bytes_in_flight <=
             std::max(model_.bdp(probe_rtt_bdp_fraction), event.min_cwnd)) {
    // Counted from the first event that sees so little in flight; the return needs a later event
    // past this time.
    probe_rtt_exit_time_ = event.time + probe_rtt_duration;
  }
}

// The phase begins anew and so does the cycle's clock, so the time spent in ProbeRTT does not
// bring the next probe nearer. After a call from in_probe_rtt() the same event goes on to
// in_probe_bw(), which sets the gains again.
void BbrModes::return_from_probe_rtt(Instant now) {
  mode_ = Mode::probe_bw;
  cycle_start_time_ = now;
  enter(phase_, now);
}

}  // namespace corvel_recovery
