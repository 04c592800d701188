/*
 * Paints a short text on a rounded ground, in colours chosen by variant or by a function of the
 * caller. The colours are looked up at each paint from the current theme, so a repaint is enough
 * to follow a change of theme. The size depends only on the text and the font, not on the colours.
 */
#include "components/pill.h"

#include <QPainterPath>
#include <cmath>

#include "components/draw_text.h"
#include "components/paint.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int side_padding = theme::spacing.space8;
constexpr int top_padding = theme::spacing.space2;
constexpr int dash = theme::spacing.space4;

PillColors colors_of(PillVariant variant) {
  const auto& colors = theme::colors();
  const auto& [bg, text] = std::tie(colors.bg, colors.text);
  // For variants without a border: the text colour goes through legible together with the ground
  // it will stand on.
  auto plain = [&](theme::Color background, theme::Color foreground) {
    return PillColors{background, colors.legible(foreground, background), theme::transparent};
  };
  switch (variant) {
    case PillVariant::Primary:
      return plain(bg.badge.inverse, text.badge.inverse);
    case PillVariant::Secondary:
      return plain(bg.muted, text.badge.neutral);
    case PillVariant::Error:
    case PillVariant::Destructive:
      return plain(bg.danger_subtle.with_alpha(0.6), text.danger);
    case PillVariant::Success:
      return plain(bg.success_subtle.with_alpha(0.7), text.success);
    case PillVariant::Warning:
      return plain(bg.warning_subtle.with_alpha(0.7), text.warning);
    case PillVariant::Info:
      return plain(bg.info_subtle.with_alpha(0.7), text.info);
    case PillVariant::Outline:
      return {theme::transparent, text.primary, colors.border.subtle};
    case PillVariant::Beta:
      return {theme::transparent, colors.legible(text.brand, bg.base), colors.border.brand};
  }
  // Reached only by a value that is none of the enumerators.
  return {};
}

}  // namespace

Pill::Pill(const QString& text, PillVariant variant, QWidget* parent)
    : QLabel(parent), variant_(variant) {
  setTextFormat(Qt::PlainText);
  setText(text);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

// The function is kept and called at each paint, not once here. A null pointer brings back the
// colours of the variant.
void Pill::set_colors(ColorsOf colors) {
  colors_ = colors;
  update();
}

QSize Pill::sizeHint() const {
  // Rounded up, so that a text 30.2 wide gets 31 pixels and not 30.
  const double width = QFontMetricsF(theme::bold12.font()).horizontalAdvance(text());
  return {static_cast<int>(std::ceil(width)) + 2 * side_padding,
          theme::bold12.line_height + 2 * top_padding};
}

void Pill::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const PillColors colors = colors_ ? colors_(theme::colors()) : colors_of(variant_);
  // Colours set by the caller also replace the dashes of Beta with a plain border.
  const bool dashed = variant_ == PillVariant::Beta && !colors_;
  paint_box(painter, rect(),
            {.fill = colors.background,
             .border = dashed ? theme::transparent : colors.border,
             .radius = height() / 2.0});
  if (dashed) {
    painter.setRenderHint(QPainter::Antialiasing);
    QPen pen(QColor(colors.border), 1, Qt::CustomDashLine, Qt::FlatCap);
    // Dashes are measured in pen widths, and with a pen of 1 these are pixels.
    pen.setDashPattern({dash, dash});
    painter.setPen(pen);
    const double radius = (height() - 1) / 2.0;
    // Half a pixel inwards the pen covers whole pixels instead of two halves. The radius follows:
    // 9.5 for a height of 20.
    painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), radius, radius);
  }
  draw_line(painter, rect(), text(), theme::bold12, colors.text, layoutDirection(),
            Qt::AlignHCenter);
}

}  // namespace components
