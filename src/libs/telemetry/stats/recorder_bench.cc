// What it costs to record, alone and with eight threads that all record the same.

#include <benchmark/benchmark.h>

#include "stats/recording.h"

namespace stats {
namespace {

enum class BenchStats : std::uint8_t { sent };
std::string_view to_text(BenchStats) { return "sent"; }

// Installs the recorder before the threads start.
void prepare(const benchmark::State&) { Recording recording; }

// The baseline for the others: one relaxed addition to a value that all threads share, which is
// also the core of Counter::increment.
void atomic_addition(benchmark::State& state) {
  alignas(64) static std::atomic<std::uint64_t> value;
  for (auto _ : state) value.fetch_add(1, std::memory_order_relaxed);
}
// Real time, since with several threads the wait for the shared cache line is what counts.
BENCHMARK(atomic_addition)->ThreadRange(1, 8)->UseRealTime();

// Looks the series up in each round. After the first, this takes the remembered pointer and a
// comparison of the component, without a hash.
void counter(benchmark::State& state) {
  for (auto _ : state) StatisticsRecorder::counter(BenchStats::sent, "bench").increment();
}
BENCHMARK(counter)->Setup(prepare)->ThreadRange(1, 8)->UseRealTime();

// Each thread looks up once, before its loop, so that only the increment is measured.
void kept_counter(benchmark::State& state) {
  auto counter = StatisticsRecorder::counter(BenchStats::sent, "bench");
  for (auto _ : state) counter.increment();
}
BENCHMARK(kept_counter)->Setup(prepare)->ThreadRange(1, 8)->UseRealTime();

// Labels go past the remembered series: each round hashes the name, the component and four label
// texts, then searches a bucket.
void counter_with_two_labels(benchmark::State& state) {
  for (auto _ : state) {
    StatisticsRecorder::counter_with_labels(BenchStats::sent, "bench",
                                            {{"type", "request"}, {"name", "get_statistics"}})
        .increment();
  }
}
BENCHMARK(counter_with_two_labels)->Setup(prepare)->ThreadRange(1, 8)->UseRealTime();

void histogram(benchmark::State& state) {
  for (auto _ : state) StatisticsRecorder::histogram(BenchStats::sent, "bench").record(1.5);
}
BENCHMARK(histogram)->Setup(prepare)->ThreadRange(1, 8)->UseRealTime();

}  // namespace
}  // namespace stats
