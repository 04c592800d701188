/*
 * Checks the recorder from the outside: the tests record through its handles, then compare the
 * text report or an exported snapshot. They share one recorder, because a process can install only
 * one, and each Recording empties it first. The first test must therefore stay first: after
 * another it would still pass, but its early counter would no longer be a mute one.
 */
#include "stats/recorder.h"

#include <gmock/gmock.h>

#include <thread>

#include "stats/recording.h"

namespace stats {
namespace {

enum class BusStats : std::uint8_t { sent, depth, rtt };
// The enumerators index the texts, so both lists must keep the same order.
std::string_view to_text(BusStats statistic) {
  constexpr std::string_view texts[] = {"sent", "depth", "rtt"};
  return texts[static_cast<std::size_t>(statistic)];
}

TEST(StatisticsRecorder, DoesNothingUntilOneIsInstalled) {
  // The lookup yields null, which is not held against later ones: the same call below asks again
  // and finds the recorder.
  auto early = StatisticsRecorder::counter(BusStats::sent, "bus");
  early.increment();
  StatisticsRecorder::histogram_with_labels("rtt", "bus", {{"type", "update"}}).record(1);

  Recording recording;
  EXPECT_EQ(recording.text(), "");
  StatisticsRecorder::counter(BusStats::sent, "bus").increment();
  EXPECT_EQ(recording.text(), "bus:\n\tsent (count = 1)\n");

  auto second = std::make_shared<StatisticsRecorder>();
  auto refused = install(second);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error(), second);
}

TEST(StatisticsRecorder, TellsStatisticsApartByKindNameAndLabels) {
  Recording recording;
  StatisticsRecorder::counter(BusStats::sent, "bus").increment(2);
  // A text and an enumerator with that text lead to the same series, hence 2 + 3 = 5 in the
  // report.
  StatisticsRecorder::counter("sent", "bus").increment(3);
  // The series remembered for this enumerator belongs to "bus", so this one has to come from the
  // table.
  StatisticsRecorder::counter(BusStats::sent, "other bus").increment();
  StatisticsRecorder::gauge(BusStats::sent, "bus").set(-1.5);
  StatisticsRecorder::counter_with_label(BusStats::sent, "bus", {"a", "1"}).increment();
  StatisticsRecorder::counter_with_labels(BusStats::sent, "bus", {{"a", "1"}, {"b", "2"}})
      .increment(4);
  // Labels are hashed and compared in their order, so this is another series than the one above.
  StatisticsRecorder::counter_with_labels(BusStats::sent, "bus", {{"b", "2"}, {"a", "1"}})
      .increment(5);
  // Asking is enough to be in the report: a new series is shown from the start, with zero.
  StatisticsRecorder::gauge_with_labels(BusStats::depth, "bus", {{"a", "1"}});
  StatisticsRecorder::histogram(BusStats::rtt, "bus");
  // Without a component as its first label, a key is reported as uncategorized.
  recording.recorder().register_counter({.name = "sent", .labels = {}}).increment(6);

  EXPECT_EQ(recording.text(),
            "bus:\n"
            "\trtt (count = 0, avg = 0.0000)\n"
            "\tsent (count = 5)\n"
            "\tsent (value = -1.5000)\n"
            "bus (a=1):\n"
            "\tdepth (value = 0.0000)\n"
            "\tsent (count = 1)\n"
            "bus (a=1,b=2):\n"
            "\tsent (count = 4)\n"
            "bus (b=2,a=1):\n"
            "\tsent (count = 5)\n"
            "other bus:\n"
            "\tsent (count = 1)\n"
            "uncategorized:\n"
            "\tsent (count = 6)\n");

  const auto& recorder = recording.recorder();
  EXPECT_EQ(recorder.get_gauge_value(key_from_name_and_component("sent", "bus")), -1.5);
  // Only a counter has this key, and each kind has its own table.
  EXPECT_EQ(recorder.get_gauge_value(key_from_name_and_component("sent", "other bus")),
            std::nullopt);
}

TEST(StatisticsRecorder, BeginsAnewAfterAReset) {
  Recording recording;
  // Kept across the reset: the series is only hidden then, and the next increment shows it again,
  // from zero.
  auto kept = StatisticsRecorder::counter(BusStats::sent, "bus");
  kept.increment(7);
  StatisticsRecorder::gauge(BusStats::depth, "bus").increment(3);
  auto rtt = StatisticsRecorder::histogram(BusStats::rtt, "bus");
  for (int i = 0; i < 1000; ++i) rtt.record(i);

  recording.recorder().reset();
  EXPECT_EQ(recording.text(), "");
  auto depth = key_from_name_and_component("depth", "bus");
  EXPECT_EQ(recording.recorder().get_gauge_value(depth), std::nullopt);

  kept.increment();
  StatisticsRecorder::gauge(BusStats::depth, "bus").decrement();
  rtt.record(0.5);
  EXPECT_EQ(recording.text(),
            "bus:\n"
            "\tdepth (value = -1.0000)\n"
            "\trtt (count = 1, avg = 0.5000)\n"
            "\tsent (count = 1)\n");
}

TEST(StatisticsRecorder, HistogramsDoNotGrowForEver) {
  Recording recording;
  constexpr int count = 1'000'000;
  auto rtt = StatisticsRecorder::histogram(BusStats::rtt, "bus");
  // The sum of 1 to 1000000 is 500000500000, so the average is 500000.5. Whole numbers of this
  // size add up exactly in a double.
  for (int i = 1; i <= count; ++i) rtt.record(i);

  EXPECT_EQ(recording.text(), "bus:\n\trtt (count = 1000000, avg = 500000.5000)\n");
  auto distribution = recording.recorder().export_histograms().histograms.front().distribution;
  // The first 65520 samples fill one place each, later ones only replace. Which ones do depends on
  // the count alone, so one thread keeps the same samples on each run.
  EXPECT_EQ(distribution.values.size(), Samples::most_kept);
  EXPECT_EQ(distribution.count, count);
  EXPECT_EQ(distribution.min, 1);
  EXPECT_EQ(distribution.max, count);
  // The kept samples are spread evenly over all.
  for (auto [percent, value] : distribution.percentiles)
    EXPECT_NEAR(value, percent / 100.0 * count, 0.005 * count);
  // Ten bins of about 100000 each, give or take 5000.
  for (const auto& bin : distribution.histogram(10))
    EXPECT_NEAR(bin.count, 0.1 * count, 0.005 * count);
}

TEST(StatisticsRecorder, TotalsOnlyRise) {
  Recording recording;
  auto counter = StatisticsRecorder::counter("total", "quic");
  for (std::uint64_t total : {5, 3}) counter.raise_to(total);
  EXPECT_EQ(recording.text(), "quic:\n\ttotal (count = 5)\n");
}

// With new keys, shared keys, exports and resets at the same time.
TEST(StatisticsRecorder, LosesNothingBetweenThreads) {
  Recording recording;
  constexpr int threads = 8;
  constexpr int rounds = 2000;
  auto work = [] {
    for (int i = 0; i < rounds; ++i) {
      StatisticsRecorder::counter(BusStats::sent, "bus").increment();
      StatisticsRecorder::gauge(BusStats::depth, "bus").increment(0.5);
      StatisticsRecorder::histogram(BusStats::rtt, "bus").record(i);
      // The threads race to add the same new key in each round. Only one of them may succeed, and
      // the others must find its series.
      StatisticsRecorder::counter_with_label(BusStats::sent, "bus", {"round", std::to_string(i)})
          .increment();
    }
  };
  auto run = [&] {
    // Leaving the function joins the threads, so all has been recorded when run() returns.
    std::vector<std::jthread> running;
    for (int i = 0; i < threads; ++i) running.emplace_back(work);
    // Only has to get along with the writers; what it returns in their midst is not defined enough
    // to check.
    recording.recorder().export_histograms();
  };

  {
    std::jthread resets([&] {
      for (int i = 0; i < 20; ++i) recording.recorder().reset();
    });
    run();
  }
  // Nobody records now, so this reset is complete and the second run can be counted exactly.
  recording.recorder().reset();
  run();

  auto snapshot = recording.recorder().export_statistics();
  // One counter for each of the 2000 rounds, and the counter, gauge and histogram that all rounds
  // share.
  EXPECT_EQ(snapshot.statistics.size(), rounds + 3);
  for (const auto& statistic : snapshot.statistics) {
    if (const auto* counter = std::get_if<CounterStat>(&statistic)) {
      // With the component as its only label it is the shared counter, at 8 * 2000 = 16000; one
      // with a round was used once by each thread, so 8.
      EXPECT_EQ(counter->value, counter->labels.size() == 1 ? threads * rounds : threads);
    } else if (const auto* gauge = std::get_if<GaugeStat>(&statistic)) {
      // Halves are exact in a double, so 16000 of them give 8000 in whatever order they are added.
      EXPECT_EQ(gauge->value, threads * rounds / 2);
    } else {
      const auto& histogram = std::get<HistogramStat>(statistic);
      EXPECT_EQ(histogram.count, threads * rounds);
      // Each thread adds 0 to 1999, which is 1999000; eight of them make 15992000.
      EXPECT_EQ(histogram.sum, threads * (rounds * (rounds - 1) / 2));
    }
  }
}

TEST(Snapshot, ShowsItsRecordsInLogs) {
  // A record appears under its own name, HistogramStat, not under the "Histogram" of the union.
  StatisticsSnapshot snapshot{
      {HistogramStat{.name = "rtt", .labels = {{"component", "bus"}}, .sum = 1.5, .count = 2}}};
  EXPECT_EQ(to_debug(snapshot),
            R"(StatisticsSnapshot([HistogramStat { name: "rtt", )"
            R"(labels: [Label { key: "component", value: "bus" }], sum: 1.5, count: 2 }]))");
}

}  // namespace
}  // namespace stats
