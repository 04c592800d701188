/*
 * Fits a number and its unit into whatever width the layout grants, by measuring both at full size
 * and scaling them down together. New text, a new colour and a new size all lead to arrange(),
 * which sets the styles anew and places both labels by hand.
 */
#include "diagnostics_screen/figures.h"

#include <QFontMetricsF>
#include <QStyle>
#include <algorithm>
#include <cmath>

namespace diagnostics_screen {

using components::Text;
using theme::TextStyle;

namespace {

constexpr int least_size = 9;

// The size is truncated but does not go below 9, or below the style's own size if that is smaller
// still. The line height keeps its proportion: 40 with a line height of 44 becomes 20 with 22 at a
// scale of 0.5.
TextStyle scaled(const TextStyle& style, double scale) {
  const int size = std::max(static_cast<int>(style.size * scale), std::min(style.size, least_size));
  return style.sized(size, style.line_height * size / style.size);
}

// Below the top of a Text of this style.
double baseline(const TextStyle& style) {
  const QFontMetricsF metrics(style.font());
  return (style.line_height - metrics.height()) / 2 + metrics.ascent();
}

}  // namespace

Figures::Figures(const TextStyle& style, const Unit& unit)
    : style_(style),
      unit_(unit),
      value_text_(new Text({}, style, this)),
      unit_text_(new Text(unit.name, unit.style, this)) {
  unit_text_->hide();
  setFixedHeight(style.line_height);
  // The width of the content is ignored, so that a long value shrinks instead of widening its
  // column.
  setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
}

void Figures::show_value(const QString& value, bool has_unit) {
  value_text_->setText(value);
  unit_text_->setVisible(has_unit);
  arrange();
}

void Figures::set_color(theme::ColorOf color) {
  style_.color = color;
  arrange();
}

// The baseline stays where it is at the full size.
void Figures::arrange() {
  // isHidden() tells the unit's own flag, which holds even before the window is shown; isVisible()
  // would be false then.
  const bool has_unit = !unit_text_->isHidden();
  const auto width_at = [&](double scale) {
    value_text_->set_text_style(scaled(style_, scale));
    unit_text_->set_text_style(scaled(unit_.style, scale));
    const int unit = has_unit ? unit_.gap + unit_text_->sizeHint().width() : 0;
    return value_text_->sizeHint().width() + unit;
  };
  // Measuring also applies the styles, so this first brings back the full size. If 300 is wanted
  // in a width of 150, the second call scales by 0.5.
  const int wanted = width_at(1);
  if (wanted > width()) width_at(static_cast<double>(width()) / wanted);

  int left = 0;
  for (Text* text : {value_text_, unit_text_}) {
    const double lower = baseline(style_) - baseline(text->text_style());
    const QRect place(QPoint(left, static_cast<int>(std::lround(lower))),
                      QSize(text->sizeHint().width(), text->text_style().line_height));
    text->setGeometry(QStyle::visualRect(layoutDirection(), rect(), place));
    left += place.width() + unit_.gap;
  }
}

}  // namespace diagnostics_screen
