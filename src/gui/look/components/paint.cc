/*
 * Draws lines, boxes, shadows and spinners with a painter that the caller has set up. Lines and
 * boxes go through snapped, which rounds their edges in device pixels and maps them back to the
 * painter's coordinates. A shadow is computed pixel by pixel once, kept in the pixmap cache and
 * then stretched to the size at hand. The functions that change the painter's state save it first
 * and restore it at the end.
 */
#include "components/paint.h"

#include <QPainterPath>
#include <QPixmapCache>
#include <cmath>

namespace components {
namespace {

// The radius is held to half the shorter side: 99 on a box of 40 by 20 becomes 10, which gives
// round ends.
QPainterPath rounded(const QRectF& rectangle, double radius) {
  const double most = std::min(rectangle.width(), rectangle.height()) / 2;
  QPainterPath path;
  path.addRoundedRect(rectangle, std::min(radius, most), std::min(radius, most));
  return path;
}

// The corner, edges and centre of a blurred box, from which one of any size is put together. The
// blur reaches `reach` pixels out of the box and into it.
QImage blurred_box(int radius, int reach, double deviation, const QColor& color) {
  const int corner = radius + reach;  // the part of the box that the corner changes
  // With radius 4 and reach 6 the corner is 10 and the side 33: 16 pixels at each end hold blur
  // and corner, and the single one between them is what paint_shadow stretches.
  const int side = 2 * (reach + corner) + 1;
  const double middle = side / 2.0;
  const double half = middle - reach;
  QImage image(side, side, QImage::Format_ARGB32_Premultiplied);
  for (int y = 0; y < side; ++y) {
    auto* line = reinterpret_cast<QRgb*>(image.scanLine(y));
    for (int x = 0; x < side; ++x) {
      // The distance to the edge of the box: negative inside.
      const double right = std::abs(x + 0.5 - middle) - half + radius;
      const double down = std::abs(y + 0.5 - middle) - half + radius;
      // Beyond the centre of the corner's circle in both directions this is the distance to that
      // circle. Elsewhere the nearer straight edge decides.
      const double distance = std::hypot(std::max(right, 0.0), std::max(down, 0.0)) +
                              std::min(std::max(right, down), 0.0) - radius;
      // The falloff of an edge under a Gaussian blur: half the alpha on the edge itself, nearly
      // all of it deep inside, nearly none far outside.
      const double cover = std::erfc(distance / (deviation * std::numbers::sqrt2)) / 2;
      line[x] = qPremultiply(qRgba(color.red(), color.green(), color.blue(),
                                   static_cast<int>(std::lround(cover * color.alpha()))));
    }
  }
  return image;
}

}  // namespace

// At 125 % a left edge at 3 lies at 3.75 device pixels, is rounded to 4 and comes back as 3.2.
// Under a rotation or shear no edge could follow the pixel grid, so the rectangle is returned as
// it is.
QRectF snapped(const QPainter& painter, const QRectF& rectangle) {
  const QTransform to_device = painter.deviceTransform();
  if (to_device.type() > QTransform::TxScale) return rectangle;
  const QRectF device = to_device.mapRect(rectangle);
  const QPointF from(std::round(device.left()), std::round(device.top()));
  const QPointF to(std::round(device.right()), std::round(device.bottom()));
  return to_device.inverted().mapRect(QRectF(from, to));
}

void paint_line(QPainter& painter, const QRectF& line, theme::Color color) {
  const double scale = painter.deviceTransform().m11();
  // At least one device pixel, so that a thin line does not vanish. At 125 % a line of 1 is
  // rounded from 1.25 to 1 device pixel, which is 0.8 here.
  const double thickness =
      std::max(std::round(std::min(line.width(), line.height()) * scale), 1.0) / scale;
  QRectF place = snapped(painter, line);
  line.width() > line.height() ? place.setHeight(thickness) : place.setWidth(thickness);
  painter.fillRect(place, QColor(color));
}

void paint_box(QPainter& painter, const QRectF& rectangle, const Box& box) {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  const QRectF outer = snapped(painter, rectangle);
  const double scale = painter.deviceTransform().m11();
  const double width = std::max(std::round(box.border_width * scale), 1.0) / scale;
  const bool bordered = box.border.alpha() > 0 && box.border_width > 0;
  if (box.fill.alpha() > 0) {
    // Under an opaque border the fill ends a little earlier, or it would shine through at the
    // corners.
    const double inset = bordered && box.border.alpha() == 255 ? width / 2 : 0;
    painter.fillPath(rounded(outer.adjusted(inset, inset, -inset, -inset), box.radius - inset),
                     QColor(box.fill));
  }
  if (bordered) {
    const QRectF inner = outer.adjusted(width, width, -width, -width);
    QPainterPath ring = rounded(outer, box.radius);
    // A box too small to have an inside gets no hole, and the border fills it.
    if (inner.isValid()) {
      const double most = std::min(outer.width(), outer.height()) / 2;
      ring.addPath(rounded(inner, std::max(std::min(box.radius, most) - width, 0.0)));
    }
    // The inner outline lies within the outer one, so this rule leaves it empty and only the
    // border is painted.
    ring.setFillRule(Qt::OddEvenFill);
    painter.fillPath(ring, QColor(box.border));
  }
  painter.restore();
}

void paint_shadow(QPainter& painter, const QRectF& rectangle, double radius,
                  const theme::Shadow& shadow) {
  const QRectF box =
      rectangle.adjusted(-shadow.spread, -shadow.spread, shadow.spread, shadow.spread)
          .translated(0, shadow.down);
  const double ratio = painter.device()->devicePixelRatioF();
  // In device pixels, as is the reach. At 125 % a radius of 8 without spread becomes 10, and a
  // blur of 12 a reach of 15.
  const int corner_radius = static_cast<int>(
      std::lround(std::min({radius + shadow.spread, box.width() / 2, box.height() / 2}) * ratio));
  const int reach = static_cast<int>(std::ceil(shadow.blur * ratio));
  // The size of the box is not part of the key, because one pixmap serves boxes of different
  // sizes.
  const QString key =
      QStringLiteral("shadow %1 %2 %3").arg(corner_radius).arg(reach).arg(shadow.color.argb);
  QPixmap pixmap;
  if (!QPixmapCache::find(key, &pixmap)) {
    // The deviation is half the blur. The lower limit keeps blurred_box from dividing by zero when
    // there is no blur.
    pixmap = QPixmap::fromImage(
        blurred_box(corner_radius, reach, std::max(shadow.blur * ratio / 2, 0.3), shadow.color));
    QPixmapCache::insert(key, pixmap);
  }
  // Nine pieces: the corners as they are, what lies between them stretched.
  const int source_corner = pixmap.width() / 2;
  const QRectF target = box.adjusted(-reach / ratio, -reach / ratio, reach / ratio, reach / ratio);
  // On a small box the corners shrink to half of the target, or they would overlap. The pieces
  // between them may then be empty and are left out below.
  const double corner = std::min({source_corner / ratio, target.width() / 2, target.height() / 2});
  const double xs[] = {target.left(), target.left() + corner, target.right() - corner,
                       target.right()};
  const double ys[] = {target.top(), target.top() + corner, target.bottom() - corner,
                       target.bottom()};
  const int pieces[] = {0, source_corner, source_corner + 1, pixmap.width()};
  painter.save();
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      const QRectF to(QPointF(xs[column], ys[row]), QPointF(xs[column + 1], ys[row + 1]));
      const QRectF from(QPointF(pieces[column], pieces[row]),
                        QPointF(pieces[column + 1], pieces[row + 1]));
      if (!to.isEmpty()) painter.drawPixmap(to, pixmap, from);
    }
  }
  painter.restore();
}

void paint_spinner(QPainter& painter, const QRectF& box, double stroke, double turn,
                   const QColor& color) {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  // The pen lies half on each side of its path, so the circle is drawn in by half a stroke to stay
  // inside the box.
  const QRectF circle = box.adjusted(stroke / 2, stroke / 2, -stroke / 2, -stroke / 2);
  QColor track = color;
  track.setAlphaF(color.alphaF() * 0.25F);
  painter.setPen(QPen(track, stroke));
  painter.drawEllipse(circle);
  painter.setPen(QPen(color, stroke, Qt::SolidLine, Qt::RoundCap));
  constexpr int whole = 360 * 16;
  // Qt counts in sixteenths of a degree, anticlockwise from three o'clock. At turn 0 the arc
  // starts at 1440, the top, and runs a quarter clockwise; at 0.25 it starts at 0, on the right.
  painter.drawArc(circle, static_cast<int>((0.25 - turn) * whole), -whole / 4);
  painter.restore();
}

}  // namespace components
