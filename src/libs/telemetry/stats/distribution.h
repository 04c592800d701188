// Statistics of a histogram's samples.

#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "stats/key.h"
#include "stats/samples.h"

namespace stats {

struct HistogramBin {
  double start = 0;
  double end = 0;
  std::uint64_t count = 0;
  double percentage = 0;  // of all samples
};

struct HistogramDistribution {
  HistogramDistribution() = default;
  explicit HistogramDistribution(std::vector<double> samples);
  // For more samples than were kept: `all` has the totals of all of them.
  HistogramDistribution(std::vector<double> kept, const Totals& all);

  // Divides the range of the samples into equal parts; into one when all samples are equal.
  std::vector<HistogramBin> histogram(std::size_t bins) const;

  // Ascending. When there are fewer than `count`, they are a random choice of the samples: the
  // deviation, the percentiles and the bins are then estimates, all else is exact.
  std::vector<double> values;
  std::uint64_t count = 0;
  double min = 0;
  double max = 0;
  double sum = 0;
  double mean = 0;
  double std_dev = 0;  // of the population
  double median = 0;
  std::map<std::uint8_t, double> percentiles;  // samples, not values between two of them
};

// The distribution of all their samples together.
HistogramDistribution join(const std::vector<const HistogramDistribution*>& distributions);

struct EnhancedHistogramStat {
  std::string name;
  HistogramDistribution distribution;
  std::vector<Label> labels;
};

struct HistogramSnapshot {
  std::vector<EnhancedHistogramStat> histograms;
};

}  // namespace stats
