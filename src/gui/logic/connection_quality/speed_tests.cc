/*
 * Translates the daemon's JSON into SpeedTestState and judges how well a measured path suits a
 * use. The JSON is nested: from_daemon_json parses the outer answer, and progress or results
 * inside it are again JSON text, which read parses and passes to the state_of for that type. On
 * the way, bits per second become megabits and loss rates become percent. fitness is separate and
 * works on a finished SpeedTestPath.
 */
#include "connection_quality/speed_tests.h"

#include <limits>

#include "record/outcome.h"
#include "speed_results/speed_results.h"
#include "text/enum_table.h"
#include "vayl_ipc/answers.h"

namespace connection_quality {

namespace {

using speed_results::RpmResults;
using speed_results::SpeedTestData;
using speed_results::SpeedTestDexData;
using speed_results::SpeedTestProgress;

constexpr double megabit = 1'000'000;

// A rate of 0.02 gives 2 percent. A rate of 0 is a measurement, and stays apart from nothing.
std::optional<double> loss_percent_of(std::optional<double> rate) {
  if (!rate || *rate >= 1) return std::nullopt;  // 1 stands for no measurement
  return *rate * 100;
}

SpeedTestDirection direction_of(const RpmResults& told) {
  return {static_cast<double>(told.throughput_bps) / megabit, told.loaded_latency_ms,
          static_cast<std::int64_t>(told.rpm)};
}

// A path whose latency and both throughputs are zero counts as not measured. has_result() relies
// on this, since it only asks whether a path is there.
std::optional<SpeedTestPath> path_of(const std::optional<SpeedTestData>& told) {
  const bool is_measured =
      told && (told->unloaded_latency_ms != 0 || told->download.throughput_bps != 0 ||
               told->upload.throughput_bps != 0);
  if (!is_measured) return std::nullopt;
  return SpeedTestPath{told->unloaded_latency_ms, told->jitter_ms,
                       loss_percent_of(told->packet_loss_rate), direction_of(told->download),
                       direction_of(told->upload)};
}

SpeedTestState state_of(const SpeedTestDexData& results) {
  return {.phase = SpeedTestPhase::done,
          .outside_tunnel = path_of(results.outside_tunnel),
          .inside_tunnel = path_of(results.inside_tunnel)};
}

// live describes the path being measured now, while the finished path past the client is already
// put where a done test has it.
SpeedTestState state_of(const SpeedTestProgress& progress) {
  const speed_results::SpeedTestStepReport& current = progress.current;
  SpeedTestLive live{.inside_tunnel = progress.interface == "tunnel",
                     .step = {},
                     .completed = static_cast<int>(progress.completed.size()),
                     .unloaded_latency_ms = current.unloaded_latency_ms,
                     .jitter_ms = current.jitter_ms,
                     .loss_percent = loss_percent_of(current.packet_loss_rate)};
  // The step is carried over by its number, so SpeedTestStep must keep the order of the daemon's
  // steps.
  if (current.running) live.step = static_cast<SpeedTestStep>(*current.running);
  if (current.download) live.download_mbps = direction_of(*current.download).mbps;
  if (current.upload) live.upload_mbps = direction_of(*current.upload).mbps;
  if (current.goodput_bps) {
    live.goodput_mbps = static_cast<double>(*current.goodput_bps) / megabit;
    // One answer holds one reading at most; SpeedTestKeeper joins the readings of successive
    // answers into a series.
    live.samples = {*live.goodput_mbps};
  }
  SpeedTestState state{.phase = SpeedTestPhase::running};
  for (const auto& path : progress.completed) {
    if (path.interface != "default") continue;
    state.outside_tunnel = path_of(path.output.data);
    break;
  }
  state.live = std::move(live);
  return state;
}

// The type chooses the state_of. An overload for a further type must be declared above this
// template, or the call below does not find it.
template <class T>
std::expected<SpeedTestState, std::string> read(const std::string& json) {
  const auto told = record::from_json<T>(json);
  if (!told) return std::unexpected(told.error().to_text());
  return state_of(*told);
}

}  // namespace

SpeedTestState SpeedTestState::failed(SpeedTestFailure why) {
  return {.phase = SpeedTestPhase::failed, .failure = std::move(why)};
}

// An error at either level comes back as text. A running test without progress yet has only its
// phase, and an answer that is none of the three kinds below gives the idle state.
std::expected<SpeedTestState, std::string> SpeedTestState::from_daemon_json(std::string_view json) {
  const auto told = record::from_json<vayl_ipc::SpeedTestIpcReportState>(json);
  if (!told) return std::unexpected(told.error().to_text());
  if (const auto* running = std::get_if<vayl_ipc::SpeedTestInProgress>(&*told)) {
    if (running->progress) return read<SpeedTestProgress>(*running->progress);
    return SpeedTestState{.phase = SpeedTestPhase::running};
  }
  if (const auto* success = std::get_if<vayl_ipc::SpeedTestSuccess>(&*told))
    return read<SpeedTestDexData>(success->results);
  if (const auto* why = std::get_if<vayl_ipc::Failed>(&*told))
    return failed(SpeedTestDaemonFailure{why->error});
  return SpeedTestState();
}

// ---- What a connection is good for ----

namespace {

// As a maximum, it lets every finite value pass, so a row can leave out the limits that do not
// matter to the use.
constexpr double no_limit = std::numeric_limits<double>::infinity();

struct SpeedTestLimits {
  double min_download_mbps = 0;
  double min_upload_mbps = 0;
  double max_latency_ms = no_limit;
  double max_jitter_ms = no_limit;
  double max_loss_percent = no_limit;

  // The limits themselves still pass. A loss that was not measured counts as 0, so it cannot spoil
  // the verdict.
  bool meets(const SpeedTestPath& path) const {
    return path.download.mbps >= min_download_mbps && path.upload.mbps >= min_upload_mbps &&
           path.unloaded_latency_ms <= max_latency_ms && path.jitter_ms <= max_jitter_ms &&
           path.loss_percent.value_or(0) <= max_loss_percent;
  }
};

struct UseLimits {
  SpeedTestLimits good, okay;
};

// Rows follow the order of SpeedTestUse, and numbers the order of the fields in SpeedTestLimits.
// Streaming gives only a download, so its other limits keep their defaults.
constexpr text::EnumTable<SpeedTestUse, UseLimits> limits{{
    UseLimits{{4, 3, 100, 30, 1}, {1.5, 1, 200, no_limit, 3}},
    UseLimits{{25}, {5}},
    UseLimits{{0, 0, 50, 15, 0.5}, {0, 0, 100, 30, 2}},
}};

}  // namespace

// The stricter limits are tried first. For streaming, a download of 30 Mb/s is ok, 10 misses 25
// but meets 5 and is degraded, and 3 is down.
Health fitness(const SpeedTestPath& path, SpeedTestUse use) {
  const UseLimits& limit = limits[use];
  if (limit.good.meets(path)) return Health::ok;
  return limit.okay.meets(path) ? Health::degraded : Health::down;
}

}  // namespace connection_quality
