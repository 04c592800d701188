// All statistics as a report: text for people, JSON for programs. Both are grouped by component.

#pragma once

#include <cstdint>
#include <string>

#include "stats/statistic.h"

namespace stats {

enum class StatisticsFormatter : std::uint8_t { Json, Text };

std::string format(StatisticsFormatter form, const StatisticsSnapshot& snapshot);

}  // namespace stats
