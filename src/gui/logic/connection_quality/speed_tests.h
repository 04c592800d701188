// A speed test, which the daemon runs twice: past the client, and through it.

#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "connection_quality/health.h"
#include "timing/date_time.h"

namespace connection_quality {

enum class SpeedTestPhase : std::uint8_t { idle, running, done, failed };
enum class SpeedTestStep : std::uint8_t { latency, packet_loss, download, upload };
inline constexpr int speed_test_steps = 4;

struct SpeedTestDaemonFailure {
  std::string message;
  bool operator==(const SpeedTestDaemonFailure&) const = default;
};
struct SpeedTestTimedOut {
  bool operator==(const SpeedTestTimedOut&) const = default;
};
struct SpeedTestUnreachable {  // the daemon
  bool operator==(const SpeedTestUnreachable&) const = default;
};
using SpeedTestFailure =
    std::variant<SpeedTestDaemonFailure, SpeedTestTimedOut, SpeedTestUnreachable>;

struct SpeedTestDirection {
  double mbps = 0;
  double loaded_latency_ms = 0;
  std::int64_t rpm = 0;  // round trips a minute
  bool operator==(const SpeedTestDirection&) const = default;
};

struct SpeedTestPath {
  double unloaded_latency_ms = 0;
  double jitter_ms = 0;
  std::optional<double> loss_percent;  // nothing when it could not be measured
  SpeedTestDirection download, upload;
  bool operator==(const SpeedTestPath&) const = default;
};

// A test while it runs: what the path that is being measured has given so far.
struct SpeedTestLive {
  bool inside_tunnel = false;
  std::optional<SpeedTestStep> step;  // nothing while the daemon prepares
  int completed = 0;                  // paths
  std::optional<double> unloaded_latency_ms, jitter_ms, loss_percent;
  std::optional<double> download_mbps, upload_mbps;
  std::optional<double> goodput_mbps;  // at this moment
  std::vector<double> samples;         // of that, in this step; at most 60, oldest first
  bool operator==(const SpeedTestLive&) const = default;
};

struct SpeedTestState {
  SpeedTestPhase phase = SpeedTestPhase::idle;
  std::optional<SpeedTestPath> outside_tunnel, inside_tunnel;
  std::optional<SpeedTestFailure> failure;
  std::optional<timing::WallTime> finished_at;  // when the app has seen it end
  std::optional<SpeedTestLive> live;
  bool operator==(const SpeedTestState&) const = default;

  static SpeedTestState failed(SpeedTestFailure why);
  bool has_result() const { return outside_tunnel || inside_tunnel; }

  // From what the daemon answers to both requests for speed tests.
  static std::expected<SpeedTestState, std::string> from_daemon_json(std::string_view json);
};

// ---- What a connection is good for ----

enum class SpeedTestUse : std::uint8_t { video_calls, streaming, gaming };
inline constexpr std::array speed_test_uses = {SpeedTestUse::video_calls, SpeedTestUse::streaming,
                                               SpeedTestUse::gaming};

// ok, degraded or down
Health fitness(const SpeedTestPath& path, SpeedTestUse use);

}  // namespace connection_quality
