/*
 * Describes the three kinds of statistic for output and reads what they have in common without
 * asking for the kind.
 */
#include "stats/statistic.h"

#include "record/describe.h"

namespace stats {

// The debug text lists the fields in this order, and a test compares it literally.
DESCRIBE_RECORD(CounterStat) {
  record.field("name", name);
  record.field("labels", labels);
  record.field("value", value);
}

DESCRIBE_RECORD(GaugeStat) {
  record.field("name", name);
  record.field("labels", labels);
  record.field("value", value);
}

DESCRIBE_RECORD(HistogramStat) {
  record.field("name", name);
  record.field("labels", labels);
  record.field("sum", sum);
  record.field("count", count);
}

DESCRIBE_UNION(Statistic) {
  choice.variant<CounterStat>("Counter");
  choice.variant<GaugeStat>("Gauge");
  choice.variant<HistogramStat>("Histogram");
}

const std::string& Statistic::name() const {
  // The return type is spelled out because a plain lambda would return a copy, and the reference
  // to it would dangle.
  return std::visit([](const auto& stat) -> const std::string& { return stat.name; }, *this);
}

const std::vector<Label>& Statistic::labels() const {
  return std::visit([](const auto& stat) -> const std::vector<Label>& { return stat.labels; },
                    *this);
}

std::string to_debug(const StatisticsSnapshot& snapshot) {
  return "StatisticsSnapshot(" + record::to_debug(snapshot.statistics) + ")";
}

}  // namespace stats
