// The part of the report about one histogram.

#pragma once

#include <cstdint>
#include <string>

#include "stats/distribution.h"

namespace stats {

// How the numbers of one histogram are written.
enum class ValueFormat : std::uint8_t { Scientific, SixDecimals, TwoDecimals, WholeNumber };

ValueFormat value_format_of(const HistogramDistribution& distribution);
std::string format_value(ValueFormat format, double value);

std::string format_histogram_stat(const EnhancedHistogramStat& stat);

}  // namespace stats
