/*
 * Gives health and measurements their colours and paints the dots, area charts and bars of the
 * page. Colours are passed as functions and called with the tokens in force while painting, so a
 * repaint is enough after a change of theme. The widgets keep the data last shown and ask for a
 * repaint when it differs. Charts and bars are mirrored where the layout runs from right to left.
 */
#include "diagnostics_screen/charts.h"

#include <QLinearGradient>
#include <algorithm>

#include "components/paint.h"
#include "theme/current.h"

namespace diagnostics_screen {

using components::paint_box;
using theme::ColorTokens;

// There is no default case, so that compilers can warn when a new state isn't handled. `down`
// leaves the switch and shares the last return with any value outside the enum.
theme::ColorOf health_color(Health health) {
  switch (health) {
    case Health::ok:
      return [](const ColorTokens& colors) { return colors.text.success; };
    case Health::info:
      return theme::secondary_text;
    case Health::degraded:
      return [](const ColorTokens& colors) { return colors.text.warning; };
    case Health::down:
      break;
  }
  return theme::danger_text;
}

theme::ColorOf health_background(Health health) {
  switch (health) {
    case Health::ok:
      return [](const ColorTokens& colors) { return colors.bg.success_subtle; };
    case Health::info:
      return [](const ColorTokens& colors) { return colors.bg.sunken; };
    case Health::degraded:
      return [](const ColorTokens& colors) { return colors.bg.warning_subtle; };
    case Health::down:
      break;
  }
  return [](const ColorTokens& colors) { return colors.bg.danger_subtle; };
}

namespace chart_colors {
const theme::ColorOf latency = [](const ColorTokens& colors) { return colors.text.info; };
const theme::ColorOf loss = [](const ColorTokens& colors) { return colors.text.warning; };
const theme::ColorOf traffic_in = [](const ColorTokens& colors) { return colors.text.success; };
const theme::ColorOf traffic_out = [](const ColorTokens& colors) {
  return colors.legible(colors.bg.brand, colors.bg.base);
};
const theme::ColorOf cpu = [](const ColorTokens& colors) {
  const theme::Color purple = colors.bg.badge.purple;
  // Comes first because the shades below are fixed and not measured against the background.
  if (colors.high_contrast) return colors.legible(purple, colors.bg.base);
  // Some themes only have a pale or dark purple, for backgrounds. A line has the same hue, but a
  // brighter shade.
  const float lightness = colors.brightness == theme::Brightness::Dark ? 0.7F : 0.52F;
  return theme::Color{QColor::fromHslF(QColor(purple).hslHueF(), 0.9F, lightness).rgba()};
};
const theme::ColorOf memory = theme::danger_text;
const theme::ColorOf outside_tunnel = [](const ColorTokens& colors) {
  return colors.text.badge.teal;
};
const theme::ColorOf inside_tunnel = traffic_out;
}  // namespace chart_colors

// ---- Dots ----

HealthDot::HealthDot(Health health) : health_(health) { setFixedSize(8, 8); }

void HealthDot::show_health(Health health) {
  if (std::exchange(health_, health) != health) update();
}

void HealthDot::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  // A radius of half the 8 pixels makes the box a circle.
  paint_box(painter, rect(), {.fill = health_color(health_)(theme::colors()), .radius = 4});
}

// ---- Area charts ----

namespace {

// The highest value reaches 1 / 1.15, about 87 percent of the height, which leaves room above the
// line.
constexpr double headroom = 1.15;
constexpr double line_width = 1.6;
constexpr double dot_radius = 2.5;
constexpr double fill_opacity = 0.28;

}  // namespace

AreaChart::AreaChart(const Look& look) : look_(look) {
  setFixedHeight(look.height);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

// Keeps the newest values: of 75 with a capacity of 60, the first 15 are dropped. Comparing comes
// after that, so that only a difference in what is visible causes a repaint.
void AreaChart::show_values(std::vector<std::optional<double>> values) {
  const auto most = static_cast<std::ptrdiff_t>(look_.capacity);
  if (std::ssize(values) > most) values.erase(values.begin(), values.end() - most);
  if (values == values_) return;
  values_ = std::move(values);
  update();
}

// Collects neighbouring values into a run and paints it when a gap or the end comes. The values 3,
// none, 5, 6 give a run of one point and a run of two, the latter with a dot at its end.
void AreaChart::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  if (look_.has_baseline)
    components::paint_line(painter, QRectF(0, height() - 1, width(), 1),
                           theme::colors().border.base);
  double top = look_.ceiling;
  for (const auto& value : values_) top = std::max(top, value.value_or(0));
  top *= headroom;
  // With no ceiling and nothing above zero there is no scale to divide by, so just the baseline is
  // drawn.
  if (top <= 0) return;

  painter.setRenderHint(QPainter::Antialiasing);
  // There is one step fewer than values: a capacity of 5 on 100 pixels gives steps of 25. The
  // capacity must therefore be at least 2.
  const double step = width() / (look_.capacity - 1.0);
  const bool is_reversed = layoutDirection() == Qt::RightToLeft;
  QPolygonF run;
  for (std::size_t i = 0; i < values_.size(); ++i) {
    if (values_[i]) {
      // Counted back from the newest value, which so stays at the edge. While there are fewer
      // values than the capacity, the side of the oldest is empty.
      const double before_end = static_cast<double>(values_.size() - 1 - i) * step;
      run << QPointF(is_reversed ? before_end : width() - before_end,
                     height() - *values_[i] * height() / top);
      // The run goes on. Past this point come a gap or the last value.
      if (i + 1 < values_.size()) continue;
    }
    paint_run(painter, run);
    // True for the last value alone, since earlier ones have continued above. If the newest is
    // missing, no dot is drawn.
    if (!run.isEmpty() && values_[i]) {
      painter.setPen(Qt::NoPen);
      painter.setBrush(QColor(look_.color(theme::colors())));
      // All of the dot is inside, also at the edges.
      const QPointF end(std::clamp(run.last().x(), dot_radius, width() - dot_radius),
                        std::clamp(run.last().y(), dot_radius, height() - dot_radius));
      painter.drawEllipse(end, dot_radius, dot_radius);
    }
    run.clear();
  }
}

void AreaChart::paint_run(QPainter& painter, const QPolygonF& run) const {
  if (run.isEmpty()) return;
  const theme::Color color = look_.color(theme::colors());
  QPolygonF area = run;
  // Closes the shape along the bottom edge; the line itself is drawn later from `run`, without
  // these two corners.
  area << QPointF(run.last().x(), height()) << QPointF(run.first().x(), height());
  // Spans the chart and not the run, so that separate runs have the same shade at the same height.
  QLinearGradient fill(0, 0, 0, height());
  fill.setColorAt(0, color.with_alpha(fill_opacity));
  fill.setColorAt(1, color.with_alpha(0));
  painter.setPen(Qt::NoPen);
  painter.setBrush(fill);
  painter.drawPolygon(area);
  painter.setPen(QPen(QColor(color), line_width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  painter.drawPolyline(run);
}

// ---- Bars ----

SessionBar::SessionBar() {
  setFixedHeight(10);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void SessionBar::show_history(const std::vector<Health>& history) {
  if (history == history_) return;
  history_ = history;
  update();
}

// Divides the history into slices at least 4 pixels wide and paints each in the colour of its
// greatest Health, so a short fault isn't lost. This relies on the order in which Health is
// declared. With 60 entries on 100 pixels there are 25 slices, of which the first three take the
// entries 0 to 1, 2 to 3 and 4 to 6. As there are never more slices than entries, none is empty.
void SessionBar::paintEvent(QPaintEvent*) {
  constexpr std::size_t least_slice = 4;
  const auto& colors = theme::colors();
  const std::size_t slices =
      std::min(history_.size(), static_cast<std::size_t>(width()) / least_slice);
  // One brush for all slices: shapes beside each other would show a seam between them.
  const bool is_reversed = layoutDirection() == Qt::RightToLeft;
  // Turning the gradient round mirrors the bar, so the slices below can be counted in order of
  // time either way.
  QLinearGradient shades(is_reversed ? width() : 0, 0, is_reversed ? 0 : width(), 0);
  const QColor nothing_yet(colors.bg.sunken);
  // Stays as it is for an empty history. Otherwise the first and last slice replace these two
  // stops, which lie at the same positions.
  shades.setStops({{0, nothing_yet}, {1, nothing_yet}});
  for (std::size_t i = 0; i < slices; ++i) {
    const auto begin = history_.begin() + static_cast<std::ptrdiff_t>(i * history_.size() / slices);
    const auto end =
        history_.begin() + static_cast<std::ptrdiff_t>((i + 1) * history_.size() / slices);
    const QColor color(health_color(*std::max_element(begin, end))(colors));
    constexpr double sharp = 1e-5;  // the next slice begins at once
    const auto count = static_cast<double>(slices);
    shades.setColorAt(static_cast<double>(i) / count, color);
    // The last slice ends at exactly 1; the others stop a little earlier, as a stop at the same
    // position would be replaced by the next slice.
    shades.setColorAt(static_cast<double>(i + 1) / count - (i + 1 < slices ? sharp : 0), color);
  }
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  painter.setBrush(shades);
  painter.drawRoundedRect(rect(), height() / 2.0, height() / 2.0);
}

Bar::Bar(theme::ColorOf color) : color_(color) {
  setFixedHeight(6);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void Bar::show_share(double share) {
  if (std::exchange(share_, share) != share) update();
}

void Bar::set_color(theme::ColorOf color) {
  if (std::exchange(color_, color) != color) update();
}

void Bar::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  // The share is stored as given and limited here, so one above 1 fills the bar and no more.
  QRectF filled(0, 0, width() * std::clamp(share_, 0.0, 1.0), height());
  // Moves the filled part to the right edge and keeps its width.
  if (layoutDirection() == Qt::RightToLeft) filled.moveRight(width());
  paint_box(painter, filled, {.fill = color_(theme::colors()), .radius = height() / 2.0});
}

}  // namespace diagnostics_screen
