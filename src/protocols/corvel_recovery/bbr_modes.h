#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "corvel_recovery/network_model.h"

namespace corvel_recovery {

// Chooses the gains of BBRv2 and the limit of its window. The four in the middle are ProbeBW.
//
//   startup     the bandwidth has not grown for three rounds, or much is lost   -> drain
//   drain       no more than the BDP is in flight                               -> down
//   down        the queue is gone, or a round trip has passed                   -> cruise
//               it is time to probe, or the last probe was only stopped         -> refill
//               on leaving: the least round-trip time is ten seconds old        -> probe_rtt
//   cruise      it is time to probe                                             -> refill
//   refill      a round has passed                                              -> up
//   up          much is lost, a queue stays, or it gets to where much was lost  -> down
//   probe_rtt   200 ms after half the BDP is in flight                          -> where down led
class BbrModes {
 public:
  // The model and the parameters must outlive this object.
  BbrModes(NetworkModel& model, const BbrParams& params) : model_(model), params_(params) {}

  void on_congestion_event(const CongestionEvent& event);
  // A packet is sent after nothing has been in flight since `since`.
  void on_exit_quiescence(Instant now, Instant since);

  bool is_probing_for_bandwidth() const;
  std::size_t cwnd_limit() const;
  std::string_view state_name() const;
  const std::optional<StartupExit>& startup_exit() const { return startup_exit_; }

 private:
  enum class Mode : std::uint8_t { startup, drain, probe_bw, probe_rtt };
  enum class Phase : std::uint8_t { down, cruise, refill, up };

  void in_startup(const CongestionEvent& event);
  void leave_startup(const CongestionEvent& event, StartupExitReason reason);
  void in_drain(const CongestionEvent& event);
  void in_probe_bw(const CongestionEvent& event);
  void in_probe_rtt(const CongestionEvent& event);
  void return_from_probe_rtt(Instant now);

  void in_down(const CongestionEvent& event);
  void in_up(const CongestionEvent& event);
  void enter(Phase phase, Instant now);
  void enter_down(Instant now, bool probed_too_high, bool stopped_risky_probe);
  void enter_up(const CongestionEvent& event);
  bool adapt_upper_bounds(const CongestionEvent& event);
  void raise_inflight_hi(const CongestionEvent& event);
  void raise_slope(const CongestionEvent& event);
  bool is_queueing(const CongestionEvent& event);
  bool is_time_to_probe(const CongestionEvent& event) const;
  std::size_t target_bytes_in_flight(const CongestionEvent& event) const;
  void set_gains(float cwnd_gain, float pacing_gain);

  NetworkModel& model_;
  const BbrParams& params_;
  Mode mode_ = Mode::startup;

  // startup
  Bandwidth full_bandwidth_baseline_;
  std::size_t rounds_without_growth_ = 0;
  std::optional<StartupExit> startup_exit_;

  // probe_bw: a cycle begins with `down`
  Phase phase_ = Phase::down;
  Instant cycle_start_time_;
  Instant phase_start_time_;
  std::size_t rounds_since_probe_ = 0;
  std::size_t rounds_in_phase_ = 0;
  std::size_t rounds_with_queueing_ = 0;
  unsigned probe_up_rounds_ = 0;    // inflight_hi grows twice as fast in each
  std::size_t probe_up_bytes_ = 0;  // to be acknowledged for each step of it
  std::size_t probe_up_acked_ = 0;
  bool has_advanced_max_bandwidth_ = false;
  bool is_sample_from_probing_ = false;
  bool probed_too_high_ = false;  // these two are of the last `up`
  bool stopped_risky_probe_ = false;

  std::optional<Instant> probe_rtt_exit_time_;
};

}  // namespace corvel_recovery
