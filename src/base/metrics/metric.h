// The three kinds of metrics. Any thread may use them.

#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace metrics {

class Counter {
 public:
  void increment(std::uint64_t by = 1) { value_.fetch_add(by, std::memory_order_relaxed); }
  std::uint64_t value() const { return value_.load(std::memory_order_relaxed); }

 private:
  std::atomic<std::uint64_t> value_ = 0;
};

class Gauge {
 public:
  void set(double value) { value_.store(value, std::memory_order_relaxed); }
  void increment(double by = 1) { value_.fetch_add(by, std::memory_order_relaxed); }
  void decrement(double by = 1) { value_.fetch_sub(by, std::memory_order_relaxed); }
  double value() const { return value_.load(std::memory_order_relaxed); }

 private:
  std::atomic<double> value_ = 0;
};

// Counts values by the range into which they fall.
class Histogram {
 public:
  using Bounds = std::vector<double>;  // the greatest value of each range but the last, ascending

  explicit Histogram(const Bounds& bounds);

  void observe(double value);

  const Bounds& bounds() const { return bounds_; }
  std::uint64_t count(std::size_t range) const {
    return counts_[range].load(std::memory_order_relaxed);
  }
  double sum() const { return sum_.load(std::memory_order_relaxed); }

 private:
  const Bounds bounds_;
  const std::unique_ptr<std::atomic<std::uint64_t>[]> counts_;  // one more than there are bounds
  std::atomic<double> sum_ = 0;
};

}  // namespace metrics
