// The statistics of the process: counters, gauges and histograms, told apart by name and labels.
//
// A component names its statistics in an enumeration,
//
//   enum class PmtuStats { probes_lost, ... };
//   std::string_view to_text(PmtuStats statistic);
//
// and records from any thread:
//
//   StatisticsRecorder::counter(PmtuStats::probes_lost, "pmtu").increment();
//   StatisticsRecorder::histogram_with_labels(DnsStats::duration_ms, "dns", {{"path", path}})
//       .record(12.5);
//
// The first line costs little more than an atomic addition, the second also looks for its labels.
// Where that is too much, keep the Histogram that it returns: it is a pointer and never expires.
//
// Only the daemon installs a recorder. Elsewhere, and before, all this does nothing; a Counter that
// was taken before stays mute.

#pragma once

#include <atomic>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string_view>
#include <tuple>
#include <type_traits>

#include "stats/distribution.h"
#include "stats/samples.h"
#include "stats/series.h"
#include "stats/statistic.h"

namespace stats {

class Counter {
 public:
  using Value = std::atomic<std::uint64_t>;
  explicit Counter(detail::Series<Value>* series = nullptr) : series_(series) {}

  void increment(std::uint64_t by = 1) const {
    if (!series_) return;
    series_->value.fetch_add(by, std::memory_order_relaxed);
    series_->show();
  }
  // Sets a total that is counted elsewhere. A smaller one than is known changes nothing.
  void raise_to(std::uint64_t total) const;

 private:
  detail::Series<Value>* series_;
};

class Gauge {
 public:
  using Value = std::atomic<double>;
  explicit Gauge(detail::Series<Value>* series = nullptr) : series_(series) {}

  void increment(double by = 1) const;
  void decrement(double by = 1) const { increment(-by); }
  void set(double value) const;

 private:
  detail::Series<Value>* series_;
};

// Counts and adds up all values until the recorder is reset. Their distribution is exact for the
// first 65520; of more it keeps as many, chosen at random among all: half a megabyte at most.
class Histogram {
 public:
  using Value = Samples;
  explicit Histogram(detail::Series<Value>* series = nullptr) : series_(series) {}

  void record(double value) const;

 private:
  detail::Series<Value>* series_;
};

class StatisticsRecorder {
 public:
  // ---- Recording, with the recorder of the process. A statistic is a value of an enumeration that
  // has a text, or a text. What is asked for exists from then on, as zero or empty. ----

  static Counter counter(const auto& statistic, std::string_view component) {
    return Counter(detail::find<Counter::Value>(statistic, component));
  }
  static Counter counter_with_label(const auto& statistic, std::string_view component,
                                    const Label& label) {
    return Counter(detail::find<Counter::Value>(name_of(statistic), component, {&label, 1}));
  }
  static Counter counter_with_labels(const auto& statistic, std::string_view component,
                                     Labels labels) {
    return Counter(detail::find<Counter::Value>(name_of(statistic), component, labels));
  }
  static Gauge gauge(const auto& statistic, std::string_view component) {
    return Gauge(detail::find<Gauge::Value>(statistic, component));
  }
  static Gauge gauge_with_labels(const auto& statistic, std::string_view component, Labels labels) {
    return Gauge(detail::find<Gauge::Value>(name_of(statistic), component, labels));
  }
  static Histogram histogram(const auto& statistic, std::string_view component) {
    return Histogram(detail::find<Histogram::Value>(statistic, component));
  }
  static Histogram histogram_with_labels(const auto& statistic, std::string_view component,
                                         Labels labels) {
    return Histogram(detail::find<Histogram::Value>(name_of(statistic), component, labels));
  }

  // ---- The same with this recorder and any key. What is returned must not outlive it. ----

  Counter register_counter(const Key& key);
  Gauge register_gauge(const Key& key);
  Histogram register_histogram(const Key& key);

  // ---- Reading. In no particular order, and not all at one moment. ----

  StatisticsSnapshot export_statistics() const;
  HistogramSnapshot export_histograms() const;
  std::optional<double> get_gauge_value(const Key& key) const;

  // Forgets everything. What is used again begins at zero, also through a Counter that was kept.
  void reset();

 private:
  template <class Value>
  friend detail::Series<Value>* detail::find(std::string_view name, std::string_view component,
                                             std::span<const Label> labels);

  static auto name_of(const auto& statistic) {
    if constexpr (std::is_enum_v<std::remove_cvref_t<decltype(statistic)>>) {
      return to_text(statistic);
    } else {
      return std::string_view(statistic);
    }
  }

  std::tuple<detail::SeriesTable<Counter::Value>, detail::SeriesTable<Gauge::Value>,
             detail::SeriesTable<Histogram::Value>>
      tables_;
};

// Makes `recorder` the one of the process, for good. Fails and gives it back when there is one.
std::expected<void, std::shared_ptr<StatisticsRecorder>> install(
    std::shared_ptr<StatisticsRecorder> recorder);

// The same for the daemon: also starts to copy the metrics of the protocol stacks into the
// recorder. To be called by a task.
std::expected<void, std::shared_ptr<StatisticsRecorder>> set_global_recorder(
    std::shared_ptr<StatisticsRecorder> recorder);

}  // namespace stats
