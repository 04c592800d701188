/*
 * Draws a line of text cut to its box. Two directions are kept apart: the one the text reads in,
 * and that of the interface, which picks the side of the box.
 */
#include "components/draw_text.h"

#include <QStyle>

namespace components {

Qt::LayoutDirection direction_of(const QString& text, Qt::LayoutDirection interface) {
  if (interface == Qt::LeftToRight) return interface;
  // Goes by whole code points, since a letter may take two UTF-16 units.
  for (const char32_t letter : text.toStdU32String()) {
    const auto direction = QChar::direction(letter);
    if (direction == QChar::DirR || direction == QChar::DirAL || direction == QChar::DirAN)
      return Qt::RightToLeft;
  }
  return Qt::LeftToRight;
}

void draw_line(QPainter& painter, const QRectF& box, const QString& text,
               const theme::TextStyle& style, const QColor& color, Qt::LayoutDirection interface,
               Qt::Alignment alignment) {
  painter.save();
  painter.setFont(style.font());
  painter.setPen(color);
  painter.setLayoutDirection(direction_of(text, interface));
  // Half a pixel is no reason to cut.
  const QString shown =
      QFontMetricsF(painter.font()).elidedText(text, Qt::ElideRight, box.width() + 0.5);
  // With the default alignment, an address in a right-to-left interface reads from left to right
  // but stands at the right edge.
  painter.drawText(box,
                   static_cast<int>(QStyle::visualAlignment(interface, alignment)) |
                       Qt::AlignVCenter | Qt::TextSingleLine,
                   shown);
  painter.restore();
}

}  // namespace components
