#include "vayl_dex/measurement.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "async/select.h"
#include "async/task_set.h"
#include "dex_commands/speed_test_parameters.h"
#include "error/try.h"
#include "record/record.h"
#include "tls_utilities/tls.h"
#include "vayl_dex/packet_loss.h"
#include "vayl_dex/transfers.h"

namespace vayl_dex {

namespace {

using namespace std::chrono_literals;
using speed_results::RpmResults;
using speed_results::SpeedTestStep;
using speed_results::SpeedTestStepReport;

constexpr std::size_t latency_probes = 20;
constexpr auto latency_limit = 10s;
constexpr auto loss_limit = 15s;
// Connections open up and buffers fill before the rate is that of the path.
constexpr auto settling_time = 2s;
constexpr auto measured_time = 6s;
constexpr auto report_interval = 500ms;
constexpr auto pause_between_probes = 50ms;
constexpr std::size_t connections = 4;

double median(std::vector<double> values) {
  auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::ranges::nth_element(values, middle);
  return *middle;
}

// How much one value differs from the next, on average.
double jitter_of(const std::vector<double>& latencies) {
  double sum = 0;
  for (std::size_t i = 1; i < latencies.size(); ++i)
    sum += std::abs(latencies[i] - latencies[i - 1]);
  return sum / static_cast<double>(std::max<std::size_t>(latencies.size() - 1, 1));
}

class SpeedTest {
 public:
  SpeedTest(SpeedTestOptions options, ReportProgress report, http_client::Options http)
      : options_(std::move(options)), report_(std::move(report)), http_(std::move(http)) {}

  async::Task<speed_results::SpeedTestVaylDexOutput> run() {
    co_await measure_latency();
    if (progress_.unloaded_latency_ms) {
      co_await measure_loss();
      progress_.download = co_await measure(Direction::download, SpeedTestStep::Download);
      progress_.upload = co_await measure(Direction::upload, SpeedTestStep::Upload);
    }
    begin(std::nullopt);
    if (!progress_.download || !progress_.upload) co_return {};
    using enum speed_results::SpeedTestStatus;
    co_return {.status = progress_.packet_loss_rate ? TestSuccess : TestPartialFailure,
               .data = {.unloaded_latency_ms = *progress_.unloaded_latency_ms,
                        .jitter_ms = *progress_.jitter_ms,
                        .packet_loss_rate = progress_.packet_loss_rate,
                        .download = *progress_.download,
                        .upload = *progress_.upload}};
  }

 private:
  void begin(std::optional<SpeedTestStep> step) {
    progress_.running = step;
    progress_.goodput_bps.reset();
    report_(progress_);
  }

  async::Task<> measure_latency() {
    begin(SpeedTestStep::Latency);
    std::vector<double> latencies;
    std::ignore = co_await async::timeout(
        latency_limit, probe(http_, options_.base_url, options_.latency_probe_timeout,
                             pause_between_probes, latency_probes, &latencies));
    if (latencies.empty()) co_return;
    progress_.unloaded_latency_ms = median(latencies);
    progress_.jitter_ms = jitter_of(latencies);
  }

  async::Task<> measure_loss() {
    begin(SpeedTestStep::PacketLoss);
    auto loss = co_await async::timeout(loss_limit, find_loss());
    if (loss && *loss) {
      progress_.packet_loss_rate = **loss;
    } else {
      std::fprintf(stderr, "vayl-dex: no packet loss measured: %s\n",
                   loss ? loss->error().to_text().c_str() : "it took too long");
    }
  }

  async::Task<error::Result<double>> find_loss() {
    if (const auto* url = std::get_if<std::string>(&options_.credentials)) {
      auto response = CO_TRY(co_await http_client::Client(http_).get(*url).send());
      CO_TRY(response.error_for_status());
      const std::string text = CO_TRY(co_await response.bytes(64 << 10));
      auto read = CO_TRY(record::from_json<dex_commands::ShortLivedTurnCredentials>(text),
                         "unreadable TURN credentials");
      options_.credentials = turn::Credentials{read.username, read.credential};
    }
    co_return co_await measure_packet_loss(options_.turn_server,
                                           std::get<turn::Credentials>(options_.credentials));
  }

  async::Task<std::optional<RpmResults>> measure(Direction direction, SpeedTestStep step) {
    begin(step);
    auto bytes = std::make_shared<std::atomic<std::uint64_t>>();
    async::TaskSet<> loads;
    for (std::size_t i = 0; i < (options_.single_connection ? 1 : connections); ++i)
      loads.spawn("load", load(http_, options_.base_url, direction, bytes));

    std::vector<double> latencies;
    async::PinnedTask probing(probe(http_, options_.base_url, options_.latency_probe_timeout,
                                    pause_between_probes, SIZE_MAX, &latencies));
    const async::Instant settled = async::after(settling_time);
    const async::Instant end = settled + measured_time;
    std::uint64_t bytes_before = 0;
    std::uint64_t rate = 0;
    async::Instant start = async::now();  // of what `rate` covers
    async::Interval ticks(async::after(report_interval), report_interval);
    bool is_over = false;
    bool is_answered = true;  // by a server that can be asked
    auto on_tick = [&](async::Instant) {
      const async::Instant now = async::now();
      const std::uint64_t count = *bytes;
      rate = static_cast<std::uint64_t>(8 * static_cast<double>(count - bytes_before) /
                                        std::chrono::duration<double>(now - start).count());
      progress_.goodput_bps = rate;
      report_(progress_);
      is_over = now >= end;
      if (now < settled) {
        bytes_before = count;
        start = now;
      }
    };
    while (!is_over && is_answered) {
      co_await async::select(async::on(ticks.tick(), on_tick),
                             async::on(probing, [&] { is_answered = false; }));
    }
    if (rate == 0 || latencies.empty() || !is_answered) co_return std::nullopt;
    const double latency = median(latencies);
    co_return RpmResults{.throughput_bps = rate,
                         .loaded_latency_ms = latency,
                         .rpm = static_cast<std::uint64_t>(std::llround(60'000 / latency))};
  }

  SpeedTestOptions options_;
  const ReportProgress report_;
  const http_client::Options http_;
  SpeedTestStepReport progress_;
};

}  // namespace

async::Task<speed_results::SpeedTestVaylDexOutput> run_speed_test(SpeedTestOptions options,
                                                                  ReportProgress report) {
  // HTTP/2 would carry the load and the small requests on one connection.
  http_client::Options http{.offer_http2 = false};
  if (auto tls = tls_utilities::platform_client_config()) {
    http.tls = *std::move(tls);
  } else {
    std::fprintf(stderr, "vayl-dex: no HTTPS: %s\n", tls.error().to_text().c_str());
  }
  SpeedTest test(std::move(options), std::move(report), std::move(http));
  co_return co_await test.run();
}

}  // namespace vayl_dex
