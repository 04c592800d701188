// How the loss recovery and the congestion control of a path can be tuned, and what they tell.

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace corvel_recovery {

using Duration = std::chrono::nanoseconds;
using Instant = std::chrono::time_point<std::chrono::steady_clock, Duration>;
// The time of a timer that is not set.
inline constexpr Instant never = Instant::max();

enum class CongestionAlgorithm : std::uint8_t {
  Reno = 0,
  Cubic = 1,
  Bbr2Gcongestion = 4,
  CwndMax = 5,  // a window that never limits
};

// How BBRv2 lowers its estimate of the bandwidth after a loss.
enum class BwLoMode : std::uint8_t { Default, MinRttReduction, InflightReduction, CwndReduction };

// The parameters of BBRv2 that are not fixed.
struct BbrParams {
  float startup_cwnd_gain = 2.0f;
  float startup_pacing_gain = 2.773f;
  float full_bw_threshold = 1.25f;
  std::size_t startup_full_bw_rounds = 3;
  std::size_t startup_full_loss_count = 8;
  float drain_cwnd_gain = 2.0f;
  float drain_pacing_gain = 1.0f / 2.885f;
  bool enable_reno_coexistence = true;
  float probe_bw_probe_up_pacing_gain = 1.25f;
  float probe_bw_probe_down_pacing_gain = 0.9f;
  float probe_bw_cwnd_gain = 2.0f;
  float probe_bw_up_cwnd_gain = 2.25f;
  std::size_t max_probe_up_queue_rounds = 2;
  float probe_rtt_pacing_gain = 1.0f;
  float probe_rtt_cwnd_gain = 1.0f;
  float loss_threshold = 0.015f;
  bool use_bytes_delivered_for_inflight_hi = true;
  bool decrease_startup_pacing_at_end_of_round = true;
  bool enable_overestimate_avoidance = false;
  bool choose_a0_point_fix = false;
  BwLoMode bw_lo_mode = BwLoMode::Default;
  bool ignore_app_limited_for_no_bandwidth_growth = true;
  std::optional<std::uint64_t> initial_pacing_rate_bytes_per_second;
  bool scale_pacing_rate_by_mss = false;
  bool disable_probe_down_early_exit = false;
  bool time_sent_set_to_now = true;
};

struct Settings {
  CongestionAlgorithm cc_algorithm = CongestionAlgorithm::Cubic;
  std::size_t initial_congestion_window_packets = 10;
  Duration initial_rtt = std::chrono::milliseconds(333);

  // Reno and CUBIC.
  bool hystart = true;
  bool cubic_idle_restart_from_ack = true;

  // BBRv2.
  BbrParams custom_bbr_params;
  bool pacing = true;
  std::optional<std::uint64_t> max_pacing_rate_mbps;
  bool enable_relaxed_loss_threshold = false;
};

enum class StartupExitReason : std::uint8_t {
  Loss,
  BandwidthPlateau,
  PersistentQueue,
  ConservativeSlowStartRounds
};

// How the window's first, exponential growth ended.
struct StartupExit {
  std::size_t cwnd = 0;
  std::optional<std::uint64_t> bandwidth;  // bytes per second
  StartupExitReason reason = StartupExitReason::Loss;

  bool operator==(const StartupExit&) const = default;
};

}  // namespace corvel_recovery
