/*
 * Writes the section for one histogram: heading, labels, key figures, percentiles and a bar chart.
 * format_histogram_stat picks one number format from the smallest and largest value and uses it
 * for the range, the percentiles and the bounds of the bins, so they can be compared by eye. A
 * histogram without samples stops after its count, before anything is divided or drawn.
 */
#include "stats/histogram_section.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "stats/decimal.h"

namespace stats {

namespace {

constexpr std::size_t bins = 10;
constexpr int bar_length = 20;

// The bounds of a bin stand below each other.
std::string format_bound(ValueFormat format, double value) {
  // Zeros are kept here, unlike in format_value, so 0 can appear as 0.00 and the columns line up.
  // The widths are minimums; a longer number is not cut.
  switch (format) {
    case ValueFormat::Scientific:
      return fmt::format("{:>9}", scientific(value, 3));
    case ValueFormat::SixDecimals:
      return fmt::format("{:>9}", fixed(value, 6));
    case ValueFormat::TwoDecimals:
      return fmt::format("{:>7}", fixed(value, 2));
    case ValueFormat::WholeNumber:
      return fmt::format("{:>7}", fixed(value, 0));
  }
  std::unreachable();
}

std::string format_labels(const std::vector<Label>& labels) {
  std::string text;
  for (const auto& label : labels) {
    if (!text.empty()) text += ", ";
    text.append(label.key).append("=").append(label.value);
  }
  return text;
}

std::string format_bars(ValueFormat format, const HistogramDistribution& distribution) {
  auto all = distribution.histogram(bins);
  // The maximum of an empty range is undefined, so there must be at least one bin.
  auto largest = std::ranges::max(all, {}, &HistogramBin::count).count;
  std::string text;
  for (const auto& bin : all) {
    // Integer division rounds down: 3 beside a largest count of 4 gives 3 * 20 / 4 = 15 marks,
    // while a small bin beside a large one may get none. As no count exceeds the largest, the
    // number of dots cannot drop below zero.
    auto filled = largest == 0 ? 0 : bin.count * bar_length / largest;
    text += fmt::format("    [{} - {}] {:#<{}}{:.<{}} {:>5} ({:>5}%)\n",
                        format_bound(format, bin.start), format_bound(format, bin.end), "", filled,
                        "", bar_length - filled, bin.count, fixed(bin.percentage, 1));
  }
  return text;
}

}  // namespace

ValueFormat value_format_of(const HistogramDistribution& distribution) {
  // The tests run in order, and each relies on those above. A range from 0.0005 to 0.5 gets six
  // decimals by its maximum; one that ends at exactly 1000 gets whole numbers.
  if (distribution.max < 0.001 || distribution.min > 1'000'000) return ValueFormat::Scientific;
  if (distribution.max < 1) return ValueFormat::SixDecimals;
  if (distribution.max < 1000) return ValueFormat::TwoDecimals;
  return ValueFormat::WholeNumber;
}

std::string format_value(ValueFormat format, double value) {
  // -0.0 equals 0 and is caught here too.
  if (value == 0) return "0";
  switch (format) {
    case ValueFormat::Scientific:
      return scientific(value, 3);
    case ValueFormat::SixDecimals:
      return fixed(value, 6);
    case ValueFormat::TwoDecimals: {
      auto text = fixed(value, 2);
      // 5.00 becomes 5, but 2.50 keeps both decimals.
      return text.ends_with(".00") ? text.substr(0, text.size() - 3) : text;
    }
    case ValueFormat::WholeNumber:
      return fixed(value, 0);
  }
  std::unreachable();
}

std::string format_histogram_stat(const EnhancedHistogramStat& stat) {
  const auto& distribution = stat.distribution;
  auto format = value_format_of(distribution);
  auto value = [&](double number) { return format_value(format, number); };

  auto text = "Histogram: " + stat.name + "\n";
  if (!stat.labels.empty()) text += "  Labels: " + format_labels(stat.labels) + "\n";
  text += fmt::format("\n  Samples: {}\n", distribution.count);
  if (distribution.count == 0) return text + "  No data recorded\n";

  // The deviation as a percentage of the mean's size: 3.09 and 1.875 give about 164.8. A mean of 0
  // gives 0 instead of a division by zero.
  auto variability =
      distribution.mean == 0 ? 0 : distribution.std_dev / std::abs(distribution.mean) * 100;
  text += fmt::format(
      "  Range: {} - {}\n"
      "  Mean: {}\n"
      "  Std Dev: {}\n"
      "  Median: {}\n"
      "  Variability (CV): {}%\n"
      "\n"
      "  Percentiles:\n",
      value(distribution.min), value(distribution.max), value(distribution.mean),
      format == ValueFormat::Scientific ? scientific(distribution.std_dev, 3)
                                        : fixed(distribution.std_dev, 2),
      value(distribution.median), fixed(variability, 1));
  for (auto [percent, sample] : distribution.percentiles)
    text += fmt::format("    P{:>2}: {:>10}\n", percent, value(sample));
  return text + "\n  Distribution:\n" + format_bars(format, distribution);
}

}  // namespace stats
