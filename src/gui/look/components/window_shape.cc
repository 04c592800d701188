/*
 * Cuts windows to the outline of their box where no compositor blends them, and fills the ground
 * under that outline.
 */
#include "components/window_shape.h"

#include <QBitmap>
#include <QWidget>

#include "desktop_session/compositor.h"
#include "theme/current.h"

namespace components {

QRegion mask_to(const QPainterPath& border, const QSize& window) {
  if (desktop_session::blends_windows()) return {};
  QBitmap covered(window);
  // The pixels of a new bitmap are undefined; cleared ones lie outside the mask.
  covered.clear();
  QPainter painter(&covered);
  painter.setPen(QPen(Qt::color1, 1));
  painter.setBrush(Qt::color1);
  painter.drawPath(border);
  painter.end();
  return covered;
}

QRegion mask_to(const QRectF& box, double radius, const QSize& window) {
  QPainterPath border;
  // Half a pixel inwards, a pen one pixel wide stays inside the box. The radius shrinks alike, to
  // keep the curve parallel.
  border.addRoundedRect(box.adjusted(0.5, 0.5, -0.5, -0.5), radius - 0.5, radius - 0.5);
  return mask_to(border, window);
}

void paint_ground(QPainter& painter, const QWidget& window, theme::Color border) {
  if (window.mask().isEmpty()) return;
  painter.fillRect(window.rect(), QColor(theme::over(border, theme::colors().bg.base)));
}

}  // namespace components
