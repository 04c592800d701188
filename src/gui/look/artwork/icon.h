#pragma once

#include <QColor>
#include <QIcon>
#include <QPixmap>

class QPainter;

// The icons of the app. Each is a shape without colours of its own, drawn in the colour that its
// place asks for.
namespace artwork {

enum class Icon {
#define ICON(name, ...) name,
#include "artwork/icons.inc"
#undef ICON
};

// The usual sides of an icon, in logical pixels.
inline constexpr int icon_xs = 12;
inline constexpr int icon_sm = 16;
inline constexpr int icon_base = 20;
inline constexpr int icon_lg = 24;

// Draws the icon as large as it fits into `box`, in its centre.
void paint(QPainter& painter, Icon icon, const QRectF& box, const QColor& color,
           Qt::LayoutDirection direction = Qt::LeftToRight);

// For Qt's own widgets, menus and the like: the icon in the text colour of the theme in force,
// whichever that is when it is painted, or in the given one.
QIcon themed(Icon icon, QColor color = {});

}  // namespace artwork
