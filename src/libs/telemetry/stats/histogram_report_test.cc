/*
 * Checks the figures behind a histogram, the way numbers are written, the section for one
 * histogram and the whole report. The first tests work on distributions whose samples can be
 * counted by hand. The later ones share the fixture's four histograms and compare a shortened
 * outline where percentiles and bars would hide the selection, merging and order under test.
 */
#include "stats/histogram_report.h"

#include <gmock/gmock.h>

#include <cmath>

#include "stats/histogram_section.h"

namespace stats {
namespace {

using testing::HasSubstr;

EnhancedHistogramStat histogram(std::string name, std::vector<Label> labels,
                                std::vector<double> samples) {
  return {.name = std::move(name),
          .distribution = HistogramDistribution(std::move(samples)),
          .labels = std::move(labels)};
}

TEST(HistogramDistribution, PicksPercentilesAmongTheSamples) {
  // Sorted, the samples are 1, 2, 3, 4. The squared distances from 2.5 add up to 5, and 5 / 4
  // gives 1.25, so the deviation divides by the count, not by the count less one.
  HistogramDistribution distribution({3, 1, 4, 2});
  EXPECT_EQ(distribution.sum, 10);
  EXPECT_EQ(distribution.mean, 2.5);
  EXPECT_DOUBLE_EQ(distribution.std_dev, std::sqrt(1.25));
  EXPECT_EQ(distribution.median, 3);
  // The expected values fit the index percent * (count - 1) / 100, rounded: 75 gives 2.25, so
  // index 2, which is the sample 3. Nothing is interpolated.
  EXPECT_THAT(distribution.percentiles,
              testing::ElementsAre(std::pair(1, 1), std::pair(5, 1), std::pair(10, 1),
                                   std::pair(25, 2), std::pair(50, 3), std::pair(75, 3),
                                   std::pair(90, 4), std::pair(95, 4), std::pair(99, 4)));
}

TEST(HistogramDistribution, DividesItsRangeIntoBins) {
  auto counts = [](const HistogramDistribution& distribution, std::size_t bins) {
    std::vector<std::uint64_t> counts;
    for (const auto& bin : distribution.histogram(bins)) counts.push_back(bin.count);
    return counts;
  };
  using testing::ElementsAre;
  // The bins meet at 5, which counts in the upper one, and the maximum 10 belongs to the last bin
  // instead of opening another.
  EXPECT_THAT(counts(HistogramDistribution({0, 1, 5, 9.9, 10, 10}), 2), ElementsAre(2, 4));
  // Equal samples leave no range to divide, so one bin comes back instead of ten.
  EXPECT_THAT(counts(HistogramDistribution({7, 7, 7}), 10), ElementsAre(3));
  EXPECT_THAT(counts(HistogramDistribution({7, 8}), 0), ElementsAre());
  EXPECT_THAT(counts(HistogramDistribution(), 10), ElementsAre());
}

TEST(HistogramDistribution, JoinsInProportionWhatWasKeptInPart) {
  Totals all = {.count = 900, .sum = 990, .min = 1, .max = 91};
  // The part keeps 90 samples for 900, so each stands for ten. Joined, the mean is (990 + 500) /
  // 1000 = 1.49, and 91 survives as the maximum although no kept sample has it.
  HistogramDistribution part(std::vector<double>(90, 1.0), all);
  HistogramDistribution whole(std::vector<double>(100, 5.0));
  auto joined = join({&part, &whole});
  EXPECT_EQ(joined.count, 1000);
  EXPECT_EQ(joined.mean, 1.49);
  EXPECT_EQ(joined.max, 91);
  EXPECT_EQ(joined.percentiles[75], 1);
  EXPECT_EQ(joined.percentiles[95], 5);
}

TEST(ValueFormat, FollowsTheRange) {
  struct Case {
    std::vector<double> samples;
    double value;
    const char* text;
  };
  // The first row names Case, and the other braces take their type from it. 999.999 rounds to
  // 1000.00 and loses its zeros; 2.5 as a whole number becomes 2, the even neighbour.
  for (const auto& [samples, value, text] : {
           Case{{0.0005, 0.0009}, 0.0005, "5.000e-4"},
           {{2e6, 2e7}, 2e7, "2.000e7"},
           {{0.0005, 0.5}, 0.0005, "0.000500"},
           {{2.5, 999.999}, 2.5, "2.50"},
           {{2.5, 999.999}, 5, "5"},
           {{2.5, 999.999}, 999.999, "1000"},
           {{2.5, 1000}, 2.5, "2"},
           {{2.5, 1000}, -0.0, "0"},
           {{2.5, std::nan("")}, std::nan(""), "NaN"},
       }) {
    EXPECT_EQ(format_value(value_format_of(HistogramDistribution(samples)), value), text);
  }
}

TEST(HistogramSection, ShowsOneHistogram) {
  // The samples add up to 15, so the mean 1.875 is written as 1.88. The fullest bin holds 4 and
  // fills its bar of 20; the first holds 3 and gets 15 marks. The ones lie on a boundary and count
  // in the bin that starts there.
  auto rtt = histogram("rtt", {{"component", "message_bus"}, {"type", "request"}},
                       {0, 0.5, 0.5, 1, 1, 1, 1, 10});
  EXPECT_EQ(histogram_report({rtt}), R"(Histogram: rtt
  Labels: component=message_bus, type=request

  Samples: 8
  Range: 0 - 10
  Mean: 1.88
  Std Dev: 3.09
  Median: 1
  Variability (CV): 164.8%

  Percentiles:
    P 1:          0
    P 5:          0
    P10:       0.50
    P25:       0.50
    P50:          1
    P75:          1
    P90:          1
    P95:         10
    P99:         10

  Distribution:
    [   0.00 -    1.00] ###############.....     3 ( 37.5%)
    [   1.00 -    2.00] ####################     4 ( 50.0%)
    [   2.00 -    3.00] ....................     0 (  0.0%)
    [   3.00 -    4.00] ....................     0 (  0.0%)
    [   4.00 -    5.00] ....................     0 (  0.0%)
    [   5.00 -    6.00] ....................     0 (  0.0%)
    [   6.00 -    7.00] ....................     0 (  0.0%)
    [   7.00 -    8.00] ....................     0 (  0.0%)
    [   8.00 -    9.00] ....................     0 (  0.0%)
    [   9.00 -   10.00] #####...............     1 ( 12.5%)
)");
  EXPECT_EQ(histogram_report({histogram("idle", {}, {})}),
            "Histogram: idle\n\n  Samples: 0\n  No data recorded\n");
}

class HistogramReport : public testing::Test {
 protected:
  // Three share a name and component and differ in type or verdict, which gives filters, merging
  // and summaries something to tell apart.
  std::vector<EnhancedHistogramStat> all = {
      histogram("RTT", {{"component", "message_bus"}, {"type", "request"}, {"verdict", "ok"}}, {1}),
      histogram("RTT", {{"component", "message_bus"}, {"type", "request"}, {"verdict", "no"}}, {2}),
      histogram("RTT", {{"component", "message_bus"}, {"type", "update"}, {"verdict", "ok"}}, {3}),
      histogram("tls_us", {{"component", "outside_tunnel"}}, {4}),
  };
  // The names, labels and numbers of samples in a report, and what stands between the sections.
  static std::string outline(const std::string& report) {
    std::string outline;
    for (std::size_t begin = 0; begin < report.size();) {
      // Without a further line break find gives npos, so the rest is taken, and begin then passes
      // the end and stops the loop.
      auto line = report.substr(begin, report.find('\n', begin) - begin);
      begin += line.size() + 1;
      if (line.starts_with("  Labels: ") || line.starts_with("  Samples: ")) {
        outline += line.substr(line.find(':') + 1);
      } else if (!line.empty() && !line.starts_with(' ')) {
        outline += "\n" + line;
      }
    }
    return outline;
  }
};

TEST_F(HistogramReport, SelectsByNameAndComponent) {
  auto found = [&](const std::string& filter) { return outline(histogram_report(all, filter)); };
  EXPECT_EQ(found("Tunnel"), "\nHistogram: tls_us component=outside_tunnel 1");
  EXPECT_EQ(found("tls:outside"), found("tunnel"));
  EXPECT_THAT(found("rtt:BUS"), HasSubstr("Found 3 histograms matching 'rtt:BUS'"));
  // The message repeats the filter as it was typed, not in lower case.
  EXPECT_EQ(histogram_report(all, "Tls:bus"), "No histogram found matching: Tls:bus\n");
  EXPECT_EQ(histogram_report(all, "rtt:bus:"), "No histogram found matching: rtt:bus:\n");
  EXPECT_EQ(histogram_report({}), "No histograms recorded yet.\n");
}

TEST_F(HistogramReport, SumsUpWhatHasSeveralLabels) {
  std::string line;
  for (int i = 0; i < 63; ++i) line += "═";
  auto report = histogram_report(all);
  // tls_us occurs once and so has no summary; the three RTT samples are joined into one.
  EXPECT_EQ(outline(report),
            "\nHistogram: RTT component=message_bus, type=request, verdict=ok 1\n---"
            "\nHistogram: RTT component=message_bus, type=request, verdict=no 1\n---"
            "\nHistogram: RTT component=message_bus, type=update, verdict=ok 1\n---"
            "\nHistogram: tls_us component=outside_tunnel 1\n" +
                line + "\nAGGREGATED SUMMARIES\n" + line + "\nHistogram: RTT type=aggregated 3");
  EXPECT_THAT(report, HasSubstr("%)\n\n---\n\nHistogram: tls_us"));
  EXPECT_THAT(report, HasSubstr("%)\n\n\n" + line + "\nAGGREGATED SUMMARIES\n" + line +
                                "\n\nHistogram: RTT"));
}

TEST_F(HistogramReport, MergesWhatHasTheSameValues) {
  // No histogram has a label "absent", so type alone decides. The merged section puts type first
  // as the group's key, then the shared component; the update histogram was alone and keeps its
  // order.
  EXPECT_EQ(outline(histogram_report(all, {}, {{"type", "absent"}})),
            "\nHistogram: RTT type=request, component=message_bus 2\n---"
            "\nHistogram: RTT component=message_bus, type=update, verdict=ok 1\n---"
            "\nHistogram: tls_us component=outside_tunnel 1");
}

}  // namespace
}  // namespace stats
