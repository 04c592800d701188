// Statistics as they are read: copies that share nothing with the recorder.

#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "stats/key.h"

namespace stats {

// Holds metric readings as plain values. Counters, gauges and histograms each carry their own name
// and labels, and Statistic wraps one of the three so that a snapshot can list them together in
// one vector.
struct CounterStat {
  std::string name;
  std::vector<Label> labels;
  std::uint64_t value = 0;
  RECORD(CounterStat);
};

struct GaugeStat {
  std::string name;
  std::vector<Label> labels;
  double value = 0;
  RECORD(GaugeStat);
};

// Keeps sum and count only: 6.0 over 3 gives a mean of 2.0, but no distribution.
struct HistogramStat {
  std::string name;
  std::vector<Label> labels;
  double sum = 0;
  std::uint64_t count = 0;
  RECORD(HistogramStat);
};

struct Statistic : std::variant<CounterStat, GaugeStat, HistogramStat> {
  using variant::variant;
  const std::string& name() const;
  const std::vector<Label>& labels() const;
  UNION(Statistic);
};

struct StatisticsSnapshot {
  std::vector<Statistic> statistics;
};
std::string to_debug(const StatisticsSnapshot& snapshot);

}  // namespace stats
