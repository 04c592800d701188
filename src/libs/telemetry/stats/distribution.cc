/*
 * Computes statistics from samples, which are sorted once so that extremes and percentiles can be
 * read off by position. If only some samples were kept, the totals of all of them then replace
 * what the kept ones gave. join() thins out its parts to a common share before it builds a new
 * distribution from them, and histogram() scales its counts from the kept values to all samples.
 */
#include "stats/distribution.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace stats {

HistogramDistribution::HistogramDistribution(std::vector<double> samples)
    : values(std::move(samples)), count(values.size()) {
  // Leaves everything at 0 and the percentiles empty, and avoids a division by 0 below.
  if (values.empty()) return;
  // Values that are not numbers come last.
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
    // The nearest position, with halves rounded up. For 10 samples the 90th percentile is at 8.1,
    // so index 8; the median is at 4.5, so index 5, the sixth value.
    auto index = static_cast<std::size_t>(std::round(percent / 100.0 * (samples_count - 1)));
    percentiles[static_cast<std::uint8_t>(percent)] = values[std::min(index, values.size() - 1)];
  }
  median = percentiles[50];
}

HistogramDistribution::HistogramDistribution(std::vector<double> kept, const Totals& all)
    : HistogramDistribution(std::move(kept)) {
  // If no more samples were counted than kept, the delegated constructor's results are exact
  // already. Otherwise the deviation and the percentiles stay those of the kept values.
  if (values.empty() || all.count <= count) return;
  count = all.count;
  min = all.min;
  max = all.max;
  sum = all.sum;
  mean = sum / static_cast<double>(count);
}

HistogramDistribution join(const std::vector<const HistogramDistribution*>& distributions) {
  Totals all;
  double share = 1;  // of the samples that were kept, where it is smallest
  for (const auto* part : distributions) {
    // The minimum and maximum of an empty part are 0 without being samples, and its count would be
    // a divisor below.
    if (part->values.empty()) continue;
    all.count += part->count;
    all.sum += part->sum;
    all.min = std::min(all.min, part->min);
    all.max = std::max(all.max, part->max);
    share = std::min(share,
                     static_cast<double>(part->values.size()) / static_cast<double>(part->count));
  }

  // Each value has to stand for as many samples as any other, so the same share is taken of all.
  std::vector<double> values;
  for (const auto* part : distributions) {
    // With 1000 values kept of 4000 and 100 of 100, the share is 0.25. The first part gives 1000
    // values and the second 25, so each stands for four samples.
    auto wanted = static_cast<std::size_t>(std::round(share * static_cast<double>(part->count)));
    // Takes the middle of each of `wanted` equal stretches, so that the choice is spread evenly
    // over the sorted values: 2 of 10 are those at 2 and 7.
    for (std::size_t i = 0; i < wanted; ++i)
      values.push_back(part->values[(2 * i + 1) * part->values.size() / (2 * wanted)]);
  }
  return {std::move(values), all};
}

std::vector<HistogramBin> HistogramDistribution::histogram(std::size_t bins) const {
  if (bins == 0 || values.empty()) return {};
  // Bins of width 0 could not divide anything, so equal samples share a single one.
  if (max - min == 0) return {{.start = min, .end = max, .count = count, .percentage = 100}};

  std::vector<HistogramBin> result;
  double width = (max - min) / static_cast<double>(bins);
  for (std::size_t i = 0; i < bins; ++i) {
    bool last = i == bins - 1;
    double start = min + static_cast<double>(i) * width;
    // The last bin ends at the maximum itself and includes it; a sum with rounding errors might
    // miss the greatest sample. From 0 to 10 in 5 bins, 2 falls into the second bin and 10 into
    // the last.
    double end = last ? max : start + width;
    auto inside = std::ranges::count_if(values, [=](double value) {
      return start <= value && (last ? value <= end : value < end);
    });
    // The share is taken of the kept values and then applied to all samples: 50 of 200 kept
    // values, with a count of 1000, give 250.
    double share = static_cast<double>(inside) / static_cast<double>(values.size());
    result.push_back(
        {.start = start,
         .end = end,
         .count = static_cast<std::uint64_t>(std::round(share * static_cast<double>(count))),
         .percentage = share * 100});
  }
  return result;
}

}  // namespace stats
