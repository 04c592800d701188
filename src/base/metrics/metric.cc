/*
 * Sorts observed values into ranges with atomic counters, without a lock.
 */
#include "metrics/metric.h"

#include <algorithm>

namespace metrics {

Histogram::Histogram(const Bounds& bounds)
    : bounds_(bounds), counts_(new std::atomic<std::uint64_t>[bounds.size() + 1]()) {}

void Histogram::observe(double value) {
  // Finds the first bound not below the value; beyond all bounds it gives the extra last range.
  auto range = std::ranges::lower_bound(bounds_, value) - bounds_.begin();
  counts_[range].fetch_add(1, std::memory_order_relaxed);
  sum_.fetch_add(value, std::memory_order_relaxed);
}

}  // namespace metrics
