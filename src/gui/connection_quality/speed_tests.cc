/*
 * Turns the daemon's JSON report on a speed test into a SpeedTestState, and rates a measured path
 * for a use. from_daemon_json reads the outer report first; its progress and results are
 * themselves strings of JSON, which read parses into the structs below before the state_of
 * overload for that type converts them. On the way bits per second become megabits, loss rates
 * become percent, and paths without a measurement become empty. fitness works on a converted path
 * and compares it with a fixed table.
 */
#include "connection_quality/speed_tests.h"

#include <limits>

#include "record/describe.h"
#include "vayl_ipc/answers.h"

namespace connection_quality {

namespace {

// ---- What the daemon writes ----

struct Direction {
  double throughput_bps = 0;
  double loaded_latency_ms = 0;
  double rpm = 0;
  RECORD(Direction);
};
DESCRIBE_RECORD(Direction) {
  record.field("throughput_bps", throughput_bps);
  record.field("loaded_latency_ms", loaded_latency_ms);
  record.field("rpm", rpm);
}

struct Path {
  double unloaded_latency_ms = 0;
  double jitter_ms = 0;
  std::optional<double> packet_loss_rate;
  Direction download, upload;
  RECORD(Path);
};
DESCRIBE_RECORD(Path) {
  record.field("unloaded_latency_ms", unloaded_latency_ms);
  record.field("jitter_ms", jitter_ms);
  record.field("packet_loss_rate", packet_loss_rate);
  record.field("download", download);
  record.field("upload", upload);
}

struct Results {
  std::optional<Path> outside_tunnel, inside_tunnel;
  RECORD(Results);
};
DESCRIBE_RECORD(Results) {
  record.field("outside_tunnel", outside_tunnel);
  record.field("inside_tunnel", inside_tunnel);
}

// state_of casts these to SpeedTestStep by number, so both enumerations must keep the same order.
enum class Step : std::uint8_t { Latency, PacketLoss, Download, Upload };
ENUMERATION(Step);
DESCRIBE_ENUMERATION(Step) {
  enumeration.value<Step::Latency>("latency");
  enumeration.value<Step::PacketLoss>("packet_loss");
  enumeration.value<Step::Download>("download");
  enumeration.value<Step::Upload>("upload");
}

struct Current {
  std::optional<Step> running;
  std::optional<double> unloaded_latency_ms, jitter_ms, packet_loss_rate, goodput_bps;
  std::optional<Direction> download, upload;
  RECORD(Current);
};
DESCRIBE_RECORD(Current) {
  record.field("running", running);
  record.field("unloaded_latency_ms", unloaded_latency_ms);
  record.field("jitter_ms", jitter_ms);
  record.field("packet_loss_rate", packet_loss_rate);
  record.field("goodput_bps", goodput_bps);
  record.field("download", download);
  record.field("upload", upload);
}

struct Output {
  std::optional<Path> data;
  RECORD(Output);
};
DESCRIBE_RECORD(Output) { record.field("data", data); }

struct Completed {
  std::string interface;
  std::optional<Output> output;
  RECORD(Completed);
};
DESCRIBE_RECORD(Completed) {
  record.field("interface", interface);
  record.field("output", output);
}

struct Progress {
  std::vector<Completed> completed;
  std::string interface;
  Current current;
  RECORD(Progress);
};
DESCRIBE_RECORD(Progress) {
  record.field("completed", completed);
  record.field("interface", interface);
  record.field("current", current);
}

// ---- As the app has it ----

constexpr double megabit = 1'000'000;

// A rate of 0.02 gives 2 percent.
std::optional<double> loss_percent_of(std::optional<double> rate) {
  if (!rate || *rate >= 1) return std::nullopt;  // 1 stands for no measurement
  return *rate * 100;
}

// 25,000,000 bits per second become 25. rpm loses its fraction: 812.9 becomes 812.
SpeedTestDirection direction_of(const Direction& told) {
  return {told.throughput_bps / megabit, told.loaded_latency_ms,
          static_cast<std::int64_t>(told.rpm)};
}

std::optional<SpeedTestPath> path_of(const std::optional<Path>& told) {
  // One nonzero latency or throughput is enough. A path with none of them counts as not measured,
  // even if it has jitter or loss.
  const bool is_measured =
      told && (told->unloaded_latency_ms != 0 || told->download.throughput_bps != 0 ||
               told->upload.throughput_bps != 0);
  if (!is_measured) return std::nullopt;
  return SpeedTestPath{told->unloaded_latency_ms, told->jitter_ms,
                       loss_percent_of(told->packet_loss_rate), direction_of(told->download),
                       direction_of(told->upload)};
}

SpeedTestState state_of(const Results& results) {
  return {.phase = SpeedTestPhase::done,
          .outside_tunnel = path_of(results.outside_tunnel),
          .inside_tunnel = path_of(results.inside_tunnel)};
}

SpeedTestState state_of(const Progress& progress) {
  const Current& current = progress.current;
  SpeedTestLive live{.inside_tunnel = progress.interface == "tunnel",
                     .step = {},
                     .completed = static_cast<int>(progress.completed.size()),
                     .unloaded_latency_ms = current.unloaded_latency_ms,
                     .jitter_ms = current.jitter_ms,
                     .loss_percent = loss_percent_of(current.packet_loss_rate)};
  // Without a running step, live.step keeps its initial value.
  if (current.running) live.step = static_cast<SpeedTestStep>(*current.running);
  if (current.download) live.download_mbps = direction_of(*current.download).mbps;
  if (current.upload) live.upload_mbps = direction_of(*current.upload).mbps;
  if (current.goodput_bps) {
    live.goodput_mbps = *current.goodput_bps / megabit;
    // Holds just the newest sample, as a report has no earlier ones.
    live.samples = {*live.goodput_mbps};
  }
  SpeedTestState state{.phase = SpeedTestPhase::running};
  for (const Completed& path : progress.completed) {
    // The first completed "default" path decides; if it has no output, outside_tunnel stays empty.
    // Other completed paths show only in the count.
    if (path.interface != "default") continue;
    if (path.output) state.outside_tunnel = path_of(path.output->data);
    break;
  }
  state.live = std::move(live);
  return state;
}

// T is Progress or Results, and its type selects the state_of overload. On failure the parser's
// error comes back as text.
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

// An error means JSON that could not be read, in the report or in the string inside it. A test
// that the daemon reports as failed is no error here but a state with the phase failed.
std::expected<SpeedTestState, std::string> SpeedTestState::from_daemon_json(std::string_view json) {
  const auto told = record::from_json<vayl_ipc::SpeedTestIpcReportState>(json);
  if (!told) return std::unexpected(told.error().to_text());
  if (const auto* running = std::get_if<vayl_ipc::SpeedTestInProgress>(&*told)) {
    if (running->progress) return read<Progress>(*running->progress);
    // The test runs but has no figures yet.
    return SpeedTestState{.phase = SpeedTestPhase::running};
  }
  if (const auto* success = std::get_if<vayl_ipc::SpeedTestSuccess>(&*told))
    return read<Results>(success->results);
  if (const auto* why = std::get_if<vayl_ipc::Failed>(&*told))
    return failed(SpeedTestDaemonFailure{why->error});
  // Any other report gives the default state.
  return SpeedTestState();
}

// ---- What a connection is good for ----

namespace {

// Every finite number is within this maximum, which switches the limit off.
constexpr double any = std::numeric_limits<double>::infinity();

// The defaults ask for nothing, so a row lists its limits only up to the last one it needs: {25}
// asks for 25 megabits of download and nothing else.
struct SpeedTestLimits {
  double min_download_mbps = 0;
  double min_upload_mbps = 0;
  double max_latency_ms = any;
  double max_jitter_ms = any;
  double max_loss_percent = any;

  // The bounds are inclusive. An unknown loss counts as none and does not spoil the rating.
  bool meets(const SpeedTestPath& path) const {
    return path.download.mbps >= min_download_mbps && path.upload.mbps >= min_upload_mbps &&
           path.unloaded_latency_ms <= max_latency_ms && path.jitter_ms <= max_jitter_ms &&
           path.loss_percent.value_or(0) <= max_loss_percent;
  }
};

// In each row okay is no stricter than good, so a path that meets good would meet okay too.
struct UseLimits {
  SpeedTestLimits good, okay;
};

// In the order of SpeedTestUse.
constexpr std::array limits = {
    UseLimits{{4, 3, 100, 30, 1}, {1.5, 1, 200, any, 3}},
    UseLimits{{25}, {5}},
    UseLimits{{0, 0, 50, 15, 0.5}, {0, 0, 100, 30, 2}},
};

}  // namespace

Health fitness(const SpeedTestPath& path, SpeedTestUse use) {
  // The use is the index, so each use needs a row in limits. With the first row, 10 megabits down,
  // 2 up, 40 ms latency, 5 ms jitter and no loss miss good, which asks for 3 up, but meet okay:
  // the result is degraded.
  const UseLimits& limit = limits[static_cast<std::size_t>(use)];
  if (limit.good.meets(path)) return Health::ok;
  return limit.okay.meets(path) ? Health::degraded : Health::down;
}

}  // namespace connection_quality
