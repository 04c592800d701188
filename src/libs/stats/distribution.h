// What the samples of a histogram say.

#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "stats/key.h"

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

  // Divides the range of the samples into equal parts; into one when all samples are equal.
  std::vector<HistogramBin> histogram(std::size_t bins) const;

  std::vector<double> values;  // ascending
  std::uint64_t count = 0;
  double min = 0;
  double max = 0;
  double sum = 0;
  double mean = 0;
  double std_dev = 0;  // of the population
  double median = 0;
  std::map<std::uint8_t, double> percentiles;  // samples, not values between two of them
};

struct EnhancedHistogramStat {
  std::string name;
  HistogramDistribution distribution;
  std::vector<Label> labels;
};

struct HistogramSnapshot {
  std::vector<EnhancedHistogramStat> histograms;
};

}  // namespace stats
