/*
 * Measures what it costs to make a client configuration with the built-in roots, and to load the
 * system's roots.
 */
#include <benchmark/benchmark.h>

#include "tls_utilities/roots.h"
#include "tls_utilities/tls.h"

// Each client of the device API makes one.
static void FipsClientConfig(benchmark::State& state) {
  // After the first round the parsed roots are reused while the list stays the same.
  for (auto _ : state) benchmark::DoNotOptimize(tls_utilities::owned_fips_client_config());
}
BENCHMARK(FipsClientConfig);

static void SystemRoots(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(tls_utilities::system_roots());
}
BENCHMARK(SystemRoots)->Unit(benchmark::kMillisecond);
