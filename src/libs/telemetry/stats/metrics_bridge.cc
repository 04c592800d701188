/*
 * Every ten seconds takes the metrics as exposition text, parses it and copies the gauges and
 * counters whose names start with a known prefix into the statistics. run sleeps before each
 * scrape, so nothing is copied during the first interval. Text that cannot be parsed is logged and
 * copies nothing, and the loop goes on.
 */
#include "stats/metrics_bridge.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "async/spawn.h"
#include "async/time.h"
#include "events/log.h"
#include "metrics/exposition.h"
#include "metrics/registry.h"
#include "stats/recorder.h"

namespace stats {

namespace {

constexpr const char* log_target = "utilities::statistics::prometheus_compat";
constexpr async::Duration interval = std::chrono::seconds(10);

struct Mapping {
  std::string_view component;
  std::string_view prefix;
};
// The underscore is part of the match, so quicker_a is not taken for quic. The copied name keeps
// its prefix.
constexpr std::array mappings = {Mapping{"quic", "quic_"}, Mapping{"sendrel", "sendrel_"}};
constexpr std::string_view never_copied = "quic_udp_drop_count";

void copy_sample(const metrics::Sample& sample, std::string_view component) {
  std::vector<Label> labels;
  for (const auto& [key, value] : sample.labels) labels.push_back({.key = key, .value = value});
  // Labels in another order would make another statistic.
  std::ranges::stable_sort(labels, {}, &Label::key);

  if (sample.kind == metrics::Kind::gauge) {
    StatisticsRecorder::gauge_with_labels(sample.name, component, labels).set(sample.value);
  } else if (sample.kind == metrics::Kind::counter) {
    constexpr double limit = 0x1p64;
    // Written as a negation so that NaN, which fails both comparisons, is turned away along with
    // negative and too large values.
    if (!(sample.value >= 0 && sample.value <= limit)) return;
    // 2^64 itself does not fit and converting it would be undefined, so it becomes the largest
    // value; 1.9 becomes 1.
    auto total = sample.value == limit ? std::numeric_limits<std::uint64_t>::max()
                                       : static_cast<std::uint64_t>(sample.value);
    StatisticsRecorder::counter_with_labels(sample.name, component, labels).raise_to(total);
  }
}

}  // namespace

void PrometheusBridge::init() { async::spawn("metrics bridge", run()).detach(); }

async::Task<> PrometheusBridge::run() {
  for (;;) {
    co_await async::sleep(interval);
    scrape_metrics();
  }
}

void PrometheusBridge::scrape_metrics() {
  auto text = metrics::exposition();
  LOG_TRACE_TO(log_target, "{}", text);
  copy(text);
}

void PrometheusBridge::copy(std::string_view exposition) {
  auto samples = metrics::parse_exposition(exposition);
  if (!samples) {
    LOG_WARN_TO(log_target, "Failed to parse the metrics of the protocol stacks")
        .with("err", samples.error());
    return;
  }
  for (const auto& sample : *samples) {
    if (sample.name == never_copied) continue;
    auto mapping = std::ranges::find_if(
        mappings, [&](const Mapping& mapping) { return sample.name.starts_with(mapping.prefix); });
    if (mapping != mappings.end()) copy_sample(sample, mapping->component);
  }
}

}  // namespace stats
