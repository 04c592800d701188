/*
 * Builds the widgets that draw one result of a test: for a request, a bar of its stages and a
 * legend, and for a traceroute, a summary line and a list of hops. Bar and legend both go through
 * segments(), so a stage has the same colour and the same place in the order in each. The list of
 * hops first finds the slowest average, then hands each hop that scale and the last known time
 * before it. The widgets are returned without a parent, and the caller puts them into a layout.
 */
#include "diagnostics_screen/dex_details.h"

#include <QPainterPath>
#include <algorithm>

#include "components/flow.h"
#include "components/layout.h"
#include "components/link.h"
#include "components/paint.h"
#include "components/pill.h"
#include "components/text.h"
#include "components/tooltip.h"
#include "diagnostics_screen/charts.h"
#include "theme/current.h"

namespace diagnostics_screen {

using namespace components;
using connection_quality::DexHop;
using connection_quality::DexHttpTiming;
using connection_quality::DexTracerouteResult;
using theme::ColorTokens;

namespace {

struct Segment {
  QString label;
  std::int64_t milliseconds;
  theme::ColorOf color;
};

// The stages stand in the order in which a request goes through them, as the bar adds them up from
// its start.
std::vector<Segment> segments(const DexHttpTiming& timing) {
  const auto& t = texts::current();
  return {
      {t.dns(), timing.dns, [](const ColorTokens& colors) { return colors.text.info; }},
      {t.diagnosticsPage_dexTests_connectTime(), timing.connect, chart_colors::cpu},
      {t.tls(), timing.tls, [](const ColorTokens& colors) { return colors.text.warning; }},
      {t.server(), timing.server, [](const ColorTokens& colors) { return colors.text.success; }},
      {t.download(), timing.download, theme::secondary_text},
  };
}

// Takes an optional so that a hop without an average can be passed as it is; whole milliseconds
// convert on the way.
QString in_milliseconds(std::optional<double> value) {
  return connection_quality::milliseconds(value, texts::current());
}

// ---- Requests ----

// One stage; a part of the bar, or the square before its name.
class Swatch : public Picture {
 public:
  Swatch(theme::ColorOf color, double radius) : color_(color), radius_(radius) {}

 private:
  // The colour is looked up at each painting, so a change of theme needs a repaint but no new
  // widget.
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    paint_box(painter, rect(), {.fill = color_(theme::colors()), .radius = radius_});
  }
  theme::ColorOf color_;
  double radius_;
};

// The parts are child widgets and not painted shapes, so that each can have its own tooltip; the
// bar places and clips them. longest_ms has to be above zero, as the width is divided by it.
class TimingBar : public Picture {
 public:
  TimingBar(const DexHttpTiming& timing, double longest_ms) : longest_ms_(longest_ms) {
    setFixedHeight(8);
    QStringList said;
    for (const Segment& segment : segments(timing)) {
      // A stage that took no time would be a part without width, so it is left out of the spoken
      // name too. The legend still lists it.
      if (segment.milliseconds <= 0) continue;
      auto* part = new Swatch(segment.color, 0);
      part->setParent(this);
      const QString text = segment.label + " " + in_milliseconds(segment.milliseconds);
      set_tooltip(part, text);
      said << text;
      parts_.emplace_back(part, segment.milliseconds);
    }
    setAccessibleName(said.join(", "));
  }

 private:
  void resizeEvent(QResizeEvent*) override {
    const double scale = width() / longest_ms_;
    const bool is_reversed = layoutDirection() == Qt::RightToLeft;
    double sum = 0;
    for (const auto& [part, milliseconds] : parts_) {
      // Both edges are rounded from the running sum, not the width of each part, so neighbours
      // share an edge and rounding errors don't add up. With 100 pixels, a longest time of 300 ms
      // and three stages of 100 ms, the edges are 0, 33, 67 and 100; three widths rounded to 33
      // would end at 99.
      const int left = static_cast<int>(std::lround(sum * scale));
      sum += static_cast<double>(milliseconds);
      const int right = static_cast<int>(std::lround(sum * scale));
      // From right to left the first stage begins at the right end: edges 0 and 33 of 100 pixels
      // become 100 and 67.
      part->setGeometry(is_reversed ? width() - right : left, 0, right - left, height());
    }
    // Only the filled part gets round ends, say 150 of 300 pixels where the test took half as long
    // as the slowest. The parts have square corners, and the mask of their parent clips them.
    QRect filled(0, 0, static_cast<int>(std::lround(sum * scale)), height());
    // The right edge of a QRect is its left plus its width minus one.
    if (is_reversed) filled.moveRight(width() - 1);
    QPainterPath ends;
    ends.addRoundedRect(filled, height() / 2.0, height() / 2.0);
    setMask(QRegion(ends.toFillPolygon().toPolygon()));
  }

  double longest_ms_;
  std::vector<std::pair<QWidget*, std::int64_t>> parts_;
};

// One line that can be selected and copied.
class Detail : public Paragraph {
 public:
  explicit Detail(const QString& text, const theme::TextStyle& style) : Paragraph(text, {}, style) {
    setWordWrap(false);
    setContentsMargins(0, 0, 0, 4);  // Qt puts the room of a line above its text
  }
};

// ---- Traces ----

// Ends with an ellipsis where there is no room.
class HopName : public Detail {
 public:
  explicit HopName(const QString& name) : Detail(name, theme::monospace13), name_(name) {
    // The name claims no width of its own, so a long one is cut instead of making the row wider.
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Minimum);
  }

 private:
  void resizeEvent(QResizeEvent* event) override {
    Detail::resizeEvent(event);
    const QFontMetricsF metrics(theme::monospace13.font());
    // Cut anew from the whole name each time, so it grows back when there is more room. Screen
    // readers get the whole name.
    set_content(metrics.elidedText(name_, Qt::ElideRight, width()));
    setAccessibleName(name_);
  }
  QString name_;
};

// Prefers the name to the address, unless it only repeats the address. The dot that ends a full
// DNS name goes: "router.example." becomes "router.example".
QString name_of(const DexHop& hop) {
  if (!hop.ip) return texts::current().noReply();
  const std::string address = hop.ip->to_text();
  QString name = QString::fromStdString(hop.name && *hop.name != address ? *hop.name : address);
  if (name.endsWith('.')) name.chop(1);
  return name;
}

// Each hop has a layout of its own, so it takes fixed widths to keep the numbers of all rows in
// columns.
Detail* number_cell(const QString& text, int width, const theme::TextStyle& style = theme::body12) {
  auto* cell = new Detail(text, style);
  cell->align_to_end(true);
  cell->setAlignment(Qt::AlignTrailing | Qt::AlignVCenter);
  cell->setFixedWidth(width);
  return cell;
}

// A hop is poor when it loses packets or is more than 30 ms slower than the last one with an
// average: 12 ms and then 45 ms is a step of 33 and gets marked, 12 and then 42 doesn't. The step
// counts and not the whole time, so one slow link doesn't mark all hops behind it.
QWidget* make_hop(const DexHop& hop, double longest_rtt, double previous_rtt) {
  constexpr double slow_step_ms = 30;
  constexpr double least_bar = 0.02, bar_without_answer = 0.01;
  const auto average = hop.average_rtt_ms();
  const bool is_poor =
      average && (hop.loss_percent() > 0 || *average - previous_rtt > slow_step_ms);
  // A hop without an average is not judged here, whatever its loss, since routers often don't
  // reply to traces.
  auto* bar = new Bar(health_color(!average  ? Health::info
                                   : is_poor ? Health::degraded
                                             : Health::ok));
  // longest_rtt has to be above zero; make_hop_list starts it at 1. An answer of 1 ms beside one
  // of 200 would have a share of 0.005 and is drawn as 0.02, still wider than the 0.01 of no
  // answer.
  bar->show_share(average ? std::max(*average / longest_rtt, least_bar) : bar_without_answer);

  bar->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  auto* ttl = new Detail(QString::number(hop.ttl), theme::body12.in(theme::secondary_text));
  ttl->setFixedWidth(24);
  const Health loss = hop.loss_percent() > 0 ? Health::degraded : Health::ok;
  auto* line = new QWidget;
  auto* cells = row({ttl,
                     {new HopName(name_of(hop)), 5},
                     Gap{8},
                     {bar, 4},
                     number_cell(in_milliseconds(average), 64),
                     number_cell(connection_quality::percent(hop.loss_percent(), texts::current()),
                                 48, theme::body12.in(health_color(loss)))});
  cells->setAlignment(ttl, Qt::AlignVCenter);
  cells->setContentsMargins(0, 2, 0, 2);
  line->setLayout(cells);
  return line;
}

}  // namespace

QWidget* make_timing_bar(const DexHttpTiming& timing, double longest_ms) {
  return new TimingBar(timing, longest_ms);
}

QWidget* make_timing_legend(const DexHttpTiming& timing) {
  auto* legend = new QWidget;
  auto* entries = new WrapRow(theme::spacing.space16, theme::spacing.space4);
  for (const Segment& segment : segments(timing)) {
    auto* square = new Swatch(segment.color, 2);
    square->setFixedSize(8, 8);
    // Square, name and time are one widget, so a line breaks between stages and not within one.
    auto* entry = new QWidget;
    auto* line = row({square, Gap{6}, new Detail(segment.label, theme::body14_secondary), Gap{4},
                      new Detail(in_milliseconds(segment.milliseconds), theme::bold13)});
    line->setAlignment(square, Qt::AlignVCenter);
    entry->setLayout(line);
    entries->addWidget(entry);
  }
  legend->setLayout(entries);
  return legend;
}

QWidget* make_trace_summary(const DexTracerouteResult& trace) {
  const auto& t = texts::current();
  // A start on the local network is taken as the sign that the trace went past the tunnel.
  const bool is_outside = trace.starts_on_local_network();
  auto* chip = new Pill(is_outside ? t.outsideTunnel() : t.throughClient());
  chip->set_colors([](const ColorTokens& colors) -> PillColors {
    return {colors.bg.badge.neutral_subtle, colors.text.secondary, theme::transparent};
  });
  if (is_outside) {
    chip->set_colors([](const ColorTokens& colors) -> PillColors {
      return {colors.bg.info_subtle, colors.legible(colors.text.info, colors.bg.info_subtle),
              theme::transparent};
    });
  }
  const auto hops = trace.hops.size();
  auto* count = (new Text(trace.destination_reached ? t.hopCount(hops) : t.hopsNotReached(hops),
                          theme::body12))
                    ->limit_lines(1);
  auto* summary = new QWidget;
  auto* pieces = new WrapRow(theme::spacing.space8, theme::spacing.space4);
  pieces->addWidget(chip);
  pieces->addWidget(count);
  summary->setLayout(pieces);
  return summary;
}

QWidget* make_hop_list(const std::vector<DexHop>& hops) {
  // Starts at 1, so that a list without answers, or with averages below a millisecond, still has a
  // scale to divide by.
  double longest = 1, previous = 0;
  for (const DexHop& hop : hops) longest = std::max(longest, hop.average_rtt_ms().value_or(0));
  auto* list = new QWidget;
  auto* lines = column({});
  for (const DexHop& hop : hops) {
    lines->addWidget(make_hop(hop, longest, previous));
    // A silent hop keeps the time before it: with 10 ms, no reply and 45 ms, the third hop is
    // compared with 10 and marked for its step of 35.
    previous = hop.average_rtt_ms().value_or(previous);
  }
  list->setLayout(lines);
  return list;
}

}  // namespace diagnostics_screen
