/*
 * Turns the samples of the connection and of the system load into tiles, each with the newest
 * value, a chart and, where there is a rating, a health dot. A Look describes a tile fully, with
 * functions for its text and its rating, so Tile knows nothing of what it measures. The two public
 * show functions pull one member out of each sample with series() and hand over the whole list
 * every time. Samples must come oldest first, as the last one counts as the newest.
 */
#include <algorithm>

#include "components/flow.h"
#include "components/layout.h"
#include "components/tooltip.h"
#include "diagnostics_screen/cards.h"
#include "diagnostics_screen/figures.h"

namespace diagnostics_screen {

using namespace components;
using connection_quality::DiagnosticsSample;
using connection_quality::DiagnosticsState;
using connection_quality::SystemLoadSample;
using connection_quality::SystemLoadState;
using connection_quality::Texts;

namespace {

// How many values the charts are set up for: the first for the latency, loss and traffic tiles,
// the second for processor and memory.
constexpr int connection_values = 120;
constexpr int load_values = 100;

using Value = std::optional<double>;

QString in_milliseconds(Value value) {
  return connection_quality::milliseconds(value, texts::current());
}
QString in_percent(Value value) { return connection_quality::percent(value, texts::current()); }
QString as_loss(Value value) {
  // Small losses get a different last argument: 0.25 passes 2, while 3.4 passes 1. A missing value
  // compares as less than 1 and passes 2.
  return connection_quality::percent(value, texts::current(), value < 1.0 ? 2 : 1);
}
QString as_traffic(Value bytes_per_second) {
  // A missing rate stays missing instead of turning into 0.
  if (bytes_per_second) bytes_per_second = connection_quality::in_megabits(*bytes_per_second);
  return connection_quality::megabits(bytes_per_second, texts::current());
}

// Reads the member that the pointer names from each sample. Missing values are kept, so the list
// has one entry for each sample and gaps stay in their place.
template <class Sample>
std::vector<Value> series(const std::vector<Sample>& samples, auto member) {
  std::vector<Value> values;
  for (const Sample& sample : samples) values.push_back(std::invoke(member, sample));
  return values;
}

}  // namespace

class MetricTiles::Tile : public QWidget {
 public:
  using Rate = Health (*)(Value);
  struct Look {
    QString label;
    AreaChart::Look chart;
    QString (*text)(Value);
    // Null where there is no rating, as for traffic. The tile then has no dot, and dot_ must be
    // checked before use.
    Rate rate = nullptr;
  };

  explicit Tile(const Look& look)
      : look_(look),
        value_(new Figures(theme::heading24)),
        chart_(new AreaChart(look.chart)),
        dot_(look.rate ? new HealthDot : nullptr) {
    auto* label = (new Text(look.label, theme::body14_secondary))->limit_lines(1);
    // The label is cut to one line, so the whole of it is offered here.
    show_whole_under_pointer(label);
    auto* title = row({label});
    if (dot_) {
      title->addSpacing(theme::spacing.space6);
      title->addWidget(dot_, 0, Qt::AlignVCenter);
    }
    title->addStretch();
    auto* content = new QWidget;
    content->setLayout(column({title, value_, Gap{theme::spacing.space8}, chart_}));
    auto* card = new Surface(nullptr, content);
    card->set_padding({16, 12, 16, 16});
    setLayout(column({card}));
  }

  void show_values(std::vector<Value> values) {
    const auto& t = texts::current();
    // Missing if the list is empty, but also if only the last sample lacks this value. The text
    // and rating functions are therefore called with missing values and must accept them.
    const Value newest = values.empty() ? std::nullopt : values.back();
    value_->show_value(look_.text(newest));
    if (dot_) {
      const Health health = look_.rate(newest);
      dot_->show_health(health);
      dot_->setAccessibleName(connection_quality::health_name(health, t));
    }
    Value lowest, highest;
    // A missing value is less than any number. std::max therefore passes over it for the highest,
    // while the lowest needs the check by hand. For a missing value, 20 and 35 the range is 20 to
    // 35. If lowest is set, highest is set too.
    for (const Value& value : values) {
      if (value && (!lowest || *value < *lowest)) lowest = value;
      highest = std::max(highest, value);
    }
    const QString range = lowest ? t.diagnosticsPage_chart_range(look_.text(lowest).toStdString(),
                                                                 look_.text(highest).toStdString())
                                 : t.diagnosticsPage_chart_empty();
    chart_->setAccessibleName(look_.label + ": " + range);
    // Given away last, as the code above still reads the list.
    chart_->show_values(std::move(values));
  }

 private:
  Look look_;
  Figures* value_;
  AreaChart* chart_;
  HealthDot* dot_;
};

MetricTiles::MetricTiles() {
  using namespace connection_quality;
  const auto& t = texts::current();
  latency_ = new Tile({t.latency(),
                       {.color = chart_colors::latency, .capacity = connection_values},
                       in_milliseconds,
                       latency_health});
  loss_ = new Tile({t.tunnelLoss(),
                    {.color = chart_colors::loss, .ceiling = 1, .capacity = connection_values},
                    as_loss,
                    loss_health});
  traffic_in_ = new Tile({t.tunnelTraffic(),
                          {.color = chart_colors::traffic_in, .capacity = connection_values},
                          as_traffic});
  traffic_out_ = new Tile({t.tunnelTrafficOut(),
                           {.color = chart_colors::traffic_out, .capacity = connection_values},
                           as_traffic});
  cpu_ = new Tile({t.cpuLabel(),
                   {.color = chart_colors::cpu, .ceiling = 100, .capacity = load_values},
                   in_percent,
                   cpu_health});
  memory_ = new Tile({t.memory(),
                      {.color = chart_colors::memory, .ceiling = 100, .capacity = load_values},
                      in_percent,
                      memory_health});
  // With 6, 3 or 2 columns the six tiles fill 1, 2 or 3 whole rows.
  auto* grid = new TileGrid([](int width) { return width >= 1100  ? 6
                                                   : width >= 600 ? 3
                                                                  : 2; },
                            theme::spacing.space16);
  for (Tile* tile : {latency_, loss_, traffic_in_, traffic_out_, cpu_, memory_})
    grid->addWidget(tile);
  setLayout(grid);
  // Empty states give the tiles their texts for missing values before the first samples arrive.
  show_connection({});
  show_load({});
}

void MetricTiles::show_connection(const DiagnosticsState& state) {
  latency_->show_values(series(state.samples, &DiagnosticsSample::latency_ms));
  loss_->show_values(series(state.samples, &DiagnosticsSample::loss_percent));
  traffic_in_->show_values(series(state.samples, &DiagnosticsSample::receive_rate));
  traffic_out_->show_values(series(state.samples, &DiagnosticsSample::send_rate));
}

void MetricTiles::show_load(const SystemLoadState& state) {
  cpu_->show_values(series(state.samples, &SystemLoadSample::cpu_percent));
  memory_->show_values(series(state.samples, &SystemLoadSample::memory_percent));
}

}  // namespace diagnostics_screen
