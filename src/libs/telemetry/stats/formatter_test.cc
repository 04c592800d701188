/*
 * Checks both report forms against complete expected strings, so a change in spacing, order or
 * number format shows up here. Each test starts with an empty snapshot and then gives a mixed one
 * whose statistics are out of order.
 */
#include "stats/formatter.h"

#include <gtest/gtest.h>

#include <limits>

namespace stats {
namespace {

// In JSON the label type=request takes the place of the statistic's own "type", as the rtt object
// shows.
const std::vector<Label> request = {{"component", "message_bus"}, {"type", "request"}};

TEST(StatisticsFormatter, WritesText) {
  EXPECT_EQ(format(StatisticsFormatter::Text, {}), "");
  // The rows cover the edges: no samples, an empty component, NaN, and a statistic without a
  // component label.
  StatisticsSnapshot snapshot{{
      HistogramStat{.name = "rtt", .labels = request, .sum = 1, .count = 2},
      HistogramStat{.name = "none", .labels = request},
      GaugeStat{.name = "queue_depth", .labels = request, .value = 2},
      CounterStat{.name = "sent", .labels = {{"component", "message_bus"}}, .value = 7},
      GaugeStat{.name = "odd", .labels = {{"component", ""}}, .value = std::nan("")},
      CounterStat{.name = "other", .labels = {{"a", "1"}, {"b", "2"}}, .value = 1},
  }};
  EXPECT_EQ(format(StatisticsFormatter::Text, snapshot),
            "message_bus:\n"
            "\tsent (count = 7)\n"
            "message_bus (type=request):\n"
            "\tnone (count = 0, avg = 0.0000)\n"
            "\tqueue_depth (value = 2.0000)\n"
            "\trtt (count = 2, avg = 0.5000)\n"
            "uncategorized:\n"
            "\todd (value = NaN)\n"
            "uncategorized (a=1,b=2):\n"
            "\tother (count = 1)\n");
}

TEST(StatisticsFormatter, WritesJson) {
  EXPECT_EQ(format(StatisticsFormatter::Json, {}), "{}");
  // The counter holds the largest 64-bit value, which a double could not keep exactly, and
  // infinity must become null because JSON has no way to write it.
  StatisticsSnapshot snapshot{{
      CounterStat{.name = "total", .labels = {}, .value = 18446744073709551615u},
      HistogramStat{.name = "rtt", .labels = request, .sum = 1, .count = 2},
      GaugeStat{.name = "queue_depth",
                .labels = {{"component", "message_bus"}, {"z", "1"}},
                .value = std::numeric_limits<double>::infinity()},
  }};
  EXPECT_EQ(format(StatisticsFormatter::Json, snapshot), R"({
  "message_bus": [
    {
      "name": "queue_depth",
      "type": "gauge",
      "value": null,
      "z": "1"
    },
    {
      "name": "rtt",
      "type": "request",
      "value": {
        "sum": 1.0,
        "count": 2
      }
    }
  ],
  "uncategorized": [
    {
      "name": "total",
      "type": "counter",
      "value": 18446744073709551615
    }
  ]
})");
}

}  // namespace
}  // namespace stats
