/*
 * Shows a speed test while it runs: the path and step under way, the figures so far and the
 * progress over both paths. LiveTest::show_test() takes the whole state each time and hands every
 * part its share, so nothing has to be reset between calls; only the step bars move gradually from
 * the opacity they have. Final figures take precedence over running ones. The paths are numbered
 * 0, outside the tunnel, and 1, inside it, and the charts, the bars and the count of completed
 * paths rely on that order.
 */
#include <QVariantAnimation>

#include "components/layout.h"
#include "components/paint.h"
#include "connection_quality/formats.h"
#include "diagnostics_screen/figures.h"
#include "diagnostics_screen/speed_test_views.h"
#include "theme/current.h"

namespace diagnostics_screen {

using namespace components;
using connection_quality::no_value;
using connection_quality::SpeedTestLive;
using connection_quality::SpeedTestState;
using connection_quality::SpeedTestStep;

namespace {

using Value = std::optional<double>;

// A missing value gives no_value, so callers need not check first.
QString decimal(Value value, int decimals) {
  if (!value) return no_value;
  return texts::current().format_decimal(decimals, connection_quality::rounded(*value, decimals));
}
// The decimals are chosen before rounding: 9.97 gets one and 56.3 gets none. A missing value
// compares as less than 10, which has no effect, as decimal() does not look at the decimals then.
QString throughput(Value mbps) { return decimal(mbps, mbps < 10.0 ? 1 : 0); }

class Dot : public Picture {
 public:
  explicit Dot(theme::ColorOf color) : color_(color) { setFixedSize(8, 8); }
  void set_color(theme::ColorOf color) {
    color_ = color;
    update();
  }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    // A radius of half the side of 8 makes the box a circle.
    paint_box(painter, rect(), {.fill = color_(theme::colors()), .radius = 4});
  }
  theme::ColorOf color_;
};

}  // namespace

Legend::Legend(const QString& name, theme::ColorOf color)
    : dot_(new Dot(color)), name_(new Text(name, theme::bold14)) {
  auto* line = row({dot_, Gap{theme::spacing.space8}, {name_, 1}});
  line->setAlignment(dot_, Qt::AlignVCenter);
  setLayout(line);
}

void Legend::show_path(const QString& name, theme::ColorOf color) {
  // The constructor puts a Dot there and nothing here replaces it, so the cast holds.
  static_cast<Dot*>(dot_)->set_color(color);
  name_->setText(name);
}

// One direction in large figures, with its course while it is measured.
class LiveTest::BigStat : public QWidget {
 public:
  // A chart gets its colour when it is made, so there is one for each path, and show_direction()
  // shows at most one of them.
  explicit BigStat(const QString& label)
      : value_(new Figures(large, {texts::current().mbS(), theme::body16, 6})),
        charts_{new AreaChart({.color = chart_colors::outside_tunnel,
                               .ceiling = 1,
                               .capacity = 30,
                               .height = 28,
                               .has_baseline = false}),
                new AreaChart({.color = chart_colors::inside_tunnel,
                               .ceiling = 1,
                               .capacity = 30,
                               .height = 28,
                               .has_baseline = false})} {
    // Keeps a height of 28 while both charts are hidden, so that the rows below do not jump when
    // measuring begins or ends.
    auto* place = new QWidget;
    place->setFixedHeight(28);
    place->setLayout(column({charts_[0], charts_[1]}));
    setLayout(column({new Text(label, theme::bold13), value_, place}));
  }

  void show_direction(Value final, bool is_running, const SpeedTestLive& live) {
    // The final value wins, then the running goodput. A direction that is neither measured nor
    // under way has no value, and so no unit either.
    const Value shown = final ? final : is_running ? live.goodput_mbps : std::nullopt;
    const bool is_live = !final && is_running;
    value_->set_color(is_live ? theme::secondary_text : large.color);
    value_->show_value(throughput(shown), shown.has_value());
    for (int path : {0, 1}) {
      AreaChart* chart = charts_[static_cast<std::size_t>(path)];
      // A line needs at least two samples. inside_tunnel becomes 0 or 1 and so picks the chart:
      // true shows charts_[1].
      chart->setVisible(is_live && live.samples.size() > 1 && path == int(live.inside_tunnel));
      chart->show_values({live.samples.begin(), live.samples.end()});
    }
  }

 private:
  static constexpr theme::TextStyle large = theme::heading24.sized(40, 44);
  Figures* value_;
  std::array<AreaChart*, 2> charts_;  // in the colours of the two paths
};

class LiveTest::SmallStat : public QWidget {
 public:
  SmallStat(const QString& label, const QString& unit)
      : value_(new Figures(theme::heading24, {unit, theme::body13, 4})) {
    setLayout(column({new Text(label, theme::body14_secondary), value_}));
  }
  void show_value(Value value, int decimals) {
    // The unit stands only beside a number, not beside no_value.
    value_->show_value(decimal(value, decimals), value.has_value());
  }

 private:
  Figures* value_;
};

namespace {

// A step of a path: to come, under way or done. Its colour changes gradually.
class StepBar : public Picture {
 public:
  explicit StepBar(theme::ColorOf color) : color_(color) {
    setFixedHeight(6);
    progress_.setDuration(300);
    // With both ends at 0 a new bar shows only its track, and show_opacity() has an end value to
    // compare with.
    progress_.setStartValue(0.0);
    progress_.setEndValue(0.0);
    connect(&progress_, &QVariantAnimation::valueChanged, this, [this] { update(); });
  }
  // Starts from the opacity seen now, so that a change cut short does not jump. An equal target
  // returns at once and leaves a running animation alone, which matters as show_progress() calls
  // this on every update. The exact comparison is enough because the targets are the same few
  // constants each time.
  void show_opacity(double opacity) {
    if (progress_.endValue().toDouble() == opacity) return;
    const double now = progress_.currentValue().toDouble();
    progress_.stop();
    progress_.setStartValue(now);
    progress_.setEndValue(opacity);
    progress_.start();
  }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    const auto& colors = theme::colors();
    paint_box(painter, rect(), {.fill = colors.bg.muted, .radius = 3});
    // Laid over the track, so an opacity of 0 leaves the bare track and 0.35 gives it a tint.
    paint_box(
        painter, rect(),
        {.fill = color_(colors).with_alpha(progress_.currentValue().toDouble()), .radius = 3});
  }
  theme::ColorOf color_;
  QVariantAnimation progress_;
};

}  // namespace

class LiveTest::StepStrip : public Picture {
 public:
  StepStrip() {
    const auto& t = texts::current();
    auto* halves = row({});
    halves->setSpacing(12);
    for (int path : {0, 1}) {
      auto* bars = row({});
      bars->setSpacing(4);
      // The bars are stored path by path, the order that show_progress() counts on.
      for (int step = 0; step < connection_quality::speed_test_steps; ++step)
        bars->addWidget(bars_.emplace_back(
            new StepBar(path == 0 ? chart_colors::outside_tunnel : chart_colors::inside_tunnel)));
      halves->addLayout(column({bars, Gap{6},
                                new Text(path == 0 ? t.withoutClient() : t.throughClient(),
                                         theme::body12.in(theme::secondary_text))}),
                        1);
    }
    setLayout(halves);
  }

  // completed counts the paths that are through, and step is the one under way on the next path.
  // Bar i belongs to path i / steps and to step i % steps. If there are 4 steps, completed is 1
  // and running is 2, then bars 0 to 5 are done, 6 is under way and 7 is to come.
  void show_progress(int completed, std::optional<SpeedTestStep> step) {
    constexpr int steps = connection_quality::speed_test_steps;
    // The enumerator's number is the place of its bar, so the steps must be numbered from 0 in the
    // order in which they run. Without a step, -1 matches no bar.
    const int running = step ? static_cast<int>(*step) : -1;
    for (int i = 0; i < 2 * steps; ++i) {
      const bool is_done = i / steps < completed || (i / steps == completed && i % steps < running);
      const bool is_running = i / steps == completed && i % steps == running;
      bars_[static_cast<std::size_t>(i)]->show_opacity(is_done ? 1 : is_running ? 0.35 : 0);
    }
    const auto& t = texts::current();
    // The bars hold no text, so assistive technology is told the progress here, with the steps
    // counted from 1. A path can only be named while fewer than two are completed.
    setAccessibleName(
        step && completed < 2
            ? QString(t.diagnosticsPage_speedTest_progress(
                  completed == 0 ? t.withoutClient() : t.throughClient(), running + 1, steps))
            : QString(t.preparing()));
  }

 private:
  std::vector<StepBar*> bars_;
};

LiveTest::LiveTest()
    : legend_(new Legend({}, chart_colors::outside_tunnel)),
      download_(new BigStat(texts::current().download())),
      upload_(new BigStat(texts::current().upload())),
      latency_(new SmallStat(texts::current().latency(), texts::current().ms())),
      jitter_(new SmallStat(texts::current().jitter(), texts::current().ms())),
      loss_(new SmallStat(texts::current().packetLoss(), texts::current().percentSign())),
      steps_(new StepStrip),
      note_(new Text({}, theme::body14_secondary)) {
  // Equal stretch keeps the figures of a row equally wide whatever their numbers are, since
  // Figures does not ask for a width of its own.
  setLayout(column({legend_, Gap{16}, row({{download_, 1}, Gap{16}, {upload_, 1}}), Gap{12},
                    row({{latency_, 1}, Gap{12}, {jitter_, 1}, Gap{12}, {loss_, 1}}), Gap{20},
                    steps_, Gap{12}, note_}));
}

void LiveTest::show_test(const SpeedTestState& state) {
  const auto& t = texts::current();
  // Default values stand in while there is nothing live, so that the code below needs no further
  // check.
  const SpeedTestLive live = state.live.value_or(SpeedTestLive());
  // The upload leaves the switch by its break, so that the lambda ends in a return whatever the
  // step is.
  const auto activity = [&] {
    if (!live.step) return t.preparing();
    switch (*live.step) {
      case SpeedTestStep::latency:
        return t.measuringLatency();
      case SpeedTestStep::packet_loss:
        // Without the client there is no loss to tell of: the results show none either.
        return live.inside_tunnel ? t.measuringPacketLoss() : t.measuringLatency();
      case SpeedTestStep::download:
        return t.measuringDownload();
      case SpeedTestStep::upload:
        break;
    }
    return t.measuringUpload();
  };
  legend_->show_path(
      connection_quality::both(live.inside_tunnel ? t.throughClient() : t.withoutClient(),
                               activity(), t),
      live.inside_tunnel ? chart_colors::inside_tunnel : chart_colors::outside_tunnel);
  // An empty step equals none of the steps, so neither direction counts as running then.
  download_->show_direction(live.download_mbps, live.step == SpeedTestStep::download, live);
  upload_->show_direction(live.upload_mbps, live.step == SpeedTestStep::upload, live);
  latency_->show_value(live.unloaded_latency_ms, 0);
  jitter_->show_value(live.jitter_ms, 1);
  loss_->show_value(live.inside_tunnel ? live.loss_percent : std::nullopt, 1);
  steps_->show_progress(live.completed, live.step);

  QString note;
  // The result of the first path stays in view while the second is measured. If a path is
  // completed and there is still no such result, the note says so; before that it is empty and
  // hidden.
  if (const auto& outside = state.outside_tunnel) {
    note = t.speedWithoutClient(connection_quality::megabits(outside->download.mbps, t),
                                connection_quality::megabits(outside->upload.mbps, t),
                                connection_quality::rounded(outside->unloaded_latency_ms, 0));
  } else if (live.completed > 0) {
    note = t.withoutClientCouldNotReachSpeed();
  }
  note_->setText(note);
  note_->setVisible(!note.isEmpty());
}

}  // namespace diagnostics_screen
