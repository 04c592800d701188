/*
 * Builds the view that sets a speed test outside the tunnel beside one through it: verdicts on
 * top, then a line for each measure and a note on packet loss. The widget is a picture of the
 * given state and isn't updated later; a new state needs a new one. At least one of the two paths
 * must be there, as the verdicts are made from it.
 */
#include <algorithm>

#include "components/flow.h"
#include "components/layout.h"
#include "components/pill.h"
#include "connection_quality/formats.h"
#include "diagnostics_screen/speed_test_views.h"

namespace diagnostics_screen {

using namespace components;
using namespace connection_quality;

namespace {

constexpr int label_share = 4, value_share = 3;
constexpr int bar_width = 60;
constexpr double least_bar = 1 / 30.0;
constexpr int least_for_bars = 420;  // the figures matter more

using Path = std::optional<SpeedTestPath>;

QWidget* make_verdicts(const SpeedTestPath& path) {
  const auto& t = texts::current();
  auto* verdicts = new QWidget;
  auto* pills = new WrapRow(theme::spacing.space8, theme::spacing.space8);
  for (const SpeedTestUse use : speed_test_uses) {
    // Whatever is neither video calls nor streaming is named gaming, so a further use needs a
    // branch of its own here.
    const connection_quality::Text name = use == SpeedTestUse::video_calls
                                              ? t.diagnosticsPage_speedTest_useVideoCalls()
                                          : use == SpeedTestUse::streaming ? t.streaming()
                                                                           : t.gaming();
    const Health health = fitness(path, use);
    // Any health other than `ok` and `degraded` counts as poor.
    pills->addWidget(health == Health::ok ? new Pill(t.qualityGood(name), PillVariant::Success)
                     : health == Health::degraded
                         ? new Pill(t.qualityRegular(name), PillVariant::Warning)
                         : new Pill(t.qualityPoor(name), PillVariant::Error));
  }
  verdicts->setLayout(pills);
  return verdicts;
}

// One line of the table. The functions are plain pointers and can't capture anything, so they
// fetch the current texts themselves. Without `bar` the line has text alone; with `only_inside`
// the cell for the outside path shows no value.
struct Measure {
  QString label;
  QString (*text)(const SpeedTestPath& path);
  double (*bar)(const SpeedTestPath& path) = nullptr;
  bool only_inside = false;
};

QString in_milliseconds(double value, int decimals = 0) {
  return connection_quality::milliseconds(value, texts::current(), decimals);
}

std::vector<Measure> measures() {
  const auto& t = texts::current();
  return {
      {t.download(),
       [](const SpeedTestPath& path) -> QString {
         return megabits(path.download.mbps, texts::current());
       },
       [](const SpeedTestPath& path) { return path.download.mbps; }},
      {t.upload(),
       [](const SpeedTestPath& path) -> QString {
         return megabits(path.upload.mbps, texts::current());
       },
       [](const SpeedTestPath& path) { return path.upload.mbps; }},
      {t.latency(),
       [](const SpeedTestPath& path) { return in_milliseconds(path.unloaded_latency_ms); }},
      {t.latencyDownloading(),
       [](const SpeedTestPath& path) { return in_milliseconds(path.download.loaded_latency_ms); }},
      {t.latencyUploading(),
       [](const SpeedTestPath& path) { return in_milliseconds(path.upload.loaded_latency_ms); }},
      {t.jitter(), [](const SpeedTestPath& path) { return in_milliseconds(path.jitter_ms, 1); }},
      {t.packetLoss(),
       [](const SpeedTestPath& path) -> QString {
         return percent(path.loss_percent, texts::current(), 1);
       },
       nullptr, true},
  };
}

// Makes one cell and adds its bar, if there is one, to `bars`, so that the caller can hide them
// all in a narrow view.
QLayout* make_cell(const Measure& measure, const Path& path, theme::ColorOf color, double scale,
                   std::vector<Bar*>& bars) {
  // The stretch keeps the placeholder at the start of the cell, where the figures of the other
  // lines begin.
  if (!path) return row({new components::Text(no_value, theme::body14_secondary), Stretch{}});
  auto* cell = row({});
  if (measure.bar) {
    auto* bar = bars.emplace_back(new Bar(color));
    bar->setFixedWidth(bar_width);
    // With a scale of 200, a speed of 50 fills 15 of the 60 pixels. The least share of 1/30 leaves
    // 2 pixels, so that even a very slow path has a visible bar.
    bar->show_share(std::max(measure.bar(*path) / scale, least_bar));
    cell->addWidget(bar, 0, Qt::AlignVCenter);
    cell->setSpacing(theme::spacing.space8);
  }
  cell->addWidget(new components::Text(measure.text(*path)), 1);
  return cell;
}

QString note(const SpeedTestState& state) {
  const auto& t = texts::current();
  // The text about a failed measurement needs a result from inside the tunnel. If that path wasn't
  // tested at all, the general sentence is used.
  const auto loss = state.inside_tunnel && !state.inside_tunnel->loss_percent
                        ? t.packetLossCouldNotMeasured()
                        : t.packetLossOnlyMeasuredThroughClient();
  if (!state.finished_at) return loss;
  return t.diagnosticsPage_speedTest_sentences_label(
      t.measuredAt(t.format_time_of_day(*state.finished_at)), loss);
}

}  // namespace

QWidget* make_comparison(const SpeedTestState& state) {
  const auto& t = texts::current();
  const Path &outside = state.outside_tunnel, &inside = state.inside_tunnel;
  // One scale for both paths and both directions, so that all bars can be compared with each
  // other. Starting at 1 avoids a division by zero when no speed was reached.
  double scale = 1;
  for (const Path& path : {outside, inside})
    if (path) scale = std::max({scale, path->download.mbps, path->upload.mbps});

  std::vector<Bar*> bars;
  // The verdicts are about the path through the tunnel if there is one, and otherwise about the
  // one outside.
  auto* lines = column({make_verdicts(inside ? *inside : *outside), Gap{theme::spacing.space16}});
  // Each line is a layout of its own, so the columns are in line only because all lines have the
  // same shares of 4, 3 and 3 and the same gaps.
  const auto add_line = [&](Piece label, Piece first, Piece second) {
    lines->addLayout(row({label, Gap{12}, first, Gap{12}, second}));
    lines->addSpacing(theme::spacing.space8);
  };
  // The empty widget holds the place of the labels, so that each legend stands above its column.
  add_line({new QWidget, label_share},
           {new Legend(t.withoutClient(), chart_colors::outside_tunnel), value_share},
           {new Legend(t.throughClient(), chart_colors::inside_tunnel), value_share});
  for (const Measure& measure : measures()) {
    add_line({new components::Text(measure.label, theme::body14_secondary), label_share},
             {make_cell(measure, measure.only_inside ? Path() : outside,
                        chart_colors::outside_tunnel, scale, bars),
              value_share},
             {make_cell(measure, inside, chart_colors::inside_tunnel, scale, bars), value_share});
  }
  lines->addSpacing(theme::spacing.space4);
  lines->addWidget(new components::Text(note(state), theme::body14_secondary));
  auto* comparison = new QWidget;
  comparison->setLayout(lines);
  // Comes after the loop because the lambda copies the list, which must be complete by then. The
  // copy is needed as `bars` ends with this function, while the bars themselves live on as
  // children of the widget.
  arrange_by_width(comparison, least_for_bars, [bars](bool is_wide) {
    for (Bar* bar : bars) bar->setVisible(is_wide);
  });
  return comparison;
}

}  // namespace diagnostics_screen
