// Histograms with their percentiles and bars, as a text that support staff read.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "stats/distribution.h"

namespace stats {

// `metric` selects histograms of which the name or the component contains it; "rtt:bus" those whose
// name contains the first part and whose component contains the second. `group_by` names labels:
// histograms that differ in none of them are merged into one.
std::string histogram_report(std::vector<EnhancedHistogramStat> histograms,
                             const std::optional<std::string>& metric = {},
                             const std::optional<std::vector<std::string>>& group_by = {});

}  // namespace stats
