#pragma once

#include <QPainter>

#include "theme/elevation.h"

// The drawing functions of the components. All edges fall on whole device pixels, so that lines are
// sharp at 125 % as well as at 100 and 200 %.
namespace components {

// The nearest rectangle whose edges lie between device pixels.
QRectF snapped(const QPainter& painter, const QRectF& rectangle);

// A thin line along the longer sides of the rectangle. It is equally thick wherever it lies, which
// a filled rectangle is not at 125 %.
void paint_line(QPainter& painter, const QRectF& line, theme::Color color);

struct Box {
  theme::Color fill = theme::transparent;
  theme::Color border = theme::transparent;
  double border_width = 1;
  double radius = 0;  // a radius beyond half the height makes round ends
};

// A rectangle with round corners. Its border lies inside it.
void paint_box(QPainter& painter, const QRectF& rectangle, const Box& box);

// The shadow of such a box, to be painted before it.
void paint_shadow(QPainter& painter, const QRectF& rectangle, double radius,
                  const theme::Shadow& shadow);

// An arc that goes round; `turn` says how far, from 0 to 1.
void paint_spinner(QPainter& painter, const QRectF& box, double stroke, double turn,
                   const QColor& color);

}  // namespace components
