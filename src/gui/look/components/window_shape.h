#pragma once

#include <QPainter>
#include <QPainterPath>
#include <QRegion>

#include "theme/color.h"

// Lists, menus and bubbles are windows, with room around their box for its shadow. Without a
// compositor that room would be black, so these windows are cut to the border of the box.
namespace components {

// The mask for such a window: the pixels that `border` covers, drawn one pixel wide, and those
// inside. Where a compositor runs it is empty, which masks nothing.
QRegion mask_to(const QPainterPath& border, const QSize& window);
// The same for a box with round corners, whose border lies inside it.
QRegion mask_to(const QRectF& box, double radius, const QSize& window);

// Paint this before the box. Where the window is cut, the box blends at its corners with the colour
// of its border, and not with black.
void paint_ground(QPainter& painter, const QWidget& window, theme::Color border);

}  // namespace components
