/*
 * Sums up a set of samples once, on construction, and divides them into bins on request. Both rely
 * on the values being sorted: the ends give the range, and percentiles are read by position.
 */
#include "stats/distribution.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace stats {

HistogramDistribution::HistogramDistribution(std::vector<double> samples)
    : values(std::move(samples)), count(values.size()) {
  if (values.empty()) return;
  // What is not a number comes last.
  std::ranges::sort(values,
                    [](double a, double b) { return a < b || (!std::isnan(a) && std::isnan(b)); });
  min = values.front();
  max = values.back();
  sum = std::accumulate(values.begin(), values.end(), 0.0);

  auto samples_count = static_cast<double>(count);
  mean = sum / samples_count;
  double squares = 0;
  for (double value : values) squares += (value - mean) * (value - mean);
  std_dev = std::sqrt(squares / samples_count);

  for (int percent : {1, 5, 10, 25, 50, 75, 90, 95, 99}) {
    // The nearest sample counts: with 10 samples, 95 percent gives 0.95 * 9 = 8.55, so index 9,
    // the largest.
    auto index = static_cast<std::size_t>(std::round(percent / 100.0 * (samples_count - 1)));
    percentiles[static_cast<std::uint8_t>(percent)] = values[std::min(index, values.size() - 1)];
  }
  median = percentiles[50];
}

std::vector<HistogramBin> HistogramDistribution::histogram(std::size_t bins) const {
  if (bins == 0 || values.empty()) return {};
  // Equal samples would give bins without width.
  if (max - min == 0) return {{.start = min, .end = max, .count = count, .percentage = 100}};

  std::vector<HistogramBin> result;
  double width = (max - min) / static_cast<double>(bins);
  for (std::size_t i = 0; i < bins; ++i) {
    bool last = i == bins - 1;
    double start = min + static_cast<double>(i) * width;
    // The last bin includes its end, or the largest sample would be in none. From 0 to 10, five
    // bins are [0, 2) up to [8, 10].
    double end = last ? max : start + width;
    auto inside = std::ranges::count_if(values, [=](double value) {
      return start <= value && (last ? value <= end : value < end);
    });
    result.push_back(
        {.start = start,
         .end = end,
         .count = static_cast<std::uint64_t>(inside),
         .percentage = static_cast<double>(inside) / static_cast<double>(count) * 100});
  }
  return result;
}

}  // namespace stats
