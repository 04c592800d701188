/*
 * Measures what a log line or span costs when its level is refused and when it is heard. Each
 * benchmark installs a Deaf subscriber, repeats one debug statement, then removes the subscriber.
 * As Deaf writes nothing, the enabled figures for log lines cover building and delivering an
 * event, not output.
 */
#include <benchmark/benchmark.h>

#include "events/log.h"
#include "events/span.h"
#include "events/subscriber.h"

namespace events {
namespace {

// Hears what `least` admits and does nothing with it.
struct Deaf : Subscriber {
  explicit Deaf(Level least) : least(least) {}
  Interest interest(const CallSite& site) override {
    // Levels are ordered by severity: with `least` at info, debug lies below it and the call site
    // is refused.
    return site.level >= least ? Interest::always : Interest::never;
  }
  void on_event(const Event& event) override { benchmark::DoNotOptimize(&event); }
  const Level least;
};

void log_with_fields(benchmark::State& state, Level least) {
  install(std::make_shared<Deaf>(least));
  int attempt = 0;
  std::string host = "edge.example.com";
  for (auto _ : state) {
    // When refused, neither `++attempt` nor the formatting is evaluated.
    LOG_DEBUG("Connected to {}", host).with("attempt", ++attempt).with("host", host);
  }
  install(nullptr);
}

void log_literal(benchmark::State& state, Level least) {
  install(std::make_shared<Deaf>(least));
  for (auto _ : state) LOG_DEBUG("Started");
  install(nullptr);
}

void span(benchmark::State& state, Level least) {
  install(std::make_shared<Deaf>(least));
  int id = 0;
  for (auto _ : state) {
    SPAN_DEBUG(request, "request").with("id", ++id);
    benchmark::ClobberMemory();
  }
  install(nullptr);
}

BENCHMARK_CAPTURE(log_with_fields, disabled, Level::info);
BENCHMARK_CAPTURE(log_with_fields, enabled, Level::debug);
BENCHMARK_CAPTURE(log_literal, disabled, Level::info);
BENCHMARK_CAPTURE(log_literal, enabled, Level::debug);
BENCHMARK_CAPTURE(span, disabled, Level::info);
BENCHMARK_CAPTURE(span, enabled, Level::debug);

}  // namespace
}  // namespace events
