/*
 * Holds the process-wide recorder and the operations on its counters, gauges and histograms.
 * Handles point at series in a recorder's tables; a handle without a series does nothing, so code
 * can record with no recorder installed. Each change also calls show on the series, and reset
 * takes that mark away along with the value. The export functions copy the series into snapshots
 * for the reports. Installing the first recorder also starts the metrics bridge.
 */
#include "stats/recorder.h"

#include "stats/metrics_bridge.h"

namespace stats {

namespace {

// Set once and never destroyed, so that nobody has to share it.
std::atomic<StatisticsRecorder*> installed = nullptr;

// std::get picks a table by its type, so the three Value types must stay distinct.
template <class Value>
using Table = detail::SeriesTable<Value>;

}  // namespace

template <class Value>
detail::Series<Value>* detail::find(std::string_view name, std::string_view component,
                                    std::span<const Label> labels) {
  // The acquire pairs with the exchange in install, so whoever sees the pointer also sees the
  // finished recorder.
  auto* recorder = installed.load(std::memory_order_acquire);
  if (!recorder) return nullptr;
  return &std::get<Table<Value>>(recorder->tables_).get({name, component, labels});
}

template detail::Series<Counter::Value>* detail::find(std::string_view, std::string_view,
                                                      std::span<const Label>);
template detail::Series<Gauge::Value>* detail::find(std::string_view, std::string_view,
                                                    std::span<const Label>);
template detail::Series<Histogram::Value>* detail::find(std::string_view, std::string_view,
                                                        std::span<const Label>);

void Counter::raise_to(std::uint64_t total) const {
  if (!series_) return;
  auto value = series_->value.load(std::memory_order_relaxed);
  // A failed exchange loads the current value again, so the loop ends once this thread or another
  // has reached total. With 5 stored, 6 raises it and 3 changes nothing.
  while (value < total &&
         !series_->value.compare_exchange_weak(value, total, std::memory_order_relaxed)) {
  }
  series_->show();
}

void Gauge::increment(double by) const {
  if (!series_) return;
  series_->value.fetch_add(by, std::memory_order_relaxed);
  series_->show();
}

void Gauge::set(double value) const {
  if (!series_) return;
  series_->value.store(value, std::memory_order_relaxed);
  series_->show();
}

void Histogram::record(double value) const {
  if (!series_) return;
  series_->value.add(value);
  series_->show();
}

Counter StatisticsRecorder::register_counter(const Key& key) {
  // The series belongs to this recorder, installed or not, and the handle keeps its address, so
  // the recorder must outlive the handle.
  return Counter(&std::get<Table<Counter::Value>>(tables_).get(detail::KeyView(key)));
}
Gauge StatisticsRecorder::register_gauge(const Key& key) {
  return Gauge(&std::get<Table<Gauge::Value>>(tables_).get(detail::KeyView(key)));
}
Histogram StatisticsRecorder::register_histogram(const Key& key) {
  return Histogram(&std::get<Table<Histogram::Value>>(tables_).get(detail::KeyView(key)));
}

StatisticsSnapshot StatisticsRecorder::export_statistics() const {
  // The names rely on the order of the tables in tables_. Counters, gauges and histograms are
  // exported in this order, which the stable sorting of the reports keeps for equal names.
  const auto& [counters, gauges, histograms] = tables_;
  StatisticsSnapshot snapshot;
  auto& statistics = snapshot.statistics;
  counters.each([&](const auto& series) {
    statistics.push_back(CounterStat{
        .name = series.key.name, .labels = series.key.labels, .value = series.value.load()});
  });
  gauges.each([&](const auto& series) {
    statistics.push_back(GaugeStat{
        .name = series.key.name, .labels = series.key.labels, .value = series.value.load()});
  });
  histograms.each([&](const auto& series) {
    auto totals = series.value.totals();
    statistics.push_back(HistogramStat{.name = series.key.name,
                                       .labels = series.key.labels,
                                       .sum = totals.sum,
                                       .count = totals.count});
  });
  return snapshot;
}

HistogramSnapshot StatisticsRecorder::export_histograms() const {
  HistogramSnapshot snapshot;
  std::get<Table<Histogram::Value>>(tables_).each([&](const auto& series) {
    // The totals go along with the values, so that count, sum and extremes need not be derived
    // from the values.
    auto totals = series.value.totals();
    snapshot.histograms.push_back(
        {.name = series.key.name,
         .distribution = HistogramDistribution(series.value.values(), totals),
         .labels = series.key.labels});
  });
  return snapshot;
}

std::optional<double> StatisticsRecorder::get_gauge_value(const Key& key) const {
  auto* series = std::get<Table<Gauge::Value>>(tables_).find(detail::KeyView(key));
  if (!series) return std::nullopt;
  return series->value.load(std::memory_order_relaxed);
}

void StatisticsRecorder::reset() {
  // Wraps a clearing function into a visitor that first hides a series and then clears it. The
  // series stay in their tables, because handles may still hold their addresses.
  auto hide = [](auto clear) {
    return [clear](auto& series) {
      series.shown.store(false, std::memory_order_relaxed);
      clear(series.value);
    };
  };
  auto& [counters, gauges, histograms] = tables_;
  counters.each(hide([](Counter::Value& value) { value = 0; }));
  gauges.each(hide([](Gauge::Value& value) { value = 0; }));
  histograms.each(hide([](Histogram::Value& value) { value.clear(); }));
}

std::expected<void, std::shared_ptr<StatisticsRecorder>> install(
    std::shared_ptr<StatisticsRecorder> recorder) {
  StatisticsRecorder* none = nullptr;
  // Only the change from null succeeds, so the first recorder wins and a later caller gets its own
  // back.
  if (!installed.compare_exchange_strong(none, recorder.get(), std::memory_order_acq_rel))
    return std::unexpected(std::move(recorder));
  // The shared_ptr lives on the heap and is not deleted, so the raw pointer stays valid while
  // statics are destroyed at exit. Until the move below, the parameter keeps the recorder alive.
  static auto& kept = *new std::shared_ptr<StatisticsRecorder>;
  kept = std::move(recorder);
  return {};
}

std::expected<void, std::shared_ptr<StatisticsRecorder>> set_global_recorder(
    std::shared_ptr<StatisticsRecorder> recorder) {
  auto outcome = install(std::move(recorder));
  // A refused recorder must not start a second bridge.
  if (outcome) PrometheusBridge::init();
  return outcome;
}

}  // namespace stats
